/*
 * Provides the sample wallet and the conversion of a withdrawal into a wallet entry. The sample
 * rows are dated relative to today, so that one commission is still pending while the others have
 * settled. The entry of the sample withdrawal is built by the same `entryOf` that real withdrawals
 * use, which keeps the two records in agreement.
 */
import type { BankAccount, SupportedBank, WalletEntry, WalletWithdrawal } from '../../../../common/api/wallet';
import { officeTime } from '../../officeTime';

/**
 * Without the status, which depends on the time of reading.
 */
export type StoredEntry = Omit<WalletEntry, 'status'>;
export type StoredWithdrawal = Omit<WalletWithdrawal, 'status' | 'paidAt'>;

export const supportedBanks: (SupportedBank & { accountTypes: string[] })[] = [
  { id: 'icbc', bankName: '中国工商银行', accountTypes: ['personal', 'corporate'] },
  { id: 'ccb', bankName: '中国建设银行', accountTypes: ['personal', 'corporate'] },
  { id: 'cmb', bankName: '招商银行', accountTypes: ['personal', 'corporate'] },
  { id: 'psbc', bankName: '中国邮政储蓄银行', accountTypes: ['personal'] },
];

const settlingDays = 7;
const card = { bankName: '招商银行', accountHolder: '林晓', cardLastFour: '6688' };

/**
 * A commission from 12 days ago settled 5 days ago; one from today stays pending for 7 days. The
 * id contains the day count, so two sample commissions need different days.
 */
const commission = (customer: string, amountCents: number, days: number): StoredEntry => ({
  id: `commission-${days}`,
  title: `${customer}的推广佣金`,
  type: 'commission',
  amountCents,
  createdAt: officeTime(days),
  settlesAt: new Date(Date.parse(officeTime(days)) + settlingDays * 86_400_000).toISOString(),
});

/** The wallet entry that records a withdrawal. */
export const entryOf = ({ amountCents, bankName, cardLastFour, createdAt }: Omit<StoredWithdrawal, 'id'>): Omit<StoredEntry, 'id'> => ({
  title: `提现至${bankName}（${cardLastFour}）`,
  type: 'withdrawal',
  amountCents: -amountCents,
  createdAt,
  settlesAt: createdAt,
});

export const seedAccounts = (): BankAccount[] => [
  { ...card, id: 'card-1', accountType: 'personal', supportedBankId: 'cmb', bankBranch: '杭州西湖支行' },
];
export const seedWithdrawals = (): StoredWithdrawal[] => [{ ...card, id: 'withdrawal-1', amountCents: 120_000, createdAt: officeTime(30) }];
/**
 * The amounts add up to 388,000 cents of settled commissions, 45,000 pending and 120,000
 * withdrawn.
 */
export const seedEntries = (): StoredEntry[] => [
  commission('云栖茶舍', 45_000, 0),
  commission('安吉白茶合作社', 148_000, 12),
  commission('半山咖啡', 120_000, 24),
  { ...entryOf(seedWithdrawals()[0]), id: 'entry-withdrawal-1' },
  commission('清河坊糕点', 120_000, 45),
];
