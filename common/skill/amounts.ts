const amount = /^([-+]?)(?:[¥￥$€£]|RMB|CNY)?([-+]?)(\d{1,3}(?:[,，]\d{3})+|\d+)?(\.\d+)?元?$/i;
const thousandsApart = /(?<=\d)\s(?=\d{3}(?!\d))/g;

/** Whether a text holds several numbers, as from the cells of a sheet, which fields for numbers join into one. */
export const holdsSeveralNumbers = (text: string) => /[\d.,，]\s+[\d.,，]/.test(text);

/**
 * The digits of an amount that was typed or pasted, such as "¥3,500.00"; undefined for any other text. Numbers of accounts and
 * people are too long for a number type.
 */
export function amountDigits(text: string): string | undefined {
  if (holdsSeveralNumbers(text)) return undefined;
  const [, sign, innerSign, whole = '', fraction = ''] = amount.exec(text.replace(/\s+/g, '')) ?? [];
  if (!whole && !fraction) return undefined;
  return ((sign || innerSign) === '-' ? '-' : '') + (whole.replace(/[,，]/g, '') || '0') + fraction.replace(/\.?0+$/, '');
}

/** The digits of an amount that a website shows: some write "3 500.00". */
export const shownAmountDigits = (text: string) => amountDigits(text.replace(thousandsApart, ''));

/** The number in such an amount. */
export function toAmount(text: string): number | undefined {
  const digits = shownAmountDigits(text);
  return digits === undefined ? undefined : Number(digits);
}

/** An amount such as "￥1,350.50" as a field takes it that was taught with a number; another text stays as it is. */
export function amountLike(sample: unknown, value: unknown): unknown {
  const taught = /^[-+]?\d+(,\d{3})*(\.\d+)?$/.exec(String(sample));
  if (!taught || typeof value !== 'string' || amountDigits(value) === undefined) return value;
  return value.replace(taught[1] ? /[^-+.,\d]/g : /[^-+.\d]/g, '');
}
