/*
 * Tests how requests decide whether the server counts as reachable, with short timeouts or a fake
 * clock in place of the real waits.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { authApi, awaitRenewal } from '../api';
import { createConnection, untilReachable } from './connection';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a server that does not respond is unreachable; one that rejects the request is not', async () => {
  const connection = createConnection({ timeoutMs: 20 });
  await expect(connection.watch(new Promise(() => {}))).rejects.toThrow(TypeError);
  expect(connection.isOnline()).toBe(false);
  await expect(connection.watch(Promise.reject(new Error('没有权限')))).rejects.toThrow('没有权限');
  // The rejection is an ordinary Error, not a TypeError, so it counts as a response. Going from
  // offline to online makes one recovery.
  expect([connection.isOnline(), connection.countRecoveries()]).toEqual([true, 1]);
});

test('a request that waits for the user to sign in again says nothing about the server', async () => {
  const connection = createConnection({ timeoutMs: 20 });
  let signIn = (_renewed: boolean) => {};
  awaitRenewal(new Promise(resolve => (signIn = resolve)));
  const waiting = connection.watch(new Promise(() => {}));
  // In 200 ms the 20 ms timer expires several times, and during a renewal it is only set again.
  const outcome = await Promise.race([waiting, new Promise(resolve => setTimeout(resolve, 200, 'still waiting'))]);
  expect([outcome, connection.isOnline()]).toEqual(['still waiting', true]);
  // With the renewal over, the next expiry rejects.
  signIn(true);
  await expect(waiting).rejects.toThrow(TypeError);
});

test('after a sign-out, the server is no longer asked whether it responds', async () => {
  vi.useFakeTimers();
  const getMe = vi.spyOn(authApi, 'getMe').mockRejectedValue(new TypeError('Failed to fetch'));
  let isSignedOut = false;
  const asking = untilReachable(() => isSignedOut);
  // Lets the first request fail, so that the sign-out falls into the pause before the retry.
  await vi.advanceTimersByTimeAsync(1);
  isSignedOut = true;
  await vi.runAllTimersAsync();
  await asking;
  // Already signed out, this call returns before it sends anything, so the total stays at one.
  await untilReachable(() => isSignedOut);
  expect(getMe).toHaveBeenCalledOnce();
});
