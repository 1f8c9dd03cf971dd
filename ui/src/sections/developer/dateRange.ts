/** Two Beijing calendar dates, both included. */
export interface DateRange {
  start: string;
  end: string;
}

const dayMs = 86_400_000;
const beijingOffsetMs = 8 * 3_600_000;

export function currentMonthRange(now = Date.now()): DateRange {
  const today = new Date(now + beijingOffsetMs);
  const day = (month: number, date: number) => new Date(Date.UTC(today.getUTCFullYear(), month, date)).toISOString().slice(0, 10);
  return { start: day(today.getUTCMonth(), 1), end: day(today.getUTCMonth() + 1, 0) };
}

/** A range that lacks an end filters nothing. */
export function rangeToQuery({ start, end }: DateRange): { startAt?: string; endBefore?: string } {
  if (!start || !end) return {};
  const midnight = (date: string) => Date.parse(`${date}T00:00:00+08:00`);
  return { startAt: new Date(midnight(start)).toISOString(), endBefore: new Date(midnight(end) + dayMs).toISOString() };
}

export const defaultRange = currentMonthRange();
export const orDefaultRange = (range: DateRange): DateRange => (range.start && range.end ? range : defaultRange);
