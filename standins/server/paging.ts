import type { ItemPage, Pagination } from '../../common/api/contract';

type Asked = { query: URLSearchParams };

function ask({ query }: Asked, name: string, otherwise: number, max: number): number {
  const value = Math.floor(Number(query.get(name)));
  return value >= 1 ? Math.min(value, max) : otherwise;
}

/** The slice of a list selected by `page` and `pageSize`, with the paging fields of all response formats. */
export function pageOf<Item>(items: Item[], call: Asked, size = 20): ItemPage<Item> & { page: number; pagination: Pagination } {
  const page = ask(call, 'page', 1, 1e6);
  const pageSize = ask(call, 'pageSize', size, 500);
  const total = items.length;
  const totalPages = Math.max(1, Math.ceil(total / pageSize));
  const pagination = { page, pageSize, total, totalPages, hasMore: page < totalPages };
  return { items: items.slice((page - 1) * pageSize, page * pageSize), total, page, pagination };
}

/** Whether one of the texts contains the search text, ignoring case; an empty search matches everything. */
export function matches(typed: string | null | undefined, ...texts: unknown[]): boolean {
  const wanted = typed?.trim().toLowerCase();
  return !wanted || texts.some(text => typeof text === 'string' && text.toLowerCase().includes(wanted));
}
