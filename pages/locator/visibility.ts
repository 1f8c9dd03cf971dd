import { isScrolledWithTable, isUnderFixedColumns } from './fixedColumns';
import { isElement } from './paths';
import { boxOf, remembered } from './readOnce';

/** Controls that pages make transparent and place over a custom drawing; the click still goes to the control. */
const drawnOver = 'input[type="checkbox" i], input[type="radio" i], input[role="combobox"], select';

/** Has a size, is displayed and enabled. A disabled control is waited for, not clicked. */
export const isVisible = (element: unknown): element is Element => isElement(element) && hasVisibleBox(element);

const hasVisibleBox = remembered(element => {
  const { width, height } = boxOf(element);
  if (!width || !height || (element as HTMLButtonElement).disabled === true || element.getAttribute('aria-disabled') === 'true')
    return false;
  const { display, visibility, opacity } = getComputedStyle(element);
  return display !== 'none' && visibility !== 'hidden' && (opacity !== '0' || element.matches(drawnOver));
});

/** Whether an element is painted as a layer of its own, over which nothing inside it can fall back. */
function isLayer(element: Element): boolean {
  const { position, zIndex, transform, opacity, isolation, filter } = getComputedStyle(element);
  return (
    (position !== 'static' && zIndex !== 'auto') ||
    /fixed|sticky/.test(position) ||
    [transform, filter].some(value => value && value !== 'none') ||
    Number(opacity) < 1 ||
    isolation === 'isolate'
  );
}

/** Whether a negative z-index puts an element behind the page: not if a container that is a layer lies in front. */
function isBehindPage(element: Element): boolean {
  const { body, documentElement } = element.ownerDocument;
  for (let node = element.parentElement; node && node !== body && node !== documentElement; node = node.parentElement)
    if (isLayer(node)) return false; // its own place is judged by itself
  return true;
}

const isMarkedHidden = (element: Element) => element.getAttribute('aria-hidden') === 'true';

/** Whether an element's style hides its visible content. Each reading of a style takes time, so only those that content doesn't inherit are read. */
function isConcealedByStyle(element: Element): boolean {
  if (element.hasAttribute('inert')) return true;
  const style = getComputedStyle(element);
  if (Number.parseFloat(style.opacity) <= 0.01 && !element.matches(drawnOver)) return true;
  return Number(style.zIndex) < 0 && style.position !== 'static' && isBehindPage(element);
}

const isConcealed = (element: Element) => isMarkedHidden(element) || isUnderFixedColumns(element) || isConcealedByStyle(element);

const isInConcealed: (element: Element) => boolean = remembered(
  element => isConcealed(element) || (element.parentElement !== null && isInConcealed(element.parentElement)),
);

/** Visible, and not inside anything that hides it. Scrolling and covering elements don't affect this, so positions count these elements. */
export function isShown(element: unknown): element is Element {
  return isVisible(element) && !isInConcealed(element);
}

/** Excludes copies that have a size but are hidden behind the real control. Elements that scrolling would reveal are kept. */
export const isHitTestVisible = (element: unknown): element is Element => isShown(element) && isReachable(element);

/**
 * Also accepts an element that only its own mark hides, and only from screen readers: icon fonts recommend that mark for every icon, also for
 * those that are clicked. It counts if nothing else matches.
 */
export function isShownOrIcon(element: unknown): element is Element {
  if (!isVisible(element) || !isMarkedHidden(element)) return isShown(element);
  return !isConcealedByStyle(element) && !(element.parentElement && isInConcealed(element.parentElement));
}

/** The elements that count as shown. */
export function shownAmong(elements: Element[]): Element[] {
  const shown = elements.filter(isShown);
  return shown.length ? shown : elements.filter(isShownOrIcon);
}

/** Whether a click at an element's centre reaches it, or would once it is scrolled there. */
export function isReachable(element: Element): boolean {
  const view = element.ownerDocument.defaultView ?? window;
  const { left, top, width, height } = element.getBoundingClientRect();
  const x = Math.round(left + width / 2);
  const y = Math.round(top + height / 2);
  // Hit testing doesn't work outside the viewport; the element is scrolled into view when it is used.
  if (x < 0 || y < 0 || x >= view.innerWidth || y >= view.innerHeight) return true;
  let hit: Element | null;
  try {
    hit = element.ownerDocument.elementFromPoint(x, y);
  } catch {
    return true; // the page broke `elementFromPoint`, so assume that the element is visible
  }
  if (hit && (element.contains(hit) || hit.contains(element))) return true;
  return isScrolledOut(element, x, y) || (!!hit && isUnderBar(element, hit, view));
}

/** Whether a point of an element is scrolled out of one of its containers. */
function isScrolledOut(element: Element, x: number, y: number): boolean {
  const { body } = element.ownerDocument;
  for (let node = element.parentElement; node && node !== body; node = node.parentElement) {
    const { left, top, right, bottom } = node.getBoundingClientRect();
    if (x >= left && x < right && y >= top && y < bottom) continue;
    if (right > left && bottom > top && (isScrollable(node) || isScrolledWithTable(node))) return true;
  }
  return false;
}

/** A long text that is cut off with an ellipsis can be scrolled by the page, though not by its user. */
function isScrollable(element: Element): boolean {
  const { overflow, textOverflow } = getComputedStyle(element);
  return /auto|scroll/.test(overflow) || (textOverflow === 'ellipsis' && overflow !== 'visible');
}

/** Whether the cover is a sticky header or column, or a bar fixed to the window's edge, under which the content scrolls. */
function isUnderBar(element: Element, cover: Element, { innerHeight }: Window): boolean {
  for (let node: Element | null = cover; node && !node.contains(element); node = node.parentElement) {
    const { position } = getComputedStyle(node);
    if (position === 'sticky') return true;
    if (position !== 'fixed') continue;
    const { top, bottom, height } = node.getBoundingClientRect();
    return height < innerHeight / 3 && (top <= 0 || bottom >= innerHeight);
  }
  return false;
}
