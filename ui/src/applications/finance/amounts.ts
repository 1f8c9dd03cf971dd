import { greatest, round, subtract } from '../../../../common/decimal';

const grouped = (amount: unknown, maximumFractionDigits: number) =>
  (Number(amount) || 0).toLocaleString('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits });

/** With thousands separators and two decimals. A missing or invalid amount counts as 0. */
export const amountText = (amount: unknown): string => grouped(amount, 2);
/** Documents show a third decimal place when there is one. */
export const documentAmountText = (amount: unknown): string => grouped(amount, 3);

type Settled = { amount?: number; settledAmount?: number };

/** The amount that can still be settled, rounded to whole fen. */
export const remainingToSettle = ({ amount, settledAmount }: Settled): number => Number(round(subtract(amount, settledAmount), 2));
export const balanceOf = ({ amount, settledAmount }: Settled): number => Number(greatest(0, subtract(amount, settledAmount)));
