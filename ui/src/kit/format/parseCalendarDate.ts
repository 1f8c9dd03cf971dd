/** Parses a date, or a text that starts with one; returns undefined if there is no such day. */
export function parseCalendarDate(input: unknown): { year: number; month: number; day: number } | undefined {
  const text = input instanceof Date ? (Number.isNaN(input.getTime()) ? '' : input.toISOString()) : String(input ?? '').trim();
  const [, year, month, day] = (/^(\d{4})-(\d{2})-(\d{2})/.exec(text) ?? []).map(Number);
  if (!month || !day) return undefined;
  const date = new Date(0);
  date.setUTCFullYear(year, month - 1, day);
  return date.getUTCMonth() === month - 1 && date.getUTCDate() === day ? { year, month, day } : undefined;
}
