import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { device } from '../../standins/server/areas/device';
import { deviceHub } from '../../standins/server/areas/device/hub';
import { company } from '../../standins/server/company';
import { startServer } from '../../standins/server/index';
import { createEngine } from '../engine';
import { createEnv } from '../env';
import { appRoot } from '../paths';
import { createDeviceBridge } from './deviceBridge';
import { testContext } from './testing/context';

const noBridge = { url: '', token: '', end() {} };
const ends: (() => unknown)[] = [];
let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'home-'));
  vi.stubEnv('HOME', home);
});
afterEach(async () => {
  for (const end of ends.splice(0).reverse()) await end();
  vi.unstubAllEnvs();
});

/** Server, connection, state file and engine as they run together; only the desktop is missing. */
async function start() {
  const server = await startServer({ data: join(home, 'server'), port: 0, areas: [device] });
  const { context, lines, userDataDir } = testContext(server.origin);
  const env = createEnv({ QIWU_API_DEV: server.origin });
  env.ZARU.BIN = join(appRoot, 'standins/engine/bin/zaru');
  const { store } = context;
  const engine = createEngine({
    store,
    env,
    homeDir: home,
    log: context.log,
    skillLibrary: { syncSkillsForUsage() {}, mcpServersForUsage: () => [] },
    bridges: { computerUse: () => noBridge, mediaCapture: () => noBridge },
    marketplacePreparation: '',
  });
  const bridge = createDeviceBridge({ ...context, zaruRunner: engine });
  ends.push(server.close, engine.stopAllZaruProcesses, bridge.dispose);
  bridge.start();
  const people = company(server.kit);
  await bridge.syncAuth(people.signIn(people.accounts[0].id, people.teams[0].id).token);
  const hub = deviceHub(server.kit);
  const [{ id, token }] = hub.devices;
  await expect.poll(() => hub.isOnline(id)).toBe(true);
  const toolCalls = () => hub.events.filter(({ message }) => (message.event as { stream?: string })?.stream === 'tool_call');
  const ask = (task: string) => hub.ask(id, { type: 'execute', task, conversationId: 'talk' });
  return { hub, id, token, ask, toolCalls, lines, engine, userDataDir };
}

test('a task from the server is run by the engine with its tools, and a follow-up continues in the same session', async () => {
  const { ask, toolCalls, engine, userDataDir, lines, token } = await start();
  expect(await ask('写一个文件 便签.txt，内容是「今天天气很好」，然后列出文件夹')).toMatchObject({
    success: true,
    answer: expect.stringContaining('便签.txt'),
  });
  expect(readFileSync(join(engine.outputRoot(userDataDir), '便签.txt'), 'utf8')).toBe('今天天气很好');
  expect(toolCalls().length).toBeGreaterThanOrEqual(2);
  expect(await ask('我刚才让你做了什么？')).toMatchObject({ answer: expect.stringContaining('今天天气很好') });
  expect(lines.join('\n')).not.toContain(token);
});

test('a stopped task ends before the stop times out, and the next one can start', async () => {
  const { ask, toolCalls, hub, id } = await start();
  const running = ask('运行 `sleep 50`');
  await expect.poll(() => toolCalls()).not.toHaveLength(0);
  hub.send(id, { type: 'stop' });
  expect(await running).toMatchObject({ success: false, answer: '任务已被停止' });
  expect(await ask('你好')).toMatchObject({ success: true });
});
