/*
 * Pins down the helpers that turn ledger rows into display and export text, along with the amount
 * arithmetic and the reader of list answers. The functions are called directly with small
 * literals, so the cases need no server and no rendering.
 */
import { expect, test } from 'vitest';
import { type LedgerEntryRow, readFinanceList } from '../../../api';
import { balanceOf, remainingToSettle } from '../amounts';
import { bookingTime, settleStatusText, voucherFileName, voucherUrlsOf } from './ledgerRows';

test('an entry at half past midnight in Beijing is listed on that day', () => {
  // 16:30 UTC plus eight hours is 00:30 on 1 March, so day and month both roll over, and the hour
  // reads 00 rather than 24.
  expect(bookingTime({ createdAt: '2025-02-28T16:30:00Z' })).toEqual({ day: '03-01', full: '2025/3/1 00:30:00' });
  expect(bookingTime({ createdAt: 'never' })).toBeUndefined();
});

test.each([
  ['income', 'settled', ''],
  ['payable', 'none', '未核销'],
  ['payable', 'partial', '部分核销'],
  ['advance_receipt', 'settled', '已核销（已转收入）'],
  ['advance_payment', 'settled', '已核销（已转支出）'],
])('%s that is %s is exported as "%s"', (entryType, settleStatus, text) => {
  expect(settleStatusText({ entryType, settleStatus } as LedgerEntryRow)).toBe(text);
});

test('vouchers come as a list or its JSON text, and are named by their address', () => {
  expect([['a', '', 3], '["b",""]', '{"c":1}', 'oops', null].map(voucherUrlsOf)).toEqual([['a'], ['b'], [], [], []]);
  // A trailing slash leaves an empty last segment and a lone %E0 can't be decoded, so both fall
  // back to their position, counted from 1.
  const addresses = [`https://files.example/${encodeURIComponent('发票')}.pdf?x=1`, 'scans/', 'a/%E0.pdf'];
  expect(addresses.map((url, index) => voucherFileName(url, index + 1))).toEqual(['发票.pdf', '凭证2', '凭证3']);
});

test('the open amount of a document is exact to the fen', () => {
  expect(remainingToSettle({ amount: 1000, settledAmount: 699.9 })).toBe(300.1);
  // Settling 200 too much gives 0, not -200.
  expect(balanceOf({ amount: 1000, settledAmount: 1200 })).toBe(0);
});

test.each([
  [{ data: [1], total: 9 }, 9],
  [{ list: [1] }, 1],
  [{ data: { list: [1], total: 7 } }, 7],
  [[1], 1],
])('the list %j has one row of %d', (answer, total) => expect(readFinanceList(answer as never)).toEqual({ items: [1], total }));
