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

/** The server refused because a record is gone, or not as the user saw it: reading again shows what it is now. */
export const isOutdated = (cause: unknown): boolean => [404, 409].includes((cause as { status?: number } | null)?.status ?? 0);
