/*
 * Tests the media and skills tools and the skill panel from the outside, through a tool client or
 * test IPC, against a local server, a small web site and a real browser window. These three are
 * started once and shared, while every test gets a project folder of its own. The window serves as
 * the application's preview, so a test that changes its size or replaces one of its methods has to
 * see it restored. Most tests open a fresh media server and bridge with `openMedia`, switch off
 * one condition, and check the sentence that the user would read.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { BrowserWindow } from 'electron';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { skillsBridge } from '../../common/bridge/skills';
import { device } from '../../standins/server/areas/device';
import { deviceHub } from '../../standins/server/areas/device/hub';
import { tools } from '../../standins/server/areas/tools';
import { files } from '../../standins/server/areas/uploads';
import { startServer } from '../../standins/server/index';
import { createTestIpc } from '../../tests/support/ipc';
import { type Site, startSite } from '../../tests/support/site';
import { createDeviceApi } from './deviceApi';
import { createSkillLibrary } from './library/skillLibrary';
import { registerSkillLibrary } from './library/skillLibraryIpc';
import { type CaptureTarget, createMediaCaptureBridge } from './media/mediaCaptureBridge';
import { createMediaServer } from './media/server';
import { createSkillsServer } from './skillsServer/server';
import { connectClient } from './testing/client';

let folder: string;
let project: string;
let server: Awaited<ReturnType<typeof startServer>>;
let site: Site;
let token: string;
let preview: BrowserWindow;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tools-'));
  server = await startServer({ data: join(folder, 'server'), port: 0, areas: [device, files, tools] });
  // Registers a device directly in the server's hub, so that the tests hold a token which the
  // server accepts.
  token = deviceHub(server.kit).addDevice({ userId: 'u', teamId: 't', clientId: 'c', name: '电脑', platform: 'linux' }).token;
  // `/wide` is white for its first 900 pixels and red after them, so a single pixel tells whether
  // the right side was captured. `/login` has a password field for the login check, and `/old`
  // moves on to `/` by script.
  site = await startSite({
    '/': '<body style="margin:0;background:#0f0">',
    '/wide': '<body style="margin:0;background:linear-gradient(90deg, #fff 900px, #f00 900px)"><div style="height:3000px">',
    '/login': '<input type="password">',
    '/old': '<script>location.replace("/")</script>',
  });
  // Without a frame the page gets the whole window, so captures at the page's own size measure
  // exactly 500×400.
  preview = new BrowserWindow({ width: 500, height: 400, frame: false });
  await preview.loadURL(site.origin); // start the browser here, so that it doesn't count towards the tests' timeouts
});
// The folder goes last, since the server keeps its data in it until it is closed.
afterAll(async () => {
  preview.destroy();
  await site.close();
  await server.close();
  rmSync(folder, { recursive: true, force: true });
});
// The cache folder is derived from the project's path. A new project therefore starts with an
// empty cache, although the tests share one user data folder.
beforeEach(() => {
  project = mkdtempSync(join(folder, 'project-'));
});

/**
 * Functions rather than constants, because `server` and `token` have no value until `beforeAll`
 * has run.
 */
const base = () => `${server.origin}/api/desktop-agent`;
const api = () => createDeviceApi({ base: base(), token });
const picture = createCanvas(4, 4).toBuffer('image/png');

/**
 * Connects a client to a media server with its own bridge. The defaults describe a working desktop
 * task; a test overrides just the condition that it is about.
 */
async function openMedia({
  outputDir = project,
  proxyBase = `${base()}/code-media-llm-proxy/v1`,
  isRunning = true,
  withBridge = true,
} = {}) {
  const reportFailure = vi.fn();
  const bridge = createMediaCaptureBridge({
    userDataDir: folder,
    // Allows exactly the current test's project, and only while its task counts as running.
    isAllowedDir: path => isRunning && path === project,
    // Plays the part of the desktop's preview tabs: `/closed` has no tab, an explicit `url` is
    // passed on unchanged so that the bridge has to judge it, and any other path belongs to the
    // test site.
    getCaptureTarget(_project, url, path): CaptureTarget | undefined {
      if (path === '/closed') return undefined;
      return { url: url || site.origin + path, contents: preview.webContents, reusePage: false };
    },
    reportFailure,
    captureMs: 30_000, // on a busy machine
  });
  await bridge.start();
  // An empty `url` is how the media server recognises that there is no desktop browser.
  const connection = withBridge ? bridge.connection() : { url: '', token: '' };
  const client = await connectClient(createMediaServer({ api: api(), proxyBase, token, bridge: connection, outputDir }));
  return { ...client, bridge, reportFailure };
}

