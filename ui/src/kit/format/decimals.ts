type Decimal = string | number | null | undefined;

/** The decimal text of a quantity or amount, never rounded; undefined if it is not a number. */
export function normalizeDecimal(value: Decimal): string | undefined {
  if (value === null || value === undefined || value === '') return undefined;
  const text = String(value).trim().replaceAll(',', '');
  if (/^[+-]?\d+(\.\d*)?$/.test(text)) return text;
  const number = Number(text);
  if (!text || !Number.isFinite(number)) return undefined;
  return number.toFixed(20).replace(/\.?0+$/, '');
}

function partsOf(text: string) {
  const [whole, fraction = ''] = text.replace(/^[+-]/, '').split('.');
  return { minus: text.startsWith('-'), whole: whole.replace(/^0+(?=\d)/, ''), fraction };
}
const grouped = (whole: string) => whole.replace(/\B(?=(\d{3})+$)/g, ',');

/** Grouped digits with a fixed number of places; further digits are cut, not rounded. */
export function formatDecimal(value: Decimal, fallback = '-', places = 2): string {
  const text = normalizeDecimal(value);
  if (text === undefined) return fallback;
  const { minus, whole, fraction } = partsOf(text);
  const length = Math.min(8, Math.max(0, Math.floor(places) || 0));
  const shown = fraction.slice(0, length).padEnd(length, '0');
  const sign = minus && /[1-9]/.test(whole + shown) ? '-' : '';
  return `${sign}${grouped(whole)}${length ? `.${shown}` : ''}`;
}

/** An amount in yuan: ¥1,234.56; a fallback is shown as it stands. */
export function formatMoney(value: Decimal, fallback = '-', places = 2): string {
  return normalizeDecimal(value) === undefined ? fallback : `¥${formatDecimal(value, fallback, places)}`;
}

/** Grouped digits with exactly the places that the value has. */
export function formatExact(value: Decimal, fallback = '-'): string {
  const text = normalizeDecimal(value);
  if (text === undefined) return fallback;
  const { minus, whole, fraction } = partsOf(text);
  const shown = fraction.replace(/0+$/, '');
  return `${minus && /[1-9]/.test(whole + shown) ? '-' : ''}${grouped(whole)}${shown && `.${shown}`}`;
}

/** An amount given in fen, in yuan with two places. */
export function formatYuanFromCents(cents: number | null | undefined): string {
  return `¥${((Number(cents) || 0) / 100).toLocaleString('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;
}
