// Recognizes the records of a list while it changes: finished ones disappear or say something else, others move up, and pages draw them anew.
//
// On its page, a record is the item with its text, or else the one with most of the words that only it had (`placeOfItem`). Items that say the same
// are told apart by their order. Anywhere in the list, it is known by its whole text or by its number (`isSameRecord`). One without a number may come
// again with other dates or amounts: then only its dates can tell whether it is another record (`isAnother`).
import type { ListItem, ListSelector } from './pageOperations';

/** An item as the page shows it now. */
export interface ShownItem {
  /** Identifies the element until its document is replaced. */
  id: string;
  text: string;
}

const wordPattern = /\p{Script=Han}+|[A-Za-z\d]+(?:[./:_-][A-Za-z\d]+)*/gu;

/** The words of a text; Chinese has no blanks between words, so each pair of characters counts as one. */
function wordsOf(text = ''): Set<string> {
  const words = new Set<string>();
  for (const [run] of text.matchAll(wordPattern)) {
    if (run.length < 3 || /^[A-Za-z\d]/.test(run)) words.add(run);
    else for (let at = 0; at < run.length - 1; at++) words.add(run.slice(at, at + 2));
  }
  return words;
}

const rowNumber = /^(\d+)(?=\D)/;
/** Whether the texts of a list begin with the numbers of their rows, and say more. */
export function areCounted(texts: readonly string[]): boolean {
  const numbers = texts.map(text => Number(rowNumber.exec(text)?.[1]));
  return new Set(texts.map(withoutRowNumber)).size > 1 && numbers.every((number, at) => number === numbers[0] + at);
}
export const withoutRowNumber = (text: string) => text.replace(rowNumber, '').trim();

/** A time, such as one that is left: 2 天 03:04:05, 4 分 59 秒. Its parts can stand in elements of their own. That of a date is none. */
const clock =
  /(?<!\d|\d\s*:\s*|\d(?:[-/月]|\.\d{1,2}\.)\d{1,2}日?[ T]*)(?:\d+\s*(?:天|小?时|分钟?)\s*)*(?:\d+(?:\s*:\s*\d{1,2}){1,2}|\d+\s*秒)/g;
export const withoutClocks = (text: string) => text.replace(clock, '');
/** What an item, or a list, says itself: not the time, where that runs. */
export const lastingText = ({ hasClock }: ListSelector, text: string) => (hasClock ? withoutClocks(text) : text);

/** The times of a text, in seconds. */
export const timesOf = (text: string): number[] =>
  (text.match(clock) ?? []).map(time => {
    const days = Number(/(\d+)\s*天/.exec(time)?.[1] ?? 0);
    const parts = time.replace(/.*天/, '').match(/\d+/g) ?? [];
    return parts.reduce((sum, part) => 60 * sum + Number(part), 0) + 86_400 * days;
  });
/** A text with a number in place of its times, which still counts as a time. */
export function numberTimes(text: string, number: number): string {
  let isFirst = true;
  return text.replace(clock, () => {
    const time = `${isFirst ? number : 0}:00`;
    isFirst = false;
    return time;
  });
}

/** What is needed to find each item of a list again. */
export function rememberItems(over: ListSelector, items: readonly ShownItem[]): ListItem[] {
  const texts = items.map(({ text }) => lastingText(over, text));
  const words = texts.map(wordsOf);
  const frequency = new Map<string, number>();
  for (const word of words.flatMap(own => [...own])) frequency.set(word, (frequency.get(word) ?? 0) + 1);
  const twins = new Map<string, number>();
  return items
    .map(({ id, text }, index) => {
      const rank = twins.get(texts[index]) ?? 0;
      twins.set(texts[index], rank + 1);
      return { over, index, id, text, rank, count: items.length, ownWords: [...words[index]].filter(word => frequency.get(word) === 1) };
    })
    .map(item => ({ ...item, twins: twins.get(texts[item.index]) ?? 1 }));
}

/** Whether an item that is shown now is a known one, possibly with another status or drawn anew. */
export function isSameItem({ id, text, ownWords = [] }: ListItem, now: { id?: string; text?: string }): boolean {
  if (now.text === text) return true;
  if (ownWords.length === 0) return now.id === id;
  const words = wordsOf(now.text);
  return 2 * ownWords.filter(word => words.has(word)).length >= ownWords.length;
}

/** Whether an item has the first word that only the known one had. What identifies a record comes before its state. */
export const keepsFirstOwnWord = ({ ownWords = [] }: ListItem, now: { text?: string }) =>
  ownWords.length > 0 && wordsOf(now.text).has(ownWords[0]);

/** How much of the words of two items is the same, from 0 to 1. */
export function similarityOf(one: { text?: string }, other: { text?: string }): number {
  const [words, others] = [wordsOf(one.text), wordsOf(other.text)];
  return [...words].filter(word => others.has(word)).length / Math.max(words.size, others.size, 1);
}

/** Identifies an order, a person or a telephone; dates, times and amounts may change with the work on a row. */
const isCode = (word: string) => /^(?=.*\d)(?=.*[A-Za-z]).{4,}$|^\d{6,}$/.test(word);

/** Whether a word is the number of a record, and not a person's telephone, a size or a date. */
const isRecordNumber = (word: string) => /^(?=.*[A-Za-z])(?=(.*\d){4}).*$|^\d{12,}$/.test(word);