test('pictures are read from the application and its own captures, and from nowhere else', async () => {
  writeFileSync(join(project, 'design.png'), picture);
  // Has a picture's name but not its bytes, and must be refused for its content.
  writeFileSync(join(project, 'notes.png'), 'text');
  // Lies beside the project, within the user data folder but outside the cache of captures.
  writeFileSync(join(folder, 'secret.png'), picture);
  // The link's own path is inside the project while its target is not, so comparing path texts
  // alone would let it through.
  symlinkSync(join(folder, 'secret.png'), join(project, 'link.png'));
  const { call } = await openMedia();
  // The returned path is absolute and outside the project, so reading it back goes through the
  // bridge.
  const { file } = await call('capture_web_page', { path: '/' });
  expect(await call('understand_image', { paths: ['design.png', file] })).toEqual({ description: expect.stringContaining('2 张图片') });
  // The sentences show which check refused. Relative paths stop in the task files, while absolute
  // ones outside the project are passed to the bridge and stop at the cache. `index.json` is in
  // the cache folder itself and fails for not being a `.png`.
  for (const [path, sentence] of [
    ['../secret.png', '图片不在应用目录内'],
    ['link.png', '图片不在应用目录内'],
    [join(folder, 'secret.png'), '图片不在应用目录或本应用的截图缓存内'],
    [join(file, '../index.json'), '图片不在应用目录或本应用的截图缓存内'],
    ['missing.png', '图片不存在'],
    ['notes.png', '不是支持的图片格式'],
  ])
    await expect(call('understand_image', { paths: [path] })).rejects.toThrow(sentence);
  // Seven paths are one more than the schema takes, so the tool doesn't run at all.
  await expect(call('understand_image', { paths: Array(7).fill('design.png') })).rejects.toThrow('Input validation error');

  const unconfigured = await openMedia({ proxyBase: '' });
  await expect(unconfigured.call('understand_image', { paths: ['design.png'] })).rejects.toThrow('平台未配置识图模型');
});

test('a generated picture needs the user’s consent, and is saved in the application', async () => {
  const { call } = await openMedia();
  await expect(call('generate_image', { userConfirmed: false, prompt: '封面' })).rejects.toThrow('必须先得到用户明确同意');
  await expect(call('generate_image', { userConfirmed: true, prompt: '封面', count: 5 })).rejects.toThrow('Input validation error');
  const { taskId } = await call('generate_image', { userConfirmed: true, prompt: '封面', size: '16:9', count: 2 });
  // The order stays unfinished until `press` ends it, so this result doesn't depend on timing.
  expect(await call('get_image_task', { taskId })).toEqual({ status: 'running' });
  // Ends a job as the server's operator would, by sending the form. The redirect that may follow
  // is of no interest and is not followed.
  const press = (how: string, id: string) =>
    fetch(`${server.origin}/operator/jobs/end`, { method: 'POST', body: new URLSearchParams({ id, how }), redirect: 'manual' });
  await press('finish', taskId);
  // The folder is refused before the task is queried, and the next call shows that the finished
  // pictures can still be fetched.
  await expect(call('get_image_task', { taskId, saveDir: '../outside' })).rejects.toThrow('只能保存到应用目录内');
  const { images, files } = await call('get_image_task', { taskId, saveDir: 'public/images' });
  expect(images).toHaveLength(2);
  // A PNG starts with byte 0x89 followed by the letters `PNG`, hence bytes 1 to 3.
  expect(readFileSync(files[1]).subarray(1, 4).toString()).toBe('PNG');
  expect(files[0]).toContain(join(project, 'public/images'));

  const failing = (await call('generate_image', { userConfirmed: true, prompt: '海报' })).taskId;
  await press('fail', failing);
  expect(await call('get_image_task', { taskId: failing })).toEqual({ status: 'failed', error: expect.stringContaining('审核') });

  // Without a task folder the addresses are still returned, with a note. Naming a folder turns the
  // same query into an error, because the wish to save can't be met.
  const homeless = await openMedia({ outputDir: '' });
  expect(await homeless.call('get_image_task', { taskId })).toMatchObject({
    images,
    files: [],
    note: '当前任务没有工作目录，无法保存图片',
  });
  await expect(homeless.call('get_image_task', { taskId, saveDir: 'a' })).rejects.toThrow('当前任务没有工作目录，无法保存图片');
  await expect(homeless.call('understand_image', { paths: ['a.png'] })).rejects.toThrow('当前任务没有工作目录，无法读取本地图片');
});

