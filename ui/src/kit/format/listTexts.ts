/** The short texts that a user typed, one a line or between commas. */
export const splitListInput = (text: string): string[] =>
  text
    .split(/[\n,，、]/)
    .map(piece => piece.trim())
    .filter(Boolean);

/** A list of short texts as the user edits it, one a line. */
export const joinLines = (list: string[] | null | undefined): string => (list ?? []).join('\n');
