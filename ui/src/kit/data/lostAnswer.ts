import { isUnanswered, statusOf } from '../../api';
import { sentenceOf } from './outcome';

export { isUnanswered, statusOf };

/** The message for a change that failed. A lost response is no failure: the user is told that the change may have been made. */
export function saveErrorOf(cause: unknown, failure: string): string {
  if (!isUnanswered(cause)) return sentenceOf(cause, failure);
  const what = statusOf(cause) === undefined ? '没有收到答复' : sentenceOf(cause, '服务器出错');
  return `${what}，操作可能已生效，请先核对`;
}

/** A refusal (a status below 500) means that nothing was stored; after no response or a server error, it may have been. */
export const isRefusal = (cause: unknown): boolean => (statusOf(cause) ?? 500) < 500;

/** The server refused because the record was deleted or changed; reloading shows its current state. */
export const isOutdated = (cause: unknown): boolean => [404, 409].includes(statusOf(cause) ?? 0);
