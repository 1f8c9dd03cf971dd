/*
 * Keeps a user's income, withdrawals and bank cards, and works out balances and statuses whenever
 * they are read. Requests identify the user first, then read that user's own rows. A withdrawal
 * writes two records, the withdrawal itself and a negative entry that takes the amount out of the
 * balance. Status is not stored, so commissions become available and transfers become paid by the
 * passing of time, without a job that updates them.
 */
import { type BankAccount, isCardNumber, type WalletEntry, type WalletWithdrawal, walletTable } from '../../../../common/api/wallet';
import { company } from '../../company';
import { teamSeeds } from '../../companySeed';
import { type Area, type Call, Refusal } from '../../kit';
import { pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { entryOf, type StoredEntry, type StoredWithdrawal, seedAccounts, seedEntries, seedWithdrawals, supportedBanks } from './seed';

type User = { id: string };

/**
 * Ten minutes, after which a withdrawal reads as paid.
 */
const transferMs = 10 * 60_000;

/** A wallet belongs to the user, not to a team. Its balance is the sum of its entries; commissions settle and withdrawals are paid after a fixed time. */
export const wallet: Area = kit => {
  const people = company(kit);
  const userOf = (call: Pick<Call, 'token'>): User => people.caller(call).user;
  // Sample rows go to the owner of the first seeded team; other users start with an empty wallet.
  const isSeededOwner = (user: User) =>
    people.members.some(member => member.userId === user.id && member.enterpriseId === teamSeeds[0].id && member.role === 'owner');
  // The user is passed where `teamRecords` usually gets a team, which makes the records personal:
  // switching teams doesn't change the wallet.
  const userRecords = <Row extends { id: string }>(name: string, title: string, seed: () => Row[]) =>
    teamRecords<Row>(kit, name, title, { start: user => (isSeededOwner(user) ? seed() : []) });
  const entries = userRecords('wallet-entries', '收支记录', seedEntries);
  const withdrawals = userRecords('wallet-withdrawals', '提现记录', seedWithdrawals);
  const accounts = userRecords<BankAccount>('wallet-bank-accounts', '银行卡', seedAccounts);

  // Entries pass through `toEntry` first because the filters may ask for a status, which stored
  // entries lack.
  const sum = (user: User, counts: (entry: WalletEntry) => boolean) =>
    entries
      .all(user)
      .map(toEntry)
      .filter(counts)
      .reduce((cents, entry) => cents + entry.amountCents, 0);
  // Withdrawal entries are negative and count as settled at once, so earlier withdrawals are
  // already deducted. The seeds give 148,000 + 120,000 + 120,000 - 120,000 = 268,000 cents.
  const withdrawable = (user: User) => sum(user, entry => entry.status === 'settled');

  kit.serve(walletTable, {
    getAccess: call => ({ access: { canWithdraw: entries.all(userOf(call)).length > 0 } }),
    getWallet(call) {
      const user = userOf(call);
      return { wallet: { withdrawableCents: withdrawable(user), pendingCents: sum(user, entry => entry.status === 'pending') } };
    },
    getWalletSummary(call) {
      // Withdrawals sum to a negative number, but the summary shows both totals as positive.
      // Commissions that are still pending count as income here.
      const total = (type: WalletEntry['type']) => Math.abs(sum(userOf(call), entry => entry.type === type));
      return { summary: { totalIncomeCents: total('commission'), totalWithdrawnCents: total('withdrawal') } };
    },
    getWalletEntries: call => pageOf(entries.all(userOf(call)).map(toEntry), call),
    getWalletWithdrawals: call => pageOf(withdrawals.all(userOf(call)).map(toWithdrawal), call),
    getWalletBankAccounts: call => ({ accounts: accounts.all(userOf(call)) }),
    getSupportedBanks(call) {
      userOf(call);
      return { banks: banksFor(call.filters.accountType) };
    },
    createBankAccount(call) {
      const user = userOf(call);
      const { accountType, supportedBankId, accountHolder, bankBranch, cardNumber } = call.body ?? {};
      // The bank must support the chosen account type: `psbc` is found for a personal account but
      // not for a corporate one.
      const bank = banksFor(accountType).find(entry => entry.id === supportedBankId);
      if (!bank || !accountHolder?.trim() || !bankBranch?.trim() || !isCardNumber(String(cardNumber)))
        throw new Refusal(400, '请完整填写正确的银行卡信息', 'INVALID');
      // The full card number goes no further than this line; the record keeps its last four
      // digits.
      const details = { accountType, supportedBankId, accountHolder, bankBranch, cardLastFour: String(cardNumber).slice(-4) };
      // The branch and the account type don't distinguish cards, so the same card with another
      // branch is a duplicate.
      const isSameCard = (card: BankAccount) =>
        card.supportedBankId === bank.id && card.accountHolder === accountHolder && card.cardLastFour === details.cardLastFour;
      if (accounts.all(user).some(isSameCard)) throw new Refusal(409, '该银行卡已添加', 'DUPLICATE_CARD');
      return { account: accounts.add(user, { ...details, bankName: bank.bankName, bankLogoUrl: bank.logoUrl }) };
    },
    deleteBankAccount(call) {
      accounts.remove(userOf(call), call.params.id);
      return {};
    },
    withdrawAll(call) {
      const user = userOf(call);
      // Looked up in the user's own cards, so another user's card id is refused before the balance
      // matters.
      const { bankName, accountHolder, cardLastFour } = accounts.find(user, call.body?.bankAccountId);
      const amountCents = withdrawable(user);
      if (amountCents <= 0) throw new Refusal(409, '暂无可提现余额', 'NOTHING_TO_WITHDRAW');
      const withdrawal = withdrawals.add(user, { amountCents, bankName, accountHolder, cardLastFour, createdAt: new Date().toISOString() });
      // This entry brings the withdrawable balance to zero. Nothing is awaited between reading the
      // balance and booking it, so another request can't withdraw the same money in between.
      entries.add(user, entryOf(withdrawal));
      return { withdrawal: toWithdrawal(withdrawal) };
    },
  });
};

const banksFor = (accountType = '') =>
  supportedBanks.filter(bank => bank.accountTypes.includes(accountType)).map(({ accountTypes: _types, ...bank }) => bank);

/**
 * A commission is pending until `settlesAt`, and settled from that very millisecond on.
 * Withdrawals don't wait.
 */
function toEntry(entry: StoredEntry): WalletEntry {
  return { ...entry, status: entry.type === 'commission' && Date.parse(entry.settlesAt) > Date.now() ? 'pending' : 'settled' };
}

function toWithdrawal(withdrawal: StoredWithdrawal): WalletWithdrawal {
  // A withdrawal created at 10:00 is processing until 10:10 and paid from then on, with 10:10 as
  // its payment time.
  const paidAt = new Date(Date.parse(withdrawal.createdAt) + transferMs);
  return paidAt.getTime() > Date.now()
    ? { ...withdrawal, status: 'processing' }
    : { ...withdrawal, status: 'paid', paidAt: paidAt.toISOString() };
}
