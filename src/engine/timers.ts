/** Named timers, at most one pending for each name. None of them keeps the application alive. */
export function createTimers<Name extends string>() {
  const pending = new Map<Name, NodeJS.Timeout>();
  const cancel = (...names: Name[]) => {
    for (const name of names) {
      if (!pending.has(name)) continue;
      clearTimeout(pending.get(name));
      pending.delete(name);
    }
  };
  return {
    cancel,
    has: (name: Name) => pending.has(name),
    start(name: Name, delayMs: number, act: () => void) {
      cancel(name);
      const timer = setTimeout(() => {
        pending.delete(name);
        act();
      }, delayMs);
      timer.unref();
      pending.set(name, timer);
    },
  };
}
