/*
 * Describes a target element and its surroundings as plain data: its ancestors, siblings, close
 * controls and a sample of the controls in view. uiSnapshot drives everything. It reads the
 * controls and their boxes once, then hands that list to both the distance search and the
 * overview, so the two work on the same measurements. Briefs of single elements come from elBrief,
 * which containerBrief extends with class and sibling data. Without a target element, just the
 * page data and the overview remain.
 */
import type { ContainerBrief, ElementBrief, UiSnapshot } from '../../common/locator';
import { captionOf, enteredField } from './caption';
import { isNamedOnOtherSide, isToggle, renderedTextOf, roleOf, toggleControlOf } from './controls';
import { clip } from './dialect';
import { idOf, isElement, queryAll, roundedBox, tagOf } from './paths';
import { deriveItemSelector } from './repeatedItems';

const interactiveElements =
  'a, button, [role="button"], [role="tab"], [role="menuitem"], input, select, textarea, summary, [onclick], [tabindex]';
const dialogWord = /modal|dialog|drawer|popup|popover|overlay|mask/i;
/** The beginning of an element's rendered text. Building the whole text of a large container is slow. */
function leadingText(element: Element, max: number): string {
  // textContent needs no layout, so it is a cheap test of whether rendering the whole text is
  // affordable.
  if (!element.childElementCount || (element.textContent ?? '').length < 400) return clip(renderedTextOf(element), max);
  let text = '';
  for (const node of element.childNodes) {
    // Each child element gets the full limit again, because its siblings may add nothing. Elements
    // without boxes, such as those with display none, are skipped.
    if (node.nodeType === Node.TEXT_NODE) text += node.textContent?.trim() ?? '';
    else if (isElement(node) && node.getClientRects().length) text += `\n${leadingText(node, max)}`;
    // The line break before a first child would otherwise count towards the limit.
    text = text.trimStart();
    if (text.length >= max) break;
  }
  return clip(text, max);
}

function elBrief(element: unknown, max = 40): ElementBrief | null {
  if (!isElement(element)) return null;
  const attribute = (name: string) => element.getAttribute(name) ?? '';
  const tag = tagOf(element);
  return {
    tag,
    role: attribute('role'),
    text: leadingText(element, max) || clip(attribute('aria-label') || attribute('placeholder') || attribute('title'), max),
    href: tag === 'a' ? clip(attribute('href'), 120) : '',
    ...roundedBox(element),
  };
}

function containerBrief(element: unknown): ContainerBrief | null {
  const brief = elBrief(element, 60);
  if (!brief || !isElement(element)) return null;
  // On SVG elements className is an object, not a string, so they end up with no classes here.
  const classes = typeof element.className === 'string' ? element.className.split(/\s+/).filter(Boolean) : [];
  // The element itself is among these, so both counts include it.
  const twins = element.parentElement && Array.from(element.parentElement.children).filter(child => child.tagName === element.tagName);
  // One shared class is enough. Without classes every sibling of the same tag counts as alike,
  // which makes the two counts equal.
  const alike = (twin: Element) => classes.length === 0 || classes.some(name => twin.classList.contains(name));
  return {
    ...brief,
    id: idOf(element),
    cls: classes.slice(0, 4),
    ...(twins && { sibCount: twins.length, sibSameCls: twins.filter(alike).length }),
  };
}

/** The elements around another one, innermost first, without the page's body. */
export function ancestorsOf(target: Element, max = Number.POSITIVE_INFINITY): Element[] {
  const list: Element[] = [];
  for (let node = target.parentElement; node && node !== target.ownerDocument.body && list.length < max; node = node.parentElement)
    list.push(node);
  return list;
}

function isDialogLike(element: Element): boolean {
  const role = element.getAttribute('role')?.toLowerCase();
  return (
    role === 'dialog' ||
    role === 'alertdialog' ||
    tagOf(element) === 'dialog' ||
    dialogWord.test(`${idOf(element)} ${element.getAttribute('class') ?? ''}`)
  );
}

/** The types of fields that don't take every text. */
const textRefusing = /^(date|month|time|datetime-local|number)$/;

interface Control {
  element: Element;
  box: DOMRect;
}
/** Of a very long page, only the first controls and those around the target are read. */
const maxControls = 300;
function controlsOf(page: Document, target: unknown): Control[] {
  const all = queryAll(page, interactiveElements);
  const place = isElement(target) ? firstBehind(target, all) : -1;
  // With the target at place 1000, indexes 0 to 299 and 851 to 1149 are kept. Without a target the
  // place is -1, which adds nothing to the first 300.
  const near = (index: number) => index < maxControls || Math.abs(index - place) < maxControls / 2;
  return all.filter((_, index) => near(index)).map(element => ({ element, box: element.getBoundingClientRect() }));
}

