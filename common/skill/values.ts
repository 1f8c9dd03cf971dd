// Skills are stored as JSON written by other versions and other users; these helpers read such untyped values.

export { isRecord, listOf, recordOf } from '../looseValues';

/** Converts a value to text: a string unchanged, a missing value as the empty string, anything else as JSON. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/** Whether a text names a variable between double braces. */
export const hasPlaceholder = (text: string) => /\{\{\s*[\w.]+\s*\}\}/.test(text);

/** The last segment of a path, with either kind of separator. */
export const fileNameOf = (path: string) => path.split(/[\\/]/).at(-1) ?? '';

/** A file of the library is stored under its name with this before it. */
export const materialPrefix = /^qiwu-rpa-material-[0-9a-f]{20}-/;
