import {
  isAnother,
  isNumbered,
  isSameItem,
  isSameRecord,
  keepsFirstOwnWord,
  nameOf,
  numbersOf,
  sharedEnd,
  sharesItem,
  similarityOf,
} from '../../../common/skill/listItems';
import type { ListItem } from '../../../common/skill/pageOperations';

/** A record of a list, as it was shown last. */
export interface KnownRecord {
  item: ListItem;
  /** Its place on the page when it appeared. */
  index: number;
  /** Its number among all that have appeared since the run's first page, by which users know it. */
  number: number;
  /** `new`: it has appeared after others were worked on, and may be one of those. `left`: it isn't to be worked on. */
  state: 'open' | 'new' | 'done' | 'left';
  /** How many records had been worked on when it appeared. */
  since: number;
  /** Its number among those that were worked on, until it has been shown as the work on it has left it. */
  fresh?: number;
}

/** More finished records that differ from a new one only in numbers are its own earlier states: the work would never end. */
const maxNamesakes = 50;

function countTexts(items: readonly ListItem[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { text = '' } of items) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}

/** Pairs the records of a list with the items that are shown now, both in their order, so that they are as alike as possible. */
function align(known: readonly KnownRecord[], items: readonly ListItem[], likeness: (old: KnownRecord, item: ListItem) => number) {
  const scores = known.map(old => items.map(item => likeness(old, item)));
  /** The likeness of the best pairs from a record and an item on. */
  const best = Array.from({ length: known.length + 1 }, () => new Array<number>(items.length + 1).fill(0));
  for (let row = known.length - 1; row >= 0; row--) {
    for (let at = items.length - 1; at >= 0; at--) {
      const paired = scores[row][at] && scores[row][at] + best[row + 1][at + 1];
      best[row][at] = Math.max(paired, best[row + 1][at], best[row][at + 1]);
    }
  }
  const pairs = new Array<KnownRecord | undefined>(items.length).fill(undefined);
  for (let row = 0, at = 0; row < known.length && at < items.length; ) {
    if (scores[row][at] && best[row][at] === scores[row][at] + best[row + 1][at + 1]) pairs[at++] = known[row++];
    else if (best[row][at] === best[row + 1][at]) row++;
    else at++;
  }
  return pairs;
}

/**
 * Knows the records of a list while they are worked on: finished ones disappear, say something else or move, the next ones move up, other people add,
 * change and remove some, and sites show their first page again. Each look at a page is compared with the list as it was known, in its order: what
 * stands between two known records is the one that stood there, with another text.
 *
 * `counts` tells how many records the whole list has had and has now; 0 if the page doesn't tell.
 */
