import { anchorDistance, blankFrameUrl, type ElementLocator, type LocatorAnchor } from '../../common/locator';
import {
  checkedStateOf,
  contentOf,
  controlValue,
  drawnToggleOf,
  givenRoleOf,
  isToggle,
  labelTextOf,
  renderedTextOf,
  showsValue,
} from './controls';
import { pickerDialect, recorderDialect } from './dialect';
import { modalSurfaceOf } from './dialogs';
import { cssPath, idOf, isElement, tagOf, xPath } from './paths';
import { relationBetween } from './relations';

const iconPart = 'svg, path, use, span, i';
const interactive = 'button, a, input, select, textarea, label, [role="button"], [role="link"], [role="checkbox"], [role="option"]';
const recordedContainer = 'a, button, [role], input, select, textarea, label, li, td, th, div, span';

function iconOwner(raw: Element): Element | null {
  const owner = raw.matches(iconPart) ? raw.closest(interactive) : null;
  return owner && (separateIcon(raw, owner) ?? ownPart(raw, owner) ?? owner);
}

const partWithPurpose = /check-?box|close|remove|delete|clear|expand|switcher/i;
const samePurpose = /关闭|删除|移除|清除|清空|取消|展开|收起|close|remove|delete|clear|cancel|expand|collapse/i;
const singlePurpose = 'button, label, [role="button"], [role="checkbox"], [role="radio"], [role="switch"]';

/** An icon that does something else than the labelled element around it: the box before a tree's entry, or the cross on a tab. */
function ownPart(raw: Element, owner: Element): Element | undefined {
  if (owner.matches(singlePurpose) || samePurpose.test(owner.textContent ?? '')) return undefined;
  for (let part = raw; part !== owner && part.parentElement; part = part.parentElement) {
    if (!part.matches(iconPart) || !partWithPurpose.test(`${part.getAttribute('class')} ${part.getAttribute('aria-label')}`)) continue;
    return part;
  }
  return undefined;
}

/** One of several icons side by side in a control without text: each may do something else, like the two arrows that sort a column. */
function separateIcon(raw: Element, owner: Element): Element | undefined {
  if (owner.textContent?.trim()) return undefined;
  for (let icon = raw.closest('svg') ?? raw; icon !== owner && icon.parentElement; icon = icon.parentElement) {
    const box = icon.getBoundingClientRect();
    const kind = icon.getAttribute('class');
    const isAnotherIcon = (other: Element) => {
      const { left, top, right, bottom, width, height } = other.getBoundingClientRect();
      const isApart = right <= box.left || left >= box.right || bottom <= box.top || top >= box.bottom;
      return other.matches(iconPart) && other.getAttribute('class') !== kind && width > 0 && height > 0 && isApart;
    };
    if (Array.from(icon.parentElement.children).some(isAnotherIcon)) return icon;
  }
  return undefined;
}

/** The element that the user means when picking a node: the button, not the icon inside it. */
export function pickedElement(raw: unknown): Element | null {
  return isElement(raw) ? (iconOwner(raw) ?? raw) : null;
}

const pointsAt = (element: Element | null) => !!element && getComputedStyle(element).cursor === 'pointer';

/** Whether a picture or a line must be clicked directly, because a click on its container would not reach it. */
function takesClicks(element: Element): boolean {
  return element.matches('canvas, area, summary, [onclick]') || (pointsAt(element) && !pointsAt(element.parentElement));
}

/** The element whose text an empty layer covers to take its clicks, as the days of some calendars have one. */
function textUnder(layer: Element): Element {
  const under = layer.parentElement;
  const ownText = Array.from(under?.childNodes ?? []).find(
    ({ nodeType, textContent }) => nodeType === Node.TEXT_NODE && textContent?.trim(),
  );
  if (!under || !ownText || layer.firstChild || !layer.matches('div, span')) return layer;
  const range = layer.ownerDocument.createRange();
  range.selectNode(ownText);
  const [text, over] = [range.getBoundingClientRect(), layer.getBoundingClientRect()];
  const isOver = over.left <= text.left && over.right >= text.right && over.top <= text.top && over.bottom >= text.bottom;
  return isOver ? under : layer;
}

/** The label of a check box or radio button whose text a library puts into an element of its own. */
function labelOf(part: Element): Element | null {
  const label = part.matches('div') ? part.closest('label') : null;
  return label?.control && isToggle(label) && label.textContent?.trim() === part.textContent?.trim() ? label : null;
}

