import { isTechnical, isUnanswered, statusOf } from '../../api';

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

/** For `catch`: rethrows with a user-facing message. Use it when one load has several fallbacks or shows its error in place. */
export const failingWith =
  (fallback: string) =>
  (error: unknown): never => {
    throw new Error(sentenceOf(error, fallback), { cause: error });
  };
