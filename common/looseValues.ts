// Readers for values whose shape isn't guaranteed: parsed JSON, bridge payloads, caught errors.

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The value when it is a record, else an empty one. */
export const recordOf = <Fields = Record<string, unknown>>(value: unknown) => (isRecord(value) ? value : {}) as Partial<Fields>;

/** The value when it is a list, else an empty one. */
export const listOf = <Item = unknown>(value: unknown) => (Array.isArray(value) ? value : []) as Item[];

/** The value as trimmed text; empty for null and undefined. */
export const trimmed = (value: unknown) => String(value ?? '').trim();

/** The message of whatever was thrown. */
export const messageOf = (error: unknown) => String((error as Error | undefined)?.message ?? error);

export function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
