/** A state outside React that `useSyncExternalStore` can read. Every change makes a new state object. */
export function createStore<State extends object>(start: State) {
  let state = start;
  const listeners = new Set<() => void>();
  return {
    get: () => state,
    set(change: Partial<State>): void {
      state = { ...state, ...change };
      for (const listener of [...listeners]) listener();
    },
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
