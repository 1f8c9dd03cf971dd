/** JSON values in page storage. Never throws: an unreadable value yields the fallback, and a failed write is ignored. */
export const jsonStorage = {
  get<Value>(key: string, fallback: Value): Value {
    try {
      const text = localStorage.getItem(key);
      return text === null ? fallback : JSON.parse(text);
    } catch {
      return fallback;
    }
  },
  set(key: string, value: unknown): void {
    try {
      localStorage.setItem(key, JSON.stringify(value));
    } catch {
      // page storage is a convenience: the page works without it
    }
  },
  remove(key: string): void {
    try {
      localStorage.removeItem(key);
    } catch {
      // the page also works without storage
    }
  },
};
