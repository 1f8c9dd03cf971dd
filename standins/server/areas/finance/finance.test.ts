/*
 * Tests the finance server through its client, with real bookings, settlements and grants. Apart
 * from the test of `draftsIn`, which needs no server, each test opens at least one of its own, so
 * that no bookings carry over. Refusals are mostly matched by status and code. Sums are compared
 * as whole fen or as decimal text, so that floating-point error neither hides a difference nor
 * makes one up.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { financeAccessTable } from '../../../../common/api/finance';
import { RequestKey } from '../../../../common/api/requestKey';
import { subtract, sumOf } from '../../../../common/decimal';
import { openServer } from '../../../../tests/support/server';
import { draftsIn } from './reading';
import { accountSeeds, companySeeds, partnerSeeds, subjectSeeds } from './seed';

/**
 * Matches an error by the status and code of its `answer`, whatever its message says.
 */
const refusal = (status: number, code: string) => expect.objectContaining({ answer: expect.objectContaining({ status, code }) });
/**
 * 100.1 has no exact binary form, which makes it a fit amount for checks to the fen.
 */
const entry = { entryType: 'receivable' as const, amount: 100.1, entryDate: '2026-03-07', accountId: 1, voucherUrls: [] };

test('an entry is booked once for one key, and an unknown partner is created', async () => {
  // This member has no seeded grant, so the refusal comes from access and not from the body, which
  // is valid.
  const { bookkeeping } = (await openServer()).signedIn('潘晓彤');
  await expect(bookkeeping.createEntry(entry)).rejects.toEqual(refusal(403, 'FORBIDDEN'));

  const owner = (await openServer()).signedIn('林晓').bookkeeping;
  const body = { ...entry, counterpartyName: '新客户' };
  const key = new RequestKey('k');
  // Both calls start together with one key, as when a client repeats a request whose answer it has
  // lost. Equal answers and a total of 1 show that one entry was stored.
  const [first, second] = await Promise.all([owner.createEntry(body, key), owner.createEntry(body, key)]);
  expect(first).toEqual(second);
  expect((await owner.listLedgerEntries({ counterparty: '新客户' })).data).toMatchObject({ total: 1, list: [{ entryTypeLabel: '应收' }] });
  expect((await owner.getOptions()).data.partners.filter(partner => partner.name === '新客户')).toHaveLength(1);
  // Sent without the key, so it is judged as a new request.
  await expect(owner.createEntry({ ...body, amount: 0 })).rejects.toEqual(refusal(400, 'INVALID_AMOUNT'));
});

test('a settlement books the money to the fen, stays settled, and can be reversed', async () => {
  const { bookkeeping, finance } = (await openServer()).signedIn('林晓');
  const { data: document } = await bookkeeping.createEntry({ ...entry, counterpartyName: '西子大酒店' });
  // Seeded entries count in the balances too, so the test compares the change and not the totals.
  const before = (await bookkeeping.getAccountBalanceReport()).data;
  const settlement = {
    sourceType: 'accrual' as const,
    sourceId: document.id,
    settleDate: '2026-03-08',
    accountId: 1,
    subjectCode: '',
    remark: '',
  };
  // One fen above the open 100.10. The refusal must change nothing, or the two parts below would
  // no longer fit.
  await expect(finance.createSettlement({ ...settlement, settleAmount: 100.11 })).rejects.toEqual(refusal(409, 'ABOVE_OPEN_AMOUNT'));
  // 33.37 and 66.73 make 100.10, so the two parts close the document to the fen.
  await finance.createSettlement({ ...settlement, settleAmount: 33.37 });
  const { data: last } = await finance.createSettlement({ ...settlement, settleAmount: 66.73 });

  const after = (await bookkeeping.getAccountBalanceReport()).data;
  // Rounded to whole fen, because subtracting two yuan amounts may leave a tiny remainder. Cash
  // rises by the same 10010 by which the receivables fall.
  expect(Math.round((after.totalBalance - before.totalBalance) * 100)).toBe(10010);
  expect(Math.round((before.receivable - after.receivable) * 100)).toBe(10010);
  // The first income in the list must be the cash entry of the second settlement.
  const [journal] = (await bookkeeping.listLedgerEntries({ entryType: 'income' })).data.list;
  expect(journal).toMatchObject({ entrySource: 'settlement', amount: 66.73, counterpartyName: '西子大酒店' });
  // While the settlements stand, neither the cash entry nor the document can be deleted on its
  // own.
  await expect(finance.deleteJournalEntry(journal.id)).rejects.toEqual(refusal(409, 'FROM_SETTLEMENT'));
  await expect(finance.deleteAccrual(document.id)).rejects.toEqual(refusal(409, 'SETTLED'));

  // Reversing 66.73 leaves 33.37 settled, hence `partial`, and one settlement in the history.
  await finance.deleteSettlement(last.id);
  expect((await bookkeeping.listLedgerEntries({ entryType: 'receivable' })).data.list[0]).toMatchObject({
    settleStatus: 'partial',
    openAmount: 66.73,
  });
  expect((await finance.listAccrualSettlements(document.id)).data).toHaveLength(1);
});

