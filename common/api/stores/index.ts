import { type ItemPage, operation, type PageQuery } from '../contract';

export type StoreStatus = 'open' | 'paused' | 'closed';

/** One row of a store's balance check. */
export interface StoreBalanceRequirement {
  code: string;
  label: string;
  /** `sufficient`, `insufficient`, or any other value when the balance is unknown. */
  status?: string;
  balanceAmount?: number;
  requiredAmount?: number;
}

export interface StoreFields {
  storeName: string;
  avatarUrl: string;
  storeStatus: StoreStatus;
}

export interface StoreRecord extends StoreFields {
  id: string;
  platformName: string;
  finance: { currencyCode: string; balanceRequirements: StoreBalanceRequirement[] };
}

export const storesTable = {
  /** `manageable`: the caller may change stores. */
  listStores: operation('GET /api/enterprise/stores').takes<PageQuery>().returns<ItemPage<StoreRecord> & { manageable: boolean }>(),
  getStore: operation('GET /api/enterprise/stores/:id').takes<undefined>().returns<StoreRecord>(),
  updateStore: operation('PATCH /api/enterprise/stores/:id').takes<StoreFields>().returns<StoreRecord>(),
};
