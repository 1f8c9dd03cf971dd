import { isEqual } from '../../../kit';

/**
 * Refuses a booking that rests on figures which a colleague has changed since they were shown: the server may not limit it. Like the
 * server's own refusal, it makes the dialog take the new figures.
 */
export function requireUnchanged<Figures>(shown: Figures, current: Figures): void {
  if (!isEqual(shown, current)) throw Object.assign(new Error('刚刚有人处理过，请核对最新数量后再确认'), { status: 409 });
}