test('records that entries refer to cannot be deleted, and the subject tree is paged by its roots', async () => {
  const { finance } = (await openServer()).signedIn('林晓');
  // Nothing is booked in this test, so seeded entries are what keeps account 1 in use.
  await expect(finance.deleteAccount(1)).rejects.toEqual(refusal(409, 'IN_USE'));
  // The page size counts roots: two of six come back, and their children come with them without
  // using up the page.
  const { data, total } = await finance.listSubjects({ tree: 'true', pageSize: 2 });
  expect([data.length, total, data[0].children?.map(child => child.code)]).toEqual([2, 6, ['600101', '600102', '600103']]);
});

test('no two companies or subjects share a code, and no two partners a name', async () => {
  const { finance } = (await openServer()).signedIn('林晓');
  const add = async (name: string) => (await finance.createCompany({ name })).data;
  const [first, second] = [await add('甲'), await add('乙')];
  // With n companies before, the two are numbers n+1 and n+2. Once the first is gone, a code
  // counted from the n+1 that remain would be n+2 again, which the second one holds.
  await finance.deleteCompany(first.id);
  expect((await add('丙')).code).not.toBe(second.code);
  const { data: subject } = await finance.createSubject({ name: '差旅', code: '990001' });
  // A seeded subject holds 600101, so a change must check the code just as a creation does.
  await expect(finance.updateSubject(subject.id, { name: '差旅', code: '600101' })).rejects.toEqual(refusal(409, 'CODE_EXISTS'));
  const { data: partner } = await finance.createPartner({ name: '新茶行' });
  // Saving a partner under its own name must pass, so the check has to leave out the record that
  // is being changed.
  await finance.updatePartner(partner.id, { name: '新茶行', taxNo: '1' });
  // The trailing space must not make this a new name.
  await expect(finance.createPartner({ name: '新茶行 ' })).rejects.toEqual(refusal(409, 'NAME_EXISTS'));
  await expect(finance.updatePartner(partner.id, { name: '西子大酒店' })).rejects.toEqual(refusal(409, 'NAME_EXISTS'));
});

// A case is a text and its drafts as type, yuan, partner and account id. 1.2万 is 1.2 × 10000 =
// 12000, and the comma in 2,650.5 only groups digits. A shortened partner name must lead to the
// full stored one, an account that is not mentioned stays undefined, and a text without a booking
// gives no draft.
test.each([
  ['昨天收到西子大酒店货款 1.2万元到招行基本户', [['income', 12000, '西子大酒店', 1]]],
  [
    '3月5日付苏州锦礼包装制品 2,650.5 元，应收天猫平台 300 元',
    [
      ['expense', 2650.5, '苏州锦礼包装制品有限公司', undefined],
      ['receivable', 300, '天猫平台', undefined],
    ],
  ],
  ['只有一句话', []],
])('without a model “%s” is read by rules', (text, expected) => {
  const drafts = draftsIn(text, { companies: companySeeds, accounts: accountSeeds, subjects: subjectSeeds, partners: partnerSeeds });
  expect(drafts.map(draft => [draft.entryType, draft.amount, draft.counterpartyName, draft.accountId])).toEqual(expected);
});

test('an entry at half past midnight on the first belongs to the new month in Beijing time', async () => {
  const { bookkeeping } = (await openServer()).signedIn('林晓');
  // 16:30 UTC on 29 February is 00:30 on 1 March in Beijing, eight hours ahead. Faking `Date`
  // alone leaves the timers running.
  vi.useFakeTimers({ now: new Date('2020-02-29T16:30:00Z'), toFake: ['Date'] });
  // Registered before the first call that may fail, so that the real clock comes back in that case
  // too.
  onTestFinished(() => void vi.useRealTimers());
  // The entry date is still 2026-03-07, so the months and the range below go by the time of
  // creation.
  await bookkeeping.createEntry({ ...entry, summary: '零点半' });
  const isListed = (rows: { summary: string }[]) => rows.some(row => row.summary === '零点半');
  expect(isListed((await bookkeeping.getMonthlyLedger('2020-03')).data.rows)).toBe(true);
  expect(isListed((await bookkeeping.getMonthlyLedger('2020-02')).data.rows)).toBe(false);
  // The range starts and ends on the same day, so both ends must be included.
  expect(isListed((await bookkeeping.listLedgerEntries({ startDate: '2020-03-01', endDate: '2020-03-01' })).data.list)).toBe(true);
});

