/*
 * Drives the model's tools end to end: a client calls the tool server, which turns the calls into
 * HTTP requests to a bridge in this process or to a small local server that plays the platform.
 * The bridge passes plans and questions to `notices`, while `asked` records what reached the
 * platform, so tests can check both what the model gets and what was sent. The hooks rebuild this
 * shared state around each test. `connect` must run after them, because it reads the bridge's URL
 * and the platform's port.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { connectClient } from '../tools/testing/client';
import { type BridgeRecord, createCodeInteractionBridge } from './codeInteractionBridge';
import { createCodeInteractionServer } from './codeTools/server';

let bridge: ReturnType<typeof createCodeInteractionBridge>;
let notices: BridgeRecord[];
/** The requests that the platform received, and its responses. */
let asked: string[];
/**
 * Read at each request, so a test can change the status or body between two calls without
 * restarting the server.
 */
let platform: { status: number; body: unknown };
let platformServer: Server;

beforeEach(async () => {
  bridge = createCodeInteractionBridge();
  notices = [];
  // The callback collects plans, questions and timeouts in the order the bridge reports them,
  // which lets tests address them by index.
  await bridge.start(notice => notices.push(notice));
  asked = [];
  platform = { status: 200, body: {} };
  platformServer = createServer((request, response) => {
    // One string holds the method, the URL with its query and the authorization header, so a
    // single comparison covers routing, encoding and the token.
    asked.push(`${request.method} ${request.url} ${request.headers.authorization}`);
    response.writeHead(platform.status).end(JSON.stringify(platform.body));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which `connect` can read only once the server is
  // listening.
  await new Promise(done => platformServer.once('listening', done));
});
afterEach(async () => {
  // The variable belongs to the whole process and would otherwise shorten the waits of later
  // tests.
  delete process.env.QIWU_CODE_INTERACTION_TIMEOUT_MS;
  // `close` alone would leave active connections open until they end by themselves.
  platformServer.closeAllConnections();
  platformServer.close();
  // The timeout test has already stopped its bridge, so `stop` must tolerate a second call.
  await bridge.stop();
});

/** Connects to a task's tools as its engine would. */
async function connect(variables: Record<string, string> = {}) {
  // The execution admitted here is 'e' even if `variables` names another one. A test that
  // overrides the execution or the secret therefore presents a combination that this admission did
  // not create.
  const { secret } = bridge.admitTask({ sessionId: variables.QIWU_CODE_SESSION_ID ?? 's', executionId: 'e' });
  const server = createCodeInteractionServer({
    QIWU_CODE_INTERACTION_URL: `${bridge.getUrl()}/`,
    QIWU_CODE_PUBLISH_SECRET: secret,
    QIWU_CODE_SESSION_ID: 's',
    QIWU_CODE_EXECUTION_ID: 'e',
    QIWU_CODE_API_BASE: `http://127.0.0.1:${(platformServer.address() as AddressInfo).port}/api`,
    QIWU_DESKTOP_TOKEN: 'device',
    QIWU_CODE_PROJECT_ID: 'p/1',
    ...variables,
  });
  return connectClient(server);
}

test('a question is held until the page answers it, once', async () => {
  const { call } = await connect();
  const questions = [{ id: 'q', question: '颜色？' }];
  // Not awaited, because the call stays open until `resolveInteraction` runs below.
  const answer = call('ask_user_questions', { questions });
  await expect
    .poll(() => notices)
    .toEqual([{ requestId: expect.any(String), kind: 'questions', sessionId: 's', executionId: 'e', questions }]);
  const { requestId } = notices[0];
  const given = { answers: [{ questionId: 'q', selected: ['蓝'] }] };
  expect(bridge.resolveInteraction({ requestId, answer: given })).toEqual({ requestId, sessionId: 's', executionId: 'e' });
  expect(await answer).toEqual(given);
  // The first answer removed the pending entry, so a repeated one finds nothing and returns
  // undefined.
  expect(bridge.resolveInteraction({ requestId, answer: given })).toBeUndefined();
});

test.each([
  ['plain texts', ['颜色？'], [{ id: 'question-1', question: '颜色？', options: [] }]],
  [
    'options as plain texts',
    [{ id: 'q', question: '颜色？', options: ['蓝', ''] }],
    [{ id: 'q', question: '颜色？', options: [{ label: '蓝' }] }],
  ],
  ['no list', '颜色？', undefined],
  ['nothing to show', [{}, ''], undefined],
  ['blank texts', [{ id: 'q', question: ' ' }], undefined],
])('questions written as %s are shown readably or refused at once', async (_form, questions, shown) => {
  const { call } = await connect();
  const answer = call('ask_user_questions', { questions });
  // No answer is given in this branch, so the rejection must come from the check of the questions.
  // Holding them would leave the call waiting.
  if (!shown) return expect(answer).rejects.toThrow('没有可以向用户提出的问题');
  await expect.poll(() => notices).toMatchObject([{ questions: shown }]);
  // Releases the held call; without an answer the next line would wait for the timeout.
  bridge.resolveInteraction({ requestId: notices[0].requestId, answer: {} });
  await answer;
});

test('a timeout, a stopped session and quitting each release the model with the reason', async () => {
  const { call } = await connect();
  // The bridge runs in this process and reads the variable whenever it holds a request, so setting
  // it after `connect` still works. 25 is above the minimum of 20 and is used as it is.
  process.env.QIWU_CODE_INTERACTION_TIMEOUT_MS = '25';
  expect(await call('present_plan', { content: '# 计划' })).toMatchObject({ decision: 'delegate', reason: 'timeout' });
  // The plan had no title and got the default one. The second notice repeats the request's id, so
  // whoever shows the plan can tell which one has expired.
  expect(notices).toMatchObject([{ title: '实施计划' }, { lifecycle: 'resolved', resolution: 'timeout', requestId: notices[0].requestId }]);

  // 10 is under the minimum of 20, so the default wait of 600,000 ms applies and both plans stay
  // pending long enough to be cancelled.
  process.env.QIWU_CODE_INTERACTION_TIMEOUT_MS = '10'; // below the minimum timeout
  // The expectation is attached before the cancellation, so the rejection already has a handler
  // when it happens.
  const stopped = expect(call('present_plan')).rejects.toThrow('会话已停止');
  const other = await connect({ QIWU_CODE_SESSION_ID: 'other' });
  const closed = expect(other.call('present_plan')).rejects.toThrow('客户端已关闭');
  // Two notices came from the expired plan and two from the new ones. Cancelling before both are
  // held would miss one.
  await expect.poll(() => notices.length).toBe(4);
  bridge.cancelSession('s');
  await stopped;
  // Unlike a timeout, stopping a session adds no notice, and the plan of session 'other' is still
  // pending.
  expect(notices).toHaveLength(4);
  await bridge.stop();
  await closed;
  expect(bridge.getUrl()).toBe('');
});

test('a pause of a sub-agent reaches the model of its session once', async () => {
  const { call } = await connect();
  // A blank id is refused instead of being queued as a pause that names no sub-agent.
  expect(bridge.requestSubagentCancel({ sessionId: 's', subagentId: ' ' })).toEqual({ queued: false });
  // The second 'a' is merged with the first, so three requests give two controls.
  for (const subagentId of ['a', 'a', 'b']) bridge.requestSubagentCancel({ sessionId: 's', subagentId });
  bridge.requestSubagentCancel({ sessionId: 'other', subagentId: 'c' });
  // Matching an array also compares its length, so this proves that neither the duplicate 'a' nor
  // 'c' of the other session is delivered.
  expect((await call('check_subagent_controls')).controls).toMatchObject([
    { action: 'pause', subagentId: 'a', instruction: expect.stringContaining('kill_command_or_subagent') },
    { subagentId: 'b' },
  ]);
  // Reading empties the queue: a control is handed out once and not repeated at the next check.
  expect(await call('check_subagent_controls')).toEqual({ controls: [] });
});

test('requests to the application name the task, and only the tools’ own secret is accepted', async () => {
  // Echoes the request, so the tool's result shows exactly what the application was given.
  const handler = vi.fn((request: BridgeRecord) => ({ heard: request }));
  bridge.setPreviewDiagnosticsHandler(handler);
  bridge.setPreviewControlHandler(handler);
  bridge.setPublishHandler(handler);
  const { call } = await connect({ QIWU_CODE_TEMPLATE_SUBMISSION_ENABLED: 'True' });
  const task = { sessionId: 's', executionId: 'e' };
  expect(await call('inspect_current_preview')).toEqual({ heard: task });
  // 'stop' is not an accepted action and falls back to 'open' instead of failing.
  expect(await call('control_current_preview', { action: 'stop' })).toEqual({ heard: { ...task, action: 'open' } });
  // With its two spaces the note has 502 characters, yet it passes the limit of 500 because it is
  // trimmed before it is measured.
  const releaseNote = '说'.repeat(500);
  expect((await call('publish_project', { releaseNote: ` ${releaseNote} ` })).heard).toMatchObject({
    ...task,
    projectId: 'p/1',
    releaseNote,
  });
  // The numeric category arrives as the text '7', and the missing name as an empty text.
  const template = { description: '模板', includePaths: ['src'], categoryId: 7 };
  expect((await call('submit_project_template', template)).heard).toMatchObject({
    releaseNote: '模板',
    templateSubmission: { categoryId: '7', name: '', includePaths: ['src'] },
  });
  // No repository handler is set yet, which gives a different error from one thrown by a handler,
  // as below.
  await expect(call('collaborate_project_code')).rejects.toThrow('当前客户端未启用应用协作能力');
  bridge.setRepositoryHandler(() => {
    throw Object.assign(new Error('会话已结束'), { statusCode: 403 });
  });
  await expect(call('collaborate_project_code')).rejects.toThrow('会话已结束');

  // Forgets the calls made above, so the count of zero at the end covers the wrong secret alone.
  handler.mockClear();
  const stranger = await connect({ QIWU_CODE_PUBLISH_SECRET: 'guess' });
  for (const tool of ['inspect_current_preview', 'control_current_preview', 'collaborate_project_code', 'present_plan'])
    await expect(stranger.call(tool)).rejects.toThrow('鉴权失败');
  // This tool reports its own failure text with the status, not the bridge's message as the four
  // tools above do.
  await expect(stranger.call('check_subagent_controls')).rejects.toThrow('读取子任务控制指令失败（401）');
  // Zero notices show that the plan was refused before it could reach the user.
  expect([handler.mock.calls.length, notices.length]).toEqual([0, 0]);
});

test('a task’s secret is accepted for this task only, and until it ends', async () => {
  bridge.setPublishHandler(() => ({ published: true }));
  const { secret, end } = bridge.admitTask({ sessionId: 's', executionId: 'e1' });
  // 'e2' is admitted too, so its refusal below comes from using the secret of 'e1', not from an
  // unknown execution.
  bridge.admitTask({ sessionId: 's', executionId: 'e2' });
  const publish = async (executionId: string) => {
    const tools = await connect({ QIWU_CODE_PUBLISH_SECRET: secret, QIWU_CODE_EXECUTION_ID: executionId });
    return tools.call('publish_project', { releaseNote: 'x' });
  };
  expect(await publish('e1')).toEqual({ published: true });
  await expect(publish('e2')).rejects.toThrow('本地编程能力鉴权失败');
  // Ending the task revokes its secret, so the call that succeeded above is now refused.
  end();
  await expect(publish('e1')).rejects.toThrow('本地编程能力鉴权失败');
});

test('the model is told what an argument must be, not what becomes of another one', async () => {
  const { schemaOf } = await connect();
  expect(await schemaOf('publish_project')).toMatchObject({
    properties: { releaseNote: { type: 'string', minLength: 1, maxLength: 500 } },
    required: ['releaseNote'],
    additionalProperties: false,
  });
  const { properties, required } = (await schemaOf('control_current_preview')) ?? {};
  expect([properties, required]).toEqual([{ action: { type: 'string', enum: ['open', 'refresh', 'restart'] } }, undefined]);
});

test('an operation that outlasts its tool call is not reported as failed', async () => {
  const { call } = await connect({ QIWU_CODE_TEMPLATE_SUBMISSION_ENABLED: 'true' });
  // Handlers that never settle leave the request's own time limit as the only way out.
  const never = () => new Promise(() => {});
  bridge.setPublishHandler(never);
  bridge.setRepositoryHandler(never);
  // Kept because the mock needs the real function; calling `AbortSignal.timeout` inside it would
  // call the mock again.
  const limit = AbortSignal.timeout;
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => limit(50));
  // Registered with the test runner, so the real timeout returns even if an expectation below
  // fails.
  onTestFinished(() => void vi.restoreAllMocks());
  // The limit ends the wait, not the operation, so the message tells the model to look up the
  // history before it publishes again.
  await expect(call('publish_project', { releaseNote: 'x' })).rejects.toThrow(
    '发布仍在进行，结果尚未确认。请先查询正式发布历史，不要重复发布。',
  );
  await expect(call('submit_project_template', { description: 'x' })).rejects.toThrow('模板投稿仍在进行');
  await expect(call('collaborate_project_code', { action: 'push' })).rejects.toThrow('代码同步仍在进行');
});

test('a request that is too long, not JSON, or for another path', async () => {
  const { secret } = bridge.admitTask({ sessionId: 's', executionId: 'e' });
  // Posts to the bridge directly, since the tools would send neither malformed JSON nor an unknown
  // path.
  const send = (path: string, body: string) =>
    fetch(bridge.getUrl() + path, { method: 'POST', body, headers: { authorization: `Bearer ${secret}` } });
  expect(await (await send('/publish', '{')).json()).toEqual({ error: 'invalid_json' });
  expect((await send('/publish?x=1', '{}')).status).toBe(404);
  // The quotes make the body 262,146 bytes long. The request itself fails here, so there is no
  // status to compare.
  await expect(send('/publish', JSON.stringify('x'.repeat(262_144)))).rejects.toThrow();
});

test('the switches decide which tools exist, and calling a disabled tool sends nothing', async () => {
  const templates = { QIWU_CODE_TEMPLATE_SUBMISSION_ENABLED: 'TRUE', QIWU_CODE_TEMPLATE_HISTORY_ENABLED: 'true' };
  const copy = await connect({ QIWU_CODE_PUBLISH_PROJECT_ENABLED: 'FALSE', QIWU_CODE_COLLABORATION_ENABLED: 'false', ...templates });
  // These tools have no switch and must appear in both configurations.
  const always = ['present_plan', 'ask_user_questions', 'check_subagent_controls', 'inspect_current_preview', 'control_current_preview'];
  expect(await copy.toolNames()).toEqual(expect.arrayContaining([...always, 'submit_project_template', 'query_template_submissions']));
  for (const name of ['publish_project', 'collaborate_project_code']) expect(await copy.toolNames()).not.toContain(name);
  // Without any switches, publishing and its history are on, while template submission is off.
  const application = await connect();
  expect(await application.toolNames()).toEqual(expect.arrayContaining([...always, 'publish_project', 'query_release_history']));
  expect(await application.toolNames()).not.toContain('submit_project_template');

  await expect(copy.call('publish_project', { releaseNote: 'x' })).rejects.toThrow('当前编程助手未开启正式发布工具');
  await expect(application.call('query_template_submissions')).rejects.toThrow('当前企业未开通模板投稿能力');
  await expect(application.call('submit_public_access')).rejects.toThrow('未知工具：submit_public_access');
  await expect(application.call('publish_project', { releaseNote: ' ' })).rejects.toThrow('请提供本次正式发布说明');
  await expect(application.call('publish_project', { releaseNote: 'x'.repeat(501) })).rejects.toThrow('发布说明不能超过 500 个字符');
  await expect(application.call('query_project_openapi', { action: 'get_documentation', specId: ' ' })).rejects.toThrow('必须提供 specId');
  // The refusals above all happened before a request, so the platform received nothing.
  expect(asked).toEqual([]);
});

test('the platform is asked about the bound project alone', async () => {
  const { call } = await connect();
  platform.body = { releases: [{ id: 'r', error: 'CODE_RUNTIME_PUBLIC_BASE_URL is missing' }] };
  // The tool ignores the unknown `action` and the other project's id; the URLs below name the
  // bound project.
  expect(await call('query_release_history', { action: 'submit', projectId: 'other' })).toEqual({
    ...(platform.body as object),
    platformConfigurationGuidance: expect.stringContaining('历史失败记录不能证明当前配置仍有问题'),
  });
  // 0.5 is raised to 1, 100 is lowered to 50, and 'x' is no number and becomes 20.
  for (const limit of [0.5, 100, 'x']) await call('query_release_history', { limit, includeErrors: false });
  platform.body = { project: 1, application: 2, integration: 3, specs: 4 };
  const aiGuidance = expect.objectContaining({ credentials: expect.any(String) });
  expect(await call('query_project_openapi', { action: 'get_integration' })).toEqual({
    project: 1,
    application: 2,
    integration: 3,
    aiGuidance,
  });
  expect(await call('query_project_openapi', { action: 'get_documentation', specId: ' pay ' })).toEqual({
    ...(platform.body as object),
    aiGuidance,
  });
  // The slash in 'p/1' must be encoded, or it would split the project id into two path segments.
  const releases = (limit: number, errors: boolean) =>
    `GET /api/code/projects/p%2F1/releases?limit=${limit}&includeErrors=${errors} Bearer device`;
  expect(asked).toEqual([
    releases(20, true),
    releases(1, false),
    releases(50, false),
    releases(20, false),
    'GET /api/code/projects/p%2F1/openapi-context Bearer device',
    'GET /api/code/projects/p%2F1/openapi-context?specId=pay&includeDocument=1 Bearer device',
  ]);
  // The body is plain text without an `error` field, so the tool's own failure text appears with
  // the status.
  platform = { status: 502, body: 'no record' };
  await expect(call('query_release_history')).rejects.toThrow('查询发布历史失败（502）');
  platform = { status: 404, body: { error: '项目不存在' } };
  await expect(call('query_release_history')).rejects.toThrow('项目不存在');
});
