/*
 * Answers two questions about an element: whether a user could act on it, and whether it deserves
 * an entry of its own when it sits inside an element that already has one. Both tests go from
 * cheap, certain signs such as tag, role and cursor to handlers, scrolling and class-name hints,
 * and read styles through the shared layout cache. Scroll measurements are a side effect of the
 * first test, kept in a map that the second test and `extraOf` read, so an element must go through
 * the first test before either is asked about it.
 */
import { isEditable, type Layout } from './layout';
import { ariaStates, distinctRoles, distinctTags, inactiveCursors, interactiveCursors, interactiveRoles, interactiveTags } from './tables';

/** How far an element can still be scrolled in each direction, in pixels. */
export interface ScrollExtra {
  scrollable: true;
  scrollData: { top: number; right: number; bottom: number; left: number };
}

/** Some environments expose the page's event listeners; an ordinary page has none of these functions. */
interface ListenerInspection {
  getEventListeners?(element: Element): Record<string, unknown[] | undefined>;
  getEventListenersForNode?(element: Element): { type: string }[];
}

const pointerListeners = ['click', 'mousedown', 'mouseup', 'dblclick'];
const anyListeners = new Set('click mousedown mouseup keydown keyup submit change input focus blur'.split(' '));
const handlerAttributes = 'onmousedown onmouseup onkeydown onkeyup onsubmit onchange oninput onfocus onblur'.split(' ');
const controlAncestors = 'button,a,[role="button"],.menu,.dropdown,.list,.toolbar';
/**
 * A hyphen ends a word here but an underscore, letter or digit does not: `nav-item` matches,
 * `menu_item` and `items` do not.
 */
const clickableClass = /(?<![a-z0-9_])(btn|clickable|menu|item|entry|link)(?![a-z0-9_])/i;

/** Decides which elements a user could act on. */
export function createInteractivityTests(layout: Layout, blacklist: ReadonlySet<unknown>, whitelist: ReadonlySet<unknown>) {
  // An entry exists only for elements that measured as scrollable; nothing is removed, so the
  // numbers are those of the moment of measuring.
  const extras = new WeakMap<Element, ScrollExtra>();

  /** Records and returns whether the element scrolls its own content. */
  function measureScrollContainer(element: Element): boolean {
    const style = layout.style(element);
    const { display, overflowX, overflowY } = style;
    if (display === 'inline' || display === 'inline-block') return false;
    const scrollsX = overflowX === 'auto' || overflowX === 'scroll';
    const scrollsY = overflowY === 'auto' || overflowY === 'scroll';
    const hasBar = hasOwnScrollbar(style);
    if (!scrollsX && !scrollsY && !hasBar) return false;
    const { scrollWidth, scrollHeight, clientWidth, clientHeight, scrollTop, scrollLeft } = element;
    const spareX = scrollWidth - clientWidth;
    const spareY = scrollHeight - clientHeight;
    // Overflow under 4px counts as none: a `scrollWidth` of 803 in a `clientWidth` of 800 leaves
    // 3.
    if (spareX < 4 && spareY < 4) return false;
    // Spare room has to be on an axis that may scroll. With `overflowX` auto, `overflowY` hidden,
    // `spareX` 0 and `spareY` 500, the element is rejected here. A customized scrollbar waives
    // this, because it does not tell which axis is meant.
    if (!scrollsY && !hasBar && spareX < 4) return false;
    if (!scrollsX && !hasBar && spareY < 4) return false;
    // Right and bottom are what remains, not the total: a `scrollHeight` of 1000, a `clientHeight`
    // of 400 and a `scrollTop` of 150 give top 150 and bottom 450.
    const scrollData = { top: scrollTop, right: spareX - scrollLeft, bottom: spareY - scrollTop, left: scrollLeft };
    extras.set(element, { scrollable: true, scrollData });
    return true;
  }

  function isInteractiveTarget(element: Element): boolean {
    // The blacklist wins for an element that is in both sets, and neither set needs a style
    // lookup.
    if (blacklist.has(element)) return false;
    if (whitelist.has(element)) return true;
    const tag = element.localName;
    const { cursor } = layout.style(element);
    // A cursor set on the root element would otherwise turn the whole page into one target.
    if (tag !== 'html' && interactiveCursors.has(cursor)) return true;
    // A native control that gets this far has its final answer here; roles, handlers and scrolling
    // are not consulted for it.
    if (interactiveTags.has(tag)) return !inactiveCursors.has(cursor) && !isSwitchedOff(element as HTMLInputElement);
    if (element.hasAttributes()) {
      if (element.classList.contains('button') || element.classList.contains('dropdown-toggle')) return true;
      if (element.getAttribute('data-index') || element.getAttribute('data-toggle') === 'dropdown') return true;
      if (element.getAttribute('aria-haspopup') === 'true') return true;
      if (interactiveRoles.has(element.getAttribute('role') ?? '') || interactiveRoles.has(element.getAttribute('aria-role') ?? ''))
        return true;
    }
    // The order matters: scrolling is measured only if all earlier signs fail, so an element
    // accepted for its cursor, role or handler has no scroll data.
    return isEditable(element) || hasClickHandler(element as HTMLElement) || measureScrollContainer(element);
  }

  /** Whether an element inside an indexed one is a target of its own. */
  function isDistinctTarget(element: Element): boolean {
    if (element.localName === 'iframe' || distinctTags.has(element.localName)) return true;
    if (distinctRoles.has(element.getAttribute('role') ?? '') || isEditable(element)) return true;
    const names = element.getAttributeNames();
    // Presence is enough, whatever the value: `aria-expanded="false"` still marks a control.
    for (const name of names)
      if (name === 'data-testid' || name === 'data-cy' || name === 'data-test' || name === 'onclick' || ariaStates.has(name)) return true;
    if (typeof (element as HTMLElement).onclick === 'function' || isListenedTo(element)) return true;
    for (const name of names) if (handlerAttributes.includes(name)) return true;
    return isHeuristicClickable(element) || extras.has(element);
  }

  /** `element` has passed the interactivity test already; what is left is whether it looks like one control of a group. */
  function isHeuristicClickable(element: Element): boolean {
    // `closest` starts at the element itself, so a `.menu` passes this check as well as the items
    // inside it.
    if (element.parentElement === element.ownerDocument.body || !element.closest(controlAncestors)) return false;
    const hints =
      isInteractiveTarget(element) ||
      element.hasAttribute('role') ||
      element.hasAttribute('tabindex') ||
      clickableClass.test(element.getAttribute('class') ?? '');
    if (!hints || !layout.isRendered(element)) return false;
    // Not `children`, which a form field of that name would shadow.
    for (let child = element.firstElementChild; child; child = child.nextElementSibling) if (layout.isRendered(child)) return true;
    // Text alone is not enough: without a rendered child element, a hinted element stays part of
    // the one around it.
    return false;
  }

  return { isInteractiveTarget, isDistinctTarget, extraOf: (element: Element) => extras.get(element) };
}

