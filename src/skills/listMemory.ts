import { isNumbered, isSameItem, isSameRecord, nameOf, placeOfItem } from '../../common/skill/listItems';
import type { ListItem } from '../../common/skill/pageOperations';
import { sharesItem, standsStill } from './shownList';

/** Recognizes what a loop has dealt with when its list shows it again: sites sort lists anew, show their first page again or add to the last one. */
export function createListMemory() {
  const worked: ListItem[] = [];
  const pages: { sig: string; items: ListItem[] }[] = [];
  let hasMoved = false;
  let finishedLeave = false;
  /** What the worked-on records say apart from numbers. While each says something else, one that appears again has only changed. */
  const names = new Set<string>();
  /** Those that only seem to be finished ones, by their texts. */
  const similar = new Set<string>();

  const isOfEarlierPage = (item: ListItem) => pages.some(({ items }) => sharesItem(items, [item]));
  const isKnown = (item: ListItem) => worked.some(old => isSameRecord(old, item)) || isOfEarlierPage(item);
  const hasChanged = (item: ListItem) => worked.length > 1 && names.size === worked.length && names.has(nameOf(item));
  const isDone = (item: ListItem) => isKnown(item) || hasChanged(item);

  function undone(items: ListItem[]): ListItem[] {
    const left = items.filter(item => !isDone(item));
    if (finishedLeave) for (const item of items) if (!left.includes(item) && !isKnown(item)) similar.add(item.text ?? '');
    return left;
  }

  return {
    work(item: ListItem) {
      worked.push(item);
      names.add(nameOf(item));
    },
    /** Whether an item may be a finished one, which has another status now. */
    seemsWorked: (item: ListItem) => worked.some(old => isSameItem(old, item)),
    /** Those of the items that have come to a page which haven't been dealt with. */
    newIn(items: ListItem[], haveLeft: boolean): ListItem[] {
      finishedLeave ||= haveLeft;
      hasMoved ||= items.length > 0;
      return undone(items);
    },
    /** Call with a page's items as they were, and as they are when the page is turned. */
    leave(sig: string, before: ListItem[], items: ListItem[]) {
      pages.push({ sig, items });
      hasMoved ||= !standsStill(before, items);
    },
    isEarlierPage: (sig: string, items: ListItem[]) => pages.some(page => page.sig === sig && sharesItem(page.items, items)),
    /** The items of another page that haven't been dealt with. In a list that stands still, several records may say the same. */
    toDo(items: ListItem[]): ListItem[] {
      const last = pages.at(-1)?.items ?? [];
      const same = last.filter(({ text }, at) => text === items[at]?.text).length;
      const isAddedTo = items.length > last.length && 2 * same > last.length && standsStill(last, items.slice(0, last.length));
      const others = isAddedTo ? items.slice(last.length) : items;
      if (worked.length === 0) return others;
      return hasMoved ? undone(others) : others.filter(item => !isNumbered(item) || !isKnown(item));
    },
    /** Whether a list shows only what has been dealt with, and no longer an item that was on this page. */
    hasGoneBack: (item: ListItem, shown: ListItem[]) =>
      pages.length > 0 && shown.length > 0 && !shown.some(one => isSameRecord(item, one)) && shown.every(isDone),
    /** Whether what seems to be an item with another text is one of an earlier page. */
    isMistaken(item: ListItem, shown: ListItem[]): boolean {
      const found = shown[placeOfItem(item, shown)];
      return found !== undefined && found.text !== item.text && isOfEarlierPage(found);
    },
    pages: () => pages.length,
    similar: () => similar.size,
  };
}
