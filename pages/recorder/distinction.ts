import type { ElementLocator, LocatorAnchor } from '../../common/locator';
import {
  anchorFor,
  applyAnchors,
  captionOf,
  isHitTestVisible,
  levelsToItem,
  partsOfRow,
  queryAll,
  recorderDialect,
  showsValue,
  tableRow,
} from '../locator';
import type { RecorderSession } from './session';
import { positionOf } from './twins';

type Reader = Pick<RecorderSession, 'locate' | 'isSearched'>;
type Distinction = Pick<ElementLocator, 'anchors' | 'matchPolicy' | 'matchIndex'>;
const maxTries = 6;
/** A number such as CK20260003, SQ-2026-003, 2026-003 or that of a telephone, not a date or an amount. */
const recordNumber = /^((?=(.*\d){4})[a-z]+[-\w]*\d|\d{9,}|\d{2,}-\d{3,})$/i;
/** A day such as 12月29日（周二）. The same row tells another one next week. */
const day = /^\d[\d\s年月日./-]*[(（]?(周|星期)\p{L}[)）]?$/u;
/** Elements whose text can name a record. */
export const labels = 'a, td, th, h1, h2, h3, h4, h5, h6, strong, b, span, label, p, div';

/** Lines that said nothing of their own when the user began to fill them in. What they say then belongs to that entry, such as the name for a code. */
const blankLines = new WeakSet<Element>();

/**
 * Distinguishes an element from its duplicates without asking the user: by nearby text that moves with it when the page is re-sorted, else
 * by its position.
 */
export function distinctionOf(element: Element, twins: Element[], reader: Reader): Distinction {
  if (!twins.length) return {};
  const { locate, isSearched } = reader;
  const { isName, rankOf } = namesBy(reader);
  let own: Element = element;
  while (own.parentElement && !twins.some(twin => twin !== element && own.parentElement?.contains(twin))) own = own.parentElement;
  const row = own.closest(tableRow);
  const line = row && twins.some(twin => !row.contains(twin)) ? row : own;
  const wasBlank = blankLines.has(line);
  const repeated = new Set([...twins.map(twin => twin.textContent), ...textsOfOthers(own, twins)]);
  // What contains a value changes with it.
  const isSteady = (one: Element) => !one.contains(element) || !showsValue(element);
  // What stands behind a field may be a hint that is gone once the field is left, so one with a name is told by what is before it.
  const caption = row ? '' : captionOf(element);
  const isNamed = !!caption && twins.slice(0, maxOthers).every(twin => twin === element || captionOf(twin) !== caption);
  const isBefore = (one: Element) => element.compareDocumentPosition(one) === Node.DOCUMENT_POSITION_PRECEDING;
  const neighbours = [own, ...partsOfRow(own).flatMap(part => queryAll(part, labels))].filter(one => {
    const text = one.textContent;
    if (isNamed && !isBefore(one)) return false;
    const isOwn = isName(text) && !repeated.has(text) && !element.contains(one) && isSteady(one);
    if (wasBlank && !isSearched(text?.trim() ?? '')) return false;
    return isOwn && Array.from(one.children).filter(child => child.textContent).length < 3 && isHitTestVisible(one);
  });
  // The text of the whole record changes with each of its parts and buttons, so it comes after texts of its kind.
  const placeOf = (one: Element) => (one === own && rankOf(one) > 0 ? 1.5 * rankOf(one) : rankOf(one));
  neighbours.sort((one, other) => placeOf(one) - placeOf(other));
  for (const neighbour of neighbours.filter((one, place) => place < maxTries || one === own)) {
    const anchor = anchorOf(element, neighbour, twins, locate(neighbour));
    if (anchor) return { anchors: [anchor] };
  }
  const inRow = wasBlank ? undefined : inItsRow(element, twins, reader);
  if (inRow) return inRow;
  if (!neighbours.length) blankLines.add(line);
  return { matchPolicy: 'nth', matchIndex: positionOf(element, twins, locate(element)) + 1 };
}

const calendar = '[class*="date" i], [class*="calendar" i], [class*="picker" i]';

/**
 * Amounts and dates in a table change, and may then stand in another record. A cell that is clicked for such a text, for example to edit it, is told
 * by its record's name instead; undefined for other elements. What stands before the name may itself tell the record, as a short number does, and
 * a text such as 09:00 or 250g beside others of its kind is what the user has chosen.
 */