// Each row holds the end of the test's name, what happens in place of the server's answer, and a
// part of the sentence expected. The first two leave open whether the order arrived, so they must
// warn against a retry. The last two are certain failures and must keep their own reason.
test.each([
  [
    'is lost',
    () => {
      throw new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ECONNRESET' }) });
    },
    '不要直接重试',
  ],
  [
    'comes too late',
    () => {
      throw new DOMException('', 'TimeoutError');
    },
    '不要直接重试',
  ],
  ['is a refusal', () => Response.json({ error: '额度不足' }, { status: 402 }), '额度不足'],
  [
    'cannot exist, since nothing was sent',
    () => {
      throw new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ECONNREFUSED' }) });
    },
    '无法连接服务器',
  ],
])('a picture is ordered once: the answer %s', async (_how, answer, sentence) => {
  const { call } = await openMedia();
  // Taken before the spy is set, since the mock needs the real function; calling the global one
  // from inside it would call the mock again.
  const { fetch } = globalThis;
  // The request is really sent first, and only the answer to an order is replaced. In the first
  // row the order has thus been placed although its answer is lost. Other requests pass through
  // untouched.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
    const response = await fetch(address, init);
    return String(address).endsWith('/image-tasks') ? answer() : response;
  });
  // Runs even if an expectation fails, so that later tests don't inherit the mock.
  onTestFinished(() => void vi.restoreAllMocks());
  await expect(call('generate_image', { userConfirmed: true, prompt: '封面' })).rejects.toThrow(sentence);
});

test('a page is captured as shown or at another size, and its own size is restored', async () => {
  // The version recorded with a capture is read from this file.
  writeFileSync(join(project, 'package.json'), '{"version":"2.1.0"}');
  const { call } = await openMedia();
  expect(await call('capture_web_page', { path: '/', saveDir: 'docs' })).toMatchObject({
    ...{ page: '/', width: 500, height: 400, version: '2.1.0' },
    savedFile: expect.stringContaining(join(project, 'docs')),
  });
  expect(await call('capture_web_page', { path: '/', viewport: 'pc' })).toMatchObject({ width: 1440, height: 900 });
  // Polled, because the window may get its size back a moment after the call has returned.
  await expect.poll(() => preview.webContents.executeJavaScript('innerWidth')).toBe(500);
  const { url } = await call('capture_web_page', { path: '/', upload: true });
  expect((await fetch(url)).status).toBe(200);
  const [{ file }] = (await call('list_screenshot_cache')).captures;
  const { captures } = await call('list_screenshot_cache', { uploadFiles: [file] });
  // The three captures above are in the list, and only the one whose upload was asked for has an
  // address.
  expect(captures.map((capture: { url?: string }) => !!capture.url)).toEqual([true, false, false]);
});

test('a page that the runtime does not draw, since its window is minimised, is captured from a copy that leaves nothing behind', async () => {
  // Only this window's page fails to draw. A copy in another window has its own `capturePage` and
  // still works.
  const drawing = vi
    .spyOn(preview.webContents, 'capturePage')
    .mockRejectedValue(new Error('Current display surface not available for capture'));
  onTestFinished(() => drawing.mockRestore());
  // Counted before the capture, so that a copy left open would show as one window too many.
  const windows = BrowserWindow.getAllWindows().length;
  const { call } = await openMedia();
  expect(await call('capture_web_page', { path: '/' })).toMatchObject({ page: '/', width: 500, height: 400 });
  expect(BrowserWindow.getAllWindows()).toHaveLength(windows);
});