/** The element that a recorded event is attributed to. */
export function recordedElement(raw: unknown): Element | null {
  if (!isElement(raw)) return null;
  const owner = drawnToggleOf(raw) ?? iconOwner(raw);
  if (owner) return owner;
  for (let node: Element | null = raw; node; node = node.parentElement)
    if (node.matches(recordedContainer) || takesClicks(node)) return ownPart(raw, node) ?? labelOf(node) ?? textUnder(node);
  return raw;
}

function frameOf(view: Window): Pick<ElementLocator, 'inFrame' | 'frameUrl'> {
  const inFrame = view.self !== view.top;
  // Editors write their frames' content themselves; such a frame has no address, or that of its page, and is identified by its element.
  const isWritten = view !== window && view.location.href === view.parent.location.href.split('#')[0];
  const hasAddress = view.location.protocol !== 'about:' && !isWritten;
  if (!hasAddress && view.frameElement) return { inFrame, frameUrl: blankFrameUrl(cssPath(view.frameElement)) };
  return { inFrame, frameUrl: inFrame ? view.location.href.slice(0, 300) : '' };
}

function placeOf(element: Element): Pick<ElementLocator, 'rect' | 'viewport' | 'inFrame' | 'frameUrl' | 'scope'> {
  const { x, y, width, height } = element.getBoundingClientRect();
  const view = element.ownerDocument.defaultView ?? window;
  return {
    scope: modalSurfaceOf(element) ? 'dialog' : 'page',
    rect: { x: Math.round(x), y: Math.round(y), w: Math.round(width), h: Math.round(height) },
    viewport: { w: view.innerWidth, h: view.innerHeight },
    ...frameOf(view),
  };
}

/** The locator stored in a recording; null if the value is not an element. */
export function fingerprint(element: unknown): ElementLocator | null {
  if (!isElement(element)) return null;
  const { cut, labelLimit } = recorderDialect;
  const attribute = (name: string) => element.getAttribute(name) ?? '';
  const tag = tagOf(element);
  const classes = typeof element.className === 'string' ? element.className.split(/\s+/).filter(Boolean) : [];
  const { checked, multiple, type } = element as HTMLInputElement;
  return {
    tag,
    id: idOf(element),
    classes: classes.slice(0, 6),
    text: showsValue(element) ? '' : cut(renderedTextOf(element), 80),
    domText: showsValue(element) ? '' : cut(contentOf(element), 160),
    cssSelector: cssPath(element),
    xpath: xPath(element),
    ariaLabel: cut(attribute('aria-label'), 60),
    role: givenRoleOf(element),
    name: attribute('name'),
    placeholder: attribute('placeholder'),
    labelText: cut(labelTextOf(element), labelLimit),
    title: cut(attribute('title'), 60),
    alt: cut(attribute('alt'), 60),
    href: tag === 'a' ? attribute('href') : '',
    type: attribute('type').toLowerCase(),
    ...(tag === 'input' && type === 'file' && { multiple }),
    ...(typeof checked === 'boolean' && { checkedAfter: checked }),
    checked: checkedStateOf(element),
    ...placeOf(element),
  };
}

/** The locator that the element picker returns. */
export function locatorFor(element: Element): ElementLocator {
  const { cut } = pickerDialect;
  const attribute = (name: string, limit = 160) => cut(element.getAttribute(name), limit);
  const tag = tagOf(element);
  const selector = cssPath(element);
  const { checked } = element as HTMLInputElement;
  return {
    tag,
    id: idOf(element),
    classes: Array.from(element.classList).slice(0, 6),
    text: showsValue(element) ? '' : cut(renderedTextOf(element) || controlValue(element), 160),
    domText: showsValue(element) ? '' : cut(contentOf(element), 160),
    cssSelector: selector,
    css: selector,
    xpath: xPath(element),
    ariaLabel: attribute('aria-label'),
    role: givenRoleOf(element),
    name: attribute('name'),
    placeholder: attribute('placeholder'),
    labelText: cut(labelTextOf(element), 160),
    title: attribute('title'),
    alt: attribute('alt'),
    href: tag === 'a' ? attribute('href', 300) : '',
    type: attribute('type'),
    ...(typeof checked === 'boolean' && { checked }),
    ...placeOf(element),
  };
}

/** The anchor by which an auxiliary element narrows duplicates of a target. */
export function anchorFor(target: Element, auxiliary: Element, locator: ElementLocator): LocatorAnchor {
  const relation = relationBetween(target, auxiliary);
  return { relation, maxDistance: anchorDistance(relation), locator };
}
