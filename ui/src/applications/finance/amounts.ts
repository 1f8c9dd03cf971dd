import { greatest, round, subtract } from '../../../../common/decimal';

const grouped = (amount: unknown, maximumFractionDigits: number) =>
  (Number(amount) || 0).toLocaleString('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits });

/** Grouped, with two places. What is missing or no number is 0. */
export const amountText = (amount: unknown): string => grouped(amount, 2);
/** On documents a third place is shown where there is one. */
export const documentAmountText = (amount: unknown): string => grouped(amount, 3);

type Settled = { amount?: number; settledAmount?: number };

/** What a settlement may still take, in whole fen. */
export const remainingToSettle = ({ amount, settledAmount }: Settled): number => Number(round(subtract(amount, settledAmount), 2));
export const balanceOf = ({ amount, settledAmount }: Settled): number => Number(greatest(0, subtract(amount, settledAmount)));
