import { isTechnical } from '../../api';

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

/** The user has stopped it. */
export const isAbort = (cause: unknown): boolean => cause instanceof DOMException && cause.name === 'AbortError';

/** For `catch`: rethrows with a user-facing message. Use it when one load has several fallbacks or shows its error in place. */
export const failingWith =
  (fallback: string) =>
  (error: unknown): never => {
    throw new Error(sentenceOf(error, fallback), { cause: error });
  };
