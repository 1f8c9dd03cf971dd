/*
 * Checks what callers get from the request functions and clients: parsed records, errors with
 * their fields, and the side effects of a 401 or of a deleted code project. Many cases write the
 * response they want into the address; those that need a sequence of responses replace `fetch`.
 * The stored token and the renewal promise in `request.ts` outlive a single request, so a test
 * that sets a renewal resets it before it ends. Two window events are recorded by shared mocks,
 * which are cleared after each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  apiRequest,
  authApi,
  authExpiredEvent,
  awaitRenewal,
  codeProjectDeletedEvent,
  collaborationApi,
  enterpriseApi,
  getAuthToken,
  setAuthToken,
} from '.';
import { assistantApi, streamAssistantMessage } from './chat';
import { fetchBlob, postFormData } from './request';

const respondingWith = (path: string, answer: object) => `${path}?answer=${encodeURIComponent(JSON.stringify(answer))}`;
const expired = vi.fn();
const projectDeleted = vi.fn();
/**
 * Keeps just the event's detail, so that expectations can compare a plain object.
 */
const onDeleted = (event: Event) => projectDeleted((event as CustomEvent).detail);

beforeEach(() => {
  window.addEventListener(authExpiredEvent, expired);
  window.addEventListener(codeProjectDeletedEvent, onDeleted);
});
afterEach(() => {
  window.removeEventListener(authExpiredEvent, expired);
  window.removeEventListener(codeProjectDeletedEvent, onDeleted);
  // Clears the recorded calls, so that "once" counts within one test. It doesn't undo a spy on
  // `fetch`, which is why tests restore theirs.
  vi.clearAllMocks();
});

test.each([
  ['an empty answer', { status: 204 }, {}],
  ['a response that is not JSON', { body: '<p>' }, {}],
  ['a record', { body: { a: 1 } }, { a: 1 }],
])('%s becomes a record', async (_case, answer, expected) => {
  expect(await apiRequest(respondingWith('/api/x', answer))).toEqual(expected);
});

test.each([
  ['an error page', { status: 502, body: '<h1>Bad Gateway</h1>' }, { message: '请求失败：502', status: 502 }],
  ['a code that is a number', { status: 400, body: { error: '不行', code: 7 } }, { message: '不行', status: 400 }],
  [
    'field problems and clashing records',
    { status: 409, body: { error: '冲突', code: 'C', errors: ['e'], conflicts: ['k'] } },
    { message: '冲突', status: 409, code: 'C', details: ['e'], conflicts: ['k'] },
  ],
  ['details before errors', { status: 400, body: { error: '不行', details: 1, errors: 2 } }, { message: '不行', status: 400, details: 1 }],
])('a refusal with %s', async (_case, answer, expected) => {
  const error = await apiRequest(respondingWith('/api/x', answer)).catch(failure => failure);
  // An error's message isn't enumerable, so the spread misses it and it is added by hand.
  // `toEqual` ignores undefined fields, but a numeric code of 7 that got through would fail the
  // case.
  expect({ message: error.message, ...error }).toEqual({ name: 'ApiError', ...expected });
});

describe('401', () => {
  // These three share the same 401 handling, which clears the sign-in itself; the collaboration
  // client asks the account's server first and is tested separately below.
  const refusals = {
    apiRequest: (path: string) => apiRequest(path),
    fetchBlob,
    postFormData: (path: string) => postFormData(path, new FormData()),
  };

  test.each(Object.entries(refusals))('%s signs out, with the feedback draft', async (_name, send) => {
    setAuthToken('old');
    // The key is private to `request.ts`, so this text must stay equal to the one there.
    sessionStorage.setItem('qiwu-feedback-draft', 'x');
    await expect(send(respondingWith('/api/x', { status: 401, body: { error: '登录已失效' } }))).rejects.toThrow('登录已失效');
    expect([getAuthToken(), sessionStorage.getItem('qiwu-feedback-draft')]).toEqual(['', null]);
    expect(expired).toHaveBeenCalledOnce();
  });

  test.each(Object.entries(refusals))(
    'a late one for %s does not sign out the account that has signed in meanwhile',
    async (_name, send) => {
      setAuthToken('old');
      const late = send(respondingWith('/api/x', { status: 401, delayMs: 150 })).catch(() => {});
      // The headers were built before the request's first await and hold "old". When the 401
      // arrives, they no longer match the stored "new", so nothing is cleared or announced.
      setAuthToken('new');
      await late;
      expect(getAuthToken()).toBe('new');
      expect(expired).not.toHaveBeenCalled();
    },
  );

  test.each([
    ['the collaboration client', () => collaborationApi.list()],
    ['the assistant', () => assistantApi.listSessions()],
    ['a message to the assistant', () => streamAssistantMessage('s', { content: '好' }, { traceId: 't', onEvent() {} })],
  ])('a request of %s is sent again after an expired sign-in, but a refusal of its own ends none', async (_client, request) => {
    const paths: string[] = [];
    // The first request takes 401, then 401 from the sign-in check, then 200 on its repeat. The
    // second takes 401, but the check answers 200, so the sign-in stands and the refusal reaches
    // the caller.
    const answers = [401, 401, 200, 401, 200];
    const send = vi.spyOn(window, 'fetch').mockImplementation(async path => {
      paths.push(String(path));
      return new Response('{}', { status: answers.shift() });
    });
    // The timer keeps the renewal pending until the failed check has been handled. A promise
    // already resolved would have stopped counting as pending by then, and the request would not
    // be repeated.
    const renew = () => awaitRenewal(new Promise(signedIn => setTimeout(signedIn, 0, true)));
    window.addEventListener(authExpiredEvent, renew);
    setAuthToken('old');
    await request();
    await expect(request()).rejects.toMatchObject({ status: 401 });
    window.removeEventListener(authExpiredEvent, renew);
    // A renewal left at true would make later 401 responses repeat their requests.
    awaitRenewal(undefined);
    send.mockRestore();
    const [own, me] = paths;
    expect(me).toMatch(/auth\/me$/);
    expect(paths).toEqual([own, me, own, own, me]);
    expect(expired).toHaveBeenCalledOnce();
  });

  test('a form that is sent again after a renewed sign-in keeps its headers', async () => {
    const send = vi
      .spyOn(window, 'fetch')
      .mockResolvedValueOnce(new Response('{}', { status: 401 }))
      .mockResolvedValue(new Response('{}'));
    // Already resolved is enough here: `postFormData` awaits the renewal without asking whether it
    // is still pending.
    awaitRenewal(Promise.resolve(true));
    await postFormData('/api/x', new FormData(), { 'Idempotency-Key': 'k' });
    awaitRenewal(undefined);
    expect(send.mock.calls.map(([, options]) => new Headers(options?.headers).get('Idempotency-Key'))).toEqual(['k', 'k']);
    send.mockRestore();
  });
});

