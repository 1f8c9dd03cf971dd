import type { ElementLocator, ItemSelectorHint, IterationEvidence, LocatorAnchor } from '../../common/locator';
import { fingerprint } from './build';
import { isElement, matchesRelation, modalSurfaceOf, readDistance } from './context';
import { contentOf, labelTextOf, roleOf } from './controls';
import { type Dialect, recorderDialect } from './dialect';
import { isScrolledWithTable, isUnderFixedColumns } from './fixedColumns';
import { queryAll, tagOf } from './paths';
import { boxOf, remembered } from './readOnce';

export type PartialLocator = Partial<ElementLocator>;

export const genericPool = 'a, button, [role], input, select, textarea, [contenteditable="true"], label, li, td, th, p, span, strong, div';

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
    if (right > left && bottom > top && (/auto|scroll/.test(getComputedStyle(node).overflow) || isScrolledWithTable(node))) return true;
  }
  return false;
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

/**
 * A covered copy doesn't make an element a duplicate. But if there are real duplicates, covered ones count too, as they do for positions.
 */
export function countedAmong(shown: Element[]): Element[] {
  const uncovered: Element[] = [];
  for (const element of shown) {
    if (!isReachable(element)) continue;
    uncovered.push(element);
    if (uncovered.length > 1) return shown;
  }
  return uncovered;
}

/** The elements that contain no other element of the list. */
export function innermost(elements: Element[]): Element[] {
  const containers = new Set<Element>();
  for (const element of elements)
    for (let node = element.parentElement; node && !containers.has(node); node = node.parentElement) containers.add(node);
  return elements.filter(element => !containers.has(element));
}

/** Elements whose tops differ by no more than this are on the same line. */
const lineTolerance = 8;
/** Line by line, from left to right. */
function inReadingOrder<Placed extends { box: DOMRect }>(placed: Placed[]): Placed[] {
  const lines: (typeof placed)[] = [];
  for (const one of placed.sort((one, other) => one.box.top - other.box.top)) {
    const line = lines.at(-1);
    if (line && one.box.top - line[0].box.top <= lineTolerance) line.push(one);
    else lines.push([one]);
  }
  return lines.flatMap(line => line.sort((one, other) => one.box.left - other.box.left));
}

type Area = Record<'left' | 'top' | 'right' | 'bottom', number>;
const hasCentreOf = ({ left, top, right, bottom }: Area, box: Area) => {
  const x = (box.left + box.right) / 2;
  const y = (box.top + box.bottom) / 2;
  return x >= left && x <= right && y >= top && y <= bottom;
};

/** A part of what a page shows: an element without children, or text beside the children of one. */
export interface ShownPart {
  element: Element;
  /** Only for text beside children. */
  text?: string;
}
type PlacedPart = ShownPart & { box: DOMRect; textBox: DOMRect };

function partsOf(element: Element): PlacedPart[] {
  const boxOf = (node: Node) => {
    const range = element.ownerDocument.createRange();
    range.selectNodeContents(node);
    return range.getBoundingClientRect();
  };
  if (!element.firstElementChild) return [{ element, box: element.getBoundingClientRect(), textBox: boxOf(element) }];
  const beside = Array.from(element.childNodes).filter(({ nodeType, data }: Node & { data?: string }) => nodeType === 3 && data?.trim());
  return beside.map(node => {
    const box = boxOf(node);
    return { element, text: (node as Text).data.replace(/\s+/g, ' '), box, textBox: box };
  });
}

/** What a box of the window holds, in reading order. Text can be much smaller than its element: a box around the text holds it as well. */
export function partsWithin(area: Area, elements: Element[]): ShownPart[] {
  const parts = elements.filter(isVisible).flatMap(partsOf);
  const isInside = ({ box, textBox }: PlacedPart) =>
    hasCentreOf(area, box) || (textBox.width > 0 && (hasCentreOf(area, textBox) || hasCentreOf(textBox, area)));
  return inReadingOrder(parts.filter(isInside));
}

