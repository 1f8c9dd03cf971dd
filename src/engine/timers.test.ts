/*
 * Blocks the thread for longer than the whole delay, then checks that a stepped timer still waits
 * for its remaining steps.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { createTimers } from './timers';

test('the time for which the computer slept does not count as silence', async () => {
  const timers = createTimers<'silence'>(20);
  const onSilence = vi.fn();
  // Steps of 20 ms split the 200 ms into ten timers.
  timers.startAwake('silence', 200, onSilence);
  // As during sleep, no timer runs while the clock goes on.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 400);
  await nextTurn();
  await nextTurn();
  expect(onSilence).not.toHaveBeenCalled();
  await expect.poll(() => onSilence).toHaveBeenCalledOnce();
  expect(timers.has('silence')).toBe(false);
});
