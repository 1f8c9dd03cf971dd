import { operation, type PageQuery } from '../contract';

export * from './wallet';

/** A member's computing credits; null is unlimited. */
export interface MemberQuota {
  period: 'daily' | 'total';
  quota: number | null;
  used: number;
  videoGenerationEnabled: boolean;
}

/** One change of the team's computing credits. */
export interface UserLedgerEntry {
  id: string;
  type: string;
  /** Signed: 0 or more means that credits were added. */
  amount: number | string;
  createdAt: string;
  applicationName?: string;
  displayTitle?: string;
  usageItem?: string;
  displayReason?: string;
  note?: string;
  operatorDisplayName?: string;
  operator?: { displayName?: string };
  operatorUserId?: string;
}

/** What a member uses of the team's computing credits. */
export const usageTable = {
  getMyQuota: operation('GET /api/me/quota').takes<undefined>().returns<MemberQuota>(),
  listUserLedger: operation('GET /api/enterprise/billing/user-ledger', ({ page, pageSize, month }: PageQuery & { month?: string }) => ({
    query: { page, pageSize, month },
  })).returns<{
    entries: UserLedgerEntry[];
    daySummary?: { day: string; added: number; deducted: number }[];
    page?: number;
    hasMore: boolean;
  }>(),
};