const recordNumbers = new WeakMap<ListItem, string[]>();
/** An item's numbers that no other item of its page has. They are kept, since a loop compares each item with thousands of finished ones. */
function recordNumbersOf(item: ListItem): string[] {
  let numbers = recordNumbers.get(item);
  if (!numbers) recordNumbers.set(item, (numbers = (item.ownWords ?? []).filter(isRecordNumber)));
  return numbers;
}

/** Whether an item has a number that no other item of its page has. */
export const isNumbered = (item: ListItem) => recordNumbersOf(item).length > 0;

/** Whether an item is certainly a known one, wherever the list shows it now: it says the same, or bears its number. */
export function isSameRecord(item: ListItem, now: { text?: string }): boolean {
  if (now.text === item.text) return true;
  const numbers = recordNumbersOf(item);
  if (numbers.length === 0 || !numbers.every(number => now.text?.includes(number))) return false;
  const words = wordsOf(now.text); // a number can also be part of a longer one
  return numbers.every(number => words.has(number));
}

/** What an item says apart from dates, times and amounts. A number at its beginning counts. */
export const nameOf = ({ text }: { text?: string }) =>
  [...wordsOf(text)].filter((word, at) => at === 0 || isCode(word) || /[^\d./:_-]/.test(word)).join(' ');

/** A date that says its year or its month, with its time of day. */
const momentPattern =
  /(?:(\d{4})[-/.年]|(?=\d{1,2}月|\d{2}-\d{2} \d{2}:))(\d{1,2})[-/.月](\d{1,2})日?(?:[ T]*(\d{1,2}):(\d{2})(?::\d{2})?)?/g;
/** By which clocks may differ. */
const toleranceMs = 5 * 60_000;

/** The dates of a text as points in time; one without a time of day lasts until midnight. */
function momentsOf(text: string, thisYear: number): Map<string, number> {
  const moments = [...text.matchAll(momentPattern)];
  return new Map(
    moments.map(([moment, year, month, day, hour = 23, minute = 59]) => [
      moment,
      new Date(Number(year ?? thisYear), Number(month) - 1, Number(day), Number(hour), Number(minute)).getTime(),
    ]),
  );
}

/**
 * Whether an item is another one than a finished one, from which it differs in numbers; undefined if they don't tell. What was done since `begunAt` can
 * have given a finished one the time of that, but no earlier date.
 */
export function isAnother({ text: old = '' }: ListItem, { text = '' }: { text?: string }, begunAt: number): boolean | undefined {
  const now = Date.now();
  const known = momentsOf(old, new Date(now).getFullYear());
  const added = [...momentsOf(text, new Date(now).getFullYear())].flatMap(([moment, at]) => (known.has(moment) ? [] : [at]));
  if (added.some(at => at < begunAt - toleranceMs)) return true;
  const differsInMore = old.replace(momentPattern, '') !== text.replace(momentPattern, '');
  return differsInMore || added.some(at => at > now + toleranceMs) ? undefined : false;
}

/** All digits of an item. A finished one that is shown again with the same has kept its dates and amounts. */
export const numbersOf = ({ text = '' }: { text?: string }) => (text.match(/\d+/g) ?? []).join(' ');

/** Whether an item that resembles a known one lacks a number that is only the known one's, and so is another, such as somebody's next order. */
function hasOtherCode({ text, ownWords = [] }: ListItem, now: { text?: string }): boolean {
  const words = wordsOf(now.text);
  return now.text !== text && ownWords.some(word => isCode(word) && !words.has(word));
}

/** Where a known item stands in the list now; -1 if it has disappeared. */
export function placeOfItem(known: ListItem, items: readonly { id?: string; text?: string }[]): number {
  const item = { ...known, text: lastingText(known.over, known.text ?? '') };
  const { over, id, text, index, count, rank = 0, twins = 1, ownWords = [] } = item;
  const shown = items.map(now => ({ id: now.id, text: lastingText(over, now.text ?? '') }));
  const same = shown.findIndex(now => now.id === id && now.text === text);
  const alike = [...shown.keys()].filter(at => shown[at].text === text);
  // Once finished items have gone, some pages use their elements for the next ones.
  const isUsedAgain = same === index && shown.length < (count ?? 0) && alike.length < twins;
  if (same >= 0 && !isUsedAgain) return same;
  // Items that look alike can only be told apart by their order.
  if (ownWords.length === 0 && shown.length === count && (twins > 1 || alike.length === 0)) return index;
  if (alike.length > 0) return alike[Math.max(0, rank - Math.max(0, twins - alike.length))];
  const changed = [...shown.keys()].filter(at => isSameItem(item, shown[at]) && !hasOtherCode(item, shown[at]));
  return changed.find(at => shown[at].id === id) ?? changed[0] ?? -1;
}

/** Whether two pages of a list have an item in common, by its whole text. */
export function sharesItem(one: readonly ListItem[], other: readonly ListItem[]): boolean {
  const texts = new Set(one.map(({ text }) => text));
  return other.some(({ text }) => texts.has(text));
}

/** How many of the last known items a list begins with. */
export function sharedEnd(known: readonly ListItem[], now: readonly ListItem[]): number {
  let shared = Math.min(known.length, now.length);
  while (shared > 0 && !known.slice(-shared).every(({ text }, at) => text === now[at].text)) shared--;
  return shared;
}

/** The items after the last known one. A list may show the known ones still, some of them, or none. */
export function itemsBelow(known: readonly ListItem[], now: readonly ListItem[]): ListItem[] {
  const shared = sharedEnd(known, now);
  return shared > 0 ? now.slice(shared) : now.filter(item => !sharesItem(known, [item]));
}
