/*
 * Checks leave accounting in two ways: through the API of a server opened for each test, and by
 * calling `dueGrant` directly with fixed dates. The API tests share helpers that read a balance,
 * adjust one employee's sick leave and validate an import. Each balance read also compares the
 * available quantity with the sums of ledger and lots, so every step that reads one tests the
 * bookkeeping as well.
 */
import { expect, test } from 'vitest';
import type { HrLeaveTypeForm } from '../../../../../common/api/approval';
import { RequestKey } from '../../../../../common/api/requestKey';
import { applyLeaveGrantMode, createLeaveTypeForm } from '../../../../../common/approval';
import { openServer } from '../../../../../tests/support/server';
import { makeSheet } from '../../../sheets';
import { dueGrant } from './grants';

/**
 * The type's id; import rows name the same type by its code, `sick_leave`.
 */
const sick = 'leave-sick_leave';

async function openBooks() {
  const server = await openServer();
  const api = server.signedIn('林晓').enterprise;
  /** Returns a balance after checking that it equals the sum of its ledger and of its lots. */
  async function balanceOf(keyword: string, leaveTypeId = sick) {
    // Takes the first match, so the keyword must fit a single employee.
    const [balance] = (await api.listHrLeaveBalances({ keyword, leaveTypeId })).items;
    // Reads one page of 100 entries; a longer ledger would make the sum fall short.
    const ledger = (await api.listHrLeaveBalanceLedger(balance.archiveId, leaveTypeId, 1, 100)).items;
    const { lots } = await api.listHrLeaveBalanceLots(balance.archiveId, leaveTypeId);
    // Four decimals hide floating-point error and match the text form of the API's quantities.
    const sum = (quantities: string[]) => quantities.reduce((total, quantity) => total + Number(quantity), 0).toFixed(4);
    expect([sum(ledger.map(entry => entry.quantity)), sum(lots.map(lot => lot.available))]).toEqual([balance.available, balance.available]);
    return { available: Number(balance.available), frozen: Number(balance.frozen), consumed: Number(balance.consumed), lots };
  }
  // The key identifies the request: the same key again stands for a repeat, a new one for another
  // adjustment.
  const adjust = (quantity: string, key: string, expiresAt: string | null = null) =>
    api.adjustHrLeaveBalance({ archiveId: 'employee-3', leaveTypeId: sick, quantity, expiresAt, reason: '核对' }, new RequestKey(key));
  const check = (...rows: unknown[][]) =>
    api.validateHrLeaveBalanceImport(
      new File([new Uint8Array(makeSheet('导入', [['工号', '姓名', '假期编码', '额度', '到期日期', '原因'], ...rows]))], '余额.xlsx'),
    );
  return { api, balanceOf, adjust, check };
}

test('adjustments are booked once, use the earliest expiry first, and never overdraw', async () => {
  const { balanceOf, adjust } = await openBooks();
  await adjust('1.1', 'forever');
  // Same key as before, so it must add nothing; otherwise 3.7 would remain at the end instead of
  // 2.6.
  await adjust('1.1', 'forever');
  await adjust('2', 'dated', '2099-01-01');
  // Empties the grant of 5, which expires first, then takes 0.5 from the lot dated 2099. The lot
  // without expiry stays at 1.1.
  await adjust('-5.5', 'deduction');
  await expect(adjust('-3', 'too-much')).rejects.toThrow('可用余额不足，当前可用 2.6');
  const { available, lots } = await balanceOf('沈若溪');
  // Lots come newest first: 2 - 0.5 = 1.5, the untouched 1.1, and the used-up grant.
  expect([available, ...lots.map(lot => lot.available)]).toEqual([2.6, '1.5000', '1.1000', '0.0000']);
});

test('requests, disabling and another unit all go through the ledger', async () => {
  const { api, balanceOf } = await openBooks();
  expect(await balanceOf('顾清扬')).toMatchObject({ available: 3, frozen: 0, consumed: 2 });
  expect(await balanceOf('宋雨桐')).toMatchObject({ available: 5, frozen: 0, consumed: 0 });
  expect(await balanceOf('陈思雨')).toMatchObject({ available: 4, frozen: 1 });
  expect(await balanceOf('方佳宁', 'leave-compensatory_leave')).toMatchObject({ available: 6 });
  await api.setHrLeaveTypeStatus(sick, 'inactive');
  // Frozen 5 is the 1 reserved by a request plus the 4 suspended with the type. Enabling it again
  // returns only the 4.
  expect(await balanceOf('陈思雨')).toMatchObject({ available: 0, frozen: 5 });
  await api.setHrLeaveTypeStatus(sick, 'active');
  const type = (await api.listHrLeaveTypes(false)).leaveTypes.find(({ id }) => id === sick)!;
  await api.updateHrLeaveType(sick, { ...type, unit: 'hour' });
  // One day becomes eight hours for free and reserved quantities alike: 4 gives 32 and 1 gives 8.
  expect(await balanceOf('陈思雨')).toMatchObject({ available: 32, frozen: 8 });
  await expect(api.updateHrLeaveType(sick, { ...type, scopes: [] })).rejects.toThrow('请至少选择一个适用范围');
});

