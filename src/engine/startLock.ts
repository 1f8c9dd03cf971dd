/** Lets callers in one after the other; a holder may let the next one in before its own work is done. */
export function createStartLock() {
  let engineStartChain: Promise<unknown> = Promise.resolve();

  return function withEngineStartLock<Result>(callback: (release: () => void) => Result | Promise<Result>): Promise<Result> {
    let release = () => {};
    const held = new Promise<void>(resolve => (release = resolve));
    const result = engineStartChain.then(() => callback(release));
    engineStartChain = held;
    result.then(release, release);
    return result;
  };
}