export function createListRecords(counts: () => { first: number; now: number }) {
  const begunAt = Date.now();
  /** In their order, as far as it is known. */
  const list: KnownRecord[] = [];
  /** What the page shows. */
  let page: KnownRecord[] = [];
  /** All that it has shown since the pager was used, without earlier pages to which the site has gone back. */
  const ofPage = new Set<KnownRecord>();
  let turned = 0;
  let numbered = 0;
  let hasGoneBack = false;
  /** Whether records have changed their places. */
  let hasMoved = false;
  /** How many finished records have changed their texts where they stand, and how many have gone from there. */
  const fates = { changed: 0, gone: 0 };
  /** Whether finished records are shown with the numbers that they had, or with others. */
  const numbers = { kept: false, changed: false };
  /** The records that were worked on, as they were then, by what they say apart from numbers. */
  const worked = new Map<string, { item: ListItem; number: number }[]>();
  let workedCount = 0;
  let shownAtWork = '';
  /** The texts of those that can't be told from finished ones. */
  const similar = new Set<string>();
  /** The pages that have been left since a record was worked on in a list that changes its order. */
  let visited: { sig: string; items: readonly ListItem[] }[] = [];

  const placeOf = (known: KnownRecord | undefined) => (known ? list.indexOf(known) : -1);
  const open = () => page.filter(({ state }) => state === 'open' || state === 'new');
  const keepsNumbers = () => numbers.kept && !numbers.changed;
  const shownNow = () => page.map(({ item }) => `${item.id} ${item.text}`).join('\n');

  /** Whether finished records leave the list for good, as its number tells. */
  function leavesList(): boolean {
    const { first, now } = counts();
    return fates.gone > 0 && first - now >= workedCount;
  }

  /** Whether an item that isn't known by its text or place is a finished one; undefined if it can't be told. */
  function isFinished({ item, since }: KnownRecord): boolean | undefined {
    const { first, now } = counts();
    if (leavesList()) return false;
    if (first > 0 && workedCount >= Math.max(first, now) && 2 * (first - now) < workedCount) return true;
    // One that was worked on later stood in the list beside it.
    const namesakes = (worked.get(nameOf(item)) ?? []).filter(({ number }) => number <= since);
    const answers = namesakes.map(old => isAnother(old.item, item, begunAt));
    if (answers.includes(false)) return true;
    if (namesakes.length >= maxNamesakes) return undefined;
    // Numbers tell records apart where finished ones keep them or disappear, and where several records have the same name.
    const areOthers = keepsNumbers() || 2 * (first - now) >= workedCount || worked.size < workedCount || workedCount === 1;
    return areOthers || answers.every(Boolean) ? false : undefined;
  }

  /** How surely an item is a known record; 0 if it isn't. */
  function likeness({ item: old, state, fresh }: KnownRecord, item: ListItem): number {
    if (state === 'done' && !isNumbered(old) && leavesList()) return 0;
    if (isSameRecord(old, item)) return state === 'done' ? 10_000 : 10_100;
    if (isNumbered(old) || isAnother(old, item, begunAt)) return 0;
    if (keepsNumbers() && numbersOf(old) !== numbersOf(item)) return 0;
    const keepsName = keepsFirstOwnWord(old, item);
    if (!keepsName && fresh !== workedCount) return 0; // only the work on a record can change so much
    return (keepsName ? 20 : 1) + Math.floor(10 * similarityOf(old, item));
  }

  /** The known records that a page can show. One that the pager has brought comes after the last one. */
  function candidates(items: readonly ListItem[], isTurned: boolean): KnownRecord[] {
    const size = 4 * items.length;
    if (isTurned) return list.slice(placeOf(page.at(-1)) + 1).slice(0, size);
    const texts = new Set(items.map(({ text }) => text));
    const first = list.findIndex(({ item }) => texts.has(item.text));
    const isHere = first < 0 || page.some(({ item }) => texts.has(item.text));
    const from = isHere ? Math.min(...page.map(placeOf), list.length) : Math.max(0, first - items.length);
    return list.slice(from, from + size);
  }

  /** Whether the pager has added records to those that were shown. */
  const isAddedTo = (items: readonly ListItem[]) =>
    items.length > page.length && 2 * page.filter(({ item }, at) => item.text === items[at].text).length > page.length;

  /** The records of the page before with which a new one begins, since others have been added before them or behind them. */
  function pushedOn(items: readonly ListItem[]): KnownRecord[] {
    if (isAddedTo(items)) return page;
    const pushed = sharedEnd(records.items(), items);
    const { first, now } = counts();
    if (pushed === 0 || (first > 0 && now <= first)) return [];
    // Several records may say the same, too.
    const isSure = first > 0 || items.slice(0, pushed).every(isNumbered);
    if (!isSure && workedCount === 0) return [];
    if (!isSure) for (const { text = '' } of items.slice(0, pushed)) similar.add(text);
    return page.slice(-pushed);
  }

  /** The known record that each item is. `isNext`: a page whose records haven't been shown yet. */
  function recognize(items: readonly ListItem[], isTurned: boolean, isNext: boolean): (KnownRecord | undefined)[] {
    const [before, now] = [list.map(({ item }) => item), items].map(countTexts);
    /** Whether each item with a text has its like on the other side. */
    const isMatched = (text = '', own: Map<string, number>, other: Map<string, number>) => (other.get(text) ?? 0) >= (own.get(text) ?? 0);
    const likenessOf = (old: KnownRecord, item: ListItem) => {
      const areOthers = old.item.text !== item.text && (isMatched(old.item.text, before, now) || isMatched(item.text, now, before));
      return areOthers ? 0 : likeness(old, item);
    };
    const pushed = isTurned ? pushedOn(items) : [];
    // As long as nothing has been worked on, the next page holds other records, even if they say the same.
    if (isTurned && workedCount === 0) return items.map((_item, at) => pushed[at]);
    const pairs = [...pushed, ...align(candidates(items, isTurned), items.slice(pushed.length), likenessOf)];
    const end = pairs.findLastIndex((old, at) => old && isSameRecord(old.item, items[at]));
    // Behind the last that is surely known, a record can have moved up into the place of a finished one that resembles it.
    const someStay = pairs.some((old, at) => old?.fresh !== undefined && old.fresh !== workedCount && old.item.text === items[at].text);
    if (fates.gone > fates.changed || (fates.changed === 0 && someStay))
      for (let at = end + 1; at < pairs.length; at++) if (pairs[at]?.state === 'done') pairs[at] = undefined;

    const found = new Set(pairs);
    const gone = page.filter(old => old.state === 'done' && !found.has(old));
    for (const [at, item] of items.entries()) {
      if (pairs[at] || (isNext && (!isNumbered(item) || counts().first > 0))) continue;
      const isFree = (old: KnownRecord) => !found.has(old) && !(old.state === 'done' && leavesList());
      const moved = list.find(old => isFree(old) && isSameRecord(old.item, item) && !(isTurned && page.includes(old)));
      // What appears before known ones is no next record: it can be a finished one that has moved there.
      pairs[at] = moved ?? (at < end ? gone.find(old => isFree(old) && likeness(old, item) > 0) : undefined);
      found.add(pairs[at]);
    }
    return pairs;
  }

  /** Learns what becomes of finished records. */
  function learn(known: KnownRecord, item: ListItem) {
    const { state, item: old } = known;
    if (state !== 'done' || old.text === item.text) return;
    known.fresh = undefined;
    fates.changed++;
    numbers.changed ||= numbersOf(old) !== numbersOf(item);
  }

  const records = {
    /** Call with what the page shows. `isTurned`: the pager has been used since the last look. Returns the records that are new. */
    see(items: readonly ListItem[], isTurned = false): KnownRecord[] {
      const { first, now } = counts();
      const isNext = isTurned && !hasMoved && now <= first && !isAddedTo(items);
      const pairs = recognize(items, isTurned, isNext);
      const isElsewhere = !isTurned && turned > 0 && open().length > 0 && !pairs.some(Boolean);
      const begin = isTurned ? placeOf(page.at(-1)) + 1 : Math.min(...page.map(placeOf), list.length);
      let place = begin;
      /** No more can have moved up than have gone. */
      let room = isTurned || page.length === 0 ? items.length : page.filter(old => !pairs.includes(old)).length;
      const shown = items.map((item, at) => {
        let known = pairs[at];
        if (known) {
          learn(known, item);
          known.item = item;
          if (placeOf(known) < place && at > 0) {
            list.splice(placeOf(known), 1);
            list.splice(--place, 0, known);
            hasMoved = true;
          }
        } else {
          const next = pairs.slice(at).find(Boolean);
          const isBetween = next !== undefined && (!isTurned || placeOf(next) >= begin);
          // Others have added it, or it is a finished one that can't be recognized.
          const isAdded = isElsewhere || room === 0 || (isBetween && (first > 0 ? now > first : fates.gone === 0));
          room = Math.max(0, room - 1);
          const state = isAdded ? 'left' : isNext || workedCount === 0 ? 'open' : 'new';
          known = { item, index: item.index, number: ++numbered, state, since: workedCount };
          list.splice(isBetween ? placeOf(next) : place, 0, known);
        }
        place = placeOf(known) + 1;
        return known;
      });
      if (isTurned) {
        turned++;
        ofPage.clear();
      } else {
        hasMoved ||= page.some(old => shown.includes(old)) && (page.length !== shown.length || page.some((old, at) => old !== shown[at]));
        const end = Math.max(...shown.map(placeOf));
        fates.gone += page.filter(old => old.state === 'done' && !shown.includes(old) && placeOf(old) < end).length;
      }
      page = shown;
      if (records.isBack()) hasGoneBack = true;
      else for (const known of shown) ofPage.add(known);
      return shown.filter((_known, at) => !pairs[at]);
    },
    /** Call before the run's first page is seen. */
    startNumbers: () => void (numbered = 0),
    items: () => page.map(({ item }) => item),
    /** What the page shows that may have to be worked on. */
    open,
    isOpen: (item: ListItem) => open().some(known => known.item === item),
    /** The record that an item of the page is. */
    of: (item: ListItem) => page.find(known => known.item === item),
    isShown: (known: KnownRecord) => page.includes(known),
    /** Decides whether a record is to be worked on. */
    isWanted(known: KnownRecord): boolean {
      const isDone = known.state === 'new' && isFinished(known);
      if (isDone === undefined) similar.add(known.item.text ?? '');
      known.state = isDone === false ? 'open' : 'left';
      return isDone === false;
    },
    work(known: KnownRecord) {
      known.state = 'done';
      const { item } = known;
      workedCount++;
      known.fresh = workedCount;
      worked.set(nameOf(item), [...(worked.get(nameOf(item)) ?? []), { item, number: workedCount }]);
      similar.delete(item.text ?? '');
      shownAtWork = shownNow();
      if (hasMoved || hasGoneBack) visited = [];
    },
    leave: (known: KnownRecord) => void (known.state = 'left'),
    /** Whether an item may be a finished one, which has another status now. */
    seemsWorked: (item: ListItem) => [...worked.values()].some(items => items.some(old => isSameItem(old.item, item))),
    /** Whether the page shows anything else than when a record was worked on last. */
    hasReacted: () => shownNow() !== shownAtWork,
    /** Whether the site shows an earlier page again. */
    isBack: () => turned > 0 && open().length === 0 && page.some(known => !ofPage.has(known)),
    /** Call before the pager is used. */
    leavePage(sig: string) {
      numbers.kept ||= page.some(({ state, item }) => state === 'done' && numbersOf(item) !== '');
      for (const known of open()) known.state = 'left';
      visited.push({ sig, items: records.items() });
    },
    /** Whether the pager turns in a circle. */
    isVisited: (sig: string, items: readonly ListItem[]) => visited.some(one => one.sig === sig && sharesItem(one.items, items)),
    /** How many times the pager has been used. */
    turned: () => turned,
    similar: () => similar.size,
  };
  return records;
}
export type ListRecords = ReturnType<typeof createListRecords>;