export function poolFor(tag: unknown): string {
  const name = String(tag ?? '').toLowerCase();
  return /^[a-z][a-z0-9-]*$/.test(name) ? name : genericPool;
}

/** Restricts matches to one dialog if the locator was recorded in one. */
export function scopeSemanticCandidates(matches: Element[], locator: PartialLocator): Element[] {
  if (locator.scope !== 'dialog') return matches;
  const all = matches.filter(modalSurfaceOf);
  const inDialogs = all.filter(isReachable); // skip dialogs covered by another
  if (inDialogs.length === 0) return [];
  const { rect } = locator;
  let chosen = inDialogs[inDialogs.length - 1];
  if (rect) {
    const distance = (element: Element) => {
      const { left, top } = element.getBoundingClientRect();
      return Math.hypot(left - (rect.x || 0), top - (rect.y || 0));
    };
    chosen = inDialogs.reduce((best, element) => (distance(element) < distance(best) ? element : best));
  }
  const surface = modalSurfaceOf(chosen);
  return all.filter(element => modalSurfaceOf(element) === surface);
}

/** The live elements that match a locator by meaning rather than by path, which reveals duplicates. */
export function semanticCandidates(locator: PartialLocator | null | undefined, dialect: Dialect, page: Document = document): Element[] {
  const { compare, cut, labelLimit } = dialect;
  const wanted = locator && typeof locator === 'object' ? locator : {};
  const attribute = (element: Element, name: string) => compare(element.getAttribute(name));
  const criteria: [expected: string, read: (element: Element) => string][] = [
    [compare(wanted.domText || wanted.text || wanted.sampleText), element => compare(contentOf(element))],
    [compare(wanted.ariaLabel), element => attribute(element, 'aria-label')],
    [compare(wanted.placeholder), element => attribute(element, 'placeholder')],
    [compare(wanted.labelText), element => compare(cut(labelTextOf(element), labelLimit))],
    [compare(wanted.role).toLowerCase(), roleOf],
    [compare(wanted.tag).toLowerCase(), tagOf],
  ];
  const asked = criteria.filter(([expected]) => expected);
  const [firstWord] = criteria[0][0].split(' ');
  // Layout is read last: most elements have been ruled out by then.
  const matches = queryAll(page, poolFor(wanted.tag)).filter(
    element => contentOf(element).includes(firstWord) && asked.every(([expected, read]) => read(element) === expected) && isShown(element),
  );
  const scoped = countedAmong(scopeSemanticCandidates(innermost(matches), wanted));
  if (scoped.length > 0) return scoped;
  return countedAmong(scopeSemanticCandidates(shownAmong(queryAll(page, dialect.selectorOf(wanted))), wanted));
}

/** The targets that satisfy every anchor. */
export function applyAnchors(targets: Element[], anchors: readonly LocatorAnchor[] | undefined, dialect: Dialect): Element[] {
  if (!Array.isArray(anchors) || anchors.length === 0) return targets;
  const references = anchors.map(anchor => semanticCandidates(anchor.locator ?? anchor, dialect, targets[0]?.ownerDocument));
  return targets.filter(target =>
    anchors.every((anchor, index) =>
      references[index].some(
        reference =>
          reference !== target && matchesRelation(target, reference, anchor.relation || 'near', readDistance(anchor.maxDistance)),
      ),
    ),
  );
}

export interface RepeatedItemContainer {
  css: string;
  depth: number;
  semantic: number;
  matches: Element[];
  owners: Element[];
  score: number;
}

const maxOwnersRead = 50;
const iterationControls = new Set(['a', 'button', 'input', 'label', 'option', 'select', 'span', 'textarea']);
const passingClass = /active|focus|hover|selected|disabled|open|loading|checked|css-|\d{4,}/i;
const recordWord = /row|item|card|record|celebrity|product|order|entry/i;
const partWord = /option|action|operation|button|control|content/i;

/** The classes that all records of a list share, whatever their state. */
export const stableIterationClasses = (element: Element) =>
  Array.from(element.classList).filter(name => name.length < 48 && !passingClass.test(name));
