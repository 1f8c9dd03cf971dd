/*
 * Checks the state store through its public methods and through the file it leaves in a temporary
 * folder, which is new for each test. `open` builds a store on that folder, by default without
 * delay, so a change is on disk when the call returns. Opening a second store on the same folder
 * stands for a restart of the application. Tests that need the real clock, another account or no
 * file create their store directly.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createCodeTaskStateStore, RESTART_INTERRUPTED_MESSAGE } from './codeTaskStateStore';

let folder: string;
let file: string;
let clock: number;
let lines: string[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'code-state-'));
  file = join(folder, 'code-task-state-v1.json');
  clock = 1000;
  lines = [];
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Each reading moves the clock on by one, so executions started one after another never tie when
 * sorted by start.
 */
const open = (persistDelayMs = 0) =>
  createCodeTaskStateStore({ userDataDir: folder, persistDelayMs, now: () => clock++, log: line => lines.push(line) });
const ids = { executionId: 'e', sessionId: 's' };

// Merging gives the combined event the later revision: 2 and 3 become one event with revision 3.
// The tool call ends the merge, so the next text starts event 5. A page holding the snapshot of
// revision 6 can therefore skip live chunks up to 6.
test('pages get each chunk, the snapshot holds them merged, and a reader of both sees every chunk once', () => {
  const store = open();
  store.start(ids);
  const pieces = [
    { stream: 'thought', text: '想' },
    { stream: 'text', text: '你' },
    { stream: 'text', text: '好' },
    { stream: 'tool_call', name: 'read_file' },
    { stream: 'text', text: '！' },
    '完成',
  ];
  expect(pieces.map(piece => store.append('e', piece))).toMatchObject([
    { revision: 1, text: '想' },
    { revision: 2, text: '你' },
    { revision: 3, text: '好' },
    { revision: 4 },
    { revision: 5, text: '！' },
    { revision: 6, stream: 'progress', text: '完成' },
  ]);
  const { revision, events } = store.snapshot(' s ')!;
  expect(revision).toBe(6);
  expect(events.map(event => [event.revision, event.text])).toEqual([
    [1, '想'],
    [3, '你好'],
    [4, undefined],
    [5, '！'],
    [6, '完成'],
  ]);
});

test('another account learns nothing of a task, which still ends for its own', () => {
  // Both belong to the same enterprise, so the user has to make the difference.
  const [lin, chen] = ['lin', 'chen'].map(userId => ({ userId, enterpriseId: 'tea' }));
  let account = lin;
  const store = createCodeTaskStateStore({ userDataDir: folder, account: () => account });
  store.start(ids);
  account = chen;
  // `append` and `finish` change the task first and check the account only for the return value,
  // so they answer null and still take effect. `acknowledge` checks before it deletes, which is
  // why the task is still there for its owner below.
  const answers = [store.append('e', '完成'), store.finish('e', { status: 'aborted' }), store.snapshot('s')];
  expect([...answers, store.acknowledge('s')]).toEqual([null, null, null, false]);
  account = lin;
  expect(store.snapshot('s')).toMatchObject({ status: 'aborted', events: [{ text: '完成' }] });
  expect(store.acknowledge('s')).toBe(true);
});

test('the data kept for one execution is bounded', () => {
  const store = open();
  store.start(ids);
  for (let index = 0; index < 3; index++) store.append('e', { stream: 'text', text: String(index).repeat(50_000) });
  // Three chunks of 50,000 characters exceed the limit of 120,000 by 30,000, which are cut from
  // the oldest end and leave 20,000 zeros.
  expect(store.snapshot('s')!.events).toMatchObject([{ text: expect.stringMatching(/^0{20000}1{50000}2{50000}$/), revision: 3 }]);
  const quick = createCodeTaskStateStore();
  quick.start(ids);
  // Output of this kind isn't merged, so 1201 events arise and the first is dropped, leaving
  // revisions 2 to 1201.
  for (let index = 0; index < 1201; index++) quick.append('e', { stream: 'stdout', text: '' });
  const { events } = quick.snapshot('s')!;
  expect([events.length, events[0].revision, events.at(-1)!.revision]).toEqual([1200, 2, 1201]);
});

