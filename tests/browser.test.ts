/*
 * Checks what a browser in the application must do over time: keep a sign-in across a restart,
 * stay idle with many tabs, cover a page with its picture, and stop a flood of downloads. A local
 * site answers by path and cookie, so the titles of the tabs reveal whether the user is signed in.
 * Each test calls start(), which launches an application on the one shared data folder and makes
 * its browser view visible.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { OverlayFrozen, Qiwu } from '../common/bridge/index';
import { isOnElectron, launchApp, type RunningApp } from './support/app';
import { removeFolder } from './support/removeFolder';
import { type Site, startSite } from './support/site';

declare const qiwu: Qiwu;
/**
 * A global of the main page, filled by the script that the site serves at '/'.
 */
declare const pictures: OverlayFrozen[];

/**
 * Shared by all launches, so a later one finds the cookies that an earlier one stored.
 */
const data = mkdtempSync(join(tmpdir(), 'browser-'));
let site: Site;
beforeAll(async () => {
  site = await startSite(({ url, headers }) => {
    if (url === '/')
      return `<title>主界面</title><script>
        window.pictures = [];
        qiwu.browser.onOverlayFrozen(state => { pictures.push(state); if (state.requestId) qiwu.browser.overlaySnapshotPainted(state.requestId); });
      </script>`;
    if (url === '/file') return { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="data.csv"' } };
    if (url === '/flood')
      return `<title>下载</title><a href="/file" download></a><script>setInterval(() => document.querySelector('a').click(), 200)</script>`;
    // Max-Age makes the cookie persistent; a session cookie would not outlast the restart.
    if (url === '/sign-in') return { body: '<title>已登录</title>', headers: { 'set-cookie': 'user=li; Max-Age=3600' } };
    return `<title>${headers.cookie?.includes('user=li') ? '李四的订单' : '请登录'} ${url}</title>`;
  });
});
afterAll(async () => {
  await site.close();
  await removeFolder(data);
});

async function start() {
  const app = await launchApp({ data, env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('主界面');
  await page.evaluate(() => qiwu.browser.setBounds({ x: 0, y: 100, width: 900, height: 600 }));
  await page.evaluate(() => qiwu.browser.setVisible(true));
  return { app, page };
}
const titles = async (app: RunningApp) => (await app.desktop.pages()).map(({ title }) => title);
/** Processor time of the main process so far. */
function processorMs({ process: { pid } }: RunningApp) {
  // The process name stands in parentheses and may contain spaces, so fields are counted from
  // after it. Indexes 11 and 12 are then user and system time, in ticks of 10 ms: 150 and 50 give
  // 2000 ms.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1].split(' ');
  return (Number(fields[11]) + Number(fields[12])) * 10;
}

test('a sign-in survives a restart; many tabs use little CPU; a dialog is shown over a screenshot of the page', async () => {
  {
    const { app, page } = await start();
    await using _app = app;
    await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/sign-in`);
    await expect.poll(() => titles(app)).toContain('已登录');
    await app.desktop.quit().catch(() => {}); // the application may exit before it responds
    // The first application must be gone before the second one opens the same folder.
    expect(await app.exited).toBe(0);
  }
  const { app, page } = await start();
  await using _app = app;
  for (let place = 1; place <= 20; place++) await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/${place}`);
  await expect.poll(async () => (await titles(app)).filter(title => title.startsWith('李四的订单'))).toHaveLength(20);

  await page.evaluate(
    () => new Promise(done => document.body.append(Object.assign(document.createElement('iframe'), { src: '/framed', onload: done }))),
  );
  const isWithdrawn = () => expect.poll(() => page.evaluate(() => pictures.at(-1)?.frozen)).toBe(false);
  // On a busy machine the screenshot can come too late; the dialog is then shown without it.
  const cover = async () => {
    await page.evaluate(() => qiwu.browser.setOverlayFrozen(true, 'shell'));
    // The latest picture, even if a state without one has come after it.
    const shown = await page.evaluate(() => pictures.findLast(({ frozen }) => frozen));
    if (shown) return [shown.owner, shown.image?.slice(0, 15)];
    // Clears the list, so that only a newly reported `false` can satisfy the wait below, and the
    // next attempt starts afresh.
    await page.evaluate(() => {
      pictures.length = 0;
      return qiwu.browser.setOverlayFrozen(false, 'shell');
    });
    await isWithdrawn();
  };
  await expect.poll(cover).toEqual(['browser', 'data:image/jpeg']);

  await page.evaluate(() => qiwu.browser.setOverlayFrozen(false, 'shell'));
  await isWithdrawn();

  if (isOnElectron) return; // its main process also does the work of a browser
  // The work of the last steps may still be going on.
  const usedMs = async () => {
    const before = processorMs(app);
    await new Promise(done => setTimeout(done, 3000));
    return processorMs(app) - before;
  };
  // At most about 3% of one core over three seconds. Polled, so that early rounds may exceed it
  // while work dies down.
  await expect.poll(usedMs).toBeLessThan(100);
});

test.runIf(isOnElectron)('a page that downloads one file after the other is stopped, and the user told once', async () => {
  const { app, page } = await start();
  await using _app = app;
  await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/flood`);
  // Counted at the site, so these are downloads that really were requested.
  const downloads = () => site.requests.filter(request => request === 'GET /file').length;
  await expect.poll(downloads).toBeGreaterThan(8);
  // Exactly one notification, however many downloads were tried.
  await expect.poll(async () => (await app.desktop.desk()).notifications.map(({ title }) => title)).toEqual(['已阻止网页连续下载']);
});
