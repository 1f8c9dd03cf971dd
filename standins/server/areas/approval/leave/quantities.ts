// Leave is counted in whole ten-thousandths of its unit, so that sums are exact.

export const toCount = (quantity: string | number | null) => Math.round(Number(quantity) * 10_000);
export const toQuantity = (count: number) => (count / 10_000).toFixed(4);

const maxQuantity = 100_000;

/** The validation message for a quantity to be booked, if any. */
export function quantityProblem(typed: string): string | undefined {
  if (!typed.trim() || !(Math.abs(Number(typed)) <= maxQuantity)) return '额度必须是有效的数字';
  return toCount(typed) === 0 ? '调整额度不能为 0' : undefined;
}

/** The validation message for the expiry date of a new balance, if any; an empty date means no expiry. */
export function expiryProblem(day: string, today: string): string | undefined {
  if (!day) return undefined;
  const time = /^\d{4}-\d\d-\d\d$/.test(day) ? Date.parse(day) : Number.NaN;
  if (Number.isNaN(time) || !new Date(time).toISOString().startsWith(day)) return '到期日期应为 2025-12-31 这样的有效日期';
  return day < today ? '到期日期不能早于今天' : undefined;
}
