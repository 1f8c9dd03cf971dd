// Pages and spreadsheets write the same date, time or number in many ways.

const two = (digits: string) => digits.padStart(2, '0');

/** `2026年12月6日`, `2026/12/6` */
const date = /(?<!\d)(?<year>\d{4})\s*[-/.年]\s*(?<month>\d{1,2})\s*[-/.月]\s*(?<day>\d{1,2})(?!\d)日?/g;
/** `15:30`, `15时30分00秒`, `下午3:30`, `3:30 pm`, and what follows the date in `2026-12-06t15:30:00` */
const time =
  /(?:(?<=\d)t)?(?<before>[上下]午|[ap]m)?\s*(?<!\d)(?<hours>\d{1,2})[:时](?<minutes>\d{1,2})(?:[:分](?<seconds>\d{1,2}))?(?!\d)[分秒]?(?:\s*(?<after>[ap]m))?/g;
/** The comma in `1,500`. */
const thousands = /(?<=\d),(?=\d{3}(?!\d))/g;
/** The word in `3至5`. */
const until = /(?<=\d)\s*[至到]\s*(?=\d)/g;

type Groups = Record<string, string | undefined>;
/** Replaces each match by what is written for its named groups. */
const rewrite = (text: string, pattern: RegExp, write: (groups: Groups) => string) =>
  text.replace(pattern, (...match) => write(match.at(-1)));

function writeTime({ before, hours = '', minutes = '', seconds, after = before }: Groups): string {
  const isAfternoon = after === '下午' || after === 'pm';
  const hour = after ? (Number(hours) % 12) + (isAfternoon ? 12 : 0) : hours;
  return ` ${two(String(hour))}:${two(minutes)}${Number(seconds) ? `:${two(seconds!)}` : ''}`;
}

/** A text with its dates, times and numbers in one notation, such as 2026-12-06 15:30, and ranges written with a sign. */
export function inOneNotation(text: string): string {
  const plain = text.normalize('NFKC').toLowerCase().trim().replaceAll('−', '-').replace(thousands, '');
  const dated = rewrite(plain, date, ({ year, month = '', day = '' }) => `${year}-${two(month)}-${two(day)}`);
  return rewrite(dated, time, writeTime).replace(until, ' ~ ').trim();
}

/** The time in a text of this notation, with its seconds if it has any. */
export const timeIn = (text: string) => /\d\d:\d\d(?<seconds>:\d\d)?/.exec(text);

const isDay = (year: string, month: string, day = '1') => {
  const date = new Date(Date.UTC(Number(year), Number(month) - 1, Number(day)));
  return date.getUTCMonth() === Number(month) - 1 && date.getUTCDate() === Number(day);
};
const isClock = (clock: string) => /^([01]\d|2[0-3])(:[0-5]\d)+$/.test(clock);

/** A date or time in the form that a field of this type accepts; undefined if the text is neither. */
export function toFieldDate(type: string, text: string): string | undefined {
  const [, year, month = '', day] = /^(\d{4})\D+(\d{1,2})(?!\d)(?:\D+(\d{1,2})(?!\d))?/.exec(text.normalize('NFKC').trim()) ?? [];
  const [clock] = timeIn(inOneNotation(text)) ?? [];
  if (clock && type !== 'date' && type !== 'month' && !isClock(clock)) return undefined;
  if (type === 'time') return clock;
  if (!year || !isDay(year, month, day)) return undefined;
  if (type === 'month') return `${year}-${two(month)}`;
  const date = day && `${year}-${two(month)}-${two(day)}`;
  if (type === 'date') return date;
  return type === 'datetime-local' && date ? `${date}T${clock ?? '00:00'}` : undefined;
}
