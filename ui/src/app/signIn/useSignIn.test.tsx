/*
 * Runs the sign-in hook against spied authApi methods and a scripted desktop side that records its
 * syncAuth calls. A token is stored before each test, so the hook starts by verifying it with
 * getMe, and a session appears only after that answer. Later tests let a request be refused with
 * 401, which marks the sign-in as expired and holds the request until `enter` or `leave` decides
 * about it. Assertions often compare session, stored token and synchronized tokens together,
 * because these must change in step.
 */
import '../../testing/desktop';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiError, apiRequest, authApi, type EnterpriseSession, getAuthToken, setAuthToken } from '../../api';
import { desktop } from '../../testing/desktop';
import { eventually, page, renderHook } from '../../testing/render';
import { useSignIn } from './useSignIn';

const session = { token: 'token-1', user: { id: 'lin' }, enterpriseId: 'tea' } as EnterpriseSession;
/**
 * The status decides: 401 and 403 end a sign-in, while any other one, such as 502, leaves it
 * stored.
 */
const refused = (status: number) => new ApiError({ error: '拒绝' }, status);
/**
 * The tokens in the order they were reported; an empty string unbinds the computer.
 */
const syncs = () => desktop.callsOf('syncAuth').map(([token]) => token);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Without a status in the answer, the hook takes the binding as accepted.
  desktop.answer({ syncAuth: () => ({ ok: true, bound: true }) });
  // Must precede the rendering: the hook reads the token for its initial state, and without one it
  // would be `settled` and never call getMe.
  setAuthToken('token-1');
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a start without the server keeps the sign-in and the binding, and signs in automatically later', async () => {
  // A network error has no status and 502 is no refusal, so both lead to `unreachable`.
  const getMe = vi.spyOn(authApi, 'getMe').mockRejectedValueOnce(new TypeError('Failed to fetch')).mockRejectedValueOnce(refused(502));
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.state).toBe('unreachable'));
  await vi.advanceTimersByTimeAsync(30_000);
  // Nothing has been synchronized, since the binding waits until the state is `settled`.
  expect([getMe.mock.calls.length, hook.current.session, getAuthToken(), syncs()]).toEqual([2, undefined, 'token-1', []]);
  getMe.mockResolvedValue(session);
  await vi.advanceTimersByTimeAsync(30_000);
  await eventually(() => expect(hook.current.session).toEqual(session));
  await eventually(() => expect(syncs()).toEqual(['token-1']));
  // Two more intervals bring no fourth call: the verified session has stopped the repetition.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(getMe).toHaveBeenCalledTimes(3);
});

test.each([401, 403])('a sign-in that the server rejects with %i ends in the page and in the main process', async status => {
  vi.spyOn(authApi, 'getMe').mockRejectedValue(refused(status));
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.state).toBe('settled'));
  // The refusal clears the token and settles the state without a session, and that makes the
  // binding report an empty token.
  await eventually(() => expect([getAuthToken(), syncs()]).toEqual(['', ['']]));
});

test('a rejected binding ends the sign-in; after a sign-out it changes nothing', async () => {
  vi.spyOn(authApi, 'getMe').mockResolvedValue(session);
  const logout = vi.spyOn(authApi, 'logout').mockRejectedValue(new TypeError('Failed to fetch'));
  let answer: (answer: { ok: boolean; status: number }) => void = () => {};
  // Every call stays open, and `answer` holds the resolver of the latest one.
  desktop.answer({ syncAuth: () => new Promise(done => (answer = done)) });
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(syncs()).toEqual(['token-1']));
  // Kept now, because the sign-out triggers another call that overwrites `answer`.
  const first = answer;
  await hook.current.leave();
  await eventually(() => expect(syncs()).toEqual(['token-1', '']));
  expect([logout.mock.calls.length, getAuthToken()]).toEqual([1, '']);
  // `enter` doesn't store the token itself, so it is stored first.
  setAuthToken('token-2');
  await hook.current.enter({ ...session, token: 'token-2' });
  await eventually(() => expect(syncs()).toEqual(['token-1', '', 'token-2']));
  // This answer belongs to a binding that has been replaced. Its effect was cleaned up, so the 403
  // must not touch token-2.
  first({ ok: false, status: 403 });
  await Promise.resolve();
  expect([hook.current.session?.token, getAuthToken()]).toEqual(['token-2', 'token-2']);
  answer({ ok: false, status: 403 });
  await eventually(() => expect([hook.current.expired, getAuthToken()]).toEqual([true, '']));
});

/**
 * Requests to this path are refused with 401 as long as fetch isn't mocked.
 */
const expiring = (path: string) => `${path}?answer=${encodeURIComponent(JSON.stringify({ status: 401 }))}`;

