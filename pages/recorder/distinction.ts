import { type ElementLocator, type LocatorAnchor, pathInRecords } from '../../common/locator';
import {
  anchorFor,
  applyAnchors,
  countedAmong,
  isHitTestVisible,
  isShown,
  queryAll,
  recorderDialect,
  roleOf,
  semanticCandidates,
} from '../locator';

type Distinction = Pick<ElementLocator, 'anchors' | 'matchPolicy' | 'matchIndex'>;
const mostTries = 6;
/** A label that was cut is no whole label. */
const labelLimit = recorderDialect.labelLimit;
const tableRow = 'tr, [role="row"]';
const labels = 'a, td, th, h1, h2, h3, h4, h5, h6, strong, b, span, label, p, div';

const fields = 'textarea, select, input:not([type="button" i], [type="submit" i], [type="reset" i], [type="image" i]), [contenteditable]';

/** The elements that a locator can't tell apart: by what they are, or, where that says nothing, by their place in a list's records. */
export function twinsOf(element: Element, locator: ElementLocator | null): Element[] {
  if (!locator) return [];
  const page = element.ownerDocument;
  const meaning = meaningOf(element, locator);
  const twins = meaning
    ? semanticCandidates(meaning, recorderDialect, page)
    : countedAmong(queryAll(page, pathInRecords(locator.cssSelector)).filter(isShown));
  return twins.length > 1 && twins.includes(element) ? twins : [];
}

/** What a locator says its element is; undefined where it has no identifying text. */
function meaningOf(element: Element, locator: ElementLocator): ElementLocator | undefined {
  // What a field holds doesn't tell which one it is.
  const own = element.matches(fields) ? { ...locator, domText: '', text: '' } : locator;
  const texts = [own.domText, own.text, own.ariaLabel, own.placeholder, own.labelText.length < labelLimit && own.labelText];
  return texts.some(Boolean) ? { ...own, role: roleOf(element) } : undefined; // a check box is no duplicate of a text field
}

/** An element's place among its twins, from 0, as a run counts it: without any text, among what its path leads to. */
export function positionOf(element: Element, twins: Element[], locator: ElementLocator | null): number {
  const byPath = locator && !meaningOf(element, locator) ? queryAll(element.ownerDocument, locator.cssSelector).filter(isShown) : [];
  return Math.max(0, (byPath.length > 1 ? byPath : twins).indexOf(element));
}

/**
 * What tells an element from its duplicates when nobody was asked: a text beside it that stays with it when the page is
 * sorted anew, else its position.
 */
export function distinctionOf(element: Element, twins: Element[], locate: (element: Element) => ElementLocator | null): Distinction {
  if (!twins.length) return {};
  let own: Element = element;
  while (own.parentElement && !twins.some(twin => twin !== element && own.parentElement?.contains(twin))) own = own.parentElement;
  const repeated = new Set(twins.map(twin => twin.textContent));
  const neighbours = [own, ...queryAll(own, labels)].filter(one => {
    const text = one.textContent;
    return isName(text) && !repeated.has(text) && !element.contains(one) && one.childElementCount < 3 && isHitTestVisible(one);
  });
  for (const neighbour of neighbours.slice(0, mostTries)) {
    const anchor = anchorOf(element, neighbour, twins, locate(neighbour));
    if (anchor) return { anchors: [anchor] };
  }
  return inItsRow(element, twins, locate) ?? { matchPolicy: 'nth', matchIndex: positionOf(element, twins, locate(element)) + 1 };
}

/** Several equal buttons of one row are told by its name, and then by their order in it. */
function inItsRow(element: Element, twins: Element[], locate: (element: Element) => ElementLocator | null): Distinction | undefined {
  const row = element.closest(tableRow);
  const own = twins.filter(twin => row?.contains(twin));
  if (!row || own.length === twins.length) return undefined;
  for (const cell of Array.from(row.children).filter(cell => isName(cell.textContent) && !cell.contains(element))) {
    const locator = locate(cell);
    const anchors = locator && [anchorFor(element, cell, locator)];
    const left = anchors ? applyAnchors(twins, anchors, recorderDialect) : [];
    if (anchors && left.length === own.length && left.includes(element))
      return { anchors, matchPolicy: 'nth', matchIndex: left.indexOf(element) + 1 };
  }
  return undefined;
}

/** A text that names a record, not its state, price or time. */
const isName = (text: string | null) => /\p{L}{2}|\d{5}/u.test(text ?? '') && (text ?? '').trim().length <= 60;

function anchorOf(element: Element, neighbour: Element, twins: Element[], locator: ElementLocator | null): LocatorAnchor | undefined {
  if (!locator) return undefined;
  const leavesOnlyIt = (anchor: LocatorAnchor) => {
    const left = applyAnchors(twins, [anchor], recorderDialect);
    return left.length === 1 && left[0] === element;
  };
  const usual = anchorFor(element, neighbour, locator);
  const isStructural = usual.relation === 'within' || (usual.relation === 'sameRow' && !!element.closest(tableRow));
  if (isStructural && leavesOnlyIt(usual)) return usual;
  // Among cards the next one's button can be near too: half way to it is near enough.
  const toOwn = distanceBetween(element, neighbour);
  const toOthers = Math.min(...twins.filter(twin => twin !== element).map(twin => distanceBetween(twin, neighbour)));
  const near: LocatorAnchor = { relation: 'near', maxDistance: Math.round(Math.min(toOwn * 1.25 + 10, (toOwn + toOthers) / 2)), locator };
  return toOwn < 250 && toOthers > toOwn * 1.4 && leavesOnlyIt(near) ? near : undefined;
}

function distanceBetween(one: Element, other: Element): number {
  const [from, to] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
  return Math.hypot(from.left + from.width / 2 - to.left - to.width / 2, from.top + from.height / 2 - to.top - to.height / 2);
}
