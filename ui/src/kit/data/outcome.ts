/** How an action ended. `reported`: the user has been told already. */
export type Outcome<Value = unknown> = { ok: true; value: Value } | { ok: false; error: string; reported: boolean; cause: unknown };

/** The error's own message, else the fallback. */
export const errorMessageOf = (error: unknown, fallback: string): string =>
  error instanceof Error && error.message ? error.message : fallback;

/** What to tell the user: the server's sentence, but not the browser's own words for a lost connection or a fault of ours. */
export function sentenceOf(error: unknown, fallback: string): string {
  const technical = error instanceof DOMException || error instanceof TypeError || error instanceof SyntaxError;
  return technical ? fallback : errorMessageOf(error, fallback);
}

/** For `catch`: fails again with the sentence that the user should read, where one load has several fallbacks or shows its failure in place. */
export const failingWith =
  (fallback: string) =>
  (error: unknown): never => {
    throw new Error(sentenceOf(error, fallback), { cause: error });
  };

/** The status of the server's answer; nothing when there was none. */
export function statusOf(cause: unknown): number | undefined {
  const status = (cause as { status?: unknown } | null | undefined)?.status;
  return typeof status === 'number' ? status : undefined;
}

/** A refusal says that nothing was stored; without an answer, or with a broken server, it may have been. */
export const isRefusal = (cause: unknown): boolean => (statusOf(cause) ?? 500) < 500;

/** The server refused because a record is gone, or not as the user saw it: reading again shows what it is now. */
export const isOutdated = (cause: unknown): boolean => [404, 409].includes(statusOf(cause) ?? 0);
