/*
 * Turns store and requirement codes into labels with tones, and amounts into display text.
 */
import type { StoreStatus } from '../../api/stores';
import { codeTable } from '../../kit';

export const storeStatuses = codeTable<StoreStatus>({ open: ['营业中', 'success'], paused: ['暂停营业', 'warning'], closed: ['已关闭'] });
export const requirementStatuses = codeTable({ sufficient: ['充足'], insufficient: ['不足'] }, '未知');

export function storeAmountText(amount: number | undefined, currency: string): string {
  if (amount === undefined || amount === null) return '—';
  // `toLocaleString` throws a RangeError for a malformed currency code, so anything but three
  // letters is formatted as a plain number: 1500 becomes 1,500.00.
  const options = /^[a-z]{3}$/i.test(currency) ? ({ style: 'currency', currency } as const) : { minimumFractionDigits: 2 };
  return Number(amount).toLocaleString('zh-CN', options);
}
