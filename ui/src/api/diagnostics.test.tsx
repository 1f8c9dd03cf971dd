/*
 * Runs the diagnostics against a fake delivery endpoint and checks batching, retries, account
 * separation, request watching and redaction. They are installed once for all tests, so the queue,
 * breadcrumbs and retry state are shared, and the cleanup after each test has to empty them. Time
 * is partly faked: the delivery interval and the clock move only when a test advances them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type DiagnosticEvent, getDiagnosticsSnapshot, installUiDiagnostics, redactDiagnosticText, reportUiError } from '.';

const respondingWith = (path: string, answer: object) => `${path}?answer=${encodeURIComponent(JSON.stringify(answer))}`;

let token = 'one';
/** The events that the server received, per delivery, and its response. */
const deliveries: { authorization: string | null; events: DiagnosticEvent[] }[] = [];
let accepts = true;

// Deliveries use the page's own `fetch`, so fake the server here before installing the diagnostics.
const realFetch = window.fetch;
window.fetch = async (input, init) => {
  if (!String(input).endsWith('/api/diagnostics/events')) return realFetch(input, init);
  deliveries.push({ authorization: new Headers(init?.headers).get('Authorization'), ...JSON.parse(String(init?.body)) });
  return new Response('{}', { status: accepts ? 200 : 500 });
};
// `setTimeout` stays real, because `wait` uses it to let a delivery finish.
vi.useFakeTimers({ toFake: ['setInterval', 'Date'] });
installUiDiagnostics({ getToken: () => token, version: 'build-7', platform: 'desktop-ui', baseUrl: '' });

const wait = async (ms: number) => {
  await vi.advanceTimersByTimeAsync(ms);
  await new Promise(done => setTimeout(done, 20)); // the delivery itself ends in real time
};
const titles = () => deliveries.flatMap(delivery => delivery.events.map(event => event.title));

beforeEach(() => {
  vi.spyOn(console, 'error');
});
afterEach(async () => {
  accepts = true;
  token = `${token}+`; // a new account clears the queue and the breadcrumbs
  // The token changes first, so the next tick drops leftover events instead of sending them. Two
  // minutes also outlasts the longest retry wait of 60 seconds.
  await wait(120_000);
  deliveries.length = 0;
});

test('the same problem within three seconds is one event; batches of five are sent every five seconds', async () => {
  reportUiError(new Error('坏了'), { feature: 'x', status: 404, skipped: {} });
  await wait(2_000);
  reportUiError('坏了');
  for (const number of [1, 2, 3, 4, 5, 6]) reportUiError(`问题 ${number}`);
  await wait(3_000);
  // Seven events are queued, since the second '坏了' came after only two seconds. The tick at five
  // seconds takes the first five, and the next tick takes the other two.
  expect(titles()).toEqual(['坏了', '问题 1', '问题 2', '问题 3', '问题 4']);
  expect(deliveries[0].events[0]).toMatchObject({
    platform: 'desktop-ui',
    diagnostics: { kind: 'runtime', feature: 'x', status: '404', buildId: 'build-7', stack: expect.stringContaining('坏了') },
  });
  await wait(5_000);
  expect(titles()).toHaveLength(7);
});

test('a refused delivery waits longer each time, and coming online ends the wait', async () => {
  accepts = false;
  reportUiError('没送到');
  await wait(5_000);
  await wait(5_000);
  // The refusal at 5 s sets a wait of 10 s, so the tick at 10 s sends nothing and the one at 15 s
  // tries again.
  expect(deliveries).toHaveLength(1);
  await wait(5_000);
  expect(deliveries).toHaveLength(2);
  accepts = true;
  window.dispatchEvent(new Event('online'));
  await wait(0);
  expect(deliveries).toHaveLength(3);
  await wait(60_000);
  expect(deliveries).toHaveLength(3);
});

test('events are never sent under another account', async () => {
  reportUiError('旧账号的问题');
  token = 'two';
  // This second report notices the new token and drops the first event before queueing its own.
  reportUiError('新账号的问题');
  await wait(5_000);
  expect(deliveries).toEqual([{ authorization: 'Bearer two', events: [expect.objectContaining({ title: '新账号的问题' })] }]);
});

test('requests get an id and a breadcrumb; refusals and reported failures become events', async () => {
  const answer = await fetch(respondingWith('/api/tasks/t1/x', { status: 500, body: {} }), { headers: { 'X-Request-ID': 'mine' } });
  expect(answer.status).toBe(500);
  await fetch(respondingWith('/api/y', { body: { success: false, error: '余额不足', code: 'LOW' } }));
  // An aborted request leaves neither a breadcrumb nor an event.
  await fetch(respondingWith('/api/z', { delayMs: 500 }), { signal: AbortSignal.abort() }).catch(() => {});
  await new Promise<void>(done => {
    const request = new XMLHttpRequest();
    request.open('GET', respondingWith('/api/w', { status: 404 }));
    request.onloadend = () => done();
    request.send();
  });
  const trail = getDiagnosticsSnapshot().breadcrumbs as Record<string, unknown>[];
  // The XHR request to `/api/w` is missing here on purpose: only `fetch` leaves request
  // breadcrumbs.
  expect(trail.map(step => [step.kind, step.path, step.status])).toEqual([
    ['request', `${location.origin}/api/tasks/t1/x`, 500],
    ['request', `${location.origin}/api/y`, 200],
  ]);
  expect(trail[0]).toMatchObject({ requestId: 'mine', taskId: 't1' });
  expect(trail[1].requestId).toMatch(/^[\w-]{36}$/);
  // The body of `/api/y` is checked in the background, so its event may miss a tick. Each retry
  // advances the clock by another five seconds.
  await vi.waitFor(() => expect(wait(5_000).then(titles)).resolves.toContain('余额不足'), { timeout: 60_000 });
  expect(titles().sort()).toEqual(['HTTP 404 GET ' + location.origin + '/api/w', 'HTTP 500 GET /api/tasks/t1/x', '余额不足']);
});

// What must survive matters as much as what is hidden: the twelve-digit number, the rest of a path
// and the neighbouring JSON field stay readable.
test.each([
  ['see https://user:pw@host.cn/a?token=1#x now', 'see https://[redacted]@host.cn/a now'],
  ['mail li.na@tea.com.cn or 13812345678, not 138123456789', 'mail [email] or [phone], not 138123456789'],
  ['at /home/lina/a.txt, C:\\Users\\Lina\\b', 'at /users/[redacted]/a.txt, /users/[redacted]\\b'],
  ['{"accessToken":"abc","x":1} api_key = k1', '{"accessToken":"[redacted]","x":1} api_key = [redacted]'],
  ['Authorization Bearer abc.def;', 'Authorization Bearer [redacted];'],
])('%s is reported as %s', (text, shown) => {
  expect(redactDiagnosticText(text)).toBe(shown);
});