test('the file stays small: plain output is dropped first, also that of an older version, but never an open question', () => {
  const noise = Array.from({ length: 1000 }, (_, index) => ({ ...ids, stream: 'stderr', revision: index + 1, text: 'x'.repeat(5000) }));
  const question = { ...ids, stream: 'interaction', revision: 1001, interaction: { requestId: 'r' } };
  const task = { ...ids, status: 'running', revision: 1001, startedAt: 1, updatedAt: 1, events: [...noise, question] };
  writeFileSync(file, JSON.stringify({ version: 1, tasks: [task] }));
  const store = open(60_000); // writing each event would take this test a long time
  // Restoring writes at once in spite of the long delay, because the file is too long and holds a
  // running task. Trimming aims at half the limit, so about 2,000,000 characters remain.
  expect(statSync(file).size).toBeLessThan(4_000_000);
  expect(store.snapshot('s')!.events.at(-1)).toMatchObject({ stream: 'interaction' });
  store.start({ executionId: 'long', sessionId: 'long' });
  // The tool call before each text prevents merging, which would cap everything at 120,000
  // characters. This way 50 × 119,000, or 5.95 million, pile up in memory.
  for (let index = 0; index < 50; index++) {
    store.append('long', { stream: 'tool_call', name: String(index) });
    store.append('long', { stream: 'text', text: '字'.repeat(119_000) });
  }
  store.flush();
  // Plain output goes first, across all tasks, so the restored task loses the rest of its noise
  // and keeps just the question.
  expect(JSON.parse(readFileSync(file, 'utf8')).tasks[0].events).toEqual([expect.objectContaining({ stream: 'interaction' })]);
  // Measured in characters, as the store does: '字' counts as one but takes three bytes in UTF-8,
  // so the size in bytes would not fit this limit.
  expect(readFileSync(file, 'utf8').length).toBeLessThan(4_000_000);
});

test('progress is written in the background, and never replaces a later state', async () => {
  const store = createCodeTaskStateStore({ userDataDir: folder, persistDelayMs: 1 });
  const saved = () => JSON.parse(readFileSync(file, 'utf8')).tasks[0];
  store.start(ids);
  // Waiting for its revision on disk makes each chunk go through a background write.
  for (let round = 1; round <= 20; round++) {
    store.append('e', { stream: 'text', text: '字' });
    await expect.poll(() => saved().revision, { interval: 1 }).toBe(round);
  }
  store.append('e', { stream: 'text', text: '字'.repeat(100_000) });
  // This timer ends right after that of the store, whose write has then begun and can't end while this loop runs.
  await new Promise(done => setTimeout(done, 1));
  const [isBegun, giveUpAt] = [() => existsSync(`${file}.part`), Date.now() + 20_000];
  // Blocking the event loop is the point here: an `await` would let the store complete its write
  // before `finish` is called.
  while (!isBegun() && Date.now() < giveUpAt);
  expect(isBegun()).toBe(true);
  // This immediate write raises the store's write counter while the slower one is still open,
  // which makes that one outdated.
  store.finish('e', { status: 'completed', result: { content: '好', status: 'completed' } });
  // Once the part file is gone the late write is over; checking the status earlier would prove
  // nothing.
  await expect.poll(() => readdirSync(folder)).toEqual(['code-task-state-v1.json']);
  expect(saved().status).toBe('completed');
});

