/*
 * Checks how the engine's raw output turns into progress events, answer text, failure summaries
 * and the outcome of a run. The first tables hand event objects or error text straight to the
 * collector, the failure summary and the sub-agent tracker; the later tests send JSON lines or raw
 * pieces of text through a whole event stream that one helper opens. That helper replaces the
 * guards with mocks, so no timer runs and the tests look only at which guard was called. Each case
 * creates its own collector, tracker or stream, so nothing carries over between cases.
 */
import { expect, test, vi } from 'vitest';
import { createEventStream } from './eventStream';
import { createOutputLines } from './outputLines';
import type { ZaruProgressEvent } from './types';
import { createZaruResponseTextCollector, summarizeZaruFailure } from './zaruStreamText';
import { createZaruSubagentEventTracker } from './zaruSubagentEvents';

const textEvent = (data: string) => ({ type: 'text', data });
/**
 * The text is empty, so a thought can act only as a mark between turns.
 */
const thought = { type: 'thought', data: '' };
/**
 * Without a reason the key holds `undefined`; `JSON.stringify` drops it, so a stream fed through
 * `write` sees no `stopReason` at all.
 */
const end = (stopReason?: string) => ({ type: 'end', stopReason });
const usage = (stopReason: string) => ({ type: 'usage', stopReason });

// Each row ends with the expected pair of final text and latest text. In the first row “先读文件” is
// dropped because a tool turn follows it, while the blank line inside the answer survives. When a
// tool turn comes last, the two differ: there is no final answer, but the latest text still holds
// what was said.
test.each([
  [
    'narration before a tool call is not part of the answer',
    [
      textEvent('先读'),
      textEvent('文件'),
      { type: 'tool_call' },
      usage('tool_use'),
      textEvent('好\n\n'),
      textEvent('了'),
      usage('end_turn'),
      end('end_turn'),
    ],
    ['好\n\n了', '好\n\n了'],
  ],
  [
    'an engine that marks turns by thoughts alone',
    [thought, textEvent('A'), thought, textEvent('B'), thought, textEvent('C'), end('end_turn')],
    ['C', 'C'],
  ],
  ['the limit after a tool turn leaves no answer', [textEvent('正在读'), usage('tool_use'), end('max_turn_requests')], ['', '正在读']],
  ['the end of a tool turn in any spelling', [textEvent('A'), end(' Tool_Use ')], ['', 'A']],
  ['an end without a reason closes an answer', [textEvent('A'), null, 'text', { type: 'text', data: 1 }, end()], ['A', 'A']],
  ['the text being streamed is the latest', [textEvent('A'), end(), textEvent(' B ')], ['A', 'B']],
])('%s', (_behaviour, events, texts) => {
  const collector = createZaruResponseTextCollector();
  // `accept` is passed on bare, so it must work without `this` and ignore the index and array that
  // `forEach` adds. It must also pass over null, a plain string and a text event whose data is a
  // number without throwing.
  events.forEach(collector.accept);
  expect([collector.finalText(), collector.latestText()]).toEqual(texts);
});

// The rows fix the precedence: an API error or an agent result wins even if other lines follow it,
// then comes the last line that isn't statistics. A raw line break is invalid inside a JSON
// string, so that agent result can't be decoded and its `\t` stays two characters.
test.each([
  ['an API error comes first', 'x\napi error (status 400): bad\n{"promptUsage": {"inputTokens": 1}}', 'api error (status 400): bad'],
  ['the last line that is not statistics', '\u001b[31mfailed to read\u001b[0m\r\n"inputTokens": 1\n"numTurns": 2\n', 'failed to read'],
  ['statistics alone give their first line', '"inputTokens": 1\n"numTurns": 2', '"inputTokens": 1'],
  ['colours alone give nothing', '\u001b[1;31m \n\u001b[m', ''],
  ['an agent result is decoded', 'x\n{"agent_result" : "第一行\\n第二行"}\ny', '第一行\n第二行'],
  ['an agent result with a raw line break stays as it is', '"agent_result":"a\\tb\nc"', 'a\\tb\nc'],
  ['an empty agent result is skipped', '"agent_result":""\nlast', 'last'],
  ['never longer than 1500', 'x'.repeat(2000), 'x'.repeat(1500)],
])('the failure line: %s', (_behaviour, stderr, summary) => {
  expect(summarizeZaruFailure(stderr)).toBe(summary);
});

