/** Waits without keeping the process alive. */
export const delay = (ms: number) => new Promise<void>(done => setTimeout(done, ms).unref());
