/*
 * Fixes which differences in notation leave a value the same, which make it another one, and which
 * only isFormatOf accepts. The first two tables hold both functions to one answer.
 */
import { expect, test } from 'vitest';
import { isFormatOf, isSameValue } from './fieldValues';

test.each([
  ['2026年12月6日 15:30:00', '2026-12-6 15:30'],
  ['20261206', '2026-12-6'],
  ['3:30 PM', '15:30'],
  ['0571-88888888', '0571 8888 8888'],
  ['1,234,567,890,123,456.00', '¥1234567890123456'],
  ['1 234.50', '1234.5'],
  ['5', '05'],
  ['−1,500kg', '-1500 kg'],
  ['2026-12-01 ~ 2026-12-31', '2026年12月1日至2026年12月31日'],
  ['（杭州）一店', '(杭州) 一店'],
])('%s is the same value as %s', (shown, typed) => {
  expect([isSameValue(shown, typed), isFormatOf(shown, typed)]).toEqual([true, true]);
});

// Near misses: a zero before a longer number belongs to it, so 057188888888 isn't 57188888888,
// though 05 equals 5 above.
test.each([
  ['2026-11-1', '2026-1-11'],
  ['2026-12-01 ~ 2026-12-30', '2026-12-01 ~ 2026-12-31'],
  ['2026-12-06 03:30', '2026-12-06 15:30'],
  ['32-01', '3-201'],
  ['110101199003070013', '110101199003070015'],
  ['57188888888', '057188888888'],
  ['HT2026-01-02-004', 'HT2026-01-02-003'],
  ['-500', '500'],
  ['5%', '-5%'],
  ['15%', '5'],
  ['15kg', '1.5'],
  ['15,000kg', '1500'],
  ['268', '-'],
])('%s is another value than %s', (shown, typed) => {
  expect([isSameValue(shown, typed), isFormatOf(shown, typed)]).toEqual([false, false]);
});

// Only isFormatOf is checked here. The third row shows no time, so the typed 15:30 is dropped
// before the dates are compared.
test.each([
  ['1,500.00元/月', '1500'],
  ['1.50kg', '1.5'],
  ['2026-12-06 周日', '2026-12-6 15:30'],
  ['+86 138 0000 0000', '13800000000'],
])('%s can be what a page makes of %s when the field changes', (shown, typed) => {
  expect(isFormatOf(shown, typed)).toBe(true);
});