export function cellOfRecord(element: Element, reader: Reader): Partial<ElementLocator> | undefined {
  const { isName, rankOf } = namesBy(reader);
  const cell = element.closest('td');
  const row = cell?.closest('tr');
  const text = element.textContent ?? '';
  if (!cell || !row || !/\d/.test(text) || isName(text) || element.closest(`a, button, label, select, ${calendar}`)) return undefined;
  if ([cell.previousElementSibling, cell.nextElementSibling].some(other => isOfSeries(text, other?.textContent ?? ''))) return undefined;
  const cells = partsOfRow(row).flatMap(({ children }) => Array.from(children));
  const isShared = (one: Element) =>
    queryAll(one.closest('table') ?? row, 'td').some(other => other !== one && other.textContent === one.textContent);
  const isBefore = (one: Element) => cells.indexOf(one) < cells.indexOf(cell) || reader.isSearched(one.textContent?.trim() ?? '');
  const names = cells.filter(one => isBefore(one) && isName(one.textContent) && isHitTestVisible(one) && !isShared(one));
  const [name] = names.sort((one, other) => rankOf(one) - rankOf(other));
  const locator = name && reader.locate(name);
  return locator ? { text: '', domText: '', anchors: [anchorFor(element, name, locator)] } : undefined;
}

/** Whether two texts are of one series, such as times, sizes or the days of a month, rather than amounts of different things. */
function isOfSeries(text: string, other: string): boolean {
  const [kind, otherKind] = [text, other].map(one => one.replace(/[\d\s.,¥￥%]/g, ''));
  return kind ? kind === otherKind : Math.abs(Number.parseFloat(text) - Number.parseFloat(other)) === 1;
}

function namesBy({ isSearched }: Reader) {
  return {
    /** A text that names a record, not its state, price or time. */
    isName(text: string | null): boolean {
      const name = text?.trim() ?? '';
      return name.length <= 60 && !day.test(name) && (/\p{L}{2}|\d{5}/u.test(name) || recordNumber.test(name) || isSearched(name));
    },
    /**
     * What the user has searched for names the record best, since each run searches for its own. A record's number tells it from others of the same
     * name. Amounts and dates change, so a text that holds some comes last.
     */
    rankOf({ textContent }: Element): number {
      const text = textContent?.trim() ?? '';
      if (isSearched(text)) return -1;
      return recordNumber.test(text) ? 0 : !/\d/.test(text) ? 1 : 2;
    },
  };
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
function inItsRow(element: Element, twins: Element[], reader: Reader): Distinction | undefined {
  const { isName, rankOf } = namesBy(reader);
  const row = element.closest(tableRow);
  const own = twins.filter(twin => row?.contains(twin));
  if (!row || own.length === twins.length) return undefined;
  const cells = partsOfRow(row).flatMap(({ children }) => Array.from(children));
  // In a form, the texts of a row name its fields, and other fields may stand beside them tomorrow.
  const captions = own.map(captionOf);
  const areNamed = captions.every(Boolean) && new Set(captions).size === own.length;
  const isCaption = (text: string | null) => areNamed && captions.some(caption => text?.includes(caption));
  const names = cells.filter(
    one => isName(one.textContent) && !isCaption(one.textContent) && !one.contains(element) && isHitTestVisible(one),
  );
  for (const cell of names.sort((one, other) => rankOf(one) - rankOf(other))) {
    const locator = reader.locate(cell);
    const anchors = locator && [anchorFor(element, cell, locator)];
    const left = anchors ? applyAnchors(twins, anchors, recorderDialect) : [];
    if (anchors && left.length === own.length && left.includes(element))
      return { anchors, matchPolicy: 'nth', matchIndex: left.indexOf(element) + 1 };
  }
  return undefined;
}

function anchorOf(element: Element, neighbour: Element, twins: Element[], locator: ElementLocator | null): LocatorAnchor | undefined {
  if (!locator) return undefined;
  const matchesOnlyElement = (anchor: LocatorAnchor) => {
    const left = applyAnchors(twins, [anchor], recorderDialect);
    return left.length === 1 && left[0] === element;
  };
  const defaultAnchor = anchorFor(element, neighbour, locator);
  const isStructural = defaultAnchor.relation === 'within' || defaultAnchor.relation === 'sameRow';
  if (isStructural && matchesOnlyElement(defaultAnchor)) return defaultAnchor;
  const inItem: LocatorAnchor = { relation: 'sameRow', maxDistance: levelsToItem(element, neighbour), locator };
  if (matchesOnlyElement(inItem)) return inItem;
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