const spawnCall = {
  type: 'tool_call',
  toolCallId: 's',
  title: 'spawn_subagent',
  rawInput: { description: '查资料', subagent_type: 'explore' },
};
/**
 * Type and description differ from those in the call on purpose: the expected events carry
 * `explore` and “查资料”, so the call's values must win over the result's.
 */
const spawnResult = {
  type: 'tool_call_update',
  toolCallId: 's',
  status: 'completed',
  rawOutput: 'Started in background.\nsubagent_id: a1\ntype: general\ndescription: 别的',
};
/**
 * The update has no call id, so the sub-agent is found by `taskId`. The second result belongs to a
 * task that was never spawned as a sub-agent and must give no event.
 */
const poll = (status: string, text: string) => ({
  type: 'tool_call_update',
  toolName: 'get_task_output',
  status: 'completed',
  rawOutput: {
    MultiResult: {
      results: [
        { taskId: 'a1', status, output: text },
        { taskId: 'shell', status: 'completed' },
      ],
    },
  },
});
const subagent = { stream: 'subagent', subagentId: 'a1', description: '查资料' };
const spawned = { ...subagent, action: 'spawned', subagentType: 'explore', model: '' };

// A spawn is reported only once its result is completed and names an id; the `in_progress` update
// before it gives nothing. Progress text is cut, here from 600 characters to 500. The kill is
// matched by the numeric id 7, and the sub-agent ends as cancelled although the kill's own update
// says `Error`.
test.each([
  ['a spawn is recognised from its result', [spawnCall, { ...spawnResult, status: 'in_progress' }, spawnResult], [spawned]],
  ['a spawn that gives no id', [spawnCall, { ...spawnResult, status: 'failed', rawOutput: 'no' }], []],
  [
    'polls tell progress, then the end',
    [spawnCall, spawnResult, poll('running', 'x'.repeat(600)), poll('completed', '查到了')],
    [
      spawned,
      { ...subagent, action: 'progress', progress: 'x'.repeat(500), status: 'running', output: '' },
      { ...subagent, action: 'finished', progress: '', status: 'completed', output: '查到了' },
    ],
  ],
  [
    'a kill counts as cancelled',
    [
      spawnCall,
      spawnResult,
      { type: 'tool_call', id: 7, name: 'kill_task', input: { task_id: 'a1' } },
      { type: 'tool_call_update', id: 7, status: 'Error' },
    ],
    [spawned, { ...subagent, action: 'finished', status: 'cancelled', output: '' }],
  ],
  ['results of an unknown id', [poll('completed', '')], []],
  [
    'a direct event in its envelope needs no spawn',
    [
      {
        method: 'session/update',
        params: { update: { sessionUpdate: 'subagent_finished', child_session_id: 'a1', description: '查资料' } },
      },
    ],
    [{ ...subagent, action: 'finished', status: 'completed', output: '' }],
  ],
])('sub-agents: %s', (_behaviour, events, expected) => {
  const tracker = createZaruSubagentEventTracker();
  // One event may give no sub-agent event or several, so the lists are flattened before they are
  // compared.
  expect(events.flatMap(event => tracker.accept(event))).toEqual(expected);
});

/**
 * Opens a stream with a limit of 2 turns and the session id `old`, values that the outcome rows
 * rely on. With a listener of the caller's own, `progress` stays empty.
 */
function openStream(onProgress?: (event: ZaruProgressEvent) => void) {
  const progress: ZaruProgressEvent[] = [];
  const guards = { cancelFinish: vi.fn(), armFinish: vi.fn(), armTurnLimit: vi.fn() };
  const log = vi.fn();
  const stream = createEventStream({
    maxTurns: 2,
    sessionId: 'old',
    onProgress: onProgress ?? (event => void progress.push(event)),
    guards,
    log,
  });
  // Sends all events as one piece of text with one JSON line each; tests that need other splits
  // call `stream.stdout` directly.
  const write = (...events: unknown[]) => stream.stdout(events.map(event => `${JSON.stringify(event)}\n`).join(''));
  return { stream, progress, guards, log, write };
}