test('an expired sign-in keeps the session, and the refused request waits for the same user', async () => {
  vi.spyOn(authApi, 'getMe').mockResolvedValue(session);
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.session).toBeDefined());
  const send = vi.spyOn(window, 'fetch');
  // Not awaited, since it settles only after the new sign-in below.
  const refusedRequest = apiRequest(expiring('/api/x'));
  await eventually(() => expect(hook.current.expired).toBe(true));
  expect([hook.current.session, getAuthToken(), syncs()]).toEqual([session, '', ['token-1']]); // the computer stays bound

  // Has to be ready before `enter`, which releases the waiting request to be sent again.
  send.mockResolvedValue(new Response('{"saved":true}'));
  setAuthToken('token-2');
  await hook.current.enter({ ...session, token: 'token-2' });
  expect(await refusedRequest).toEqual({ saved: true });
  expect(new Headers(send.mock.lastCall?.[1]?.headers).get('Authorization')).toBe('Bearer token-2');
  await eventually(() => expect(hook.current.expired).toBe(false));
});

test('a sign-in that was renewed once does not renew requests after a sign-out', async () => {
  vi.spyOn(authApi, 'getMe').mockResolvedValue(session);
  vi.spyOn(authApi, 'logout').mockResolvedValue({});
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.session).toBeDefined());
  const send = vi.spyOn(window, 'fetch');
  const first = apiRequest(expiring('/api/x'));
  await eventually(() => expect(hook.current.expired).toBe(true));
  // Mocked for one call only, so that the request after the sign-out is refused again.
  send.mockResolvedValueOnce(new Response('{}'));
  setAuthToken('token-2');
  await hook.current.enter({ ...session, token: 'token-2' });
  await first;

  // The first renewal has already resolved to true. Signing out must remove it, or the next
  // refused request would count as renewed and be sent a second time.
  hook.current.leave();
  await eventually(() => expect(hook.current.session).toBeUndefined());
  send.mockClear();
  await expect(apiRequest(expiring('/api/x'))).rejects.toMatchObject({ status: 401 });
  expect(send).toHaveBeenCalledOnce();
});

test('another user replaces the open page only after a confirmation, and the refused request fails', async () => {
  vi.spyOn(authApi, 'getMe').mockResolvedValue(session);
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.session).toBeDefined());
  // The handler is attached at once, because the request fails only at the end of the loop.
  const outcome = apiRequest(expiring('/api/x')).catch(error => error.status);
  await eventually(() => expect(hook.current.expired).toBe(true));
  const chen = { ...session, token: 'token-chen', user: { id: 'chen' } } as EnterpriseSession;
  // Cancelling keeps lin's session but drops chen's token, and the request goes on waiting.
  // Confirming shows chen, and as the accounts differ, the request fails.
  for (const [answer, expected] of [
    ['取消', ['lin', '']],
    ['换账号登录', ['chen', 'token-chen']],
  ] as const) {
    // Repeated in each round, since cancelling clears it.
    setAuthToken('token-chen');
    const entered = hook.current.enter(chen);
    await page.getByRole('button', { name: answer }).click();
    await entered;
    await eventually(() => expect([hook.current.session?.user.id, getAuthToken()]).toEqual(expected));
  }
  expect(await outcome).toBe(401);
});

test('after another tab has signed in as somebody else, nothing is sent; its return to this account ends that', async () => {
  vi.spyOn(authApi, 'getMe').mockResolvedValue(session);
  const hook = await renderHook(useSignIn);
  await eventually(() => expect(hook.current.session).toBeDefined());
  // The user is the same but the enterprise isn't, and an account is the pair of both.
  const getMeAs = vi.spyOn(authApi, 'getMeAs').mockResolvedValue({ ...session, enterpriseId: 'studio' });
  const otherTabStores = (token: string) => {
    setAuthToken(token);
    // Browsers send this event only to the other tabs, so the test dispatches it by hand.
    window.dispatchEvent(new StorageEvent('storage'));
  };
  otherTabStores('token-studio');
  await expect(apiRequest('/api/x')).rejects.toThrow('本页不再发送内容');
  await eventually(() => expect(hook.current.replacedBy?.enterpriseId).toBe('studio'));
  // A token was stored just before and the hook clears nothing on this path, yet the page gets
  // none of the other account's.
  expect(getAuthToken()).toBe('');
  // The same account under a new token: the hook binds the page to token-3 and drops `replacedBy`.
  getMeAs.mockResolvedValue(session);
  otherTabStores('token-3');
  await eventually(() => expect([hook.current.replacedBy, getAuthToken()]).toEqual([undefined, 'token-3']));
});
