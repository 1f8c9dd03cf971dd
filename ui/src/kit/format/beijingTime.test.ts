/*
 * Checks the conversion between instants and Beijing wall-clock text, and the picking of dates and
 * times built on that text. A picking goes from `startPending` through `pickDate` or `pickTime` to
 * `settlePending`, which answers with either a value or a problem. Each step returns the pending
 * state that the next one takes.
 */
import { expect, test } from 'vitest';
import { beijingFieldText, type Picking, pickDate, pickTime, settlePending, startPending } from '../form/beijingPicking';
import {
  type BeijingMode,
  currentBeijingValue,
  formatBeijingMinute,
  fromBeijingValue,
  normalizeBeijingValue,
  toBeijingValue,
} from './beijingTime';

// The refused rows fail at different checks: 2025-3-5 lacks the fixed width, 24:00:00 has the
// right shape but no such hour, and 2023-02-29 and 2025-13 name no real day or month.
test.each<[value: string, mode: BeijingMode, normal: string]>([
  ['2024-02-29', 'date', '2024-02-29'],
  ['2023-02-29', 'date', ''],
  ['2025-3-5', 'date', ''],
  ['2025-13', 'month', ''],
  ['2025-03-05 09:07', 'datetime', '2025-03-05 09:07:00'],
  ['2025-03-05T09:07:31', 'datetime', '2025-03-05 09:07:31'],
  ['2025-03-05 24:00:00', 'datetime', ''],
  ['23:59', 'time', '23:59:00'],
  ['', 'time', ''],
])('%s as %s is “%s”', (value, mode, normal) => expect(normalizeBeijingValue(value, mode)).toBe(normal));

test('instants become Beijing wall-clock text and back, whatever the zone they are written in', () => {
  // Eight hours later it is 02:30 on the next day, so the date changes while the month stays.
  const instant = '2025-03-05T18:30:00Z';
  expect(['date', 'month', 'datetime', 'time'].map(mode => toBeijingValue(instant, mode as BeijingMode))).toEqual([
    '2025-03-06',
    '2025-03',
    '2025-03-06 02:30:00',
    '02:30:00',
  ]);
  // A text without a zone counts as Beijing time already and must not be shifted again.
  expect(toBeijingValue('2025-03-05 18:30:00', 'datetime')).toBe('2025-03-05 18:30:00');
  expect(toBeijingValue('never', 'date')).toBe('');
  expect(fromBeijingValue('2025-03-06 02:30:00')?.toISOString()).toBe('2025-03-05T18:30:00.000Z');
  // A bare date means midnight in Beijing, which is 16:00 UTC on the day before.
  expect(fromBeijingValue('2025-03-06')?.toISOString()).toBe('2025-03-05T16:00:00.000Z');
  // The seconds are cut, not rounded: 02:30:59 gives 02:30.
  expect([formatBeijingMinute('2025-03-05T18:30:59Z'), formatBeijingMinute(null), formatBeijingMinute('never', '')]).toEqual([
    '2025-03-06 02:30',
    '—',
    '',
  ]);
});

const days: Picking = { mode: 'date', range: true, precision: 'second' };
const none = { start: '', end: '' };

test('a range takes the earlier of two days as its start, and a third day starts a new range', () => {
  const first = pickDate(startPending(none, days), '2025-03-18', days);
  expect(settlePending(first, days)).toEqual({ problem: '请选择有效的北京时间范围' });
  // The second day is the earlier one, so the two change places.
  const both = pickDate(first, '2025-03-05', days);
  expect(settlePending(both, days)).toEqual({ value: { start: '2025-03-05', end: '2025-03-18' } });
  expect(pickDate(both, '2025-04-01', days)).toEqual({ start: '2025-04-01', end: '', active: 'end' });
  expect(beijingFieldText({ start: '2025-03', end: '2025-04' }, { ...days, mode: 'month' })).toBe('2025-03 至 2025-04');
});

test('times keep their day, count to the minute and are refused outside the bounds', () => {
  // The maximum itself is allowed. The stored 10:15:42 lies past it only by its seconds, and
  // settles as 10:15:00.
  const meeting: Picking = { mode: 'datetime', range: false, precision: 'minute', min: '2025-03-05 09:30', max: '2025-03-05 10:15' };
  const opened = startPending({ start: '2025-03-05 10:15:42', end: '' }, meeting);
  expect(settlePending(opened, meeting)).toEqual({ value: { start: '2025-03-05 10:15:00', end: '' } });
  expect(beijingFieldText(opened, meeting)).toBe('2025-03-05 10:15');
  expect(settlePending(pickTime(opened, 'start', '09:29:00', meeting), meeting)).toEqual({ problem: '请选择有效的北京时间' });
  // Picking a day keeps the time and does not apply the bounds: March 8 is past the maximum, yet
  // it is returned here.
  expect(pickDate(opened, '2025-03-08', meeting).start).toBe('2025-03-08 10:15:00');

  const shift: Picking = { mode: 'datetime', range: true, precision: 'minute' };
  // Unlike two picked days, a reversed pair of times is not swapped when it settles but refused.
  const wrong = { start: '2025-03-05 18:00:00', end: '2025-03-05 09:00:00', active: 'start' as const };
  expect(settlePending(wrong, shift)).toEqual({ problem: '结束时间不能早于开始时间' });
});

test('an empty field that is opened and confirmed gets the current Beijing time', () => {
  const now: Picking = { mode: 'datetime', range: false, precision: 'minute' };
  // The minute may change while the test runs, so the minute before and the one after are both
  // accepted.
  const before = currentBeijingValue('datetime').slice(0, 16);
  const settled = settlePending(startPending(none, now), now);
  const after = currentBeijingValue('datetime').slice(0, 16);
  // A problem instead of a value makes this expression false, which is not in the list, so the
  // test fails.
  expect([`${before}:00`, `${after}:00`]).toContain('value' in settled && settled.value.start);
});
