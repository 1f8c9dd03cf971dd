import { isUnanswered, statusOf } from '../../api';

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

/** The user has stopped it. */
export const isAbort = (cause: unknown): boolean => cause instanceof DOMException && cause.name === 'AbortError';

/** A refusal (a status below 500) means that nothing was stored; after no response or a server error, it may have been. */
export const isRefusal = (cause: unknown): boolean => (statusOf(cause) ?? 500) < 500;

/** The server refused because the record was deleted or changed; reloading shows its current state. */
export const isOutdated = (cause: unknown): boolean => [404, 409].includes(statusOf(cause) ?? 0);
