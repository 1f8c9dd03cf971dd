/*
 * Checks how a quick entry draft is prefilled, changed and validated, and how typed amounts and
 * voucher addresses are read. The prefill tests share state through account storage:
 * `saveLastPick` writes the last choices and `prefill` reads them back, so a test has to save its
 * pick before it builds a draft. The amount test chains `cleanAmount` into `amountOf`, since the
 * second rejects what the first leaves as it was typed.
 */
import { describe, expect, test } from 'vitest';
import type { BookkeepingEntryDraft, BookkeepingOptions } from '../../api';
import {
  amountOf,
  changeDraft,
  cleanAmount,
  listMissingDraftFields,
  newManualDraft,
  noOptions,
  prefill,
  saveLastPick,
} from './bookkeeping';
import { isImageVoucherUrl, voucherDisplayName } from './vouchers';

/**
 * The casts allow records with just an id and a name, which is what prefilling reads from a
 * company, an account or a partner.
 */
const company = (id: number, name: string) => ({ id, name }) as BookkeepingOptions['companies'][number];
const account = (id: number, name: string) => ({ id, name }) as BookkeepingOptions['accounts'][number];
const partner = (id: number, name: string) => ({ id, name }) as BookkeepingOptions['partners'][number];
const subject = { code: '6602', name: '办公费' } as BookkeepingOptions['subjects'][number];

test('a new draft is prefilled from the last one, with the current names', () => {
  // This pick has no entry type, so its subject couldn't be carried over. The 6602 expected below
  // comes from the rule that selects an only option.
  saveLastPick({ companyId: 1, companyName: '旧名', accountId: 9, counterpartyId: 3, counterpartyName: '晨光' });
  // With two companies the rule for an only option can't apply, so company 1 can only come from
  // the last pick.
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
  // The last pick says company 1, but a company that the draft already has is kept.
  expect(prefill({ ...newManualDraft('expense'), companyId: 2, companyName: '别的' }, options).companyId).toBe(2);
  // typed before the archive had loaded
  expect(prefill({ ...newManualDraft('expense'), counterpartyName: '晨光文具' }, options)).toMatchObject({ counterpartyId: 3 });
});

describe('after an income from a customer, the next entry takes over', () => {
  const sales = { code: '5001', name: '主营业务收入' } as BookkeepingOptions['subjects'][number];
  // Two accounts and two subjects keep the rule for an only option out of these cases. The single
  // partner doesn't matter, because that rule doesn't cover partners.
  const options = {
    ...noOptions,
    accounts: [account(4, '招行'), account(5, '工行')],
    partners: [partner(3, '茶馆')],
    subjects: [subject, sales],
  };
  const typed = (type: 'income' | 'expense' | 'receivable') => prefill(newManualDraft(type), options);
  const read = (type: 'income' | 'expense') => prefill({ ...newManualDraft(type), summary: '手续费' }, options, true);
  // The drafts are functions because the table is evaluated while the tests are collected, before
  // the body of a test has saved the pick.
  test.each<[string, () => BookkeepingEntryDraft, string | undefined, string | undefined]>([
    ['its subject and partner if it is typed', () => typed('income'), '5001', '茶馆'],
    ['the same as a receivable', () => typed('receivable'), '5001', '茶馆'],
    ['no subject as an expense', () => typed('expense'), undefined, '茶馆'],
    ['neither if the AI has read it', () => read('income'), undefined, undefined],
    [
      'no subject once it is switched to an expense',
      () => changeDraft(typed('income'), { entryType: 'expense' }, options),
      undefined,
      '茶馆',
    ],
    ['the subject again once it is switched back', () => changeDraft(typed('expense'), { entryType: 'income' }, options), '5001', '茶馆'],
    ['neither when the options are loaded again', () => prefill(read('expense'), options, true), undefined, undefined],
  ])('%s', (_what, draft, subjectCode, counterpartyName) => {
    // Account 5 is expected in each case: unlike the subject and partner, the account is carried
    // over whatever the entry type and even for a read draft.
    saveLastPick({ entryType: 'income', accountId: 5, subjectCode: '5001', counterpartyId: 3 });
    expect(draft()).toMatchObject({ accountId: 5 });
    expect([draft().subjectCode, draft().counterpartyName]).toEqual([subjectCode, counterpartyName]);
  });
});

test('only what can be chosen is required', () => {
  const draft = { ...newManualDraft('income'), entryDate: '2026-01-02', amount: 0 };
  // Empty lists offer nothing to choose, so company, account and subject aren't asked for. An
  // amount of 0 counts as missing, while 0.01 below is enough.
  expect(listMissingDraftFields(draft, noOptions)).toEqual(['金额', '往来企业']);
  expect(listMissingDraftFields(draft, undefined)).toEqual(['金额', '公司主体', '银行账户', '会计科目', '往来企业']); // still loading
  expect(listMissingDraftFields({ ...draft, amount: 0.01 }, { ...noOptions, subjects: [subject] })).toEqual(['会计科目', '往来企业']);
});

// Each row has the typed text, the text shown after cleaning and the amount. Decimals are cut, not
// rounded: 12.345 gives 12.34. In 1.2.3 the second dot follows a single decimal, so it is dropped
// and 1.23 remains; in 1.23. it follows two, so the text is kept and then rejected.
test.each([
  ['12.345', '12.34', 12.34],
  ['1.2.3', '1.23', 1.23],
  ['1.234.567', '1.234.567', undefined],
  ['1.23.', '1.23.', undefined],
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
