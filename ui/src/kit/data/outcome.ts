/** How an action ended. `reported`: the user has already seen the error. */
export type Outcome<Value = unknown> = { ok: true; value: Value } | { ok: false; error: string; reported: boolean; cause: unknown };

/** Electron puts this in front of every error that the main process throws. */
const bridgePrefix = /^Error invoking remote method '[^']*':\s*(Error:\s*)?/;

/** The error's own message, else the fallback. */
export const errorMessageOf = (error: unknown, fallback: string): string =>
  (error instanceof Error && error.message.replace(bridgePrefix, '')) || fallback;

/** The message to show: the server's, but not the browser's text for a lost connection or a programming error. */
export function sentenceOf(error: unknown, fallback: string): string {
  const technical = error instanceof DOMException || error instanceof TypeError || error instanceof SyntaxError;
  return technical ? fallback : errorMessageOf(error, fallback);
}

/** For `catch`: rethrows with a user-facing message. Use it when one load has several fallbacks or shows its error in place. */
export const failingWith =
  (fallback: string) =>
  (error: unknown): never => {
    throw new Error(sentenceOf(error, fallback), { cause: error });
  };

/** The HTTP status of an error; undefined if there was no response. */
export function statusOf(cause: unknown): number | undefined {
  const status = (cause as { status?: unknown } | null | undefined)?.status;
  return typeof status === 'number' ? status : undefined;
}

/** A refusal (a status below 500) means that nothing was stored; after no response or a server error, it may have been. */
export const isRefusal = (cause: unknown): boolean => (statusOf(cause) ?? 500) < 500;

/** The server refused because the record was deleted or changed; reloading shows its current state. */
export const isOutdated = (cause: unknown): boolean => [404, 409].includes(statusOf(cause) ?? 0);