const classWeight = (name: string) => (recordWord.test(name) ? 100 : partWord.test(name) ? -60 : 0);

function containerCandidates(node: Element): [css: string, semantic: number][] {
  const tag = tagOf(node);
  const role = node.getAttribute('role')?.toLowerCase();
  const classes = stableIterationClasses(node);
  const withClass = (...names: string[]) => tag + names.map(name => `.${CSS.escape(name)}`).join('');
  const list: [string, number][] = [];
  if (tag === 'tr' || tag === 'li') list.push([tag, 120]);
  if (role === 'row' || role === 'listitem') list.push([`${tag}[role="${node.getAttribute('role')}"]`, 120]);
  for (const name of classes.slice(0, 5)) list.push([withClass(name), classWeight(name)]);
  if (classes.length > 1) list.push([withClass(classes[0], classes[1]), 20]);
  return list;
}

function isInside(element: Element, containers: Set<Element>): boolean {
  for (let node = element.parentElement; node; node = node.parentElement) if (containers.has(node)) return true;
  return false;
}

/** The boundary of the business record around each target of a list: a row, an item, a card, never the repeated button. */
export function repeatedItemCss(targets: Element[]): RepeatedItemContainer | null {
  if (targets.length < 2) return null;
  const page = targets[0].ownerDocument;
  const max = Math.max(targets.length + 4, Math.ceil(targets.length * 1.5));
  let best: RepeatedItemContainer | null = null;
  let node = targets[0].parentElement;
  for (let depth = 1; node && node !== page.body && node !== page.documentElement && depth <= 10; depth++, node = node.parentElement) {
    if (iterationControls.has(tagOf(node))) continue;
    for (const [css, semantic] of containerCandidates(node)) {
      const owners = targets.map(target => target.closest(css)).filter(owner => owner !== null);
      // One container for each target, and one target in each container.
      const distinct = new Set(owners);
      if (owners.length < targets.length || distinct.size < owners.length || owners.some(owner => isInside(owner, distinct))) continue;
      // They are alike and hold something visible, so a few stand for all.
      if (!owners.slice(0, maxOwnersRead).every(isVisible)) continue;
      const matches = queryAll(page, css).filter(match => distinct.has(match) || isVisible(match));
      if (matches.length < 2 || matches.length > max) continue;
      const score = semantic + Math.max(0, 40 - 4 * depth) - 8 * Math.abs(matches.length - targets.length);
      if (!best || score > best.score) best = { css, depth, semantic, matches, owners, score };
    }
  }
  return best;
}

/** Whether a recorded element has duplicates, and the repeated container around them. Pass the duplicates as `known` if available. */
export function deriveItemSelector(element: unknown, known?: Element[]): ItemSelectorHint | null {
  try {
    const locator = known ? null : fingerprint(element);
    const twins = known ?? (locator ? semanticCandidates(locator, recorderDialect) : []);
    if (twins.length < 2) return null;
    const container = repeatedItemCss(twins);
    const members = container?.matches ?? twins;
    const own = container ? (element as Element).closest(container.css) : (element as Element);
    return { sel: container?.css ?? '', count: members.length, matchedIndex: Math.max(0, own ? members.indexOf(own) : 0) };
  } catch {
    return null; // if the page breaks this check, duplicates are not reviewed
  }
}

export function iterationEvidence(
  item: Partial<ItemSelectorHint>,
  requested: boolean,
  anchors: LocatorAnchor[] = [],
  selectCurrent = false,
): IterationEvidence {
  const matchedIndex = Math.max(0, Number(item.matchedIndex) || 0);
  return {
    requested,
    decision: requested ? 'all' : 'single',
    over: { css: String(item.sel ?? '') },
    count: Math.max(2, Number(item.count) || 2),
    matchedIndex,
    source: 'recording-review',
    ...(anchors.length > 0 && { anchors }),
    ...(selectCurrent && { matchPolicy: 'nth' as const, matchIndex: matchedIndex + 1 }),
  };
}
