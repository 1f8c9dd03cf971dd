/*
 * Checks which requests hold up the next step, which leave a page incomplete, and which count as
 * submissions. A fake page has an event emitter as its debugger; tests send network messages
 * through it and then ask the tracker for its state. What begins inside `act` or `click` belongs
 * to that action, and what begins later is judged by the time that has passed and by what was open
 * before.
 */
import { EventEmitter } from 'node:events';
import type { WebContents } from 'electron';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPageRequests } from './pageRequests';

// Only `Date` is replaced, so limits of many seconds pass at once. Real timers must go on, or the
// request that a test below sends with `setTimeout` would never be reported.
beforeEach(() => vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => vi.useRealTimers());

/** A page whose debugger reports the requests that the test names, such as `XHR /list`. */
function openPage() {
  // Whatever the command, the answer is the same; its target id equals the frame id that `begin`
  // uses by default.
  const port = Object.assign(new EventEmitter(), {
    isAttached: () => true,
    sendCommand: async () => ({ targetInfo: { targetId: 'main' } }),
  });
  let isLeaving = false;
  const state = {
    isDestroyed: () => false,
    isLoadingMainFrame: () => false,
    isWaitingForResponse: () => isLeaving,
    getURL: () => 'https://shop.cn/',
    debugger: port,
  };
  const page = Object.assign(new EventEmitter(), state) as unknown as WebContents;
  // There is no run to stop here, so work passes through unchanged. Each page gets its own
  // tracker, and with it its own memory of addresses that didn't answer.
  const requests = createPageRequests({ withRunAbort: work => work });
  const begin = (id: string, frameId = 'main', method = id.startsWith('POST') ? 'POST' : 'GET') => {
    const [type, url] = id.split(' ');
    const session = frameId === 'main' ? '' : `session of ${frameId}`;
    port.emit(
      'message',
      {},
      'Network.requestWillBeSent',
      { requestId: id, type: type === 'POST' ? 'XHR' : type, frameId, request: { method, url } },
      session,
    );
  };
  return {
    begin,
    /** The page begins to leave for another document. */
    navigate: () => {
      // Stays true from here on; `during` then keeps looking until the next document is reported
      // or its time is up.
      isLeaving = true;
    },
    /** A frame of another site is removed, or shows another document. */
    leave: (frameId: string) => port.emit('message', {}, 'Target.detachedFromTarget', { sessionId: `session of ${frameId}` }, ''),
    answer: (id: string, status: number) => port.emit('message', {}, 'Network.responseReceived', { requestId: id, response: { status } }),
    // `during` must run inside `submitting`, because it takes up the current submission as it
    // starts. The object returned stays live: its `sent` entries still change when answers come in
    // later.
    click: async (work: () => void, frameUrl?: string) =>
      (await requests.submitting(() => requests.during(page, async () => work()), { frameUrl })).submission,
    end: (id: string) => port.emit('message', {}, 'Network.loadingFinished', { requestId: id }),
    breakOff: (id: string) => port.emit('message', {}, 'Network.loadingFailed', { requestId: id }),
    act: (work = () => {}) => requests.during(page, async () => work()),
    load: () => requests.followLoad(page),
    isPending: () => requests.isPending(page),
    isIncomplete: () => requests.isIncomplete(page),
  };
}

test('an action’s data is awaited, and what its answer asks for', async () => {
  const { act, begin, end, isPending } = openPage();
  await act(() => begin('XHR /check'));
  expect(isPending()).toBe(true);
  end('XHR /check');
  expect(isPending()).toBe(false);
  begin('Fetch /save');
  expect(isPending()).toBe(true);
  // An empty action replaces the last one, so `/save` no longer counts although it never ended.
  await act();
  expect(isPending()).toBe(false);
});

test.each(['Image /a.png', 'Ping /log', 'EventSource /news', 'WebSocket /chat', 'Document /next'])('%s holds up no step', async id => {
  const { act, begin, isPending } = openPage();
  await act(() => begin(id));
  expect(isPending()).toBe(false);
});

test('a page that always waits for news holds up no step', async () => {
  const { act, begin, end, isPending } = openPage();
  await act();
  // After 10 s the first `/news` belongs to no action. It is still open when the next one starts,
  // and its end is followed at once by the same address with another query.
  vi.advanceTimersByTime(10_000);
  begin('XHR /news?at=1');
  await act(() => {
    end('XHR /news?at=1');
    begin('XHR /news?at=2');
  });
  expect(isPending()).toBe(false);
});

test('data for a document that has left its frame holds up no step, but the frame’s next document does', async () => {
  const { act, begin, leave, end, isPending } = openPage();
  await act(() => {
    begin('XHR /news', 'frame');
    begin('Document /next', 'frame');
  });
  // This ends the session in which both requests were reported, yet only `/news` may be dropped
  // with it.
  leave('frame');
  expect(isPending()).toBe(true);
  end('Document /next');
  expect(isPending()).toBe(false);
});

test('a list that arrives during a search isn’t news: the search for the same address is awaited', async () => {
  const { load, act, begin, end, isPending } = openPage();
  await load();
  begin('Document /orders');
  begin('XHR /list');
  await act();
  // An end followed by the same address looks just like waiting for news, but this `/list` came
  // with the load.
  end('XHR /list');
  begin('XHR /list?name=a');
  expect(isPending()).toBe(true);
});

test('what a page requests long after an action that failed doesn’t belong to it', async () => {
  const { act, begin, isPending } = openPage();
  const fail = () => {
    throw new Error('not found');
  };
  // The action's time must end even when it throws. Until then it is infinite, and `/news` 5 s
  // later would still count as its own.
  await expect(act(fail)).rejects.toThrow('not found');
  vi.advanceTimersByTime(5000);
  begin('XHR /news');
  expect(isPending()).toBe(false);
});

