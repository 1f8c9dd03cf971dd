// Compares and converts what is typed into fields: pages and spreadsheets write the same date or amount differently.
import { amountDigits } from '../../common/skill/amounts';

const two = (part = '0') => part.padStart(2, '0');

const date = /(?<!\d)(\d{4})\s*[-/.年]\s*(\d{1,2})\s*[-/.月]\s*(\d{1,2})(?!\d)日?/g;
const time = /(?:(?<=\d)t)?([上下]午|[ap]m)?\s*(?<!\d)(\d{1,2})[:时](\d{1,2})(?:[:分](\d{1,2}))?(?!\d)[分秒]?(?:\s*([ap]m))?/g;

/** A text with its dates, times and numbers in one notation, such as 2026-12-06 15:30, and ranges written with a sign. */
const inOneNotation = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .trim()
    .replaceAll('−', '-')
    .replace(/(?<=\d),(?=\d{3}(?!\d))/g, '')
    .replace(date, (_, year, month, day) => `${year}-${two(month)}-${two(day)}`)
    .replace(time, (_, before, hours, minutes, seconds, half = before) => {
      const hour = half ? (hours % 12) + (/下午|pm/.test(half) ? 12 : 0) : hours;
      return ` ${two(String(hour))}:${two(minutes)}${Number(seconds) ? `:${two(seconds)}` : ''}`;
    })
    .replace(/(?<=\d)\s*[至到]\s*(?=\d)/g, ' ~ ')
    .trim();

/** A date or time in the form that a field of this type accepts; undefined if the text is neither. */
function toFieldDate(type: string, text: string): string | undefined {
  const [, year, month, day] = /(\d{4})\D+(\d{1,2})(?:\D+(\d{1,2}))?/.exec(text) ?? [];
  const [clock] = /\d\d:\d\d(:\d\d)?/.exec(inOneNotation(text)) ?? [];
  const fullDate = year && day && `${year}-${two(month)}-${two(day)}`;
  if (type === 'date') return fullDate;
  if (type === 'month') return year && `${year}-${two(month)}`;
  if (type === 'time') return clock;
  return type === 'datetime-local' && fullDate ? `${fullDate}T${clock ?? '00:00'}` : undefined;
}

/** The same value in the form that the field accepts, if it has a form of its own. */
export function inFieldFormat(field: Element, text: string): string | undefined {
  if (!(field instanceof HTMLInputElement)) return undefined;
  return (field.type === 'number' ? amountDigits(text) : undefined) ?? toFieldDate(field.type, text);
}

/** A page may add zeros before a number, but those of a telephone number or code belong to it. A single digit is often padded, as in a month. */
const isSameNumber = (shown: string, typed: string) =>
  shown === typed || shown.replace(/^(-?)0+(?=\d)/, '$1') === typed.replace(/^(-?)0(?=\d(?!\d))/, '$1');

const separators = '[-\\s/,:()年月日]';
const signs = '[^\\p{L}\\p{N}]';

/** A text without these characters, and the places where they were. A minus sign and a decimal point belong to a number. */
function without(characters: string, text: string) {
  const parts = text.split(new RegExp(`(?:(?!(?<=^|[¥$€£])-\\d|(?<=\\d)\\.\\d)${characters})+`, 'u')).filter(Boolean);
  let end = 0;
  return { text: parts.join(''), cuts: new Set(parts.map(part => (end += part.length))) };
}
type Bare = ReturnType<typeof without>;

/** Whether separators were added to a text or removed from it, but not moved: 11-1 isn't 1-11. */
function isCutAlike(shown: Bare, typed: Bare, start = 0): boolean {
  const inside = new Set([...shown.cuts].map(cut => cut - start));
  const isIn = (cuts: Set<number>) => (cut: number) => cut <= 0 || cut >= typed.text.length || cuts.has(cut);
  return [...inside].every(isIn(typed.cuts)) || [...typed.cuts].every(isIn(inside));
}

/** Blanks, separators, a currency sign and trailing zeros don't make another value. */
export function isSameValue(shown: string, typed: string): boolean {
  const [one, other] = [shown, typed].map(inOneNotation);
  if (one === other) return true;
  const [amount, wanted] = [amountDigits(one), amountDigits(other)];
  if (amount !== undefined && wanted !== undefined) return isSameNumber(amount, wanted);
  const [bare, wantedBare] = [one, other].map(text => without(separators, text));
  return bare.text !== '' && bare.text === wantedBare.text && isCutAlike(bare, wantedBare);
}

/** Fields often show no seconds, or only the date. */
function asPreciseAs(shown: string, typed: string): string {
  const [clock, seconds] = /\d\d:\d\d(:\d\d)?/.exec(shown) ?? [];
  if (!clock) return typed.replace(/(?<=\d) \d\d:\d\d(:\d\d)?$/, '');
  return seconds ? typed : typed.replace(/(?<=\d\d:\d\d):\d\d$/, '');
}

/** Whether a page has only written a typed value in its own way, for example with a unit: another amount, date, time or word is another value. */
export function isFormatOf(shown: string, typed: string): boolean {
  if (shown === '' || typed === '') return typed === '';
  if (isSameValue(shown, typed)) return true;
  const text = inOneNotation(shown);
  const amount = amountDigits(inOneNotation(typed));
  const numbers = text.match(/(?:(?<=^|[¥$€£])-)?(?<![\d.])\d[\d,]*(?:\.\d+)?(?![\d.])/g) ?? [];
  if (amount !== undefined && numbers.some(number => isSameNumber(amountDigits(number) ?? '', amount))) return true;
  const whole = without(signs, text);
  const part = without(signs, asPreciseAs(text, inOneNotation(typed)));
  if (part.text === '') return whole.text === '';
  const isInNumber = (place: number) => !whole.cuts.has(place) && /^[-\d.]{2}$/.test(whole.text.slice(place - 1, place + 1));
  for (let start = whole.text.indexOf(part.text); start >= 0; start = whole.text.indexOf(part.text, start + 1))
    if (!(start > 0 && isInNumber(start)) && !isInNumber(start + part.text.length) && isCutAlike(whole, part, start)) return true;
  return false;
}
