import { expect, test } from 'vitest';
import type { BookkeepingOptions } from '../../api';
import { amountOf, cleanAmount, listMissingDraftFields, newManualDraft, noOptions, prefill, saveLastPick } from './bookkeeping';
import { isImageVoucherUrl, voucherDisplayName } from './vouchers';

const company = (id: number, name: string) => ({ id, name }) as BookkeepingOptions['companies'][number];
const account = (id: number, name: string) => ({ id, name }) as BookkeepingOptions['accounts'][number];
const partner = (id: number, name: string) => ({ id, name }) as BookkeepingOptions['partners'][number];
const subject = { code: '6602', name: '办公费' } as BookkeepingOptions['subjects'][number];

test('a new draft is prefilled from the last one, with the current names', () => {
  saveLastPick({ companyId: 1, companyName: '旧名', accountId: 9, counterpartyId: 3, counterpartyName: '晨光' });
  const options = {
    ...noOptions,
    companies: [company(1, '新名'), company(2, '别的')],
    accounts: [account(4, '招行')],
    partners: [partner(3, '晨光文具')],
    subjects: [subject],
  };
  expect(prefill(newManualDraft('expense'), options)).toMatchObject({
    companyName: '新名', // renamed since
    accountId: 4, // the last used account is gone, and only one account is left
    counterpartyName: '晨光文具',
    subjectCode: '6602',
  });
  expect(prefill({ ...newManualDraft('expense'), companyId: 2, companyName: '别的' }, options).companyId).toBe(2);
});

test('only what can be chosen is required', () => {
  const draft = { ...newManualDraft('income'), entryDate: '2026-01-02', amount: 0 };
  expect(listMissingDraftFields(draft, noOptions)).toEqual(['金额', '往来企业']);
  expect(listMissingDraftFields({ ...draft, amount: 0.01 }, { ...noOptions, subjects: [subject] })).toEqual(['会计科目', '往来企业']);
});

test.each([
  ['12.345', '12.34', 12.34],
  ['1.2.3', '1.23', 1.23],
  ['元', '元', undefined],
  ['12。5', '12.5', 12.5],
  ['１２．５', '12.5', 12.5],
  ['1.2万', '1.2万', undefined],
  ['-5', '-5', undefined],
  ['¥1,200.50', '¥1,200.50', 1200.5],
  ['.', '.', undefined],
])('typing %s gives %s', (typed, shown, amount) => {
  expect([cleanAmount(typed), amountOf(cleanAmount(typed))]).toEqual([shown, amount]);
});

test('vouchers are read from what is stored', () => {
  expect(voucherDisplayName('https://x/a/%E5%8F%91%E7%A5%A8.pdf?sign=1')).toBe('发票.pdf');
  expect([isImageVoucherUrl('/a.JPG?x'), isImageVoucherUrl('/a.pdf')]).toEqual([true, false]);
});
