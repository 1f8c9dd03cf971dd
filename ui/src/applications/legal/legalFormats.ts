import type { LegalAttachment } from '../../../../common/api/legal';
import { formatDecimal, formatMoney, toBeijingValue } from '../../kit';

/** A stored date or date-time as a date; the empty text when there is none. */
export const dateOf = (value: string | null | undefined): string => (value ? toBeijingValue(value, 'date') : '');

/** Date and time in Beijing, as they are written in Chinese. */
export function momentOf(value: string): string {
  const moment = new Date(value);
  return Number.isNaN(moment.getTime()) ? '-' : moment.toLocaleString('zh-CN', { timeZone: 'Asia/Shanghai', hourCycle: 'h23' });
}

export const amountOf = (amount: number | null | undefined, currency?: string): string =>
  !currency || currency === 'CNY' ? formatMoney(amount) : `${formatDecimal(amount)} ${currency}`;

/** The initial text of a field for a stored value; a placeholder such as "-" gives an empty field. */
export function textOf(value: unknown): string {
  const text = value === null || value === undefined ? '' : String(value);
  return text === '-' ? '' : text;
}

/** For entries without `isImage`, such as a contract's main file, the file name decides. */
export const isPicture = ({ isImage, name, url }: Partial<LegalAttachment>): boolean =>
  isImage ?? /\.(png|jpe?g|gif|webp|bmp)$/i.test(name || url || '');