test('after any sequence of bookings, settlements, reversals and deletions, all reports agree to the fen', async () => {
  const { bookkeeping, finance } = (await openServer()).signedIn('林晓');
  // A fixed start makes all 120 steps the same on each run, so that a failure can be repeated.
  let seed = 7;
  // Moves the state on and returns 0 to `limit` - 1. The first state is 7 × 48271 = 337897; the
  // products stay near 10^14 at most, which a number holds exactly.
  const below = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit;
  // The page must hold the whole ledger, because the sums at the end are taken over this list.
  const journal = async () => (await bookkeeping.listLedgerEntries({ pageSize: 500 })).data.list;
  // The order matters: the last four line up with the report fields through `types[index + 2]` at
  // the end.
  const types = ['income', 'expense', 'receivable', 'payable', 'advance_receipt', 'advance_payment'] as const;
  // Called below just for rows that the server lets go: nothing settled, and not booked by a
  // settlement.
  const removals = { journal: finance.deleteJournalEntry, accrual: finance.deleteAccrual, advance: finance.deleteAdvance };
  // Settlements that still stand, oldest first. The loop reverses one only while more than two are
  // left, so that some remain for the final checks.
  const settlements: number[] = [];

  for (let step = 0; step < 120; step++) {
    const rows = await journal();
    // The defaults serve journal rows, which carry no open or settled amount.
    const { id, source, openAmount = 0, settledAmount = 0, entrySource } = rows[below(rows.length)];
    // 0 and 1 settle, 2 reverses, 3 deletes and 4 books. Where the row or the settlements do not
    // allow the action, a new entry is booked instead. The account is 1, 2 or 3.
    const [action, accountId] = [below(5), 1 + below(3)];
    if (action < 2 && source !== 'journal' && openAmount > 0) {
      // From one fen to the whole open amount: with 66.73 open, `below(6673)` gives 0 to 6672,
      // hence 0.01 to 66.73.
      const settleAmount = (1 + below(Math.round(openAmount * 100))) / 100;
      const body = { sourceType: source, sourceId: id, settleAmount, settleDate: '2026-03-08', accountId, subjectCode: '', remark: '' };
      settlements.push((await finance.createSettlement(body)).data.id);
    } else if (action === 2 && settlements.length > 2) await finance.deleteSettlement(settlements.shift()!);
    else if (action === 3 && settledAmount === 0 && entrySource !== 'settlement') await removals[source](id);
    else await bookkeeping.createEntry({ ...entry, entryType: types[below(6)], amount: (1 + below(99_999)) / 100, accountId });
  }

  const rows = await journal();
  // Journal rows have no open amount and count in full, so `open('income')` is all the money that
  // came in.
  const open = (type: string) => sumOf(rows, row => (row.entryType === type ? (row.openAmount ?? row.amount) : 0));
  const months = (await bookkeeping.getMonthlyLedger()).data.availableMonths;
  const reports = await Promise.all(months.map(async month => (await bookkeeping.getMonthlyLedger(month)).data));
  const { data: balances } = await bookkeeping.getAccountBalanceReport();
  // Decimal text, hence the `String` around the balances below; the comparison is exact, without a
  // tolerance.
  const cash = subtract(open('income'), open('expense'));
  expect(settlements.length).toBeGreaterThan(0);
  // The cash booked by settlements must equal what the documents count as settled, also after
  // reversals.
  expect(sumOf(rows, row => (row.entrySource === 'settlement' ? row.amount : 0))).toBe(sumOf(rows, row => row.settledAmount));
  expect([String(balances.totalBalance), sumOf(balances.accounts, account => account.balance)]).toEqual([cash, cash]);
  // The months together must give the same cash, so no entry may be missing or counted in two
  // months.
  expect(sumOf(reports, ({ totals }) => subtract(totals.income, totals.expense))).toBe(cash);
  for (const [index, field] of (['receivable', 'payable', 'advanceReceipt', 'advancePayment'] as const).entries()) {
    // The open documents are summed from the list and must match both the balance report and the
    // months together.
    const inJournal = open(types[index + 2]);
    expect([String(balances[field]), sumOf(reports, ({ totals }) => totals[field])]).toEqual([inJournal, inJournal]);
  }
});

