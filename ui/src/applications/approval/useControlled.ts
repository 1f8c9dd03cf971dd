import { useState } from 'react';

/** The caller's value where it gives one, otherwise one kept here. Every change is reported either way. */
export function useControlled<Value>(given: Value | undefined, onChange: ((value: Value) => void) | undefined, start: Value) {
  const [own, setOwn] = useState(start);
  const change = (value: Value) => {
    if (given === undefined) setOwn(value);
    onChange?.(value);
  };
  return [given ?? own, change] as const;
}
