const date = /^(\d{4})([-/.年])(\d{1,2})(?:([-/.月])(\d{1,2}))?([月日]?)(?=$|[\sT])/;
const midnight = /^[\sT]0?0:00(:00)?$/;

/** Writes a date in the form of a sample: a field that takes 2026-12-09 may refuse the 2026/12/9 of a spreadsheet. Other values stay as they are. */
export function inFormOf(sample: unknown, value: unknown): unknown {
  if (typeof sample !== 'string' || typeof value !== 'string') return value;
  const text = value.normalize('NFKC').trim();
  const [form, given] = [date.exec(sample), date.exec(text)];
  if (!form || !given || !form[5] !== !given[5]) return value;
  const [, , afterYear, month, afterMonth, day = month, end] = form;
  const isPadded = month.length === 2 && day.length === 2;
  const part = (number: string) => (isPadded ? number.padStart(2, '0') : String(Number(number)));
  const rest = text.slice(given[0].length);
  return `${given[1]}${afterYear}${part(given[3])}${given[5] ? afterMonth + part(given[5]) : ''}${end}${midnight.test(rest) ? '' : rest}`;
}
