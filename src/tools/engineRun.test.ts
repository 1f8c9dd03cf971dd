import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { device } from '../../standins/server/areas/device';
import { deviceHub } from '../../standins/server/areas/device/hub';
import { tools } from '../../standins/server/areas/tools';
import { startServer } from '../../standins/server/index';
import { type Display, startDisplay } from '../../tests/support/display';
import { createTestIpc } from '../../tests/support/ipc';
import { type Site, startSite } from '../../tests/support/site';
import { createEngine } from '../engine';
import { createEnv } from '../env';
import { appRoot } from '../paths';

type Step = { name: string; input: object }[] | string;
interface Asked {
  messages: { role: string; content: string }[];
  tools: { function: { name: string } }[];
}

const ends: (() => unknown)[] = [];
let folder: string;
let display: Display;
let site: Site;
let desktop: typeof import('electron');
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tools-'));
  display = await startDisplay();
  ends.push(display.close);
  vi.stubEnv('HOME', folder);
  vi.stubEnv('DISPLAY', display.name); // must be set before the desktop reads it
  desktop = await import('electron');
  site = await startSite({ '/': '<meta name="viewport" content="width=device-width"><h1>我的应用</h1><div style="height:2000px">' });
  ends.push(site.close);
});
afterAll(async () => {
  for (const end of ends.reverse()) await end();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** A fake model that runs a list of steps, each computed from the tool results so far. */
async function startModel(steps: ((results: string[]) => Step)[]) {
  const asked: Asked[] = [];
  const results = () =>
    asked
      .at(-1)!
      .messages.filter(({ role }) => role === 'tool')
      .map(({ content }) => content);
  const server: Server = createServer(async (request, response) => {
    let body = '';
    for await (const piece of request) body += piece;
    asked.push(JSON.parse(body));
    const step = steps[asked.length - 1]?.(results()) ?? '没有下一步';
    const calls = typeof step === 'string' ? [] : step;
    const tool_calls = calls.map(({ name, input }, index) => ({
      index,
      id: `call-${asked.length}-${index}`,
      function: { name, arguments: JSON.stringify(input) },
    }));
    const delta = typeof step === 'string' ? { content: step } : { tool_calls };
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.end(`data: ${JSON.stringify({ choices: [{ delta }] })}\n\ndata: [DONE]\n\n`);
  }).listen(0, '127.0.0.1');
  await new Promise(done => server.once('listening', done));
  ends.push(() => void server.close());
  vi.stubEnv('OPENAI_BASE_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  return { results, toolNames: () => asked[0].tools.map(tool => tool.function.name) };
}

test('a run sees the screen, clicks and types on it, captures its application, and installs a skill and follows it', async () => {
  const window = await display.show(
    '<body style="height: 5000px"><button onclick="this.textContent = \'已点击\'">保存</button><br><textarea rows="5"></textarea>',
  );
  const button = await display.placeOf(window, 'button');
  const field = await display.placeOf(window, 'textarea');
  const project = join(folder, 'project');
  mkdirSync(project);

  const server = await startServer({ data: join(folder, 'server'), port: 0, areas: [device, tools] });
  ends.push(server.close);
  const { token: deviceToken } = deviceHub(server.kit).addDevice({
    ...{ userId: 'u', teamId: 't', clientId: 'c', name: '电脑', platform: 'linux' },
  });

  const reportFailure = vi.fn();
  const { createTools } = await import('./tools'); // loads the desktop
  const { BrowserWindow, clipboard } = desktop;
  const preview = new BrowserWindow({ show: false });
  ends.push(() => preview.destroy());
  const ours = createTools({
    ipc: createTestIpc().ipc,
    userDataDir: folder,
    userId: () => 'u',
    desktop,
    apiBase: () => `${server.origin}/api/desktop-agent`,
    getDeviceToken: () => deviceToken,
    pickZip: async () => '',
    isTaskFolder: path => path === project,
    captureTargetForProject: (_project, _url, path) => ({ url: site.origin + path, contents: preview.webContents, reusePage: false }),
    reportFailure,
    log: () => {},
  });
  ends.push(ours.computerUseBridge.stop, ours.mediaCaptureBridge.stop);
  await Promise.all([ours.computerUseBridge.start(), ours.mediaCaptureBridge.start(), ours.input.ready()]);
  expect(ours.input.capabilities()).toEqual({ screenshot: true, input: true });
  await clipboard.writeText('用户复制的内容');

  const env = createEnv({ QIWU_API_DEV: server.origin });
  env.ZARU.BIN = join(appRoot, 'standins/engine/bin/zaru');
  const engine = createEngine({
    store: { getState: () => ({}), saveState: () => ({}) },
    ...ours,
    log: () => {},
    env,
  });
  ends.push(engine.stopAllZaruProcesses);

  const model = await startModel([
    () => [
      { name: 'qiwu-computer-use__screenshot', input: {} },
      { name: 'qiwu-computer-use__mouse_move', input: button },
      { name: 'qiwu-computer-use__click', input: {} },
      { name: 'qiwu-computer-use__click', input: field },
      { name: 'qiwu-computer-use__type_text', input: { text: '你好，世界！\n100%' } },
      { name: 'qiwu-computer-use__press_keys', input: { keys: ['shift', 'Home'] } },
      { name: 'qiwu-computer-use__type_text', input: { text: 'Room 12' } },
      { name: 'qiwu-computer-use__scroll', input: { ...button, amount: 5 } },
    ],
    () => [
      { name: 'qiwu-media__capture_web_page', input: { path: '/', viewport: 'mobile', fullPage: true, purpose: '首页' } },
      { name: 'qiwu-media__list_screenshot_cache', input: {} },
      { name: 'qiwu-skills__install_skill', input: { name: 'weekly-report' } },
    ],
    results => {
      const { folder: skill } = JSON.parse(results.at(-1)!);
      return [{ name: 'read_file', input: { path: join(skill, 'template.md') } }];
    },
    results => {
      const { steps } = JSON.parse(results.at(-2)!);
      const path = /保存为工作目录中的 (\S+?)，/.exec(steps)![1];
      return [{ name: 'write_file', input: { path, content: results.at(-1) } }];
    },
    () => '都做好了',
  ]);
  const answer = await engine.runZaruTask('试试所有工具', {
    deviceToken,
    userDataDir: folder,
    usage: 'code',
    codeMode: 'full',
    cwd: project,
    executionId: 'e1',
  });

  expect(model.results().filter(result => /^Error/.test(result))).toEqual([]);
  expect(answer).toBe('都做好了');
  expect(model.toolNames()).toEqual(
    expect.arrayContaining(['qiwu-computer-use__scroll', 'qiwu-skills__list_skills', 'qiwu-media__understand_image']),
  );
  expect(model.results()[0]).toBe('{"width":1000,"height":700}\n[image]');
  await expect.poll(() => window.locator('button').textContent()).toBe('已点击');
  await expect.poll(() => window.locator('textarea').inputValue()).toBe('你好，世界！\nRoom 12');
  await expect.poll(() => window.evaluate(() => scrollY)).toBeGreaterThan(0);
  expect(await clipboard.readText()).toBe('用户复制的内容');

  const [capture, cache] = model
    .results()
    .slice(8, 10)
    .map(result => JSON.parse(result));
  expect(capture).toMatchObject({ page: '/', width: 390, purpose: '首页' });
  expect(capture.height).toBeGreaterThan(2000);
  expect(existsSync(capture.file)).toBe(true);
  expect(cache.captures).toEqual([capture]);
  expect(readFileSync(join(project, '周报.md'), 'utf8')).toContain('## 下周计划');
  expect(readFileSync(join(folder, '.zaru/skills/weekly-report/.qiwu-version'), 'utf8')).toBe('1.2.0');
  expect(reportFailure).not.toHaveBeenCalled();
});
