/** JSON values in page storage. It never throws: an unreadable value is the fallback, a refused write is dropped. */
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
      // as above
    }
  },
};
