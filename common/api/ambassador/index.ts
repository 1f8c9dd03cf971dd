/*
 * Pairs each ambassador endpoint's method and path, all under one base, with the types of its
 * parameters and result. Both listings take the page fields beside their own filter and return an
 * EndlessPage, so a caller pages on by `hasMore` and gets no total count from them. The member
 * kind goes in with the request and isn't repeated in the rows.
 */
import { operation, type PageQuery } from '../contract';

export interface AmbassadorRecord {
  level?: string;
  /** `active` while the ambassador may promote. */
  status: string;
  /**
   * The entry for a key and its `posterUrl` may each be missing, so a lookup has to allow for
   * both.
   */
  promotionAssets?: Record<string, { posterUrl?: string } | undefined>;
  generalPosterUrl?: string;
  canInviteCustomers: boolean;
  canInviteAgents: boolean;
}

export type AmbassadorMemberKind = 'members' | 'agents';

export interface AmbassadorMemberRow {
  id: string;
  name: string;
  avatarUrl?: string;
  remark?: string;
  createdAt?: string;
  status: string;
  /**
   * This count and the figures below may be absent, which is not the same as 0.
   */
  registeredCount?: number;
  paidCustomerCount?: number;
  rechargeCustomerCount?: number;
  planCustomerCount?: number;
  totalPaidAmountCents?: number;
}

export interface AmbassadorCustomer {
  id: string;
  enterpriseName?: string;
  contactName?: string;
  subjectType: string;
  createdAt: string;
  paidAmountCents: number;
}

/** Totals over a set of customers: those of one month, or all. */
export interface AmbassadorStatistics {
  registeredCount: number;
  paidCustomerCount: number;
  paidAmountCents: number;
}

interface EndlessPage<Item> {
  items: Item[];
  hasMore: boolean;
}

const base = '/api/enterprise/ambassador';

/** An ambassador's promotion codes, customers, members and agents. Amounts are cents. */
export const ambassadorTable = {
  getPromotionCode: operation(`GET ${base}/promotion-code`).takes<{ kind: string }>().returns<{ code: { imageDataUrl: string } }>(),
  getStatistics: operation(`GET ${base}/statistics`)
    .takes<{ month: string }>()
    .returns<{ month: AmbassadorStatistics; total: AmbassadorStatistics }>(),
  listCustomers: operation(`GET ${base}/customers`).takes<PageQuery & { month: string }>().returns<EndlessPage<AmbassadorCustomer>>(),
  listMembers: operation(`GET ${base}/members`)
    .takes<PageQuery & { kind: AmbassadorMemberKind }>()
    .returns<EndlessPage<AmbassadorMemberRow>>(),
  updateMember: operation(`PATCH ${base}/members/:id`)
    .takes<{ remark: string; status: string }>()
    .returns<{ member: AmbassadorMemberRow }>(),
};
