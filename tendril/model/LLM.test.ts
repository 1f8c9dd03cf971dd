/*
 * Runs `LLM` and `OpenAIClient` against a stubbed `fetch` and checks what a caller sees: the error
 * and its type, the repaired tool arguments, the retry events and the request that was sent. The
 * helper `ask` sends one question through a fresh `LLM`, with replies built by `call`, `say` and
 * `json`, and turns a rejection into a plain object that a table row can state. `modelPatch` and
 * the configuration check are tested directly, without a request.
 */
import { describe, expect, test, vi } from 'vitest';
import { tools } from '../tools';
import type { AgentTool, Body, LLMOptions } from '../types';
import { LLM } from './LLM';
import { modelPatch } from './modelPatch';
import { normalizeResponse, type Reply } from './normalizeResponse';
import { type CallTool, OpenAIClient } from './OpenAIClient';

// The spies stay in place for the whole file, since retries, failed requests and model adjustments
// all write to the console.
vi.spyOn(console, 'warn').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});
vi.spyOn(console, 'debug').mockImplementation(() => {});

/**
 * Leaving out `execute_javascript` makes it an unknown action here, which the case of the
 * switched-off tool relies on.
 */
const table: ReadonlyMap<string, AgentTool> = new Map([...tools].filter(([name]) => name !== 'execute_javascript'));
/**
 * The schema accepts an `action` with one branch per tool in `table`, and each branch requires the
 * tool's name as its key. The default `execute` returns its arguments, so no real tool runs.
 */
const agentOutput = (execute: CallTool['execute'] = async args => args): ReadonlyMap<string, CallTool> =>
  new Map([
    [
      'AgentOutput',
      {
        description: '',
        inputSchema: {
          type: 'object',
          properties: {
            memory: { type: 'string' },
            action: {
              anyOf: [...table].map(([name, tool]) => ({ type: 'object', properties: { [name]: tool.inputSchema }, required: [name] })),
            },
          },
          required: ['action'],
        },
        execute,
      },
    ],
  ]);
/**
 * `args` goes in as it is, so a test can pass broken JSON text. `finish_reason` can be changed to
 * imitate a reply that was cut off or filtered.
 */
const call = (name: string | undefined, args: unknown, finish_reason = 'tool_calls'): Reply => ({
  choices: [{ finish_reason, message: { tool_calls: [{ function: { name, arguments: args } }] } }],
});
/**
 * Has no `tool_calls` at all, so the tool call must be found in the text or the reply fails.
 */
const say = (content: string): Reply => ({ choices: [{ finish_reason: 'stop', message: { content } }] });

/**
 * Resolves even when the call fails: the outcome is then `{ error, type }`. `type` stays undefined
 * for errors that are not an `InvokeError`.
 */
async function ask(reply: () => Response | Promise<Response>, options: Partial<LLMOptions> = {}, signal = new AbortController().signal) {
  const customFetch = vi.fn(async (_url: unknown, _init?: RequestInit) => reply());
  // `options` is spread last, so a test can replace these defaults. With `maxRetries` at 0 a
  // failure shows up after a single request.
  const llm = new LLM({ baseURL: 'http://m', model: 'm', maxRetries: 0, customFetch: customFetch as typeof fetch, ...options });
  const retries: unknown[] = [];
  // The listener has to be in place before `invoke` starts, or the first retry could be missed.
  llm.addEventListener('retry', event => retries.push((event as CustomEvent).detail.attempt));
  const outcome = await llm
    .invoke([{ role: 'user', content: '?' }], agentOutput(), signal, {
      toolChoiceName: 'AgentOutput',
      // Uses the same `table` as the schema, so the repair and the check agree on which actions
      // exist.
      normalizeResponse: received => normalizeResponse(received, table),
    })
    .catch((error: Error & { type?: string }) => ({ error: error.message, type: error.type }));
  return { outcome, customFetch, retries };
}
/**
 * Returns a function that builds a new `Response` for each call, because a response body can be
 * read only once and a retry would meet a used one.
 */
const json = (value: unknown, init?: ResponseInit) => () => new Response(JSON.stringify(value), init);

