/** A short random id that none of `taken` has. Random, so that a reference to a removed thing never finds a new one. */
export function freshId(prefix: string, taken: readonly string[]): string {
  for (;;) {
    const id = `${prefix}_${Math.random().toString(36).slice(2, 8)}`;
    if (!taken.includes(id)) return id;
  }
}
