/** Returns false if the storage is full or missing. */
export function storeJson(key: string, value: unknown): boolean {
  try {
    localStorage.setItem(key, JSON.stringify(value));
    return true;
  } catch {
    return false;
  }
}

/**
 * JSON values in page storage, shared by all users of the computer; `accountStorage` has those of one. Never throws: an unreadable value yields
 * the fallback, and a failed write is ignored, since the page works without it.
 */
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
    storeJson(key, value);
  },
  remove(key: string): void {
    try {
      localStorage.removeItem(key);
    } catch {
      // the page also works without storage
    }
  },
};
