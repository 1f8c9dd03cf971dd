// Exact arithmetic on decimal texts, to twelve places: 0.1 and 0.2 are 0.3.

/** A number as decimal text, which every function here returns. */
export type Decimal = string;
/** A missing or non-numeric value counts as 0. */
export type DecimalInput = string | number | null | undefined;

const places = 12;
const one = 10n ** BigInt(places);

export const toDecimal = (value: DecimalInput): Decimal => write(read(value));
export const add = (...values: DecimalInput[]): Decimal => sumOf(values, value => value);
export const subtract = (from: DecimalInput, ...values: DecimalInput[]): Decimal => write(read(from) - read(add(...values)));
export const multiply = (left: DecimalInput, right: DecimalInput): Decimal => write(quotient(read(left) * read(right), one));
export const sumOf = <Row>(rows: readonly Row[], of: (row: Row) => DecimalInput): Decimal =>
  write(rows.reduce((sum, row) => sum + read(of(row)), 0n));

/** Dividing by 0 gives 0. */
export const divide = (value: DecimalInput, by: DecimalInput): Decimal =>
  read(by) === 0n ? '0' : write(quotient(read(value) * one, read(by)));

/** Halves are rounded away from zero. */
export function round(value: DecimalInput, toPlaces: number): Decimal {
  const step = 10n ** BigInt(places - toPlaces);
  return write(quotient(read(value), step) * step);
}

export const exceeds = (value: DecimalInput, limit: DecimalInput): boolean => read(value) > read(limit);
export const isPositive = (value: DecimalInput): boolean => read(value) > 0n;
export const isZero = (value: DecimalInput): boolean => read(value) === 0n;
export const least = (left: DecimalInput, right: DecimalInput): Decimal => toDecimal(exceeds(left, right) ? right : left);
export const greatest = (left: DecimalInput, right: DecimalInput): Decimal => toDecimal(exceeds(left, right) ? left : right);

function read(value: DecimalInput): bigint {
  // A number is parsed from its shortest text, which is what was typed; for very small and very large ones that text has an exponent.
  const [, sign, whole, fraction = '', exponent = '0'] =
    /^([+-]?)(\d*)(?:\.(\d*))?(?:e([+-]?\d{1,3}))?$/i.exec(String(value ?? '').trim()) ?? [];
  if (!whole && !fraction) return 0n;
  const digits = BigInt(`${sign}${whole}${fraction}`);
  const shift = places - fraction.length + Number(exponent);
  return shift >= 0 ? digits * 10n ** BigInt(shift) : quotient(digits, 10n ** BigInt(-shift));
}

function write(units: bigint): Decimal {
  const digits = String(size(units)).padStart(places + 1, '0');
  const fraction = digits.slice(-places).replace(/0+$/, '');
  return `${units < 0n ? '-' : ''}${digits.slice(0, -places)}${fraction && `.${fraction}`}`;
}

const size = (units: bigint) => (units < 0n ? -units : units);

function quotient(value: bigint, by: bigint): bigint {
  const rounded = (2n * size(value) + size(by)) / (2n * size(by));
  return value < 0n === by < 0n ? rounded : -rounded;
}
