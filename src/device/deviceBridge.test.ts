import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { serverMessageTypes } from '../../common/device/messages';
import { device } from '../../standins/server/areas/device';
import { deviceHub } from '../../standins/server/areas/device/hub';
import { company } from '../../standins/server/company';
import { startServer } from '../../standins/server/index';
import { createDeviceBridge } from './deviceBridge';
import { testContext } from './testing/context';

const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0).reverse()) await end();
});

async function start(overrides: Parameters<typeof testContext>[1] = {}) {
  const data = mkdtempSync(join(tmpdir(), 'server-'));
  let server = await startServer({ data, port: 0, areas: [device] });
  const port = Number(new URL(server.origin).port);
  const computer = testContext(server.origin, overrides);
  const bridge = createDeviceBridge(computer.context);
  ends.push(
    () => server.close(),
    () => bridge.dispose(),
  );
  bridge.start();
  return {
    ...computer,
    bridge,
    origin: server.origin,
    hub: () => deviceHub(server.kit),
    signIn(number: number) {
      const people = company(server.kit);
      return people.signIn(people.accounts[number].id, people.teams[0].id).token;
    },
    stopServer: () => server.close(),
    async restartServer() {
      server = await startServer({ data, port, areas: [device] });
    },
    isOnline: () => expect.poll(() => bridge.getStatus().online).toBe(true),
  };
}

/** An engine whose task ends when the test says so. */
function controlledEngine() {
  const runs: { task: string; signal: AbortSignal; end(result: string): void; progress(event: unknown): void }[] = [];
  return {
    runs,
    zaruRunner: {
      runZaruTask: (task: string, { signal, onProgress }: { signal: AbortSignal; onProgress(event: unknown): void }) =>
        new Promise<string>((end, fail) => {
          runs.push({ task, signal, end, progress: onProgress });
          signal.addEventListener('abort', () => fail(new Error('任务已被停止')));
        }),
    },
  };
}

test('a computer bound by signing in carries out a task, and its progress and result come back', async () => {
  const { runs, zaruRunner } = controlledEngine();
  const { bridge, hub, signIn, isOnline, lines } = await start({ zaruRunner });
  const token = signIn(0);
  expect(await bridge.syncAuth(token)).toMatchObject({ ok: true, bound: true });
  await isOnline();
  await expect.poll(() => bridge.getStatus()).toMatchObject({ bound: true, userDisplayName: '林晓', taskRunning: false });
  const [bound] = hub().devices;

  const answer = hub().ask(bound.id, { type: 'execute', task: '整理桌面', conversationId: 'c1' });
  await expect.poll(() => runs).toHaveLength(1);
  expect(bridge.getStatus().taskRunning).toBe(true);
  expect(await hub().ask(bound.id, { type: 'execute', task: '第二件事' })).toMatchObject({
    success: false,
    answer: '上一个任务仍在执行，请稍后再试',
  });
  runs[0].progress({ stream: 'text', text: '好' });
  runs[0].end('整理好了');
  expect(await answer).toMatchObject({ success: true, answer: '整理好了' });
  expect(bridge.getStatus().taskRunning).toBe(false);
  expect(hub().events.map(({ message }) => message)).toContainEqual({
    type: 'progress',
    taskId: expect.any(String),
    event: { stream: 'text', text: '好' },
  });
  expect(lines.join('\n')).not.toContain(bound.token);
  expect(lines.join('\n')).not.toContain(token);
});

test('a computer is bound by a code that somebody confirms on the server', async () => {
  const { bridge, hub, origin, isOnline } = await start();
  const { binding, miniProgramCode } = await bridge.startBinding();
  expect(miniProgramCode?.imageDataUrl).toMatch(/^data:image\/png/);
  expect(await bridge.pollBinding(binding.id!)).toMatchObject({ status: 'pending' });
  await fetch(`${origin}/operator/device/confirm`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ code: binding.id, userId: 'user-2' }),
  });
  expect(await bridge.pollBinding(binding.id!)).toMatchObject({ status: 'confirmed' });
  await isOnline();
  expect(hub().isOnline(hub().devices[0].id)).toBe(true);
  await expect(bridge.pollBinding('missing')).rejects.toThrow('查询绑定失败：404');
});

test('a result produced while the server is offline is delivered after it returns, and counts once', async () => {
  const { runs, zaruRunner } = controlledEngine();
  const { bridge, hub, signIn, isOnline, stopServer, restartServer } = await start({ zaruRunner });
  await bridge.syncAuth(signIn(0));
  await isOnline();
  const taskId = hub().send(hub().devices[0].id, { type: 'execute', task: '长任务' });
  await expect.poll(() => runs).toHaveLength(1);
  await stopServer();
  await expect.poll(() => bridge.getStatus().online).toBe(false);
  runs[0].end('终于做完');
  await expect.poll(() => bridge.getStatus().taskRunning).toBe(false);

  await restartServer();
  await isOnline();
  await expect.poll(() => hub().tasks.find(task => task.taskId === taskId)).toMatchObject({ success: true, answer: '终于做完' });
});

