import { isEqual } from './isEqual';

/**
 * Refuses a booking that rests on figures which have changed since they were shown, usually by a colleague: the server may not limit it.
 * Like the server's own refusal, it makes an open dialog take the new figures. Pass only those figures: a record can hold others, which
 * differ in every response.
 */
export function requireUnchanged<Figures>(shown: Figures, current: Figures): void {
  if (!isEqual(shown, current)) throw Object.assign(new Error('数据刚刚有变化，请核对后再确认'), { status: 409 });
}
