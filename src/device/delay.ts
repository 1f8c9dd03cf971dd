/** Waits without keeping the process alive. */
export const delay = (ms: number) => new Promise<void>(done => setTimeout(done, ms).unref());

/** Waits for work that can't be stopped itself; a stop ends the waiting. */
export function unlessStopped<Value>(signal: AbortSignal, work: Value): Promise<Awaited<Value>> {
  return new Promise((done, fail) => {
    if (signal.aborted) fail(signal.reason);
    signal.addEventListener('abort', () => fail(signal.reason), { once: true });
    Promise.resolve(work).then(done, fail);
  });
}
