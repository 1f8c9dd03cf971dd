const amount = /^([-+]?)(?:[¥￥$€£]|RMB|CNY)?([-+]?)(\d{1,3}(?:[,，]\d{3})+|\d+)?(\.\d+)?元?$/i;
const severalNumbers = /[\d.,，]\s+[\d.,，]/;
const thousandsApart = /(?<=\d)\s(?=\d{3}(?!\d))/g;

/**
 * The digits of an amount that was typed or pasted, such as "¥3,500.00"; undefined for any other text, also for the numbers of several cells.
 * Numbers of accounts and people are too long for a number type.
 */
export function amountDigits(text: string): string | undefined {
  if (severalNumbers.test(text)) return undefined;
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
