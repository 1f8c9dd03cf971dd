/** A short random id that is not in `taken`. It is random so that a reference to a removed item never matches a new one. */
export function freshId(prefix: string, taken: readonly string[]): string {
  for (;;) {
    const id = `${prefix}_${Math.random().toString(36).slice(2, 8)}`;
    if (!taken.includes(id)) return id;
  }
}