test.each([
  ['sign-out', false],
  ['a change of account', true],
])('%s stops the running task, and nothing of it reaches the next account', async (_what, isBound) => {
  const { runs, zaruRunner } = controlledEngine();
  const { bridge, hub, signIn, isOnline } = await start({ zaruRunner });
  await bridge.syncAuth(signIn(0));
  await isOnline();
  hub().send(hub().devices[0].id, { type: 'execute', task: '旧账号的任务' });
  await expect.poll(() => runs).toHaveLength(1);

  expect(await bridge.syncAuth(isBound ? signIn(1) : '')).toMatchObject({ ok: true, bound: isBound });
  expect(runs[0].signal.aborted).toBe(true);
  await bridge.syncAuth(signIn(1));
  await isOnline();
  await expect.poll(() => bridge.getStatus().taskRunning).toBe(false);
  // Anything sent by the old task would arrive before this response on the same socket.
  const { id } = hub().devices.find(entry => entry.userId === 'user-2')!;
  await hub().ask(id, { type: 'code_task_state', sessionId: 's' });
  expect(
    hub()
      .tasks.filter(task => task.endedAt)
      .map(task => task.type),
  ).toEqual(['code_task_state']);
});

test('a binding that the server revokes is removed immediately, with its token', async () => {
  const { bridge, hub, signIn, isOnline, context } = await start();
  await bridge.syncAuth(signIn(0));
  await isOnline();
  hub().revoke(hub().devices[0].id);
  await expect.poll(() => bridge.getStatus()).toMatchObject({ bound: false, online: false });
  expect(context.store.getState().deviceToken).toBeUndefined();
});

test('10,000 malformed or unknown messages in a row leave the computer as it was', async () => {
  const { bridge, hub, signIn, isOnline } = await start();
  await bridge.syncAuth(signIn(0));
  await isOnline();
  const { id } = hub().devices[0];
  const before = process.memoryUsage().heapUsed;
  const rubbish = [
    { type: 'constructor' },
    { type: 'execute', task: 5, taskId: 'x' },
    { type: 'execute', task: 'no id', taskId: { toString: 'x' } },
    { type: 'navigate', url: [], newTab: 'yes' },
    { type: 'made_up', filling: 'x'.repeat(5000) },
  ];
  for (let count = 0; count < 10_000; count++) hub().sendRaw(id, count % 6 ? JSON.stringify(rubbish[(count % 6) - 1]) : `{"type":`);
  expect(await hub().ask(id, { type: 'execute', task: '还在吗' })).toMatchObject({ success: true, answer: '做完了：还在吗' });
  expect(bridge.getStatus()).toMatchObject({ online: true, taskRunning: false });
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(60_000_000);
});

test('10,000 malformed messages, and handlers that throw, leave the connection answering', async () => {
  const onPrompt = () => {
    throw new Error('界面已关闭');
  };
  const { bridge, hub, signIn, isOnline, lines } = await start({ onPrompt });
  await bridge.syncAuth(signIn(0));
  await isOnline();
  const [{ id }] = hub().devices;
  const values = [
    '{"toString":1}',
    '[{"toString":1,"valueOf":1}]',
    'null',
    '1e999',
    'true',
    '"\\ud800"',
    `${'['.repeat(200)}${']'.repeat(200)}`,
  ];
  const fields = ['taskId', 'task', 'channel', 'browserExecution', 'payload', 'sessionId', 'deviceName', 'name', 'deletedAt'];
  const types = serverMessageTypes.filter(type => type !== 'unauthorized' && type !== 'screenshot');
  for (let count = 0; count < 10_000; count++) {
    const [type, field, value] = [types[count % types.length], fields[count % fields.length], values[count % values.length]];
    const message = `{"type":"${type}","${field}":${value}}`;
    hub().sendRaw(id, count % 11 ? message : message.slice(0, count % message.length));
  }
  hub().sendRaw(id, '{"type":"stop","taskId":{"toString":1}}');
  expect(await hub().ask(id, { type: 'navigate', url: 'https://a.test/' })).toMatchObject({ success: true });
  expect(lines.filter(line => line.includes('已连接服务器'))).toHaveLength(1);
  expect(new Set(lines.filter(line => line.includes('消息处理失败')))).toEqual(
    new Set(['[error] [bridge] 服务器消息处理失败：界面已关闭']),
  );
});
