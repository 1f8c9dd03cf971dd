import { type LocatorAnchor, maxItemLevels } from '../../common/locator';
import { ancestorsOf, anchorFor, isHitTestVisible, levelsToItem, partsOfRow, queryAll, tableRow } from '../locator';
import { labels } from './distinction';
import type { RecorderSession, RecorderState } from './session';

/** What the user has searched for last, with the path of its field if that was on this page. */
function lastSearch({ searchedBefore, searchedHere }: RecorderState) {
  const [path, text] = [...searchedHere].findLast(([, typed]) => typed) ?? ['', searchedBefore.at(-1) ?? ''];
  return { path, text };
}

/**
 * Tells the only record that a search has found, in which an element and its twins are, by the text that was searched for: a later search may also find
 * records whose names only begin with it. Undefined if the record doesn't say exactly that.
 */
export function anchorInFoundRecord(
  element: Element,
  twins: Element[],
  { locate, state }: Pick<RecorderSession, 'locate' | 'state'>,
): LocatorAnchor | undefined {
  const { path, text } = lastSearch(state);
  if (!text) return undefined;
  const isSearchField = (field: Element) => (field as HTMLInputElement).value.trim() === text || (path !== '' && field.matches(path));
  const row = element.closest(tableRow);
  for (const record of row ? [row] : ancestorsOf(element, maxItemLevels - 1)) {
    const parts = partsOfRow(record);
    const name = parts
      .flatMap(part => queryAll(part, labels))
      .find(one => one.textContent?.trim() === text && !one.contains(element) && isHitTestVisible(one));
    if (!name || !twins.every(twin => parts.some(part => part.contains(twin)))) continue;
    const locator = locate(name);
    if (!locator || queryAll(record, 'input').some(isSearchField)) return undefined;
    if (row) return anchorFor(element, name, locator);
    return isBeside(element, name) ? undefined : { relation: 'sameRow', maxDistance: levelsToItem(element, name), locator };
  }
  return undefined;
}

/** Whether an element is no part of a name's record: it is a button or a filter above that, or the record is a row or has buttons of its own. */
function isBeside(element: Element, name: Element): boolean {
  const isAbove = element.compareDocumentPosition(name) === Node.DOCUMENT_POSITION_FOLLOWING;
  // A tick box before the name is the record's own.
  if (isAbove && element.textContent?.trim()) return true;
  if (name.closest(`li, ${tableRow}`)?.contains(element) === false) return true;
  const own = ancestorsOf(name).findLast(one => !one.contains(element)) ?? name;
  return queryAll(own, 'a, button').some(one => !one.contains(name) && !name.contains(one));
}
