/*
 * Tests the chat calls against a stubbed fetch and a faked clock, so that reconnect waits of many
 * seconds pass at once and the time of each request can be compared exactly. answerWith queues the
 * responses and returns the list of requests, which fills up while the code under test runs.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { assistantApi, attachAssistantStream, streamAssistantMessage, subscribeAssistantSession } from './chat';

// The clock and fetch are global, so they are put back before the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Queues the server's responses: a status, a list of events, or a record. Returns the requests with their times. */
function answerWith(...answers: (number | object)[]) {
  const requests: { url: string; at: number }[] = [];
  // Starting at 0 makes `Date.now()` the time since the start. Other timing functions stay real,
  // so reading a response isn't held up.
  vi.useFakeTimers({ now: 0, toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  vi.stubGlobal('fetch', async (url: string) => {
    // `push` returns the new length, so the first request takes answer 0, the second answer 1.
    const answer = answers[requests.push({ url, at: Date.now() }) - 1];
    if (typeof answer === 'number') return new Response('<html>', { status: answer });
    return new Response(
      Array.isArray(answer) ? answer.map(event => `data: ${JSON.stringify(event)}\n\n`).join('') : JSON.stringify(answer),
    );
  });
  return requests;
}

test('following a stream skips events already seen, waits longer after each failure, and stops at the end', async () => {
  const delta = (seq: number) => ({ type: 'delta', seq });
  const snapshot = { type: 'stream_snapshot', snapshot: { lastEventSeq: 9, events: [] } };
  const requests = answerWith(
    500,
    500,
    500,
    500,
    500,
    [delta(3), delta(5), delta(6), snapshot, delta(8)],
    [{ type: 'done', seq: 10 }, delta(11)],
  );
  const [onEvent, onError] = [vi.fn(), vi.fn()];
  attachAssistantStream('s', 't', 5.7, { onEvent, onError });
  await vi.runAllTimersAsync();
  // The five failures are followed by waits of 1, 2, 4, 8 and 8 seconds. The sixth request brings
  // events, which resets the wait to 1 second: 23 becomes 24.
  expect(requests.map(({ at }) => at / 1000)).toEqual([0, 1, 3, 7, 15, 23, 24]);
  expect([requests[0].url, requests[6].url].map(url => url.split('?')[1])).toEqual(['traceId=t&afterSeq=5', 'traceId=t&afterSeq=9']);
  // 5.7 is cut to 5, so 3 and 5 are skipped and 6 passes. The snapshot moves the position to 9,
  // which drops 8, and `done` stops everything before 11.
  expect(onEvent.mock.calls.map(([{ type, seq }]) => seq ?? type)).toEqual([6, 'stream_snapshot', 10]);
  expect(onError.mock.lastCall![0].message).toBe('恢复流失败：500');
});

test('a subscription gives up only when it is refused', async () => {
  const requests = answerWith(500, 403);
  subscribeAssistantSession('s', () => {});
  await vi.runAllTimersAsync();
  // The 500 is tried again after one second; the 403 ends the subscription, so no third request
  // follows.
  expect(requests.map(({ at }) => at)).toEqual([0, 1000]);
});

test.each([
  [404, true],
  [500, false],
])('a send with response status %i counts as not accepted: %s', async (status, requestRejected) => {
  answerWith(status);
  const sent = streamAssistantMessage('s', { content: '好' }, { traceId: 't', onEvent() {} });
  await expect(sent).rejects.toMatchObject({ message: `发送失败：${status}`, requestRejected });
});

test('hidden context never reaches titles and messages', async () => {
  const block = '<<<QIWU_CTX>>>a\nb<<<END_QIWU_CTX>>>';
  // The title is nothing but the block and falls back to the default name; the message also has a
  // stray closing mark after its text.
  answerWith({ session: { title: block }, messages: [{ content: `${block}  你好<<</END_QIWU_CTX>>>` }] });
  expect(await assistantApi.listMessages('s')).toEqual({ session: { title: '新的对话' }, messages: [{ content: '你好' }] });
});
