import { type ElementLocator, type LocatorAnchor, pathInRecords } from '../../common/locator';
import {
  anchorFor,
  applyAnchors,
  countedAmong,
  isHitTestVisible,
  partsOfRow,
  queryAll,
  recorderDialect,
  roleOf,
  semanticCandidates,
  shownAmong,
} from '../locator';

type Distinction = Pick<ElementLocator, 'anchors' | 'matchPolicy' | 'matchIndex'>;
const maxTries = 6;
/** A label of this length may have been truncated. */
const labelLimit = recorderDialect.labelLimit;
const tableRow = 'tr, [role="row"]';
/** A number such as CK20260003 or that of a telephone, not a date or an amount. */
const recordNumber = /^([a-z]+[-\w]*\d{4,}|\d{9,})$/i;
const labels = 'a, td, th, h1, h2, h3, h4, h5, h6, strong, b, span, label, p, div';

const fields = 'textarea, select, input:not([type="button" i], [type="submit" i], [type="reset" i], [type="image" i]), [contenteditable]';

/** Searches for the elements that a locator matches: by its meaning or, if that is empty, by its position in a list's records. */
function searchFor(element: Element, locator: ElementLocator): () => Element[] {
  const page = element.ownerDocument;
  const meaning = meaningOf(element, locator);
  return () =>
    meaning
      ? semanticCandidates(meaning, recorderDialect, page)
      : countedAmong(shownAmong(queryAll(page, pathInRecords(locator.cssSelector))));
}

/** The elements that a locator can't distinguish from its own, which is one of them; empty if there are no others. */
export function twinsOf(element: Element, locator: ElementLocator | null): Element[] {
  const twins = locator ? searchFor(element, locator)() : [];
  return twins.length > 1 && twins.includes(element) ? twins : [];
}

export interface Identity {
  twins: Element[];
  /** The element, or its replacement after the page has drawn it anew; undefined if that can't be told. */
  find(): Element | undefined;
}

/** What identifies an element for as long as the user is asked about it: the name of its record, else its position. */
export function identityOf(element: Element, locate: (element: Element) => ElementLocator | null): Identity {
  const locator = locate(element);
  const twins = twinsOf(element, locator);
  const { anchors } = distinctionOf(element, twins, locate);
  const alike = applyAnchors(twins.length ? twins : [element], anchors, recorderDialect);
  const place = alike.indexOf(element);
  const search = locator ? searchFor(element, locator) : () => [];
  return {
    twins,
    find() {
      // The page may have reused the element for another record.
      if (element.isConnected && applyAnchors([element], anchors, recorderDialect).length) return element;
      const found = applyAnchors(search(), anchors, recorderDialect);
      return found.length === alike.length ? found[place] : undefined;
    },
  };
}

/** The semantic part of a locator; undefined if it has no identifying text. */
function meaningOf(element: Element, locator: ElementLocator): ElementLocator | undefined {
  // A field's content doesn't identify it.
  const own = element.matches(fields) ? { ...locator, domText: '', text: '' } : locator;
  const texts = [own.domText, own.text, own.ariaLabel, own.placeholder, own.labelText.length < labelLimit && own.labelText];
  return texts.some(Boolean) ? { ...own, role: roleOf(element) } : undefined; // a check box is not a duplicate of a text field
}

/** An element's zero-based position among its duplicates, counted as a run does; without any text, among the matches of its path. */
export function positionOf(element: Element, twins: Element[], locator: ElementLocator | null): number {
  const byPath = locator && !meaningOf(element, locator) ? shownAmong(queryAll(element.ownerDocument, locator.cssSelector)) : [];
  return Math.max(0, (byPath.length > 1 ? byPath : twins).indexOf(element));
}

/**
 * Distinguishes an element from its duplicates without asking the user: by nearby text that moves with it when the page is re-sorted, else
 * by its position.
 */
export function distinctionOf(element: Element, twins: Element[], locate: (element: Element) => ElementLocator | null): Distinction {
  if (!twins.length) return {};
  let own: Element = element;
  while (own.parentElement && !twins.some(twin => twin !== element && own.parentElement?.contains(twin))) own = own.parentElement;
  const repeated = new Set([...twins.map(twin => twin.textContent), ...textsOfOthers(own, twins)]);
  const neighbours = [own, ...partsOfRow(own).flatMap(part => queryAll(part, labels))].filter(one => {
    const text = one.textContent;
    return isName(text) && !repeated.has(text) && !element.contains(one) && one.childElementCount < 3 && isHitTestVisible(one);
  });
  // A record's number tells it from others of the same name. Amounts and dates change, so all of a text that holds some comes last.
  const rankOf = (one: Element) => {
    const text = one.textContent?.trim() ?? '';
    return recordNumber.test(text) ? 0 : !/\d/.test(text) ? 1 : one === own ? 3 : 2;
  };
  neighbours.sort((one, other) => rankOf(one) - rankOf(other));
  for (const neighbour of neighbours.filter((one, place) => place < maxTries || one === own)) {
    const anchor = anchorOf(element, neighbour, twins, locate(neighbour));
    if (anchor) return { anchors: [anchor] };
  }
  return inItsRow(element, twins, locate) ?? { matchPolicy: 'nth', matchIndex: positionOf(element, twins, locate(element)) + 1 };
}

const maxOthers = 200;
/** What the records of the duplicates say, beside an element's own. */
function textsOfOthers(own: Element, twins: Element[]): (string | null)[] {
  const records = twins.slice(0, maxOthers).map(twin => {
    let record = twin;
    while (record.parentElement && record.parentElement !== own.parentElement) record = record.parentElement;
    return record;
  });
  const others = records.filter(record => record !== own && record.parentElement);
  return others.flatMap(partsOfRow).flatMap(part => queryAll(part, labels).map(({ textContent }) => textContent));
}

/** Identical buttons in one row are identified by the row's name, then by their order within it. */
function inItsRow(element: Element, twins: Element[], locate: (element: Element) => ElementLocator | null): Distinction | undefined {
  const row = element.closest(tableRow);
  const own = twins.filter(twin => row?.contains(twin));
  if (!row || own.length === twins.length) return undefined;
  const cells = partsOfRow(row).flatMap(({ children }) => Array.from(children));
  for (const cell of cells.filter(one => isName(one.textContent) && !one.contains(element) && isHitTestVisible(one))) {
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
  const matchesOnlyElement = (anchor: LocatorAnchor) => {
    const left = applyAnchors(twins, [anchor], recorderDialect);
    return left.length === 1 && left[0] === element;
  };
  const defaultAnchor = anchorFor(element, neighbour, locator);
  const isStructural = defaultAnchor.relation === 'within' || defaultAnchor.relation === 'sameRow';
  if (isStructural && matchesOnlyElement(defaultAnchor)) return defaultAnchor;
  // Among cards the next card's button can be near too, so limit the distance to halfway there.
  const toOwn = distanceBetween(element, neighbour);
  const toOthers = Math.min(...twins.filter(twin => twin !== element).map(twin => distanceBetween(twin, neighbour)));
  const near: LocatorAnchor = { relation: 'near', maxDistance: Math.round(Math.min(toOwn * 1.25 + 10, (toOwn + toOthers) / 2)), locator };
  return toOwn < 250 && toOthers > toOwn * 1.4 && matchesOnlyElement(near) ? near : undefined;
}

function distanceBetween(one: Element, other: Element): number {
  const [from, to] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
  return Math.hypot(from.left + from.width / 2 - to.left - to.width / 2, from.top + from.height / 2 - to.top - to.height / 2);
}
