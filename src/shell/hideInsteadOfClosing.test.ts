/*
 * Checks what closing the window does on each platform, using an event emitter that stands for the
 * window and records the calls made on it. Fake timers drive the fallback for a window that leaves
 * full screen without reporting it.
 */
import { EventEmitter } from 'node:events';
import type { BrowserWindow } from 'electron';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hideInsteadOfClosing } from './hideInsteadOfClosing';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Emits one close event and returns the recorded calls in order. “refused” marks `preventDefault`;
 * its absence means that the window may really close.
 */
function close(platform: string, { fullScreen = false, quitting = false } = {}) {
  const calls: string[] = [];
  const call = (name: string) => (value?: unknown) => void calls.push(value === undefined ? name : `${name} ${value}`);
  const window = Object.assign(new EventEmitter(), {
    isFullScreen: () => fullScreen,
    isDestroyed: () => false,
    hide: call('hide'),
    minimize: call('minimize'),
    setFullScreen: call('setFullScreen'),
    setSkipTaskbar: call('setSkipTaskbar'),
  });
  hideInsteadOfClosing(window as unknown as BrowserWindow, { isQuitting: () => quitting, onHidden: call('hint'), platform });
  window.emit('close', { preventDefault: call('refused') });
  return { calls, window };
}

test.each([
  ['linux', {}, ['refused', 'hide']],
  ['win32', {}, ['refused', 'hide', 'setSkipTaskbar true', 'hint']],
  ['darwin', {}, ['refused', 'minimize']],
  ['linux', { quitting: true }, []],
])('closing the window on %s %o', (platform, state, expected) => {
  expect(close(platform, state).calls).toEqual(expected);
});

// Both the event and the 350 ms timer can trigger the minimising, so each order is tried.
test.each([true, false])('a window in full screen leaves it and is minimised once (end reported: %s)', reported => {
  const { calls, window } = close('darwin', { fullScreen: true });
  expect(calls).toEqual(['refused', 'setFullScreen false']);
  if (reported) window.emit('leave-full-screen');
  vi.advanceTimersByTime(350);
  // Here the timer has already minimised the window, and the late event must not do so again.
  if (!reported) window.emit('leave-full-screen');
  expect(calls.slice(2)).toEqual(['minimize']);
});
