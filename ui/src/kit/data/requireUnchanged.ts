import { isEqual } from './isEqual';

/**
 * Refuses a booking that rests on figures which a colleague has changed since they were shown: the server may not limit it. Like the
 * server's own refusal, it makes an open dialog take the new figures.
 */
export function requireUnchanged<Figures>(shown: Figures, current: Figures): void {
  if (!isEqual(shown, current)) throw Object.assign(new Error('刚刚有人处理过，请核对最新数据后再确认'), { status: 409 });
}
