/** One page of a list, as every loader answers it. */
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

/** Reads a page from a server's answer: rows in the named field, the total beside them, in `pagination` or in `data`. */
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

/** Every page one after another. A list that names neither a total nor further pages is complete with the first. */
export async function readAllPages<Item>(load: (page: number) => Promise<Page<Item>>): Promise<Item[]> {
  const all: Item[] = [];
  for (let page = 1; ; page++) {
    const { items, total, hasMore } = await load(page);
    all.push(...items);
    // A total that is reached ends the list, also when the answer promises more.
    const more = total === undefined ? hasMore === true : all.length < total && hasMore !== false;
    if (!more || items.length === 0) return all;
  }
}
