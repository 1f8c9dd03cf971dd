import { useState } from 'react';
import { isEqual } from './isEqual';

interface Changes<Value> {
  changed: boolean;
  /** Sets what the value is compared with: after a save, a reset, a prefill. */
  settle(stored: Value | ((now: Value) => Value)): void;
}

/** Whether `value` differs from `start`, which is its first value by default. A field that was emptied equals one that was never filled. */
export function useChanges<Value extends object>(value: Value, start = value): Changes<Value> {
  const [stored, settle] = useState(start);
  return { changed: !isEqual(withoutBlanks(stored), withoutBlanks(value)), settle };
}

const isBlank = (value: unknown) => value === '' || value === null || value === undefined || (Array.isArray(value) && !value.length);

function withoutBlanks(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutBlanks);
  if (typeof value !== 'object' || value === null || Object.getPrototypeOf(value) !== Object.prototype) return value;
  const filled = Object.entries(value).map(([key, part]) => [key, withoutBlanks(part)]);
  return Object.fromEntries(filled.filter(([, part]) => !isBlank(part)));
}