describe('a reply that cannot be used ends in its own error', () => {
  // Error messages list the available actions in the order of the map, so the expected text is
  // built from the same keys.
  const unknownTools = [...table.keys()].join(', ');
  // The columns are the case, the reply, the expected message and the expected type. An undefined
  // type marks an error thrown as something other than an `InvokeError`, which always has one.
  test.each<[string, () => Response, string, string | undefined]>([
    ['refused key', json({ error: { message: 'bad key' } }, { status: 401 }), 'Authentication failed: bad key', 'auth_error'],
    [
      'refusal without a reason',
      () => new Response('<p>', { status: 403, statusText: 'Forbidden' }),
      'Authentication failed: Forbidden',
      'auth_error',
    ],
    ['too many requests', json({}, { status: 429, statusText: 'Slow' }), 'Rate limit exceeded: Slow', 'rate_limit'],
    ['server failure', json({}, { status: 502, statusText: 'Bad' }), 'Server error: Bad', 'server_error'],
    ['other status', json({}, { status: 404, statusText: 'None' }), 'HTTP 404: None', 'unknown'],
    ['no JSON', () => new Response('<html>'), 'Response body is not valid JSON', 'invalid_response'],
    ['empty object', json({}), 'No choices in response', 'invalid_schema'],
    ['null', json(null), 'No choices in response', 'invalid_schema'],
    ['no finish reason', json({ choices: [{ message: {} }] }), 'Unexpected finish_reason: undefined', 'invalid_schema'],
    ['cut off', json(call('AgentOutput', '{"a', 'length')), 'Response truncated: max tokens reached', 'context_length'],
    ['filtered', json(call('AgentOutput', '', 'content_filter')), 'Content filtered by safety system', 'content_filter'],
    ['nothing said', json(say('')), 'No tool_call nor message content is present', undefined],
    ['prose', json(say('我不知道')), 'No tool_call and the message content does not contain valid JSON', undefined],
    ['broken arguments', json(call('AgentOutput', '{"action": {')), 'Failed to parse tool arguments as JSON', 'invalid_tool_args'],
    ['a list as the response', json(call('AgentOutput', '[1]')), 'Tool arguments validation failed', 'invalid_tool_args'],
    [
      'an action that is not an object',
      json(call('AgentOutput', '{"action": 7}')),
      'Tool arguments validation failed',
      'invalid_tool_args',
    ],
    [
      'a tool that is switched off',
      json(call('AgentOutput', '{"action": {"execute_javascript": {"script": "alert(1)"}}}')),
      `Unknown action "execute_javascript". Available: ${unknownTools}`,
      'invalid_tool_args',
    ],
    [
      'a name every object has',
      json(call('AgentOutput', '{"action": {"__proto__": {"index": 1}}}')),
      `Unknown action "__proto__". Available: ${unknownTools}`,
      'invalid_tool_args',
    ],
    [
      'an invalid index',
      json(call('AgentOutput', '{"action": {"click_element_by_index": {"index": "1; alert(1)"}}}')),
      'Invalid input for action "click_element_by_index": index: expected a number, got "1; alert(1)"',
      'invalid_tool_args',
    ],
  ])('%s', async (_case, reply, error, type) => {
    // `ask` makes one attempt here, so kinds that could be retried also show their own error at
    // once.
    expect((await ask(reply)).outcome).toEqual({ error, type });
  });
});