test('no record can be placed below itself, and a member can use only the granted menus', async () => {
  const server = await openServer();
  const owner = server.signedIn('林晓');
  // C002 and 600101 already lie below the records changed here, so either change would close a
  // ring.
  await expect(owner.finance.updateCompany(1, { name: '总公司', parentCode: 'C002' })).rejects.toEqual(refusal(400, 'PARENT_LOOP'));
  await expect(owner.finance.updateSubject(1, { name: '收入', parentCode: '600101' })).rejects.toEqual(refusal(400, 'PARENT_LOOP'));

  const userId = server.people.accounts.find(account => account.displayName === '袁梦')!.id;
  // Replaces the seeded menus, so that this member is left with the receivables alone.
  await owner.client(financeAccessTable).save({ userId, displayName: '', menuKeys: ['receivable'] });
  const { finance } = server.signedIn('袁梦');
  await finance.listAccruals({ direction: 'receivable' });
  await finance.createAccrual({ direction: 'receivable', period: '2026-03', amount: 1 });
  const payable = { direction: 'payable', period: '2026-03', amount: 10 };
  // The owner creates the payable and its settlement, so that the refusals below come from access
  // and not from missing records.
  const { id } = (await owner.finance.createAccrual(payable)).data;
  const payment = {
    sourceType: 'accrual' as const,
    sourceId: id,
    settleAmount: 1,
    settleDate: '2026-03-08',
    accountId: 1,
    subjectCode: '',
    remark: '',
  };
  const { data: paid } = await owner.finance.createSettlement(payment);
  // The first call names no direction and so asks for both. `deleteSettlement` names just the
  // settlement; the payable behind it has to decide.
  for (const touchPayables of [
    () => finance.listAccruals(),
    () => finance.listAccruals({ direction: 'payable' }),
    () => finance.createAccrual(payable),
    () => finance.listAccrualSettlements(id),
    () => finance.createSettlement(payment),
    () => finance.deleteSettlement(paid.id),
    () => finance.deleteAccrual(id),
  ])
    await expect(touchPayables()).rejects.toEqual(refusal(403, 'FORBIDDEN'));
  // One menu of any kind is enough to add a partner, as a new entry may need one, but not to see
  // advances or change an account.
  await finance.createPartner({ name: '新客户' });
  await expect(finance.listAdvances()).rejects.toEqual(refusal(403, 'FORBIDDEN'));
  await expect(finance.updateAccount(1, { name: '改名' })).rejects.toEqual(refusal(403, 'FORBIDDEN'));
});

test('a member with the basic settings grants others the menus that they have, and never changes their own', async () => {
  const server = await openServer();
  // The first has `settings` among the seeded menus and the second does not, so the second may not
  // even list the members.
  const [keeper, bookkeeper] = ['谢慧敏', '袁梦'].map(name => server.signedIn(name).client(financeAccessTable));
  await expect(bookkeeper.list()).rejects.toEqual(refusal(403, 'FORBIDDEN'));
  const { data: members } = await keeper.list();
  const [own, other] = ['谢慧敏', '袁梦'].map(name => members.find(({ displayName }) => displayName === name)!);
  // Both menus are among the keeper's own. They replace the earlier ones instead of adding to
  // them, as the next line shows.
  await keeper.save({ ...other, menuKeys: ['journal', 'settings'] });
  expect((await bookkeeper.getAccess()).data.menuKeys).toEqual(['journal', 'settings']);
  // The keeper has `receivablepayable` but not `receivable`, and the wider menu does not stand in
  // for the narrower one.
  await expect(keeper.save({ ...other, menuKeys: ['journal', 'receivable'] })).rejects.toThrow('只能授予自己拥有的菜单权限');
  // Refused although it would only take menus away.
  await expect(keeper.save({ ...own, menuKeys: ['journal'] })).rejects.toThrow('不能修改自己的权限');
  await expect(keeper.remove(own.id)).rejects.toThrow('不能修改自己的权限');
  // Removal must end the access altogether; the seeded grant does not come back.
  await keeper.remove(other.id);
  expect((await bookkeeper.getAccess()).data.allowed).toBe(false);
});
