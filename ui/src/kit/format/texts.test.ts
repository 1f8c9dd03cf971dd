/*
 * Pins the exact texts that the formatting helpers produce: amounts, times, lists, links, the CSV
 * of faulty rows and the colours of states. The amounts are a table of finished results, so those
 * calls run while the tests are being collected.
 */
import { expect, test } from 'vitest';
import { codeTable } from './codeTable';
import { formatChineseDateTime, formatShanghaiDateTime } from './dateTexts';
import { formatDecimal, formatExact, formatMoney, formatYuanFromCents } from './decimals';
import { outsideLink, resolveTodoAssetUrl } from './links';
import { splitListInput } from './listTexts';
import { rowErrorsAsCsv } from './RowErrorTable';

// The sign goes when only zeros are left after the cut: `-0.001` gives `0.00`. A request for 12
// places is held to 8.
test.each([
  [formatDecimal('1,234.5'), '1,234.50'],
  [formatDecimal(0.1 + 0.2), '0.30'],
  [formatDecimal('1234.567'), '1,234.56'],
  [formatDecimal('-0.001'), '0.00'],
  [formatDecimal('007', '-', 0), '7'],
  [formatDecimal(1234.99, '-', 0), '1,234'],
  [formatDecimal('1', '-', 12), '1.00000000'],
  [formatDecimal('abc'), '-'],
  [formatMoney('-1234.5'), '¥-1,234.50'],
  [formatMoney('', '¥0.00'), '¥0.00'],
  [formatExact('1000.500'), '1,000.5'],
  [formatExact('-0.00'), '0'],
  [formatExact(100), '100'],
  [formatYuanFromCents(5), '¥0.05'],
  [formatYuanFromCents(10_000_000), '¥100,000.00'],
  [formatYuanFromCents(undefined), '¥0.00'],
])('amounts are cut, never rounded: %s', (shown, wanted) => expect(shown).toBe(wanted));

test('times, lists, calendar days and links', () => {
  // 16:07 UTC is 00:07 on the next day in Beijing, so the day must change too.
  expect(formatShanghaiDateTime('2025-03-05T16:07:00Z')).toBe('03/06 00:07');
  expect(formatShanghaiDateTime('')).toBe('-');
  // Built from local parts, where month 2 is March, so the result holds in every time zone.
  expect(formatChineseDateTime(new Date(2024, 2, 5, 9, 7))).toBe('2024年3月5日 09:07');
  expect(formatChineseDateTime(new Date(new Date().getFullYear(), 2, 5, 9, 7))).toBe('3月5日 09:07');
  expect(splitListInput('甲， 乙、\n,丙 ')).toEqual(['甲', '乙', '丙']);
  expect(outsideLink(' HTTPS://example.com/a ')).toMatchObject({ href: 'HTTPS://example.com/a', rel: 'noopener noreferrer' });
  expect([outsideLink('javascript:alert(1)'), outsideLink('//example.com'), outsideLink(null)]).toEqual([undefined, undefined, undefined]);
  // The first three results have no host as long as `VITE_TODO_ASSET_ORIGIN` is unset.
  expect(['todo/api/x', '/todo/api/x', 'todo/a.png', '/other', 'data:x'].map(resolveTodoAssetUrl)).toEqual([
    '/todo/api/x',
    '/todo/api/x',
    '/todo/api/oss/todo/a.png',
    '/other',
    'data:x',
  ]);
});

test('the table of faulty rows can be opened as a sheet', () => {
  // The leading mark tells spreadsheet programs that the text is UTF-8; quotes inside a field are
  // doubled.
  expect(rowErrorsAsCsv([{ row: 3, message: '工号 "7" 不存在' }])).toBe('\uFEFF行号,字段,错误原因\n3,"整行","工号 ""7"" 不存在"');
});

test('a state has the colour of its word in every table, unless the table gives another one', () => {
  // `new` is not in the table, so it takes the tone of the fallback word, 处理中.
  const orders = codeTable({ done: ['已完成'], stopped: ['停用'], refused: ['已驳回'], draft: ['草稿', 'warning'] }, '处理中');
  expect(['done', 'stopped', 'refused', 'draft', 'new'].map(orders.tone)).toEqual(['success', 'neutral', 'danger', 'warning', 'info']);
});
