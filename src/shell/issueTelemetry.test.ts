/*
 * Tests redaction on its own, then the queue and its delivery through a fake `fetch` that records
 * each request. Time is simulated, so the repeat window, the pause after a failure and the
 * delivery timer can be checked exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createIssueTelemetry, redact } from './issueTelemetry';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * `answer` is shared with the fake `fetch`, so a test can change the status between two
 * deliveries.
 */
function setUp(status = 200) {
  const requests: { url: string; headers: Record<string, string>; events: { title: string; diagnostics: object }[] }[] = [];
  const answer = { status };
  const telemetry = createIssueTelemetry({
    baseUrl: 'http://server/',
    version: '1.2.3',
    environment: 'dev',
    fetchImpl: async (url, init) => {
      requests.push({ url: String(url), headers: init?.headers as Record<string, string>, ...JSON.parse(String(init?.body)) });
      return new Response(null, answer);
    },
  });
  const titles = () => requests.map(request => request.events.map(event => event.title));
  return { telemetry, requests, titles, answer };
}

// The thirteen-digit order number contains a phone number but stays, because digits precede it.
// Home folders of either system get the same replacement.
test.each([
  ['Authorization failed: Bearer abc.def, again', 'Authorization failed: Bearer [redacted], again'],
  ['{"token":"abc","name":"x"}', '{"token":"[redacted]","name":"x"}'],
  ['my_api-key = abc; rest', 'my_api-key = [redacted]; rest'],
  ['GET https://host/a/b?sign=1#x failed', 'GET https://host/a/b failed'],
  ['from li.si+a@mail.example.com', 'from [email]'],
  ['call 13812345678, order 9913812345678', 'call [phone], order 9913812345678'],
  ['/Users/lisi/a C:\\Users\\lisi\\a', '/users/[redacted]/a /users/[redacted]\\a'],
  [undefined, ''],
])('%s is redacted', (text, expected) => expect(redact(text)).toBe(expected));

test('a report is posted under the signed-in user and holds no secret', async () => {
  const { telemetry, requests } = setUp();
  telemetry.syncAuth('sign-in');
  telemetry.report(new Error('failed: Bearer one, {"token":"two"} in /Users/lisi/x'));
  await telemetry.flush();
  expect(requests).toHaveLength(1);
  expect(requests[0]).toMatchObject({
    url: 'http://server/api/diagnostics/events',
    headers: { Authorization: 'Bearer sign-in' },
    events: [{ platform: 'desktop', diagnostics: { kind: 'main_process', clientVersion: '1.2.3', environment: 'dev' } }],
  });
  expect(JSON.stringify(requests[0].events)).not.toMatch(/one|two|lisi|sign-in/);
});

test('the queue is short, has no duplicates, and is sent in small batches', async () => {
  const { telemetry, titles } = setUp();
  // A failure without a message has no title and isn't queued, even when it has a stack.
  for (const nothing of [undefined, '', Object.assign(new Error(''), { stack: 'x' })]) telemetry.report(nothing);
  for (let n = 0; n < 51; n++) telemetry.report(`failure ${n}`);
  telemetry.report('failure 50');
  // Of 51 different failures the queue keeps the last 50, so “failure 0” falls out, and the
  // repeated “failure 50” is ignored. Ten deliveries of five empty it; the eleventh sends nothing.
  for (let n = 0; n < 11; n++) await telemetry.flush();
  expect(titles().map(batch => batch.length)).toEqual(Array(10).fill(5));
  expect(titles()[0][0]).toBe('failure 1');

  telemetry.report('again');
  // The repeat after 2,999 ms is dropped and the one at 3,000 ms is accepted, which leaves two
  // events.
  vi.advanceTimersByTime(2_999);
  telemetry.report('again');
  vi.setSystemTime(Date.now() + 1);
  telemetry.report('again');
  await telemetry.flush();
  expect(titles().at(-1)).toEqual(['again', 'again']);
});

test('a failed delivery pauses for a minute and keeps its events', async () => {
  const { telemetry, titles, answer } = setUp(500);
  telemetry.report('kept');
  await telemetry.flush();
  answer.status = 200;
  // The timer fires every 5 seconds, but up to 55 seconds the pause holds it back. The tick at 60
  // seconds sends the event again, and the one at 65 finds the queue empty.
  await vi.advanceTimersByTimeAsync(55_000);
  expect(titles()).toEqual([['kept']]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(titles()).toEqual([['kept'], ['kept']]);
  telemetry.stop();
});

test("another account's token empties the queue", async () => {
  const { telemetry, requests } = setUp();
  telemetry.syncAuth('one');
  telemetry.report('of one');
  // The event was queued under “one”, so nothing may remain to be sent as “two”.
  telemetry.syncAuth('two');
  await telemetry.flush();
  expect(requests).toEqual([]);
});
