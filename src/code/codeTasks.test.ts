import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Account } from '../../common/account';
import { codeBridge } from '../../common/bridge/code';
import { type CodeTaskSnapshot, unconfirmedStops } from '../../common/codeTask';
import { createTestIpc, testPage } from '../../tests/support/ipc';
import type { ZaruTaskOptions, ZaruTaskResult } from '../engine';
import { type CodeRunner, createCodeRunner } from './codeRunner';

/** One engine run, controlled by the test. */
interface EngineRun {
  prompt: string;
  options: ZaruTaskOptions;
  end(result: ZaruTaskResult): void;
  fail(error: Error): void;
}

let folder: string;
let ipc: ReturnType<typeof createTestIpc>;
let runs: EngineRun[];
let code: CodeRunner;
let token: string;
let account: Account;
let media: Server;
/** The requests of the media model, answered by the test. */
let mediaRequests: { body: string; answer(status: number, body: unknown): void }[];
const discardZaruSession = vi.fn();
const reportFailure = vi.fn();

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'code-tasks-'));
  mkdirSync(join(folder, 'app'));
  ipc = createTestIpc();
  runs = [];
  token = 'device';
  account = { userId: 'u', enterpriseId: 't' };
  vi.clearAllMocks();
  mediaRequests = [];
  media = createServer(async (request, response) => {
    let body = '';
    for await (const piece of request) body += piece;
    mediaRequests.push({ body, answer: (status, value) => void response.writeHead(status).end(JSON.stringify(value)) });
  }).listen(0, '127.0.0.1');
  await new Promise(done => media.once('listening', done));
  code = createCodeRunner({
    ipc: ipc.ipc,
    log: () => {},
    userDataDir: join(folder, 'data'),
    account: () => account,
    engine: {
      discardZaruSession,
      runZaruTask: ((prompt: string, options: ZaruTaskOptions) =>
        new Promise((end, fail) => runs.push({ prompt, options, end, fail }))) as never,
    },
    confirmUrl: () => '',
    getDeviceToken: () => token,
    getDeviceId: () => 'd',
    codeMediaLlmProxyBaseUrl: id => `http://127.0.0.1:${(media.address() as AddressInfo).port}/${id}`,
    openPath: async () => '',
    reportFailure,
  });
});
afterEach(async () => {
  await code.dispose();
  media.closeAllConnections();
  media.close();
  rmSync(folder, { recursive: true, force: true });
});

const start = (sessionId: string, fields: object = {}) => {
  const answer = ipc.ask(codeBridge.runTask, {
    cwd: join(folder, 'app'),
    task: '做个待办',
    sessionId,
    executionId: `${sessionId}1`,
    ...fields,
  });
  answer.catch(() => {}); // the test checks the result later
  return answer;
};
const engineRun = async (count = 1) => {
  await expect.poll(() => runs.length).toBe(count);
  return runs[count - 1];
};
const stateOf = async (sessionId: string) => (await ipc.ask(codeBridge.getTaskState, sessionId)) as CodeTaskSnapshot;
const pushed = (channel: string) => ipc.main.sender.send.mock.calls.filter(([sent]) => sent === channel).map(([, payload]) => payload);
const done = { text: 'zaru 写好了', status: 'completed' } as const;

test('progress and completion reach every page, including one opened later', async () => {
  const answer = start('s', { projectId: 'p' });
  const run = await engineRun();
  expect(run.options).toMatchObject({ usage: 'code', conversationId: 'code:s', executionId: 's1', structuredResult: true, maxTurns: 40 });
  run.options.onProgress!({ stream: 'thought', text: '用 zaru 想' });
  const reloaded = testPage();
  ipc.ipc.admit(reloaded.sender, 'main');
  expect(await ipc.askFrom(reloaded, codeBridge.getTaskState, 's')).toMatchObject({ status: 'running', revision: 1 });
  Object.assign(ipc.main.sender, { isDestroyed: () => true });
  run.options.onProgress!({ stream: 'text', text: '好' });
  run.end(done);
  expect(await answer).toEqual({ content: 'AI 编程引擎 写好了', status: 'completed' });
  run.options.onProgress!({ stream: 'text', text: '太晚' });
  expect(pushed('code:task-progress')).toMatchObject([{ revision: 1, text: '用 AI 编程引擎 想', executionId: 's1' }]);
  expect(reloaded.sender.send.mock.calls).toMatchObject([
    ['code:task-progress', { revision: 2, text: '好' }],
    ['code:task-state', { status: 'completed', revision: 2, result: { content: 'AI 编程引擎 写好了' } }],
  ]);
});