test('after a restart finished executions are restored, and running ones are marked as interrupted', () => {
  const store = open();
  store.start({ ...ids, projectId: ' p ', resourceDeviceId: 'd' });
  store.finish('e', { status: 'completed', result: { content: '最终结果', status: 'completed' } });
  store.start({ executionId: 'e2', sessionId: 's2' });
  store.append('e2', { stream: 'stdout', text: 'npm run build' });
  store.noteUnanswered('e2', 'release');

  const next = open();
  expect(next.snapshot('s')).toMatchObject({ status: 'completed', projectId: 'p', resourceDeviceId: 'd', result: { content: '最终结果' } });
  expect(next.snapshot('s2')).toMatchObject({ status: 'failed', error: RESTART_INTERRUPTED_MESSAGE, unanswered: 'release' });
  expect(next.snapshot('s2')!.events).toMatchObject([{ text: 'npm run build' }]);
  // Tasks are stored by start time, so index 1 is 'e2'. Its new status is on disk without any
  // further call.
  expect(JSON.parse(readFileSync(file, 'utf8')).tasks[1].status).toBe('failed');
  expect(next.append('e2', 'x')).toBeNull();
  // 'e2' belongs to 's2', so it is refused for 's'. Without an execution id the session's latest
  // finished one is removed, which works once.
  expect([next.acknowledge('s', 'e2'), next.acknowledge('s2', 'e2'), next.acknowledge('s'), next.acknowledge('s')]).toEqual([
    false,
    true,
    true,
    false,
  ]);
  // Removing the last execution deletes the file instead of writing an empty list.
  expect(existsSync(file)).toBe(false);
});

test('a running execution is neither acknowledged nor evicted; a session’s latest one is returned', () => {
  const store = open();
  store.start(ids);
  expect(store.acknowledge('s')).toBe(false);
  // Each start evicts finished executions beyond the 20 most recently updated. The running one
  // falls behind that place too but stays, hence at most 21.
  for (let index = 0; index < 25; index++) {
    store.start({ executionId: `e${index}`, sessionId: 'other' });
    // An unknown final status is stored as 'failed'.
    store.finish(`e${index}`, { status: 'anything', error: '失败' });
  }
  expect(store.snapshot('s')?.status).toBe('running');
  expect(store.snapshot('other')).toMatchObject({ executionId: 'e24', status: 'failed' });
  expect(JSON.parse(readFileSync(file, 'utf8')).tasks.length).toBeLessThanOrEqual(21);
  expect(() => store.start({ executionId: 'x', sessionId: ' ' })).toThrow('Code task executionId and sessionId are required');
});

// Broken JSON is logged once, while a readable file of another version is passed over without a
// log line.
test.each([
  ['half a file', '{"version":1,"ta', 1],
  ['a file of another version', '{"version":2,"tasks":[]}', 0],
])('%s is moved aside, not overwritten', (_what, text, complaints) => {
  writeFileSync(file, text);
  const store = open();
  expect(lines).toHaveLength(complaints);
  // Opening merely reads; the file is moved by the first write, which `start` triggers.
  expect(readFileSync(file, 'utf8')).toBe(text);
  store.start(ids);
  const aside = readdirSync(folder).find(name => name.includes('damaged'))!;
  expect(readFileSync(join(folder, aside), 'utf8')).toBe(text);
  expect(open().snapshot('s')?.status).toBe('failed');
});

/**
 * Revision 2 leaves room for events numbered 1 and 2; each rejected case below breaks one rule.
 */
const valid = { ...ids, status: 'failed', revision: 2, startedAt: 1, updatedAt: 1, events: [] };
const event = { ...ids, stream: 'text' };
test.each([
  ['whole', valid, true],
  ['an event of another execution', { ...valid, events: [{ ...event, executionId: 'x', revision: 1 }] }, false],
  ['revisions that do not increase', { ...valid, events: [1, 1].map(revision => ({ ...event, revision })) }, false],
  ['an event beyond the revision', { ...valid, events: [{ ...event, revision: 3 }] }, false],
  ['completed without a result', { ...valid, status: 'completed' }, false],
  ['an unknown status', { ...valid, status: 'paused' }, false],
])('a stored execution: %s', (_what, task, isTaken) => {
  // The `null` beside the task must be skipped without costing the valid one.
  writeFileSync(file, JSON.stringify({ version: 1, tasks: [task, null] }));
  expect(open().snapshot('s') !== null).toBe(isTaken);
});
