import { useState } from 'react';

const kept = new Map<string, unknown>();

/** Like `useState`, but the value is there again when the component is mounted again, until the page is reloaded. `undefined` forgets it. */
export function useKeptState<Value>(key: string, start: Value): [value: Value, set: (next: Value | undefined) => void] {
  const [value, setValue] = useState(() => (kept.has(key) ? (kept.get(key) as Value) : start));
  function set(next: Value | undefined) {
    if (next === undefined) kept.delete(key);
    else kept.set(key, next);
    setValue(next ?? start);
  }
  return [value, set];
}
