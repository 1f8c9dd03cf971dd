const amount = /^([-+]?)(?:[¥￥$€£]|RMB|CNY)?([-+]?)(\d{1,3}(?:[,，]\d{3})+|\d+)?(\.\d+)?元?$/i;

/**
 * The digits of an amount as websites write it, such as "¥3,500.00"; undefined for any other text. Numbers of accounts and people are too long
 * for a number type.
 */
export function amountDigits(text: string): string | undefined {
  const [, sign, innerSign, whole = '', fraction = ''] = amount.exec(text.replace(/\s+/g, '')) ?? [];
  if (!whole && !fraction) return undefined;
  return ((sign || innerSign) === '-' ? '-' : '') + (whole.replace(/[,，]/g, '') || '0') + fraction.replace(/\.?0+$/, '');
}

/** The number in such an amount. */
export function toAmount(text: string): number | undefined {
  const digits = amountDigits(text);
  return digits === undefined ? undefined : Number(digits);
}
