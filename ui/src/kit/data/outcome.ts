import { statusOf } from '../../api';

export { statusOf };

/** How an action ended. `reported`: the user has already seen the error. */
export type Outcome<Value = unknown> = { ok: true; value: Value } | { ok: false; error: string; reported: boolean; cause: unknown };

/** Electron puts this in front of every error that the main process throws. */
const bridgePrefix = /^Error invoking remote method '[^']*':\s*(Error:\s*)?/;

/** The error's own message, else the fallback. */
export const errorMessageOf = (error: unknown, fallback: string): string =>
  (error instanceof Error && error.message.replace(bridgePrefix, '')) || fallback;

/** The message to show: the server's, but not the browser's text for a lost connection or a programming error. */
export function sentenceOf(error: unknown, fallback: string): string {
  return isTechnical(error) ? fallback : errorMessageOf(error, fallback);
}

const isTechnical = (error: unknown) => error instanceof DOMException || error instanceof TypeError || error instanceof SyntaxError;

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

/** Nobody knows whether the server made the change: its response was lost, or it reported a fault of its own. */
export function isUnanswered(cause: unknown): boolean {
  const status = statusOf(cause);
  if (status !== undefined) return status >= 500;
  const origin = cause instanceof Error && cause.cause !== undefined ? cause.cause : cause;
  return isTechnical(origin);
}
