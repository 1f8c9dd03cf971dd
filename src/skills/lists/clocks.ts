import { numberTimes, type ShownItem, timesOf, withoutClocks } from '../../../common/skill/listItems';

/** The times that run in an item, in seconds. */
interface Times {
  times: number[];
  /** When each ends or has begun. */
  moments: number[];
}
interface TimedItem {
  number: number;
  first: Times;
  last: Times;
}

/** By which a time that runs may seem to be off, in seconds: pages show whole ones, and may be late. */
const tolerance = 2;

const difference = (ones: readonly number[], others: readonly number[]) => Math.max(...ones.map((one, at) => Math.abs(one - others[at])));

/** How far times are from what a known item can show by now. A busy page shows its times late, and those that it has just shown may have stopped. */
function distance({ first, last }: TimedItem, { times, moments }: Times, isOnPage: boolean): number {
  const ifStopped = isOnPage ? difference(times, last.times) + 1 : Infinity;
  return Math.min(difference(moments, first.moments), difference(moments, last.moments), ifStopped);
}

/** Tells items that say the same apart by their times, though these run: in place of its times, each item gets a number that it keeps. */
export function createListClocks() {
  /** Which of an item's times run: down (-1) or up (1). */
  const running = new Map<number, number>();
  const known = new Map<string, TimedItem[]>();
  let count = 0;
  let onPage = new Set<TimedItem>();
  return {
    run: () => running.size > 0,
    /** Call with an item's text, and with that of a moment before. */
    compare(before: string, text: string) {
      if (withoutClocks(before) !== withoutClocks(text)) return;
      const old = timesOf(before);
      for (const [place, time] of timesOf(text).entries()) {
        const change = time - old[place];
        if (change !== 0 && Math.abs(change) <= 2 * tolerance) running.set(place, Math.sign(change));
      }
    },
    /** Call with all that the page shows, and when it does. */
    tellApart(items: readonly ShownItem[], at: number): ShownItem[] {
      const seen = new Set<TimedItem>();
      const shown = items.map(({ id, text }) => {
        const all = timesOf(text);
        const places = [...running].filter(([place]) => place < all.length);
        if (places.length === 0) return { id, text };
        const now = {
          times: places.map(([place]) => all[place]),
          moments: places.map(([place, direction]) => all[place] - (direction * at) / 1000),
        };
        const name = [withoutClocks(text), ...all.filter((_time, place) => !running.has(place))].join('\n');
        const alike = known.get(name) ?? [];
        known.set(name, alike);
        // Only items that show nearly the same at once share their number: they are told apart by their order.
        const farFrom = (one: TimedItem) =>
          !seen.has(one) ? distance(one, now, onPage.has(one)) : difference(one.last.times, now.times) <= tolerance ? 0 : Infinity;
        const [nearest] = alike
          .map(one => ({ one, far: farFrom(one) }))
          .filter(({ far }) => far <= tolerance)
          .sort((one, other) => one.far - other.far);
        const item = nearest?.one ?? { number: ++count, first: now, last: now };
        if (!nearest) alike.push(item);
        item.last = now;
        seen.add(item);
        return { id, text: numberTimes(text, item.number) };
      });
      onPage = seen;
      return shown;
    },
  };
}
