import {
  isAnother,
  isNumbered,
  isSameItem,
  isSameRecord,
  nameOf,
  numbersOf,
  placeOfItem,
  sharedEnd,
  sharesItem,
  standsStill,
} from '../../common/skill/listItems';
import type { ListItem } from '../../common/skill/pageOperations';

const remember = (known: Map<string, ListItem[]>, key: string, item: ListItem) => known.set(key, [...(known.get(key) ?? []), item]);

/**
 * Recognizes what a loop has dealt with when its list shows it again: sites sort lists anew, show their first page again or add to the last one.
 * `counts` tells how many records the whole list has had and has now, if that is known.
 */
export function createListMemory(counts: () => { first: number; now: number }) {
  const begunAt = Date.now();
  const worked: ListItem[] = [];
  const pages: { sig: string; items: ListItem[] }[] = [];
  /** How many pages had been left when the last record was worked on. */
  let leftBeforeWork = 0;
  let hasMoved = false;
  let keepsNumbers = false;
  /** The worked-on records by what they say apart from numbers. */
  const byName = new Map<string, ListItem[]>();
  const byNumbers = new Map<string, ListItem[]>();
  /** Those that may be finished ones with other numbers, by their texts. */
  const similar = new Set<string>();

  const isOfEarlierPage = (item: ListItem) => pages.some(({ items }) => sharesItem(items, [item]));

  const isKnown = (item: ListItem) => worked.some(old => isSameRecord(old, item)) || isOfEarlierPage(item);

  /** Undefined if it can't be told. */
  function isDone(item: ListItem): boolean | undefined {
    if (isKnown(item)) return true;
    const answers = (byName.get(nameOf(item)) ?? []).map(old => isAnother(old, item, begunAt));
    if (answers.includes(false)) return true;
    // Numbers tell records apart where finished ones keep them or disappear, and where several records have the same name.
    const { first, now } = counts();
    const areOthers = keepsNumbers || 2 * (first - now) >= worked.length || byName.size < worked.length || worked.length === 1;
    if (areOthers || answers.every(Boolean)) return false;
    return (first > 0 && worked.length >= first) || undefined;
  }

  function undone(items: ListItem[]): ListItem[] {
    return items.filter(item => {
      const answer = isDone(item);
      if (answer === undefined) similar.add(item.text ?? '');
      return answer === false;
    });
  }

  /** How many of the last page's records come first on the next one, since others have been added before them. */
  function pushedOn(last: ListItem[], items: ListItem[]): number {
    const shared = sharedEnd(last, items);
    const { first, now } = counts();
    const haveComeBefore = first > 0 ? now > first : items.slice(0, shared).every(isNumbered);
    return haveComeBefore ? shared : 0;
  }

  /** How many records have been added before those of the first page, if the list shows that one. */
  function addedOnTop(shown: ListItem[]): number {
    const [top] = pages[0].items;
    const { first, now } = counts();
    const added = top ? shown.findIndex(item => isSameRecord(top, item)) : 0;
    return first > 0 && added <= now - first ? Math.max(0, added) : 0;
  }

  return {
    work(item: ListItem) {
      worked.push(item);
      leftBeforeWork = pages.length;
      remember(byName, nameOf(item), item);
      remember(byNumbers, numbersOf(item), item);
      similar.delete(item.text ?? '');
    },
    /** Whether an item may be a finished one, which has another status now. */
    seemsWorked: (item: ListItem) => worked.some(old => isSameItem(old, item)),
    /** Those of the items that have come to a page which haven't been dealt with. */
    newIn(items: ListItem[]): ListItem[] {
      hasMoved ||= items.length > 0;
      return undone(items);
    },
    /** Call with a page's items as they were, and as they are when the page is turned. */
    leave(sig: string, before: ListItem[], items: ListItem[]) {
      pages.push({ sig, items });
      hasMoved ||= !standsStill(before, items);
      keepsNumbers ||= items.some(item => {
        const numbers = numbersOf(item);
        return numbers !== '' && byNumbers.get(numbers)?.some(old => isSameItem(old, item));
      });
    },
    /** Whether the pager turns in a circle. After work that has moved the list, the way to the next records can lead past finished pages. */
    isEarlierPage: (sig: string, items: ListItem[]) =>
      pages.slice(hasMoved ? leftBeforeWork : 0).some(page => page.sig === sig && sharesItem(page.items, items)),
    /** The items of another page that haven't been dealt with. In a list that stands still, several records may say the same. */
    toDo(items: ListItem[]): ListItem[] {
      const last = pages.at(-1)?.items ?? [];
      const same = last.filter(({ text }, at) => text === items[at]?.text).length;
      const isAddedTo = items.length > last.length && 2 * same > last.length && standsStill(last, items.slice(0, last.length));
      const others = isAddedTo ? items.slice(last.length) : items;
      if (worked.length === 0) return others.slice(pushedOn(last, others));
      return hasMoved ? undone(others) : others.filter(item => !isNumbered(item) || !isKnown(item));
    },
    /** The record that was worked on last. */
    latest: () => worked.at(-1),
    /** Whether a list shows only what has been dealt with, apart from what has been added at its top, and no longer an item that was on this page. */
    hasGoneBack(item: ListItem, shown: ListItem[]): boolean {
      if (pages.length === 0 || shown.some(one => isSameRecord(item, one))) return false;
      const earlier = shown.slice(addedOnTop(shown));
      return earlier.length > 0 && earlier.every(one => isDone(one) !== false);
    },
    /** Whether what seems to be an item with another text is one of an earlier page. */
    isMistaken(item: ListItem, shown: ListItem[]): boolean {
      const found = shown[placeOfItem(item, shown)];
      return found !== undefined && found.text !== item.text && isOfEarlierPage(found);
    },
    pages: () => pages.length,
    similar: () => similar.size,
  };
}
export type ListMemory = ReturnType<typeof createListMemory>;
