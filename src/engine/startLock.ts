import { unlessStopped } from '../unlessStopped';
import { stopped } from './superviseRun';

/** A lock that admits one caller at a time; the holder may release it before its work is done. A stop also ends the wait for it. */
export function createStartLock() {
  let engineStartChain: Promise<unknown> = Promise.resolve();

  return function withEngineStartLock<Result>(
    callback: (release: () => void) => Result | Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    let release = () => {};
    const held = new Promise<void>(resolve => (release = resolve));
    const result = unlessStopped(signal, engineStartChain, stopped()).then(() => callback(release));
    engineStartChain = engineStartChain.then(() => held);
    result.then(release, release);
    return result;
  };
}
