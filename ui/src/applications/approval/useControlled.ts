import { useState } from 'react';

/** State that is controlled when `given` is defined and local otherwise. `onChange` is called in both cases. */
export function useControlled<Value>(given: Value | undefined, onChange: ((value: Value) => void) | undefined, start: Value) {
  const [own, setOwn] = useState(start);
  const change = (value: Value) => {
    if (given === undefined) setOwn(value);
    onChange?.(value);
  };
  return [given ?? own, change] as const;
}
