import { useState } from 'react';
import { isSame } from './mergeChanges';

interface Changes<Value> {
  changed: boolean;
  /** Sets what the value is compared with: after a save, a reset, a prefill. */
  settle(stored: Value | ((now: Value) => Value)): void;
}

/** Whether `value` differs for the user from `start`, which is its first value by default. */
export function useChanges<Value extends object>(value: Value, start = value): Changes<Value> {
  const [stored, settle] = useState(start);
  return { changed: !isSame(stored, value), settle };
}
