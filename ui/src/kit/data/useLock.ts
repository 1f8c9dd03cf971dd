/*
 * Keeps a set of taken names, so that an action can be turned away while another holds the same
 * name. A successful `take` and every `release` notify the listeners, through which `useLock`
 * re-renders components whose lock has changed. Nothing frees a lock by itself: whoever took it
 * must call `release`, even after a failure.
 */
import { createContext, useContext, useMemo, useSyncExternalStore } from 'react';

interface Locks {
  take(name: string): boolean;
  release(name: string): void;
  isTaken(name: string): boolean;
  subscribe(onChange: () => void): () => void;
}

/** Named locks, each held by at most one action. */
export function createLocks(): Locks {
  const taken = new Set<string>();
  const listeners = new Set<() => void>();
  const notify = () => {
    for (const listener of listeners) listener();
  };
  return {
    take(name) {
      if (taken.has(name)) return false;
      taken.add(name);
      notify();
      return true;
    },
    release(name) {
      taken.delete(name);
      notify();
    },
    isTaken: name => taken.has(name),
    subscribe(onChange) {
      listeners.add(onChange);
      return () => listeners.delete(onChange);
    },
  };
}

export const LocksContext = createContext<Locks>(createLocks());

/** A lock shared by all users of the same name; without a name it is always available. */
export function useLock(name: string | undefined): { take(): boolean; release(): void; taken: boolean } {
  const locks = useContext(LocksContext);
  const taken = useSyncExternalStore(locks.subscribe, () => name !== undefined && locks.isTaken(name));
  return useMemo(
    () => ({
      taken,
      // Asks the set rather than the rendered `taken`, so two calls before the next render can't
      // both succeed.
      take: () => name === undefined || locks.take(name),
      release: () => {
        if (name !== undefined) locks.release(name);
      },
    }),
    [locks, name, taken],
  );
}