// The id in the path is decoded, so "a%20b" becomes "a b"; "%E4%B8" is a cut-off UTF-8 sequence,
// so decoding throws and the raw segment is used. Without a project segment the body's `projectId`
// counts, then an empty string.
test.each([
  ['its id in the path', '/api/enterprise/code/projects/a%20b/sessions', undefined, 'a b'],
  ['an id that cannot be decoded', '/api/enterprise/code/projects/%E4%B8/x', undefined, '%E4%B8'],
  ['its id in the body', '/api/enterprise/code/releases', { projectId: 'p1' }, 'p1'],
  ['no id', '/api/enterprise/code/releases', undefined, ''],
])('a deleted code project is announced, with %s', async (_case, path, body, projectId) => {
  const answer = respondingWith(path, { status: 404, body: { error: '该项目不存在' } });
  await expect(apiRequest(answer, { method: 'POST', body })).rejects.toMatchObject({ code: 'CODE_PROJECT_DELETED' });
  expect(projectDeleted).toHaveBeenCalledExactlyOnceWith({ projectId });
});

// The message matches the pattern for deleted projects, so the path alone makes the difference,
// and the server's own code survives.
test('elsewhere the same response is an ordinary refusal', async () => {
  const answer = respondingWith('/api/enterprise/ai-apps', { status: 404, body: { error: '应用已被删除', code: 'GONE' } });
  await expect(apiRequest(answer)).rejects.toMatchObject({ code: 'GONE' });
  expect(projectDeleted).not.toHaveBeenCalled();
});

describe('clients', () => {
  /** The address that a client requests first: once it is refused, the sign-in is checked. */
  async function firstAsked(call: () => Promise<unknown>) {
    const seen: string[] = [];
    const watcher = new PerformanceObserver(list => seen.push(...list.getEntries().map(entry => entry.name)));
    watcher.observe({ type: 'resource' });
    await call().catch(() => {});
    // The observer reports entries asynchronously, possibly after the call has settled, so
    // disconnecting without this wait could lose them.
    await expect.poll(() => seen).not.toEqual([]);
    watcher.disconnect();
    return seen[0].replace(location.origin, '');
  }

  // Addresses are compared as exact text, which pins down details such as the trailing "?" and an
  // empty `folderId` that is kept where an empty `keyword` is dropped.
  test.each<[string, () => Promise<unknown>, string]>([
    ['tasks without filters', () => collaborationApi.list(), '/api/enterprise/collaboration/tasks?'],
    [
      'known notices as one value',
      () => collaborationApi.notifications(50, ['a', 'b']),
      '/api/enterprise/collaboration/notifications?limit=50&knownIds=a%2Cb',
    ],
    ['the top folder', () => enterpriseApi.listKnowledgeSources({ folderId: '' }), '/api/enterprise/knowledge-sources?folderId='],
    ['no folder', () => enterpriseApi.listKnowledgeSources({ keyword: '' }), '/api/enterprise/knowledge-sources'],
    ['an id that is not encoded', () => enterpriseApi.getAiAssistantSkillGrants('a:b'), '/api/enterprise/ai-assistant/skills/a:b/grants'],
  ])('%s', async (_case, call, address) => {
    expect(await firstAsked(call)).toBe(address);
  });

  test('signing in at the development server stores the token, a choice of teams does not', async () => {
    const account = '13800000001';
    const password = 'qiwu2026';
    const answer = await authApi.login({ account, password });
    expect(getAuthToken()).toBe('');
    // Without choices in the answer, destructuring the empty array throws, so the test fails here
    // and not at the second login.
    const [{ enterpriseId }] = 'enterpriseChoices' in answer ? answer.enterpriseChoices : [];
    await authApi.login({ account, password, enterpriseId });
    expect((await authApi.getMe()).token).toBe(getAuthToken());
    await authApi.logout();
    expect(getAuthToken()).toBe('');
  });

  test('signing out completes locally even when the server rejects it', async () => {
    setAuthToken('unknown');
    // The rejection is swallowed because the local result is what counts: the token must be gone
    // either way.
    await authApi.logout().catch(() => {});
    expect(getAuthToken()).toBe('');
  });
});