test('a page that is not made for phones is shown small on one, not cut off', async () => {
  const { call } = await openMedia();
  const { file, ...size } = await call('capture_web_page', { path: '/wide', viewport: 'mobile', fullPage: true });
  // The expected height follows from a page laid out 980 pixels wide and scaled to 390: 3000 × 390
  // / 980 = 1193.9, rounded up to 1194.
  expect(size).toMatchObject({ width: 390, height: Math.ceil((3000 * 390) / 980) });
  const canvas = createCanvas(390, size.height).getContext('2d');
  canvas.drawImage(await loadImage(file), 0, 0);
  // Column 380 of the small picture stands for 380 × 980 / 390 ≈ 955 on the page, which is past
  // 900 and therefore red. Had the page been cut off at 390 pixels, the same spot would be white.
  expect([...canvas.getImageData(380, size.height - 5, 1, 1).data]).toEqual([255, 0, 0, 255]);
});

test('only the preview of a running task on this computer is captured', async () => {
  const { call, reportFailure } = await openMedia();
  await expect(call('capture_web_page', { path: '/closed' })).rejects.toThrow('当前应用没有匹配的预览标签');
  await expect(call('capture_web_page', { url: 'http://example.com/' })).rejects.toThrow('只能截取本机地址的页面');
  // The host merely begins with `localhost`, so a check of the address's beginning would accept it
  // by mistake.
  await expect(call('capture_web_page', { url: 'http://localhost.example.com/' })).rejects.toThrow('只能截取本机地址的页面');
  expect(reportFailure).toHaveBeenCalledWith(expect.any(Error), 'code_preview_capture');
  const idle = await openMedia({ isRunning: false });
  await expect(idle.call('capture_web_page', { path: '/' })).rejects.toThrow('当前没有正在执行的应用任务，无法截图');
  const elsewhere = await openMedia({ withBridge: false });
  await expect(elsewhere.call('list_screenshot_cache')).rejects.toThrow('桌面端内置浏览器不可用（当前不是桌面客户端环境）');
  const { bridge } = idle;
  // The request carries no token, and the bridge must turn it away before it looks at the body.
  expect((await fetch(bridge.getCaptureUrl(), { method: 'POST', body: '{}' })).status).toBe(401);
});

test('a batch of demo pages reports for each page whether it can be shown', async () => {
  const { call } = await openMedia();
  // The pages that fail stand between and after the good one, and each still gets its own entry,
  // in the order asked for. The `stage` tells a page without a preview from one that opened but
  // showed something else.
  const { pages } = await call('capture_demo_pages', { pages: ['/', '/closed', '/login', '/old'].map(path => ({ path })) });
  expect(pages).toMatchObject([
    { path: '/', ok: true },
    { path: '/closed', ok: false, stage: 'preview_target' },
    { path: '/login', ok: false, stage: 'verify', error: '页面需要登录' },
    { path: '/old', ok: false, stage: 'verify', error: '页面跳转到了 /' },
  ]);
  expect(existsSync(pages[0].file)).toBe(true);
});

