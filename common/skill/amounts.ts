const amount = /^([-+]?)(?:[¥￥$€£]|RMB|CNY)?([-+]?)(\d{1,3}(?:[,，]\d{3})+|\d+)?(\.\d+)?元?$/i;

/** The number in an amount as websites write it, such as "¥3,500.00"; undefined for any other text. */
export function toAmount(text: string): number | undefined {
  const [, sign, innerSign, whole = '', fraction = ''] = amount.exec(text.replace(/\s+/g, '')) ?? [];
  if (!whole && !fraction) return undefined;
  const value = Number(whole.replace(/[,，]/g, '') + fraction);
  return (sign || innerSign) === '-' ? -value : value;
}