// The columns are the case, the reply and the arguments that the tool should get. Some rows expect
// defaults that the model left out: `{"wait": {}}` becomes `{ wait: { seconds: 1 } }`.
test.each<[string, Reply, unknown]>([
  [
    'the action itself as content',
    say('好的：```json\n{"click_element_by_index": {"index": 3}}\n```'),
    { action: { click_element_by_index: { index: 3 } } },
  ],
  [
    'the call written as content',
    say('{"name": "AgentOutput", "arguments": {"action": {"wait": {}}}}'),
    { action: { wait: { seconds: 1 } } },
  ],
  [
    'a function object as content',
    say('{"type": "function", "function": {"arguments": "{\\"action\\": {\\"done\\": \\"好\\"}}"}}'),
    { action: { done: { text: '好', success: true } } },
  ],
  ['another tool name', call('do', '{"input_text": {"index": 0, "text": "a"}}'), { action: { input_text: { index: 0, text: 'a' } } }],
  ['a bare value', call('AgentOutput', '{"action": {"click_element_by_index": 5}}'), { action: { click_element_by_index: { index: 5 } } }],
  [
    'an action as text',
    call('AgentOutput', '{"action": "{\\"click_element_by_index\\": 2}"}'),
    { action: { click_element_by_index: { index: 2 } } },
  ],
  ['only a thought', call('AgentOutput', '{"memory": "…"}'), { memory: '…', action: { wait: { seconds: 1 } } }],
  [
    'several actions at once',
    call('AgentOutput', '{"action": {"scroll": {"index": 2}, "done": {}}}'),
    { action: { scroll: { down: true, num_pages: 0.1, index: 2 } } },
  ],
])('a reply is repaired: %s', async (_case, reply, expected) => {
  // The arguments pass the repair first and the schema check of `OpenAIClient` after it, so a row
  // proves that the repaired form is valid too.
  const { outcome } = await ask(json(reply));
  // `toMatchObject` looks only at the listed properties and ignores others, such as the usage and
  // the raw reply.
  expect(outcome).toMatchObject({ toolCall: { name: 'AgentOutput', args: expected } });
});

test('a transient failure is retried, a rejection is not', async () => {
  // Counts the requests over the whole call, as the stub runs again for each attempt.
  let count = 0;
  const good = json(call('AgentOutput', '{"action": {"wait": {}}}'));
  // Requests 1 and 2 get status 500 and request 3 succeeds. `maxRetries: 2` allows exactly these
  // three attempts, with retry events 1 and 2.
  const flaky = await ask(() => (++count < 3 ? new Response('', { status: 500 }) : good()), { maxRetries: 2 });
  expect(flaky).toMatchObject({ retries: [1, 2], outcome: { toolCall: { name: 'AgentOutput' } } });
  // A rejected `fetch` becomes a network error, which is retried once. The second failure exceeds
  // the limit and reaches the caller.
  const offline = await ask(() => Promise.reject(new Error('offline')), { maxRetries: 1 });
  expect(offline).toMatchObject({ retries: [1], outcome: { error: 'Network request failed' } });
  // Status 401 is not retryable, so no event comes although two retries are allowed.
  expect((await ask(json({}, { status: 401 }), { maxRetries: 2 })).retries).toEqual([]);
});

test('a stop ends the wait for a model that does not answer, and a late one counts as unreachable', async () => {
  const stop = new AbortController();
  // The stub never settles. `ask` runs up to this pending request before it returns, so the abort
  // below hits the wait itself and not the check at the start.
  const waiting = ask(() => new Promise(() => {}), { maxRetries: 2 }, stop.signal);
  stop.abort();
  // The abort reason arrives unwrapped: it has no `type`, and it is not retried despite
  // `maxRetries: 2`.
  expect((await waiting).outcome).toEqual({ error: 'This operation was aborted', type: undefined });

  // Serves only to turn the options into a full configuration with defaults.
  const silent = new LLM({ baseURL: 'http://m', model: 'm', customFetch: () => new Promise(() => {}) });
  // The second argument shortens the time limit to 20 ms. Calling the client directly also avoids
  // the retries of `LLM`, which would repeat the wait.
  const client = new OpenAIClient(silent.config, 20);
  await expect(client.invoke([], agentOutput(), new AbortController().signal)).rejects.toMatchObject({
    type: 'network_error',
    retryable: true,
  });
});

