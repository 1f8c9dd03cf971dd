/*
 * Pins down how submitted values are turned into text and which form controls become export
 * columns. The value table covers the dash for empty input, the fallback to JSON and the rounding
 * of amounts.
 */
import { expect, test } from 'vitest';
import { approvalExportFormFields, formatApprovalFieldValue } from '.';

test.each([
  ['text', '', '—'],
  ['text', [], '—'],
  ['number', 0, '0'],
  ['member', [{ name: '林晓' }, { label: '周远' }, { id: 3 }, '其他'], '林晓、周远、{"id":3}、其他'],
  ['location', { address: '龙井路' }, '龙井路'],
  ['amount', '12345.6789', '¥12,345.679'],
  ['amount', '面议', '面议'],
])('a %s with the value %j reads %s', (type, value, text) => {
  expect(formatApprovalFieldValue({ type }, value)).toBe(text);
});

test('export columns leave out texts and controls that are not exported, and keep one column for a key', () => {
  // The label doubles as the id, so the two controls with key a remain distinct fields.
  const field = (key: string, label: string, more = {}) => ({ id: label, key, label, type: 'text', ...more });
  const fields = [
    field('a', '旧名'),
    field('b', '说明', { type: 'description' }),
    field('c', '密', { exportable: false }),
    field('d', '乙'),
    field('a', '新名'),
  ];
  expect(approvalExportFormFields(fields)).toEqual([
    { key: 'form.a', label: '新名' },
    { key: 'form.d', label: '乙' },
  ]);
});