test('a cloud skill is installed with its steps, never over a skill of the user', async () => {
  // A home folder of its own keeps the installed skills away from the real one and from other
  // tests.
  const homeDir = mkdtempSync(join(folder, 'home-'));
  const skills = join(homeDir, '.zaru/skills');
  const { call } = await connectClient(createSkillsServer({ api: api(), token, homeDir }));
  expect((await call('list_skills')).cloud).toContainEqual(expect.objectContaining({ name: 'weekly-report', installed: false }));
  const installed = await call('install_skill', { name: 'weekly-report' });
  expect(installed).toMatchObject({ version: '1.2.0', steps: expect.stringContaining('# 写周报'), folder: join(skills, 'weekly-report') });
  // Installing again is not an error and gives the same answer, so a model may repeat the call.
  expect(await call('install_skill', { name: 'weekly-report' })).toEqual(installed);
  expect(await call('list_skills')).toMatchObject({ local: [{ name: 'weekly-report' }] });

  // A folder made by hand stands for a skill of the user: it has the name of a cloud skill but
  // wasn't installed by the tool.
  mkdirSync(join(skills, 'invoice-list'));
  await expect(call('install_skill', { name: 'invoice-list' })).rejects.toThrow('本机已有同名技能');
  await expect(call('install_skill', { name: 'unknown' })).rejects.toThrow('技能不存在或已停用');
  await expect(call('install_skill', { name: '../up' })).rejects.toThrow('技能名不合法');
  // Without a token the cloud part stays empty and says why, while the call itself succeeds.
  const unbound = await connectClient(createSkillsServer({ api: api(), token: '', homeDir }));
  expect(await unbound.call('list_skills')).toMatchObject({ cloud: [], cloudError: '设备未绑定，无法查询云端技能' });
});

test('the panel installs from the platform, and the server keeps backups without secrets', async () => {
  const { ipc, ask } = createTestIpc();
  const library = createSkillLibrary({ userDataDir: mkdtempSync(join(folder, 'data-')), homeDir: folder, log: () => {} });
  // Read through the getter at each use, so the assignments further down take effect without
  // registering the library again.
  let deviceToken = token;
  registerSkillLibrary({ ipc, library, apiBase: base, getDeviceToken: () => deviceToken, pickZip: async () => '', log: () => {} });
  const { mcpServers } = (await ask(skillsBridge.platformCatalog)) as { mcpServers: { name: string }[] };
  const [{ name }] = mcpServers;
  expect(await ask(skillsBridge.installPlatform, { kind: 'mcp', name, assistants: ['code'] })).toMatchObject({
    source: 'platform',
    enabled: false,
  });
  // A platform server arrives switched off and must not reach the assistant until the user enables
  // it.
  expect(library.mcpServersForUsage('code')).toEqual([]);
  await ask(skillsBridge.setEnabled, { kind: 'mcp', name, enabled: true });
  expect(library.mcpServersForUsage('code')).toMatchObject([{ name, config: { url: expect.stringContaining('/mcp/') } }]);
  await ask(skillsBridge.installPlatform, { kind: 'skill', name: 'weekly-report' });
  expect(library.readFile('weekly-report/template.md')).toContain('本周周报');

  await ask(skillsBridge.setCodeMode, 'full');
  const config = '{"command":"node","env":{"KEY":"very-secret"}}';
  await ask(skillsBridge.upsertMcp, { name: 'mine', config, assistants: ['code'] });
  // The list is fetched once, so the polls below rely on it being the live array that the server
  // changes.
  const backups = server.kit.records.list<{ name: string; content: string }>('skillBackups');
  // The backup keeps the variable's name and drops its value. Polling is needed because the backup
  // reaches the server separately from the answer to `upsertMcp`.
  await expect.poll(() => backups).toMatchObject([{ name: 'mine', content: '{"command":"node","env":{"KEY":""}}' }]);
  await ask(skillsBridge.remove, { kind: 'mcp', name: 'mine' });
  // Removing the entry on the computer takes its backup away as well.
  await expect.poll(() => backups).toEqual([]);

  for (const [kind, wanted, sentence] of [
    ['skill', 'unknown', '技能不存在或已停用'],
    ['skill', '..', '技能名不合法'],
  ])
    await expect(ask(skillsBridge.installPlatform, { kind, name: wanted })).rejects.toThrow(sentence);
  // An unknown token is sent and answered with 401, whereas an empty one is reported as a device
  // that isn't bound.
  deviceToken = 'revoked';
  await expect(ask(skillsBridge.installPlatform, { kind: 'skill', name: 'weekly-report' })).rejects.toThrow('服务器返回 401');
  deviceToken = '';
  await expect(ask(skillsBridge.installPlatform, { kind: 'skill', name: 'weekly-report' })).rejects.toThrow('设备未绑定，无法从平台安装');
});
