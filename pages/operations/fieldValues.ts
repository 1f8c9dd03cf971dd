// Compares and converts what is typed into fields: pages and spreadsheets write the same date or amount differently.
import { toAmount } from '../../common/skill/amounts';

const two = (part = '0') => part.padStart(2, '0');

/** A date or time in the form that a field of this type accepts; undefined if the text is neither. */
function toFieldDate(type: string, text: string): string | undefined {
  const [, year, month, day] = /(\d{4})\D+(\d{1,2})(?:\D+(\d{1,2}))?/.exec(text) ?? [];
  const [, hours, minutes, seconds] = /(?:^|\D)(\d{1,2})[:：时](\d{1,2})(?:[:：分](\d{1,2}))?/.exec(text) ?? [];
  const date = year && day && `${year}-${two(month)}-${two(day)}`;
  const time = hours && `${two(hours)}:${two(minutes)}${seconds ? `:${two(seconds)}` : ''}`;
  if (type === 'date') return date;
  if (type === 'month') return year && `${year}-${two(month)}`;
  if (type === 'time') return time;
  return type === 'datetime-local' && date ? `${date}T${time ?? '00:00'}` : undefined;
}

/** The same value in the form that the field accepts, if it has a form of its own. */
export function inFieldFormat(field: Element, text: string): string | undefined {
  if (!(field instanceof HTMLInputElement)) return undefined;
  const amount = field.type === 'number' ? toAmount(text) : undefined;
  return amount === undefined ? toFieldDate(field.type, text) : String(amount);
}

/** The place on a clock's face, since pages may write 15:30 as 3:30 PM; undefined for a text without a time. */
function clockMinutes(text: string): number | undefined {
  const [hours, minutes] = (toFieldDate('time', text) ?? '').split(':').map(Number);
  return minutes === undefined ? undefined : (hours % 12) * 60 + minutes;
}

/** Whether a page has only written a typed value in its own way, for example with a unit: another amount, date, time or word is another value. */
export function isFormatOf(shown: string, typed: string): boolean {
  if (shown === '') return typed === '';
  const [amount, wanted] = [toAmount(shown), toAmount(typed)];
  if (amount !== undefined && wanted !== undefined) return amount === wanted;
  const [date, wantedDate] = [toFieldDate('date', shown), toFieldDate('date', typed)];
  const [time, wantedTime] = [clockMinutes(shown), clockMinutes(typed)];
  if (date && wantedDate) return date === wantedDate && (time === undefined || wantedTime === undefined || time === wantedTime);
  const signs = (text: string) =>
    text
      .normalize('NFKC')
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]/gu, '');
  return signs(shown).includes(signs(typed));
}

/** Blanks, separators, a currency sign and trailing zeros don't make another value. */
export function isSameValue(shown: string, typed: string): boolean {
  const [one, other] = [shown, typed].map(text => text.replace(/\s+/g, '').toLowerCase());
  if (one === other) return true;
  const [amount, wanted] = [toAmount(one), toAmount(other)];
  if (amount !== undefined && wanted !== undefined) return amount === wanted;
  const [bare, wantedBare] = [one, other].map(text => text.replace(/[-/,，:：()年月日]/g, ''));
  return bare !== '' && bare === wantedBare;
}
