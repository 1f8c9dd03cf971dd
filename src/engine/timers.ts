/** Named timers, at most one pending for each name. None of them keeps the application alive. */
export function createTimers<Name extends string>(awakeStepMs = 5000) {
  const pending = new Map<Name, NodeJS.Timeout>();
  const cancel = (...names: Name[]) => {
    for (const name of names) {
      if (!pending.has(name)) continue;
      clearTimeout(pending.get(name));
      pending.delete(name);
    }
  };
  function start(name: Name, delayMs: number, act: () => void) {
    cancel(name);
    const timer = setTimeout(() => {
      pending.delete(name);
      act();
    }, delayMs);
    timer.unref();
    pending.set(name, timer);
  }
  /**
   * Like `start`, but the time for which the computer sleeps doesn't count. The clock of Windows goes on meanwhile, so that a single timer
   * would fire as soon as the computer wakes.
   */
  function startAwake(name: Name, delayMs: number, act: () => void) {
    const rest = delayMs - awakeStepMs;
    if (rest <= 0) start(name, delayMs, act);
    else start(name, awakeStepMs, () => startAwake(name, rest, act));
  }
  return { cancel, has: (name: Name) => pending.has(name), start, startAwake };
}
