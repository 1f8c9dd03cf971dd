import { type LocatorAnchor, maxItemLevels } from '../../common/locator';
import { ancestorsOf, anchorFor, isHitTestVisible, levelsToItem, partsOfRow, queryAll, tableRow } from '../locator';
import { labels } from './distinction';
import type { RecorderSession } from './session';

type Reader = Pick<RecorderSession, 'locate' | 'isSearched' | 'isSearchField'>;

/**
 * Tells the record in which an element is, the only one that a search has found, by all that was searched for and that it says: a later search may
 * also find records whose names only begin so. Undefined outside of such a record, or if it doesn't hold all twins of the element.
 */
export function anchorsInFoundRecord(element: Element, twins: Element[], reader: Reader): LocatorAnchor[] | undefined {
  const { locate, isSearched, isSearchField } = reader;
  const row = element.closest(tableRow);
  const isName = (one: Element) =>
    isSearched(one.textContent?.trim() ?? '') && !one.contains(element) && isHitTestVisible(one) && (row || !isInOtherRecord(one, element));
  for (const record of row ? [row] : ancestorsOf(element, maxItemLevels - 1)) {
    const parts = partsOfRow(record);
    const names = parts.flatMap(part => queryAll(part, labels)).filter(isName);
    if (names.length === 0 || !twins.every(twin => parts.some(part => part.contains(twin)))) continue;
    if (queryAll(record, 'input').some(field => isSearchField(field as HTMLInputElement))) return undefined;
    // What is inside a name says the same.
    const outermost = new Map(names.toReversed().map(name => [name.textContent?.trim(), name]));
    return [...outermost.values()].flatMap(name => {
      const locator = locate(name);
      if (!locator) return [];
      return row ? anchorFor(element, name, locator) : { relation: 'sameRow', maxDistance: levelsToItem(element, name), locator };
    });
  }
  return undefined;
}

/** Whether a name belongs to a record beside an element, such as a button above the list: to a row, or to a card with buttons of its own. */
function isInOtherRecord(name: Element, element: Element): boolean {
  if (name.closest(`li, ${tableRow}`)?.contains(element) === false) return true;
  const card = ancestorsOf(name).findLast(one => !one.contains(element)) ?? name;
  return queryAll(card, 'a, button').some(one => !one.contains(name) && !name.contains(one));
}