test('the request carries the forced tool, and the key only if there is one; the host can override it', async () => {
  const reply = json(call('AgentOutput', '{"action": {"wait": {}}}'));
  const { customFetch } = await ask(reply, { model: 'qwen3.5-plus' });
  // A mock call is the list of its arguments, here the address and the request options.
  const [url, init] = customFetch.mock.calls[0]!;
  expect(url).toBe('http://m/chat/completions');
  // `toEqual` would fail on an extra header, so this also proves that `Authorization` is left out
  // without a key.
  expect(init!.headers).toEqual({ 'Content-Type': 'application/json' });
  // `enable_thinking` comes from the rule for `qwen` models, the rest from the general body.
  expect(JSON.parse(String(init!.body))).toMatchObject({
    model: 'qwen3.5-plus',
    messages: [{ role: 'user', content: '?' }],
    tools: [{ type: 'function', function: { name: 'AgentOutput', parameters: { required: ['action'] } } }],
    parallel_tool_calls: false,
    tool_choice: { type: 'function', function: { name: 'AgentOutput' } },
    enable_thinking: false,
  });
  // The default model `m` matches no family in `modelPatch`, so `tool_choice` stays `required` as
  // the client set it.
  const changed = await ask(reply, { apiKey: 'k', disableNamedToolChoice: true, transformRequestBody: body => ({ ...body, seed: 1 }) });
  const sent = changed.customFetch.mock.calls[0]![1]!;
  expect(sent.headers).toMatchObject({ Authorization: 'Bearer k' });
  expect(JSON.parse(String(sent.body))).toMatchObject({ seed: 1, tool_choice: 'required' });
  // The hook throws while the body is being built, before any request, and the failure is reported
  // as a configuration error.
  const broken = await ask(reply, {
    transformRequestBody: () => {
      throw new Error('x');
    },
  });
  expect(broken.outcome).toEqual({ error: 'transformRequestBody failed: x', type: 'config_error' });
});

/**
 * The form of `tool_choice` that goes into each case, so a row shows whether the family keeps,
 * rewrites or removes it.
 */
const named = { type: 'function', function: { name: 'AgentOutput' } };
const off = { type: 'disabled' };
// The columns are the model, the base address and all fields except `model` that should be left in
// the body. The rows cover spelling as well: `Qwen2.5_7b` is matched as `qwen257b` and gets a
// temperature because it contains neither `max` nor `plus`.
test.each<[string, string, Record<string, unknown>]>([
  ['qwen3.5-plus', '', { tool_choice: named, enable_thinking: false }],
  ['Qwen2.5_7b', '', { tool_choice: named, enable_thinking: false, temperature: 1 }],
  ['deepseek-chat', '', { thinking: off }],
  ['gpt-5.1', '', { tool_choice: named, verbosity: 'low', reasoning_effort: 'none' }],
  ['gpt-5-mini', '', { tool_choice: named, verbosity: 'low', reasoning_effort: 'minimal' }],
  ['gpt-5.5', '', { tool_choice: named, verbosity: 'low' }],
  ['claude-sonnet-4', '', { tool_choice: { type: 'tool', name: 'AgentOutput' }, thinking: off }],
  ['anthropic/claude-sonnet-4', 'https://openrouter.ai/api/v1', { tool_choice: named, thinking: off, reasoning: { enabled: false } }],
  ['claude-next', '', { reasoning_effort: 'low' }],
  ['gemini-2.5-flash', '', { tool_choice: named, reasoning_effort: 'none' }],
  ['gemini-2.5-pro', '', { tool_choice: named, reasoning_effort: 'low' }],
  [
    'google/gemini-3-flash',
    'https://openrouter.ai/api/v1',
    { tool_choice: named, reasoning_effort: 'minimal', reasoning: { enabled: true, effort: 'minimal' } },
  ],
  ['kimi-k2', '', { tool_choice: named, thinking: off }],
  ['kimi-code', '', { tool_choice: named }],
  ['other', 'not an address', { tool_choice: named }],
])('%s gets the body it accepts', (model, baseURL, expected) => {
  // `model` is taken out because the patch does not change it. An address that cannot be parsed,
  // such as `not an address`, must not throw and counts as no known provider.
  const { model: _name, ...changed } = modelPatch({ model, tool_choice: named } as Body, baseURL);
  // The exact comparison also catches a field that a family should have deleted, such as
  // `tool_choice` for `deepseek-chat`.
  expect(changed).toEqual(expected);
});

test('a configuration without address or model is refused', () => {
  const message = '[Tendril] LLM configuration required. Please provide: baseURL, model.';
  // The constructor itself throws, so a bad configuration shows up before any request.
  expect(() => new LLM({ baseURL: '', model: 'm' })).toThrow(message);
  expect(() => new LLM({ baseURL: 'x', model: '' })).toThrow(message);
});
