/** A lock that admits one caller at a time; the holder may release it before its work is done. */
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