test('an address that never answers is awaited once', async () => {
  const { act, begin, isPending } = openPage();
  await act(() => begin('XHR /news?at=1'));
  expect(isPending()).toBe(true);
  vi.advanceTimersByTime(15_000);
  expect(isPending()).toBe(false);
  // The query differs, but the address is already known not to answer, so a new action doesn't
  // wait for it again.
  await act(() => begin('XHR /news?at=2'));
  expect(isPending()).toBe(false);
});

test('an address that answered late is awaited again, unless the page requests it again at once because it waits for news', async () => {
  const { act, begin, end, isPending } = openPage();
  for (const [isNews, id] of [
    [true, 'XHR /news'],
    [false, 'XHR /list'],
  ] as const) {
    await act(() => begin(id));
    vi.advanceTimersByTime(15_000);
    expect(isPending()).toBe(false);
    await act(() => end(id)); // it may answer while something else is done on the page
    // Only `/news` is requested again right after its late answer, so its next request is not
    // awaited, while that of `/list` is.
    if (isNews) begin(id);
    vi.advanceTimersByTime(5000);
    await act(() => begin(`${id}?name=a`));
    expect(isPending()).toBe(!isNews);
  }
});

test('a page is incomplete until it has the data of its load, whatever is done on it meanwhile', async () => {
  const { load, act, begin, end, isPending, isIncomplete } = openPage();
  await load();
  begin('Document /a');
  // The document alone takes 5 s, the same pause after which `/news` no longer counts below. So
  // the load's time has to run from its latest progress, not from its start.
  vi.advanceTimersByTime(5000);
  end('Document /a');
  begin('Script /a.js');
  end('Script /a.js');
  expect(isIncomplete()).toBe(false);
  begin('XHR /record');
  await act();
  expect([isPending(), isIncomplete()]).toEqual([false, true]);
  end('XHR /record');
  expect(isIncomplete()).toBe(false);
  vi.advanceTimersByTime(5000);
  begin('XHR /news');
  expect(isIncomplete()).toBe(false);
});

test('a page that waits for news from its load on is incomplete for a limited time, and only once', async () => {
  const { load, begin, isIncomplete } = openPage();
  await load();
  // The second round loads the page anew, but `/news` has by then gone 15 s without an answer and
  // is not waited for again.
  for (const expected of [true, false]) {
    begin('Document /a');
    begin('XHR /news');
    vi.advanceTimersByTime(10_000);
    expect(isIncomplete()).toBe(expected);
    vi.advanceTimersByTime(5000);
    expect(isIncomplete()).toBe(false);
  }
});

test.each<[string, string, boolean]>([
  ['data', 'POST https://api.shop.cn/save', true],
  ['a search', 'XHR https://shop.cn/list', false],
  ['what counts visitors', 'POST https://count.cn/visit', false],
])('whether an action submits something: %s', async (_case, id, submits) => {
  const { click, begin, answer, end } = openPage();
  const { sent, hasRequested } = await click(() => {
    begin(id);
    answer(id, 500);
    end(id);
  });
  expect(hasRequested).toBe(true);
  // Polled, because the state may change only some time after the end is reported. A status of 500
  // is an answer too; whether it means refusal is not decided here.
  await expect.poll(() => sent.map(({ state, status }) => [state, status])).toEqual(submits ? [['answered', 500]] : []);
});

test('a submission whose answer breaks off is unanswered: the site may have saved it', async () => {
  const { click, begin, answer, breakOff } = openPage();
  const { sent } = await click(() => begin('POST https://shop.cn/save'));
  answer('POST https://shop.cn/save', 200);
  breakOff('POST https://shop.cn/save');
  expect(sent).toMatchObject([{ state: 'unanswered' }]);
});

test('a form that is posted as a page is a submission, although its request is reported only after the navigation', async () => {
  const { click, begin, navigate } = openPage();
  const { sent } = await click(() => {
    navigate();
    // The request comes 100 ms after the work has returned. `sent` is read without polling, so
    // `click` itself must have waited for it.
    setTimeout(() => begin('Document https://shop.cn/save', 'main', 'POST'), 100);
  });
  expect(sent).toMatchObject([{ address: 'POST https://shop.cn/save', isDocument: true }]);
});

test('a submission is awaited as long as a transfer, and what it causes has its time afterwards', async () => {
  const { click, begin, end, isPending } = openPage();
  const { sent } = await click(() => begin('POST https://shop.cn/save'));
  vi.advanceTimersByTime(60_000);
  expect(isPending()).toBe(true);
  end('POST https://shop.cn/save');
  await expect.poll(() => sent[0].state).toBe('answered');
  // The action began 60 s ago, but its submission has only just been answered, so the list still
  // counts as its effect.
  begin('XHR https://shop.cn/list');
  expect(isPending()).toBe(true);
  end('XHR https://shop.cn/list');

  const again = await click(() => begin('POST https://shop.cn/save'));
  vi.advanceTimersByTime(120_000);
  expect([isPending(), again.sent[0].state]).toEqual([false, 'unanswered']);
});

test.each([
  ['https://pay.cn/form', 1],
  ['https://other.cn/', 0],
  [undefined, 0],
])('what is sent to another site counts for an action in its frame: %s', async (frameUrl, count) => {
  const { begin, click } = openPage();
  // The page is at `shop.cn`, so `pay.cn` counts only if the action was done in a frame of that
  // site. A frame of `other.cn`, or none, leaves `sent` empty.
  const { sent } = await click(() => begin('POST https://pay.cn/save', 'frame'), frameUrl);
  expect(sent).toHaveLength(count);
});
