/*
 * Describes the user's wallet: balances, entries, withdrawals and the bank accounts that money
 * goes to. A withdrawal needs a saved account first, because `withdrawAll` sends only its id and
 * no amount. The lists of entries and withdrawals share `paged`, which fills in the page and its
 * size.
 */
import { type ItemPage, operation, type PageQuery } from '../contract';

export interface Wallet {
  withdrawableCents: number;
  /** Earned, but not settled yet. */
  pendingCents: number;
}

/**
 * Takes unchecked values: `'1200'` and undefined give 1200. `Number` keeps two strings from being
 * joined, and `|| 0` keeps one absent figure from turning the total into `NaN`.
 */
export const walletTotalCents = ({ withdrawableCents, pendingCents }: { [Figure in keyof Wallet]?: unknown }): number =>
  (Number(withdrawableCents) || 0) + (Number(pendingCents) || 0);

export interface WalletSummary {
  totalIncomeCents: number;
  totalWithdrawnCents: number;
}

export interface WalletEntry {
  id: string;
  title: string;
  type: 'commission' | 'withdrawal';
  /** Negative when money left the wallet. */
  amountCents: number;
  status: 'pending' | 'settled';
  createdAt: string;
  settlesAt: string;
}

export interface WalletWithdrawal {
  id: string;
  amountCents: number;
  bankName: string;
  accountHolder: string;
  cardLastFour: string;
  status: 'processing' | 'paid';
  createdAt: string;
  paidAt?: string;
}

export interface SupportedBank {
  id: string;
  bankName: string;
  logoUrl?: string;
}

export interface BankAccountForm {
  /** `personal` or `corporate`. */
  accountType: string;
  /**
   * An id from `getSupportedBanks`, which is asked for one account type, so load the banks again
   * when the type changes.
   */
  supportedBankId: string;
  accountHolder: string;
  bankBranch: string;
  cardNumber: string;
}

/** A saved card. The server never returns its full number. */
export interface BankAccount extends Omit<BankAccountForm, 'cardNumber'> {
  id: string;
  bankName: string;
  bankLogoUrl?: string;
  cardLastFour: string;
}

/**
 * Digits only, 10 to 30 of them. Spaces between groups make it fail, so remove them first; no
 * check digit is verified.
 */
export const isCardNumber = (text: string) => /^\d{10,30}$/.test(text);

/**
 * The defaults replace undefined only: no argument gives page 1 with 20 rows, and `{ page: 3 }`
 * keeps the 20.
 */
const paged = ({ page = 1, pageSize = 20 }: PageQuery = {}) => ({ query: { page, pageSize } });

/** The user's earnings, withdrawals and bank accounts. Amounts are cents. */
export const walletTable = {
  getAccess: operation('GET /api/wallet/access').takes<undefined>().returns<{ access: { canWithdraw: boolean } }>(),
  getWallet: operation('GET /api/wallet').takes<undefined>().returns<{ wallet: Wallet }>(),
  getWalletSummary: operation('GET /api/wallet/summary').takes<undefined>().returns<{ summary: WalletSummary }>(),
  getWalletEntries: operation('GET /api/wallet/entries', paged).returns<ItemPage<WalletEntry>>(),
  getWalletWithdrawals: operation('GET /api/wallet/withdrawals', paged).returns<ItemPage<WalletWithdrawal>>(),
  getWalletBankAccounts: operation('GET /api/wallet/bank-accounts').takes<undefined>().returns<{ accounts: BankAccount[] }>(),
  getSupportedBanks: operation('GET /api/wallet/supported-banks', (accountType: string) => ({ query: { accountType } })).returns<{
    banks: SupportedBank[];
  }>(),
  createBankAccount: operation('POST /api/wallet/bank-accounts').takes<BankAccountForm>().keyed().returns<{ account: BankAccount }>(),
  deleteBankAccount: operation('DELETE /api/wallet/bank-accounts/:id').takes<undefined>().returns<object>(),
  withdrawAll: operation('POST /api/wallet/withdrawals/full', (bankAccountId: string) => ({ body: { bankAccountId } }))
    .keyed()
    .returns<{ withdrawal: WalletWithdrawal }>(),
};