test('one task for each session, three in all; a rejected task leaves nothing behind', async () => {
  await expect(start('', {})).rejects.toThrow('会话参数无效');
  await expect(start('a', { task: ' ' })).rejects.toThrow('请输入开发需求');
  token = '';
  await expect(start('a')).rejects.toThrow('当前桌面端尚未完成设备绑定');
  token = 'device';
  const running = ['a', 'b', 'c'].map(session => start(session));
  await expect(start('a')).rejects.toThrow('当前会话已有一个 AI 编程任务正在执行，请等待完成或先点停止');
  await expect(start('d')).rejects.toThrow('同时最多运行 3 个 AI 编程任务，请等其中一个完成或先停止它');
  expect(await stateOf('d')).toBeNull();
  await engineRun(3);
  expect(code.isTaskFolder(join(folder, 'app/src'))).toBe(true);
  for (const run of runs) run.end(done);
  await Promise.all(running);
  expect(code.isTaskFolder(join(folder, 'app'))).toBe(false);
  start('d');
  await engineRun(4);
});

test('a stop takes effect immediately, and a late engine neither revives the task nor frees the next task’s slot', async () => {
  const first = start('s');
  const late = await engineRun();
  expect(await ipc.ask(codeBridge.stopTask, { sessionId: 's', executionId: 'older' })).toEqual({ stopped: false });
  expect(late.options.signal!.aborted).toBe(false);
  expect(await ipc.ask(codeBridge.stopTask, { sessionId: ' s ' })).toEqual({ stopped: true, executionId: 's1' });
  expect(discardZaruSession).toHaveBeenLastCalledWith('code:s');
  expect(await stateOf('s')).toMatchObject({ status: 'aborted', error: '已停止本次回复' });

  start('s', { executionId: 's2' });
  await engineRun(2);
  late.end(done);
  await expect(first).rejects.toThrow('已停止本次回复');
  await expect(start('s')).rejects.toThrow('当前会话已有一个');
  expect(await stateOf('s')).toMatchObject({ executionId: 's2', status: 'running' });
  expect(reportFailure).not.toHaveBeenCalled();
});

test('a release that was submitted before a stop is announced to its account only', async () => {
  start('s', { projectId: 'p' });
  await engineRun();
  const slot = code.activeCodeTasks.get('s')!;
  code.noteUnanswered('s1', 'release');
  await ipc.ask(codeBridge.stopTask, { sessionId: 's' });
  expect(await stateOf('s')).toMatchObject({ status: 'aborted', error: unconfirmedStops.release });
  await ipc.ask(codeBridge.acknowledgeTask, { sessionId: 's', executionId: 's1' });
  code.announceRelease(slot, 7);
  account = { userId: 'next', enterpriseId: 't' };
  code.announceRelease(slot, 8);
  expect(pushed('code:task-progress')).toMatchObject([{ stream: 'release_submitted', executionId: 's1', projectId: 'p', version: 7 }]);
});

test.each([
  ['breaks off', (run: EngineRun) => run.fail(new Error('zaru 退出')), 'AI 编程引擎 退出'],
  ['gives up', (run: EngineRun) => run.end({ text: '疑似卡住', status: 'failed' }), '疑似卡住'],
  ['says nothing', (run: EngineRun) => run.end({ text: '', status: 'failed' }), 'AI 编程任务执行失败'],
])('an engine that %s fails the task, which can be tried again', async (_what, end, sentence) => {
  reportFailure.mockImplementationOnce(() => {
    throw new Error('no network');
  });
  const answer = start('s');
  end(await engineRun());
  await expect(answer).rejects.toThrow(sentence);
  expect(reportFailure.mock.calls).toEqual([[expect.any(Error), 'code_task']]);
  const state = await stateOf('s');
  expect([state.status, state.error, state.result]).toEqual(['failed', sentence, undefined]);
  const again = start('s', { executionId: 's2' });
  (await engineRun(2)).end({ text: '一半', status: 'loop_limit' });
  expect(await again).toEqual({ content: '一半', status: 'loop_limit', maxTurns: 40 });
});

