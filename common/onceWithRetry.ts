const tries = 3;

/** Lets an action succeed at most once, however often it is called; each call tries up to three times. */
export function onceWithRetry(action: () => Promise<unknown>): () => Promise<void> {
  let done = false;
  let running: Promise<void> | undefined;

  async function attempt(): Promise<void> {
    for (let left = tries; ; left--) {
      try {
        await action();
        done = true;
        return;
      } catch (error) {
        if (left === 1) throw error;
      }
    }
  }
  return () => {
    if (done) return Promise.resolve();
    running ??= attempt().finally(() => {
      running = undefined;
    });
    return running;
  };
}