/** The place of the first element inside or after the target, in a list in document order. */
function firstBehind(target: Element, all: Element[]): number {
  // A binary search, which works only because the list is in document order: once one element lies
  // behind the target, all later ones do too. The result is the list's length if none does.
  let [from, to] = [0, all.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (all[middle] === target || isBehind(all[middle], target)) to = middle;
    else from = middle + 1;
  }
  return from;
}
/**
 * The result is a bit mask: a descendant sets the bit for "contained" as well as "following", so
 * the bit is tested rather than the whole value. The target itself gives 0.
 */
const isBehind = (element: Element, target: Element) => (target.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

function nearbyControls(target: Element, controls: Control[]): UiSnapshot['nearby'] {
  const centre = ({ left, top, width, height }: DOMRect) => ({ x: left + width / 2, y: top + height / 2, empty: !width || !height });
  const here = centre(target.getBoundingClientRect());
  const found: { element: Element; dist: number }[] = [];
  for (const { element, box } of controls) {
    // The limit applies in document order, before sorting, so the result holds the closest of the
    // first 60 in range.
    if (found.length === 60) break;
    if (element === target) continue;
    const otherCentre = centre(box);
    const distance = Math.hypot(otherCentre.x - here.x, otherCentre.y - here.y);
    // A control without a size has no meaningful centre and could seem close by chance. Centres
    // 120 px across and 90 px down from each other are 150 px apart, within the range.
    if (!otherCentre.empty && distance <= 240) found.push({ element, dist: Math.round(distance) });
  }
  found.sort((one, other) => one.dist - other.dist);
  return found.slice(0, 8).map(({ element, dist }) => ({ ...(elBrief(element, 32) as ElementBrief), dist }));
}

function interactiveOverview(controls: Control[]): ElementBrief[] {
  const list: ElementBrief[] = [];
  const seen = new Set<string>();
  for (const { element, box } of controls) {
    if (list.length === 14) break;
    if (!box.width || !box.height || box.bottom < 0 || box.top > innerHeight) continue;
    const brief = elBrief(element, 32);
    // The text is already shortened here, so controls of one tag that differ only further on count
    // as one, and the first is kept.
    const key = `${brief?.tag}|${brief?.text}`;
    if (!brief?.text || seen.has(key)) continue;
    seen.add(key);
    list.push(brief);
  }
  return list;
}

/** The page around a target; null if the page can't be read. `twins` are the target's duplicates, if already known. */
export function uiSnapshot(target: unknown, twins?: Element[]): UiSnapshot | null {
  try {
    const page = isElement(target) ? target.ownerDocument : document;
    const head = {
      url: location.href,
      title: clip(page.title, 80),
      viewport: { w: innerWidth, h: innerHeight },
      scrollY: Math.round(scrollY) || 0,
    };
    const controls = controlsOf(page, target);
    if (!isElement(target)) return { ...head, interactive: interactiveOverview(controls) };
    const parent = target.parentElement;
    const caption = captionOf(target);
    const toggle = isToggle(target) && toggleControlOf(target);
    const field = toggle || enteredField(target);
    const isSpinner = target.matches('input[role="spinbutton" i]');
    // Elements without a type give undefined, which the pattern reads as the word "undefined" and
    // doesn't match. Plain text fields don't match either, so inputType is then left out of the
    // result.
    const inputType = toggle || isSpinner ? roleOf(toggle || target) : textRefusing.exec((target as HTMLInputElement).type)?.[0];
    return {
      ...head,
      ...(caption && { caption }),
      ...(field.matches('input, select, textarea') && { otherSide: isNamedOnOtherSide(field) }),
      ...(inputType && { inputType }),
      ...((field as HTMLInputElement).readOnly && { readOnly: true as const }),
      inDialog: [target, ...ancestorsOf(target, 11)].some(isDialogLike),
      ancestors: ancestorsOf(target, 6).map(node => containerBrief(node) as ContainerBrief),
      item: deriveItemSelector(target, twins),
      ...(parent && {
        siblings: Array.from(parent.children)
          .slice(0, 6)
          .map(child => ({ ...(elBrief(child) as ElementBrief), isTarget: child === target })),
      }),
      nearby: nearbyControls(target, controls),
      interactive: interactiveOverview(controls),
    };
  } catch {
    return null; // the step is recorded without its UI context
  }
}
