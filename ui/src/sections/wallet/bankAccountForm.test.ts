/*
 * Checks the first message that `problemsOf` gives when one valid form is changed. Card numbers of
 * 10 and 30 digits pass, 9 and 31 fail, and spaces are accepted around the number but not inside
 * it.
 */
import { expect, test } from 'vitest';
import { problemsOf } from './bankAccountForm';

const form = { accountType: 'personal', supportedBankId: 'cmb', accountHolder: '林晓', bankBranch: '西湖支行', cardNumber: '1234567890' };
const incomplete = '请完整填写正确的银行卡信息';

test.each([
  [{ cardNumber: ' 1234567890 ' }, undefined],
  [{ cardNumber: '1'.repeat(30) }, undefined],
  [{ cardNumber: '1'.repeat(9) }, incomplete],
  [{ cardNumber: '1'.repeat(31) }, incomplete],
  [{ cardNumber: '6225 8812 3456 7890' }, incomplete],
  [{ bankBranch: ' ' }, incomplete],
  [{ accountType: '', supportedBankId: '' }, '请选择银行卡类型'],
])('a card with %o: %s', (change, text) => {
  // Passed checks are `false` entries and are skipped; undefined means that no check failed.
  expect(problemsOf({ ...form, ...change }).find(problem => problem !== false)?.[1]).toBe(text);
});
