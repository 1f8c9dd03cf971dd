import { type RefObject, useState } from 'react';
import { useOwner } from './names';

/** By account, team and name, until the page is reloaded. */
const kept = new Map<string, RefObject<unknown>>();

/** Like `useRef`, but the same object is there again when the component is mounted again. */
export function useKeptRef<Value>(name: string, make: () => Value): RefObject<Value> {
  const key = `${useOwner()} ${name}`;
  const [ref] = useState(() => {
    const known = kept.get(key) ?? { current: make() };
    kept.set(key, known);
    return known as RefObject<Value>;
  });
  return ref;
}

/** Like `useState`, but the value is there again when the component is mounted again. */
export function useKeptState<Value>(name: string, start: Value): [value: Value, set: (next: Value) => void] {
  const ref = useKeptRef(name, () => start);
  const [value, setValue] = useState(ref.current);
  function set(next: Value) {
    ref.current = next;
    setValue(next);
  }
  return [value, set];
}
