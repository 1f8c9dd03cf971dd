import { isTechnical, isUnanswered, statusOf } from '../../api';

export { isUnanswered, statusOf };

/** How an action ended: with a success, with a refusal, or `unknown`, when no answer says whether it took effect. */
export type Outcome<Value = unknown> = { ok: true; value: Value } | Failed;
interface Failed {
  ok: false;
  unknown?: boolean;
  error: string;
  /** The user has already seen the error. */
  reported: boolean;
  cause: unknown;
}

/** Electron puts this in front of every error that the main process throws. */
const bridgePrefix = /^Error invoking remote method '[^']*':\s*(Error:\s*)?/;

/** The error's own message, else the fallback. */
export const errorMessageOf = (error: unknown, fallback: string): string =>
  (error instanceof Error && error.message.replace(bridgePrefix, '')) || fallback;

/** The message to show: the server's, but not the browser's text for a lost connection or a programming error. */
export function sentenceOf(error: unknown, fallback: string): string {
  return isTechnical(error) ? fallback : errorMessageOf(error, fallback);
}

/** The message for a change that failed. A lost response is no failure: the user is told that the change may have been made. */
export function saveErrorOf(cause: unknown, failure: string): string {
  if (!isUnanswered(cause)) return sentenceOf(cause, failure);
  const what = statusOf(cause) === undefined ? '没有收到答复' : sentenceOf(cause, '服务器出错');
  return `${what}，操作可能已生效，请先核对`;
}

/** The user has stopped it. */
export const isAbort = (cause: unknown): boolean => cause instanceof DOMException && cause.name === 'AbortError';

/** For `catch`: rethrows with a user-facing message. Use it when one load has several fallbacks or shows its error in place. */
export const failingWith =
  (fallback: string) =>
  (error: unknown): never => {
    throw new Error(sentenceOf(error, fallback), { cause: error });
  };

/** A refusal (a status below 500) means that nothing was stored; after no response or a server error, it may have been. */
export const isRefusal = (cause: unknown): boolean => (statusOf(cause) ?? 500) < 500;

/** The server refused because the record was deleted or changed; reloading shows its current state. */
export const isOutdated = (cause: unknown): boolean => [404, 409].includes(statusOf(cause) ?? 0);
