/** Splits the user's text into entries at line breaks and commas. */
export const splitListInput = (text: string): string[] =>
  text
    .split(/[\n,，、]/)
    .map(piece => piece.trim())
    .filter(Boolean);

/** Joins entries for editing, one per line. */
export const joinLines = (list: string[] | null | undefined): string => (list ?? []).join('\n');
