/** Waits for work that can't be cancelled. An abort ends the wait, rejecting with `reason` or else the signal's reason. */
export function unlessStopped<Value>(signal: AbortSignal | undefined, work: Value, reason?: Error): Promise<Awaited<Value>> {
  return new Promise((done, fail) => {
    const stop = () => fail(reason ?? signal?.reason);
    if (signal?.aborted) stop();
    signal?.addEventListener('abort', stop, { once: true });
    Promise.resolve(work)
      .then(done, fail)
      .finally(() => signal?.removeEventListener('abort', stop));
  });
}
