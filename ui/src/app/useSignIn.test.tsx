/*
 * Mounts the sign-in hook with a token already stored, playing the server through authApi spies
 * and the main process through scripted syncAuth answers. The hook's session and state are
 * compared with the stored token and with the tokens handed to syncAuth, where an empty string
 * means that nobody is signed in. Retries run on faked timeouts, 30 seconds apart.
 */
import '../testing/desktop';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiError, authApi, dispatchAuthExpired, type EnterpriseSession, getAuthToken, setAuthToken } from '../api';
import { desktop } from '../testing/desktop';
import { eventually, page, renderHook } from '../testing/render';
import { useSignIn } from './useSignIn';

const session = { token: 'token-1', user: { id: 'lin' }, enterpriseId: 'tea' } as EnterpriseSession;
const refused = (status: number) => new ApiError({ error: '拒绝' }, status);
const syncs = () => desktop.callsOf('syncAuth').map(([token]) => token);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  desktop.answer({ syncAuth: () => ({ ok: true, bound: true }) });
  // Makes the hook begin in `checking`; with no token there would be nothing to verify.
  setAuthToken('token-1');
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a start without the server keeps the sign-in and the binding, and signs in automatically later', async () => {
  // Two different failures in a row, one without a status and one with 502; neither may remove the
  // token.
  const getMe = vi.spyOn(authApi, 'getMe').mockRejectedValueOnce(new TypeError('Failed to fetch')).mockRejectedValueOnce(refused(502));
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.state).toBe('unreachable'));
  await vi.advanceTimersByTimeAsync(30_000);
  expect([getMe.mock.calls.length, hook.current.session, getAuthToken(), syncs()]).toEqual([2, undefined, 'token-1', []]);
  // Replaces the used-up failures before the clock reaches the third attempt.
  getMe.mockResolvedValue(session);
  await vi.advanceTimersByTimeAsync(30_000);
  await eventually(() => expect(hook.current.session).toEqual(session));
  await eventually(() => expect(syncs()).toEqual(['token-1']));
  // The count stays at 3, because a settled state ends the retries.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(getMe).toHaveBeenCalledTimes(3);
});

test.each([401, 403])('a sign-in that the server rejects with %i ends in the page and in the main process', async status => {
  vi.spyOn(authApi, 'getMe').mockRejectedValue(refused(status));
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.state).toBe('settled'));
  // With the session gone, the binding effect reports an empty token, so the main process learns
  // of the refusal too.
  await eventually(() => expect([getAuthToken(), syncs()]).toEqual(['', ['']]));
});

test('a rejected binding signs the user out; after a sign-out it changes nothing', async () => {
  vi.spyOn(authApi, 'getMe').mockResolvedValue(session);
  const logout = vi.spyOn(authApi, 'logout').mockRejectedValue(new TypeError('Failed to fetch'));
  let answer: (answer: { ok: boolean; status: number }) => void = () => {};
  // Leaves each call pending, so that the test can answer an older one after a newer one has
  // begun.
  desktop.answer({ syncAuth: () => new Promise(done => (answer = done)) });
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(syncs()).toEqual(['token-1']));
  // The resolver of the token-1 call, saved before the next call replaces it.
  const first = answer;
  hook.current.leave();
  await eventually(() => expect(syncs()).toEqual(['token-1', '']));
  expect([logout.mock.calls.length, getAuthToken(), desktop.callsOf('browser.recordCancel').length]).toEqual([1, '', 1]);
  // No token is stored here beforehand. The binding effect finds none and stores that of the
  // session, which is why token-2 is read back below.
  hook.current.enter({ ...session, token: 'token-2' });
  await eventually(() => expect(syncs()).toEqual(['token-1', '', 'token-2']));
  // Too late: the effect that made this call has been cleaned up, so its 403 is ignored and
  // token-2 survives.
  first({ ok: false, status: 403 });
  await Promise.resolve();
  expect([hook.current.session?.token, getAuthToken()]).toEqual(['token-2', 'token-2']);
  answer({ ok: false, status: 403 });
  await expect.element(page.getByText('登录已失效，请重新登录')).toBeVisible();
  await eventually(() => expect([hook.current.session, getAuthToken()]).toEqual([undefined, '']));
});

test('an expired sign-in leads back to the sign-in page', async () => {
  vi.spyOn(authApi, 'getMe').mockResolvedValue(session);
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.session).toBeDefined());
  dispatchAuthExpired();
  await eventually(() => expect([hook.current.session, hook.current.state]).toEqual([undefined, 'settled']));
});
