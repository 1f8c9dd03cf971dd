import type { PageQuery } from '../contract';

export const base = '/api/enterprise/supply-chain';

export interface ListQuery extends PageQuery {
  keyword?: string;
  status?: string;
}

export interface OneItem<Item> {
  item: Item;
}

/** Request packing for an action without content: sends `{}`, never an empty body. */
export const withoutContent = (id: string) => ({ path: { id }, body: {} });
export const withReason = (id: string, reason: string) => ({ path: { id }, body: { reason } });
