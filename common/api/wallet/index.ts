import { operation, type PageQuery } from '../contract';

const paged = ({ page = 1, pageSize = 20 }: PageQuery = {}) => ({ query: { page, pageSize } });

/** The user's earnings and their way to a bank account. Amounts are cents. */
export const walletTable = {
  getAccess: operation('GET /api/wallet/access'),
  getWallet: operation('GET /api/wallet'),
  getWalletSummary: operation('GET /api/wallet/summary'),
  getWalletEntries: operation('GET /api/wallet/entries', paged),
  getWalletWithdrawals: operation('GET /api/wallet/withdrawals', paged),
  getWalletBankAccounts: operation('GET /api/wallet/bank-accounts'),
  getSupportedBanks: operation('GET /api/wallet/supported-banks', (accountType: string) => ({ query: { accountType } })),
  createBankAccount: operation('POST /api/wallet/bank-accounts'),
  deleteBankAccount: operation('DELETE /api/wallet/bank-accounts/:id'),
  withdrawAll: operation('POST /api/wallet/withdrawals/full', (bankAccountId: string) => ({ body: { bankAccountId } })),
};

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
  /** Signed: 0 and above were added. */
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