test('an import is booked completely or not at all, and only once', async () => {
  const { api, balanceOf, adjust, check } = await openBooks();
  const good = ['QL0002', '周远', 'sick_leave', 1.5, '', '结转'];
  const faulty = await check(
    good,
    [],
    ['QL9999', '', 'sick_leave', 1],
    ['QL0003', '', 'personal_leave', 1],
    ['QL0003', '', 'sick_leave', 1, '2099-02-30'],
  );
  // The good row is still returned, with the type's name filled in, but no token is issued.
  expect(faulty).toMatchObject({ valid: false, validationToken: '', rows: [{ rowNumber: 2, leaveTypeName: '病假' }] });
  expect(faulty.errors.map(({ rowNumber, field }) => [rowNumber, field])).toEqual([
    [4, '工号'],
    [5, '假期编码'],
    [6, '到期日期'],
  ]);

  const { validationToken } = await check(good, ['QL0003', '', 'sick_leave', -4]);
  // Leaves 3 of 5, so the checked deduction of 4 in row 3 no longer fits.
  await adjust('-2', 'meanwhile');
  await expect(api.applyHrLeaveBalanceImport(validationToken, new RequestKey('first'))).rejects.toThrow('第 3 行');
  // Row 2 would still pass by itself; an unchanged 5 shows that it was not booked either.
  expect((await balanceOf('周远')).available).toBe(5);
  await adjust('2', 'restored');
  // Two different keys with one token: the second call reports the same count, and the balances
  // below, 5 + 1.5 and 5 - 4, show a single booking.
  for (const key of ['second', 'third'])
    expect(await api.applyHrLeaveBalanceImport(validationToken, new RequestKey(key))).toEqual({ appliedCount: 2 });
  expect([(await balanceOf('周远')).available, (await balanceOf('沈若溪')).available]).toEqual([6.5, 1]);
});

const annual = createLeaveTypeForm('annual_leave');

test('work tenure counts from the first job, company tenure from the hire date', () => {
  const days = (quotaRule: HrLeaveTypeForm['quotaRule']) =>
    dueGrant({ ...annual, quotaRule }, '2020-08-31', '2025-12-01', '2012-07-01')!.count / 10_000;
  expect([days('work_tenure'), days('company_tenure')]).toEqual([10, 5]);
});

// In the first case five months have begun by 20 May: 50000 * 5 / 12 is 20833, rounded down to
// steps of 5000 gives 20000. In the third, 31 March is still ahead, so the period starts in
// February, whose last day is the 28th; one month less a day ends on 27 March. In the last, 31
// March 2025 lies before the July grant, so the next year's date applies.
test.each<[string, Partial<HrLeaveTypeForm>, string, object]>([
  ['prorated by the months begun, in half days', {}, '2025-05-20', { periodStart: '2025-01-01', count: 20_000, expiresAt: '2026-03-31' }],
  [
    'from the last anniversary',
    { grantAnchor: 'hire_date', prorateByWorkDays: false },
    '2025-05-20',
    { periodStart: '2024-08-31', count: 50_000 },
  ],
  [
    'monthly on the last day of a short month',
    { ...applyLeaveGrantMode(annual, 'monthly_auto'), grantDay: 31 },
    '2025-03-05',
    { periodStart: '2025-02-28', expiresAt: '2025-03-27' },
  ],
  [
    'until the next fixed date',
    { grantMonth: 7, validityMode: 'annual_fixed_date', validityMonth: 3, validityDay: 31, extensionEnabled: false },
    '2025-08-01',
    { expiresAt: '2026-03-31' },
  ],
])('a grant is due %s', (_how, changes, today, due) => {
  // Compares only the fields a case names. Without a career start, `dueGrant` falls back to the
  // hire date.
  expect(dueGrant({ ...annual, ...changes }, '2020-08-31', today)).toMatchObject(due);
});
