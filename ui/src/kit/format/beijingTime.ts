export type BeijingMode = 'date' | 'month' | 'datetime' | 'time';
export type TimePrecision = 'second' | 'minute';

const eightHoursMs = 8 * 60 * 60 * 1000;
const forms: Record<BeijingMode, RegExp> = {
  date: /^\d{4}-\d{2}-\d{2}$/,
  month: /^\d{4}-\d{2}$/,
  datetime: /^\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}$/,
  time: /^\d{2}:\d{2}:\d{2}$/,
};
const slices: Record<BeijingMode, [from: number, to: number]> = { date: [0, 10], month: [0, 7], datetime: [0, 19], time: [11, 19] };

const isRealDate = (date: string) => {
  const instant = new Date(`${date}T00:00:00Z`);
  return !Number.isNaN(instant.getTime()) && instant.toISOString().startsWith(date);
};

/** Normalizes a typed or stored value to fixed-width text; returns the empty string if it is invalid for this mode. */
export function normalizeBeijingValue(value: unknown, mode: BeijingMode, precision: TimePrecision = 'second'): string {
  let text = String(value ?? '').trim();
  if (mode === 'datetime') text = text.replace('T', ' ');
  if ((mode === 'datetime' || mode === 'time') && /(^| )\d{2}:\d{2}$/.test(text)) text += ':00';
  if (!forms[mode].test(text)) return '';
  const time = mode === 'time' ? text : text.slice(11);
  if (time && !/^([01]\d|2[0-3]):[0-5]\d:[0-5]\d$/.test(time)) return '';
  if (mode !== 'time' && !isRealDate(mode === 'month' ? `${text}-01` : text.slice(0, 10))) return '';
  return time && precision === 'minute' ? `${text.slice(0, -2)}00` : text;
}

/** Beijing wall-clock text of an instant; a text without a zone already is Beijing time. Unreadable: the empty text. */
export function toBeijingValue(instant: string | number | Date, mode: BeijingMode): string {
  const [from, to] = slices[mode];
  if (typeof instant === 'string') {
    const wallClock = normalizeBeijingValue(instant, 'datetime') || normalizeBeijingValue(instant, 'date');
    if (wallClock) return `${wallClock} 00:00:00`.slice(from, to);
  }
  const time = new Date(instant).getTime();
  return Number.isNaN(time) ? '' : new Date(time + eightHoursMs).toISOString().replace('T', ' ').slice(from, to);
}

/** The instant of a Beijing date, month (its first day) or date and time. */
export function fromBeijingValue(value: string): Date | undefined {
  const month = normalizeBeijingValue(value, 'month');
  const date = normalizeBeijingValue(value, 'datetime') || normalizeBeijingValue(month ? `${month}-01` : value, 'date');
  return date ? new Date(`${date.slice(0, 10)}T${date.slice(11) || '00:00:00'}+08:00`) : undefined;
}

/** The current Beijing time, regardless of the computer's time zone. */
export const currentBeijingValue = (mode: BeijingMode): string => toBeijingValue(Date.now(), mode);

/** An instant in Beijing time, to the minute: 2025-03-05 09:07. */
export const formatBeijingMinute = (instant: string | null | undefined, missing = '—'): string =>
  (instant && toBeijingValue(instant, 'datetime').slice(0, 16)) || missing;
