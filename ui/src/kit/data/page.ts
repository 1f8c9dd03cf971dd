import { ownId } from './names';

/** One page of a list, as every loader returns it. */
export interface Page<Item, Extra = unknown> {
  items: Item[];
  total?: number;
  hasMore?: boolean;
  /** Where the next page begins, for lists that are not paged by number. */
  next?: string;
  extra?: Extra;
}

interface Totals {
  total?: unknown;
  hasMore?: unknown;
}
const isTotals = (value: unknown): value is Totals => typeof value === 'object' && value !== null && !Array.isArray(value);

/** Reads a page from a server response: the rows from the named field, and the total from the top level, `pagination` or `data`. */
export function readPage<Answer, Field extends keyof Answer>(
  answer: Answer,
  field: Field,
): Page<Answer[Field] extends (infer Item)[] | null | undefined ? Item : never> {
  const places = [answer, (answer as { pagination?: unknown }).pagination, (answer as { data?: unknown }).data].filter(isTotals);
  const total = places.map(place => place.total).find(value => typeof value === 'number');
  const hasMore = places.map(place => place.hasMore).find(value => typeof value === 'boolean');
  const items = answer[field];
  return {
    items: Array.isArray(items) ? items : [],
    ...(total !== undefined && { total }),
    ...(hasMore !== undefined && { hasMore }),
  };
}

/**
 * Loads the next page of a list that is paged by number, after the records that are loaded. What has moved to earlier pages, because others deleted
 * records there, comes with it.
 */
export async function readNextPage<Item, Rest>(
  load: (page: number) => Promise<Rest & { items: Item[] }>,
  next: number,
  loaded: readonly Item[],
  idOf: (item: Item) => unknown = ownId,
): Promise<Rest & { items: Item[] }> {
  const known = new Set(loaded.map(idOf));
  const isKnown = (item: Item) => known.has(idOf(item));
  const answer = await load(next);
  let earlier: Item[] = [];
  for (let page = next - 1; page > 0; page--) {
    const { items } = await load(page);
    earlier = [...items, ...earlier];
    // What stands before a known record was loaded with it.
    if (items.length > 0 && isKnown(items[0])) break;
  }
  return { ...answer, items: [...earlier.filter(item => !isKnown(item)), ...answer.items] };
}

/** Loads the first pages again, as many as are shown. The result is the last page with the items of all. */
export async function readShownPages<Item, Answer extends { items: Item[]; hasMore?: boolean }>(
  load: (page: number) => Promise<Answer>,
  shown: number,
): Promise<Answer> {
  let answer = await load(1);
  for (let page = 2; page <= shown && answer.hasMore; page++) {
    const next = await load(page);
    answer = { ...next, items: [...answer.items, ...next.items] };
  }
  return answer;
}

/** Loads all pages in turn, or until `isEnough`. A list with neither a total nor `hasMore` is complete after the first page. */
export async function readAllPages<Item>(
  load: (page: number) => Promise<Page<Item>>,
  isEnough: (loaded: Item[]) => boolean = () => false,
): Promise<Item[]> {
  const all: Item[] = [];
  for (let page = 1; ; page++) {
    const { items, total, hasMore } = await load(page);
    all.push(...items);
    if (isEnough(items)) return all;
    // Reaching the total ends the list, even if the response says there is more.
    const more = total === undefined ? hasMore === true : all.length < total && hasMore !== false;
    if (!more || items.length === 0) return all;
  }
}

/**
 * The current state of a record whose server only lists it. Its last known `name` is searched for first, so that a long list isn't read to
 * its end.
 */
export async function findInList<Item extends { id: unknown }>(
  id: Item['id'],
  load: (page: number, keyword?: string) => Promise<Page<Item>>,
  name?: string,
): Promise<Item> {
  const isIt = (item: Item) => item.id === id;
  for (const keyword of name ? [name, undefined] : [undefined]) {
    const found = (
      await readAllPages(
        page => load(page, keyword),
        items => items.some(isIt),
      )
    ).find(isIt);
    if (found) return found;
  }
  throw new Error('这条记录已被删除');
}