test('tools of tool servers are shown by their own name, without their input or output', () => {
  const { progress, write } = openStream();
  write(
    { type: 'available_commands' },
    { type: 'tool_call', id: 'mcp-1', toolName: 'use_tool', rawInput: { tool_name: 'media__capture', tool_input: 'private' } },
    { type: 'tool_call_update', id: 'mcp-1', status: 'in_progress' },
    { type: 'tool_call_update', id: 'mcp-1', status: 'failed', rawOutput: 'private' },
    { type: 'toolUse', _meta: { 'maker.example/tool': { name: 'grep' } }, title: 'Searching' },
  );
  // The updates carry only the id, so the stream has to remember the name from the call, where it
  // stands in `rawInput` instead of the generic `use_tool`.
  const call = { name: 'media__capture', toolCallId: 'mcp-1' };
  // The exact comparison also proves what is left out: `available_commands` gives no entry, and a
  // leaked “private” would be an extra key. The last name comes from the nested `_meta` entry, not
  // from the title.
  expect(progress).toEqual([
    { stream: 'tool_call', ...call, status: '' },
    { stream: 'tool_call_update', ...call, status: 'in_progress' },
    { stream: 'tool_call_update', ...call, status: 'failed' },
    { stream: 'tool_call', name: 'grep', toolCallId: '', status: '' },
  ]);
});

test('lines split at any point, non-JSON text and unknown events are all delivered', () => {
  const { stream, progress, guards } = openStream();
  // The first cut falls inside the word `text`, and that line ends with a carriage return as well.
  // The blank line and the unfinished last event must produce nothing.
  for (const piece of ['{"type":"te', 'xt","data":"一"}\r\nplain {text}\n\n{"type":"new_thing"}\n{"type":"text"']) stream.stdout(piece);
  expect(progress).toEqual([
    { stream: 'text', text: '一' },
    { stream: 'stdout', text: 'plain {text}' },
    { stream: 'engine_event', name: 'new_thing' },
  ]);
  // Three lines were delivered, and each of them called off the pending finish once.
  expect(guards.cancelFinish).toHaveBeenCalledTimes(3);
  expect(stream.lastActivity()).toBe('执行事件 new_thing');
});

test('a large event costs time in proportion to its length, and a line that never ends is cut', () => {
  const { progress, stream } = openStream();
  const piece = 'x'.repeat(64 * 1024);
  stream.stdout('{"type":"text","data":"');
  // This makes 611 pieces. Scanning the whole collected line again for each piece would read about
  // 12 billion characters instead of 40 million.
  for (let length = 0; length < 40_000_000; length += piece.length) stream.stdout(piece);
  stream.stdout('"}\n');
  // Only the first 100 characters are compared, so the test doesn't fix how much of the text is
  // kept.
  expect(progress).toMatchObject([{ stream: 'text', text: expect.stringMatching(/^x{100}/) }]);

  const lines: string[] = [];
  // With a limit of 5, “abc” and “defg” together are cut to “abcde”. The rest up to the line
  // break, including the “h”, is dropped, and “ok” starts a new line.
  const write = createOutputLines(line => void lines.push(line), 5);
  for (const text of ['abc', 'defg', 'h\nok\n']) write(text);
  expect(lines).toEqual(['abcde', 'ok']);
});

test('a failing progress listener does not stop the run and is logged only once', () => {
  const { stream, log, write } = openStream(() => {
    throw new Error('gone');
  });
  // At least two events reach the throwing listener, yet the text is complete and the log has one
  // entry.
  write(textEvent('A'), textEvent('B'), end());
  expect(stream.outcome(0).text).toBe('AB');
  expect(log).toHaveBeenCalledTimes(1);
});

const limit = { type: 'turn_ended', cancellation_context: { reason: 'max_turns_reached' } };
// Rows name only the fields they care about, because the comparison is partial. The reported turn
// limit wins over both exit code 1 and an error text about the context window. A full context is
// recognised regardless of letter case and keeps an answer that was already given.
test.each([
  ['an answer', [textEvent('好'), end('end_turn')], '', 0, { text: '好', overflow: false }],
  ['nothing said', [end()], '', 0, { text: '（任务完成，无文本输出）' }],
  [
    'the limit reported on the output, whatever the exit code',
    [{ type: 'max_turns_reached' }],
    'context window',
    1,
    { status: 'loop_limit', maxTurns: 2 },
  ],
  ['the limit as the reason of the end', [end('max_turn_requests')], '', 0, { status: 'loop_limit', text: '（本轮尚未产生最终结果）' }],
  [
    'a full context keeps the answer',
    [textEvent('一半'), usage('end_turn')],
    'exceeds the MODEL limit',
    1,
    { text: '一半', overflow: true },
  ],
  [
    'a full context without an answer',
    [{ type: 'error', message: 'prompt is too long' }],
    '',
    1,
    { text: 'prompt is too long', overflow: true },
  ],
  ['the session id of a wrapped end', [{ params: { update: { sessionUpdate: 'end', sessionId: 'new' } } }], '', 0, { sessionId: 'new' }],
])('outcome: %s', (_behaviour, events, stderr, code, outcome) => {
  const { stream, write } = openStream();
  write(...events);
  if (stderr) stream.stderr(stderr);
  expect(stream.outcome(code)).toMatchObject(outcome);
});

