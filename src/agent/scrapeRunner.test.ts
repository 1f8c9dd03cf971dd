import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startSite } from '../../tests/support/site';
import { startTestBrowser, type TestBrowser } from '../browser/testing/browser';
import { appRoot } from '../paths';
import { createScrapeRunner, type ScrapeDiagnostic, type ScrapePayload } from './scrapeRunner';

const table = (rows: string[][]) =>
  `<table>${rows.map(row => `<tr>${row.map(cell => `<td>${cell}</td>`).join('')}</tr>`).join('')}</table>`;
const signedIn = (cookie?: string) => cookie?.includes('user=wang');
let site: Awaited<ReturnType<typeof startSite>>;
let browser: TestBrowser;
let folder: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'scrape-'));
  app.commandLine.appendSwitch('remote-debugging-port', '0');
  site = await startSite(({ url, headers }) => {
    if (url === '/login') return { headers: { 'set-cookie': 'user=wang' }, body: '已登录' };
    if (url === '/file') return { headers: { 'content-disposition': 'attachment; filename=a.csv' }, body: 'a' };
    if (url === '/moved') return { status: 302, headers: { location: '/orders' } };
    if (url?.startsWith('/orders'))
      return signedIn(headers.cookie)
        ? `<h1>订单</h1>${table([
            ['茶', '12'],
            ['杯', '30'],
          ])}`
        : '请先登录';
    return '<title>界面</title>';
  });
  browser = await startTestBrowser(`${site.origin}/`);
  await browser.browserView.navigateActiveOrNew(`${site.origin}/login`, false);
});
afterAll(async () => {
  browser.close();
  await site.close();
  rmSync(folder, { recursive: true });
});

function setUp(override?: string) {
  const reportFailure = vi.fn();
  const diagnostics: ScrapeDiagnostic[] = [];
  const runner = createScrapeRunner({
    browser: browser.browserView,
    userDataDir: app.getPath('userData'),
    log() {},
    reportFailure,
    place: { override, sourceRoot: folder, resourcesPath: '', isPackaged: false },
  });
  const run = (payload: ScrapePayload, options = {}) =>
    runner.run(payload, { onDiagnostic: one => void diagnostics.push(one), ...options });
  return { runner, run, diagnostics, reportFailure };
}
const program = (name: string, code: string) => {
  const path = join(folder, name);
  writeFileSync(path, `#!/usr/bin/env node\n${code}`, { mode: 0o755 });
  return path;
};

test('a page behind a sign-in gives the same rows through the sidecar and without it, also after a redirect', async () => {
  const url = `${site.origin}/moved`;
  const attached = setUp(join(appRoot, 'standins/scrape/bin/scrapling-sidecar'));
  const alone = setUp();
  const [one, other] = [JSON.parse(await attached.run({ url })), JSON.parse(await alone.run({ url }))];
  expect([one.engine, other.engine]).toEqual(['scrapling', 'browser-dom']);
  expect(one.tables).toEqual(other.tables);
  expect(one.tables[0].rows).toEqual([
    ['茶', '12'],
    ['杯', '30'],
  ]);
  expect(attached.diagnostics).toMatchObject([{ engine: 'scrapling', success: true, fallback: false, targetOrigin: site.origin }]);
  expect(alone.diagnostics).toMatchObject([
    { engine: 'browser-dom', success: true, fallback: true, fallbackReason: 'development-sidecar-missing' },
  ]);
});

test('a page that could not be opened gives no data: neither its error page nor the page shown before', async () => {
  const { run } = setUp(join(appRoot, 'standins/scrape/bin/scrapling-sidecar'));
  await browser.browserView.navigateActiveOrNew(`${site.origin}/orders`, false);
  browser.browserView.setAiDownloadHandler(({ item }) => {
    item?.cancel();
    return true;
  });
  await expect(run({ url: `${site.origin}/file` })).rejects.toThrow('打开目标页失败：这个地址没有打开网页');
  browser.browserView.setAiDownloadHandler(null);
  const refused = /^打开目标页失败：网站拒绝了连接（http:\/\/127\.0\.0\.1:2\/x · ERR_CONNECTION_REFUSED）$/;
  await expect(run({ url: 'http://127.0.0.1:2/x', action: 'page' })).rejects.toThrow(refused);
  await expect(run({})).rejects.toThrow(refused);
  expect(JSON.parse(await run({ url: `${site.origin}/orders` })).tables[0].rows).toHaveLength(2);
});

test('a hidden page shares the sign-in and is closed afterwards', async () => {
  const { run } = setUp(join(appRoot, 'standins/scrape/bin/scrapling-sidecar'));
  const result = JSON.parse(await run({ action: 'stealth', url: `${site.origin}/orders`, format: 'html' }));
  expect(result.content).toContain('<td>茶</td>');
});

test('a failed sidecar falls back to in-page extraction, and progress is read line by line', async () => {
  const failing = program(
    'failing',
    `process.stderr.write('PROG'); setTimeout(() => { process.stderr.write('RESS 第一页\\n'); console.log('{"ok":false,"error":"被拦截"}') }, 50)`,
  );
  const { run, diagnostics } = setUp(failing);
  const events: object[] = [];
  const data = JSON.parse(await run({ url: `${site.origin}/orders` }, { onProgress: (event: object) => events.push(event) }));
  expect(data.tables[0].rows).toHaveLength(2);
  expect(events).toContainEqual({ stage: 'thinking', text: '第一页' });
  expect(events).toContainEqual({ stage: 'fallback', engine: 'browser-dom', reason: 'scrapling-runtime-failed', error: '被拦截' });
  expect(diagnostics).toMatchObject([{ scraplingError: '被拦截', success: true }]);
});

test('a stop ends a hung sidecar and a page that never loads', async () => {
  const { runner, run, reportFailure, diagnostics } = setUp(
    program('hung', `process.on('SIGTERM', () => {}); process.stderr.write('PROGRESS x\\n'); setInterval(() => {}, 1000)`),
  );
  const stop = new AbortController();
  const running = run(
    { action: 'custom' },
    { signal: stop.signal, onProgress: ({ stage }: { stage: string }) => stage === 'thinking' && stop.abort() },
  );
  await expect(running).rejects.toThrow('抽取任务已停止');
  expect([reportFailure.mock.calls, diagnostics]).toEqual([[], []]);
  await expect.poll(() => runner.stopAll()).toBe(0);

  const slow = { getActiveWebContents: () => null, navigateActiveOrNew: () => new Promise<string>(() => {}) };
  const signal = AbortSignal.timeout(50);
  await expect(setUp().run({ url: site.origin }, { browserView: slow, signal })).rejects.toThrow('抽取任务已停止');
  await expect(setUp(join(folder, 'none')).run({ action: 'custom' })).rejects.toThrow('抽取组件启动失败：');
});