/** Whether the style customizes the scrollbar, which only scrolling content needs. */
export function hasOwnScrollbar({ scrollbarWidth, scrollbarGutter }: CSSStyleDeclaration & { scrollbarGutter?: string }): boolean {
  return (!!scrollbarWidth && scrollbarWidth !== 'auto') || (!!scrollbarGutter && scrollbarGutter !== 'auto');
}

/**
 * The attributes also cover tags that lack the matching properties, where `disabled` and
 * `readOnly` are undefined.
 */
function isSwitchedOff(element: HTMLInputElement): boolean {
  return element.hasAttribute('disabled') || element.hasAttribute('readonly') || element.disabled || element.readOnly || element.inert;
}

function hasClickHandler(element: HTMLElement): boolean {
  try {
    const inspection = globalThis as ListenerInspection;
    if (typeof inspection.getEventListeners === 'function') {
      const found = inspection.getEventListeners(element);
      if (pointerListeners.some(type => found[type]?.length)) return true;
    } else if (isListenedTo(element)) return true;
    if (pointerListeners.some(type => element.hasAttribute(`on${type}`))) return true;
    // Handlers assigned by script leave no attribute behind and show up only as properties.
    const { onclick, onmousedown, onmouseup, ondblclick } = element;
    return !!(onclick || onmousedown || onmouseup || ondblclick);
  } catch {
    return false; // a failed inspection says nothing about the element
  }
}

/**
 * Asks the element's own window first, since an element in a frame belongs to another window than
 * this code. The accepted types go beyond the pointer: a `keydown` or `focus` listener also
 * counts.
 */
function isListenedTo(element: Element): boolean {
  const view = element.ownerDocument.defaultView as ListenerInspection | null;
  const inspect = view?.getEventListenersForNode ?? (globalThis as ListenerInspection).getEventListenersForNode;
  if (typeof inspect !== 'function') return false;
  try {
    return inspect(element).some(({ type }) => anyListeners.has(type));
  } catch {
    return false; // a failed inspection says nothing about the element
  }
}