test('an abnormal exit reports the code and keeps the error output, even when there is a lot of it', () => {
  const { stream } = openStream();
  // The same stream is used again below, so a throwing `outcome` must not close it.
  expect(() => stream.outcome(null)).toThrow('AI 执行引擎异常退出（null）：未收到执行引擎错误详情');
  stream.stderr('no such session\n');
  // This writes about 6 million characters, while under 1 million may be kept. The first line and
  // the last words must both survive, so the cut has to fall in between.
  for (let index = 0; index < 1000; index++) stream.stderr(`${'noise '.repeat(1000)}\n`);
  stream.stderr('last words');
  try {
    stream.outcome(2);
    // The error thrown here lands in the `catch` below too, where the message check fails, so an
    // outcome that doesn't throw still fails the test.
    expect.unreachable();
  } catch (error) {
    const { message, stderr } = error as Error & { stderr: string };
    expect(message).toBe('AI 执行引擎异常退出（2）：last words');
    expect([stderr.startsWith('no such session'), stderr.length < 1_000_000]).toEqual([true, true]);
  }
});

// A status from the model service takes precedence over “connection refused” in the same line. The
// Chinese messages are passed on to the user, whether `error` is an object or a string; the
// English one is left out.
test.each([
  ['Error: fetch failed', '网络连接失败，请检查网络后重试'],
  ['Error: connect ECONNREFUSED 10.0.0.1:443', '网络连接失败，请检查网络后重试'],
  ['API error (status 502): connection refused', '模型服务返回错误（502），请稍后重试'],
  ['API error (status 500): {"error":{"message":"upstream overloaded","type":"server_error"}}', '模型服务返回错误（500），请稍后重试'],
  ['API error (status 402): {"error":{"message":"算力不足，请先充值","type":"quota"}}', '模型服务返回错误（402）：算力不足，请先充值'],
  ['API error (status 503): {"error":"AI 服务暂时不可用","requestId":"1"}', '模型服务返回错误（503）：AI 服务暂时不可用'],
])('an engine that ends with “%s” reports “%s”', (stderr, summary) => {
  const { stream } = openStream();
  stream.stderr(stderr);
  expect(() => stream.outcome(1)).toThrow(`AI 执行引擎异常退出（1）：${summary}`);
});

test('only the turn limit in the session file ends a run; the finish guard waits for background commands', () => {
  const { stream, guards, write } = openStream();
  stream.onLifecycleEvent({ type: 'turn_ended', cancellation_context: { reason: 'user_cancelled' } });
  // A completed turn with no background command before it doesn't arm the finish guard.
  write({ type: 'turn_completed', stop_reason: 'end_turn' });
  expect([guards.armTurnLimit.mock.calls, guards.armFinish.mock.calls]).toEqual([[], []]);
  write({ type: 'task_backgrounded', task_id: 't' }, { type: 'turn_completed', stop_reason: 'end_turn' });
  // Of the two turns completed since the check above, one falls while command `t` runs and one
  // after its end; together they arm the guard once.
  write({ type: 'task_completed', task_snapshot: { task_id: 't' } }, { type: 'turn_completed', stop_reason: 'end_turn' });
  expect(guards.armFinish).toHaveBeenCalledTimes(1);
  // Standard output never mentions the limit, so the session record alone must turn exit code 0
  // into `loop_limit`.
  stream.onLifecycleEvent(limit);
  expect(guards.armTurnLimit).toHaveBeenCalledTimes(1);
  expect(stream.outcome(0).status).toBe('loop_limit');
});