test('the tasks of a deleted project are stopped, with their own final message', async () => {
  const answers = ['a', 'b'].map(session => start(session, { projectId: 'p' }));
  start('c', { projectId: 'q' });
  await engineRun(3);
  expect(await ipc.ask(codeBridge.stopProjectTasks, { projectId: 'x' })).toEqual({ stopped: false });
  expect(await ipc.ask(codeBridge.stopProjectTasks, { projectId: 'p' })).toEqual({
    stopped: true,
    projectId: 'p',
    sessionId: 'a',
    executionId: 'a1',
    tasks: [
      { sessionId: 'a', executionId: 'a1' },
      { sessionId: 'b', executionId: 'b1' },
    ],
  });
  runs[0].fail(new Error('任务已被停止'));
  await expect(answers[0]).rejects.toThrow('任务已被停止');
  expect(await stateOf('a')).toMatchObject({ status: 'aborted', error: '任务已被停止' });
  expect(runs[2].options.signal!.aborted).toBe(false);
});

test('a paused sub-agent counts as ended at once', async () => {
  const pause = { sessionId: 's', subagentId: 'a' };
  expect(await ipc.ask(codeBridge.cancelSubagent, pause)).toEqual({ queued: false });
  start('s');
  await engineRun();
  for (let times = 0; times < 2; times++) expect(await ipc.ask(codeBridge.cancelSubagent, pause)).toEqual({ queued: true });
  expect(pushed('code:task-progress')).toMatchObject(Array(2).fill({ subagentId: 'a', status: 'cancelled', pauseSource: 'user' }));
  expect(code.interactionBridge.consumeSubagentControls('s')).toHaveLength(1);
  expect(await ipc.ask(codeBridge.resolveInteraction, { requestId: 'x', answer: {} })).toEqual({ resolved: false });
});

const picture = { name: '图.png', mimeType: 'image/png', url: 'https://files/1.png', base64: 'eA==' };
test.each([
  ['a description', 200, { choices: [{ message: { content: ' 一张表 ' } }] }, '【Code 识图/识视频结果】'],
  ['no model', 503, {}, '平台尚未配置'],
  ['a failure', 500, { error: { message: 'xai 超时' } }, '调用失败：模型服务 超时'],
  ['nothing', 200, { choices: [] }, '媒体理解模型未返回识别结果'],
])('pictures are described before the engine starts: %s', async (_what, status, body, words) => {
  start('s', { attachments: [picture] });
  await expect.poll(() => mediaRequests.length).toBe(1);
  expect(JSON.parse(mediaRequests[0].body).messages[0].content[1]).toEqual({ type: 'image_url', image_url: { url: picture.url } });
  mediaRequests[0].answer(status, body);
  expect((await engineRun()).prompt).toContain(words);
});

test('a stop while pictures are described starts no engine', async () => {
  const answer = start('s', { attachments: [picture] });
  await expect.poll(() => mediaRequests.length).toBe(1);
  await ipc.ask(codeBridge.stopTask, { sessionId: 's' });
  await expect(answer).rejects.toThrow('任务已被停止');
  expect(await stateOf('s')).toMatchObject({ status: 'aborted', error: '已停止本次回复' });
  expect(runs).toEqual([]);
});

test('files for a read-only application are stored elsewhere', async () => {
  const cwd = join(folder, 'app');
  start('s', { projectId: '../p', readOnlyWorkspacePaths: [cwd], attachments: [{ ...picture, url: '' }] });
  const { prompt, options } = await engineRun();
  const root = join(folder, 'data/code-readonly-attachments/p');
  expect(options.extraReadOnlyPaths).toEqual([root]);
  expect(prompt).toContain(`：${root}/.qiwu/attachments/s-`);
  expect(prompt).toContain('缺少可访问地址');
});
