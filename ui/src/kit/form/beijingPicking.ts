/*
 * Holds the rules for picking Beijing times as functions without state, so that a picker only has
 * to keep the pending selection. `startPending` makes that selection from the stored value,
 * `pickDate` and `pickTime` each return a changed copy, and `settlePending` turns it into the
 * value to report or a problem to show. Values are zero-padded text with the largest unit first,
 * so comparing them as strings compares them in time.
 */
import { type BeijingMode, currentBeijingValue, normalizeBeijingValue, type TimePrecision } from '../format/beijingTime';

export interface BeijingRange {
  start: string;
  end: string;
}
type End = keyof BeijingRange;

/** What a picker works with: the rules differ by mode, by range or single value, and by precision. */
export interface Picking {
  mode: BeijingMode;
  range: boolean;
  precision: TimePrecision;
  min?: string;
  max?: string;
}
/** The selection while the popover is open. A single value is stored in `start`. */
interface Pending extends BeijingRange {
  active: End;
}

export const datePart = (value: string, mode: BeijingMode) => (mode === 'time' ? '' : value.slice(0, mode === 'month' ? 7 : 10));
/**
 * Position 11 follows the ten characters of the date and one separator.
 */
const timePart = (value: string, mode: BeijingMode) => (mode === 'datetime' ? value.slice(11) : mode === 'time' ? value : '');
const compose = (mode: BeijingMode, date: string, time: string) =>
  mode === 'time' ? time : mode === 'datetime' ? `${date} ${time}` : date;

const now = ({ mode, precision }: Picking) => normalizeBeijingValue(currentBeijingValue(mode), mode, precision);

/** An empty or unreadable value starts at the current time. */
export function startPending(value: BeijingRange, picking: Picking): Pending {
  const read = (text: string) => normalizeBeijingValue(text, picking.mode, picking.precision);
  const start = read(value.start) || now(picking);
  return { start, end: picking.range ? read(value.end) || start : '', active: 'start' };
}

export function pickDate(pending: Pending, date: string, picking: Picking): Pending {
  const { mode, range } = picking;
  // An end without a time takes that of the start, and a start without one takes the current time.
  // With a start at 08:30, a newly picked end day is also set to 08:30.
  const time =
    [range && pending.active === 'end' ? pending.end : '', pending.start, now(picking)].map(value => timePart(value, mode)).find(Boolean) ??
    '';
  const picked = compose(mode, date, time);
  if (!range) return { ...pending, start: picked };
  // A new start discards the old end, and the next pick sets the end.
  if (pending.active === 'start') return { start: picked, end: '', active: 'end' };
  const first = datePart(pending.start, mode);
  // An end picked before the start swaps the two: after the 10th, picking the 7th gives the 7th to
  // the 10th. Only days are compared, so a wrong order within one day is left to `settlePending`.
  if (first && date < first) return { start: picked, end: pending.start, active: 'start' };
  return { ...pending, end: picked, active: 'start' };
}

export function pickTime(pending: Pending, end: End, time: string, picking: Picking): Pending {
  const { mode, precision } = picking;
  // A time picked for an end that has no day yet lands on the day of the start.
  const date = [pending[end], pending.start, now(picking)].map(value => datePart(value, mode)).find(Boolean) ?? '';
  return { ...pending, [end]: compose(mode, date, normalizeBeijingValue(time, 'time', precision)) };
}

/** The value to report, or why it is invalid. */
export function settlePending(pending: Pending, picking: Picking): { value: BeijingRange } | { problem: string } {
  const { mode, precision, range } = picking;
  // Limits get the same precision as the values, because texts of different lengths would not
  // compare correctly.
  const [start, end, min, max] = [pending.start, pending.end, picking.min, picking.max].map(value =>
    normalizeBeijingValue(value, mode, precision),
  );
  const isWithinBounds = (value: string) => value !== '' && (!min || value >= min) && (!max || value <= max);
  if (!range) return isWithinBounds(start) ? { value: { start, end: '' } } : { problem: '请选择有效的北京时间' };
  if (!isWithinBounds(start) || !isWithinBounds(end)) return { problem: '请选择有效的北京时间范围' };
  // Equal ends are a valid range.
  return end < start ? { problem: '结束时间不能早于开始时间' } : { value: { start, end } };
}

export function beijingFieldText(value: BeijingRange, { mode, range, precision }: Picking): string {
  // With minute precision `08:30:00` is shown as `08:30`.
  const [start, end] = [value.start, value.end].map(text => (precision === 'minute' ? text.replace(/(\d\d:\d\d):\d\d$/, '$1') : text));
  if (range) return [start, end].filter(Boolean).join(' 至 ');
  const month = mode === 'month' && /^(\d{4})-(\d{2})$/.exec(start);
  return month ? `${month[1]} 年 ${Number(month[2])} 月` : start;
}
