/*
 * Tests the built panel page in a real browser, with a fake bridge in place of the main process.
 * The page is loaded from the build folder, so it has to be built before these tests run. A test
 * gives the bridge its answers when it opens the panel, may swap them while the page runs, and
 * then checks the visible text or the recorded calls. Timers stand still until a test moves the
 * clock, which makes polling and delays exact.
 */
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright';
import { expect } from 'vitest';
import { test } from '../../../tests/support/page';

const address = pathToFileURL('build/windows/panel/index.html').href;
const bound = { bound: true, online: true, deviceName: 'PC', userDisplayName: '李四', taskRunning: false, enterpriseName: '梧桐公司' };
/**
 * The settings most tests start from: one allowed folder, and opening apps switched off.
 */
const security = { allowedDirs: ['/home/li/文档'], allowOpenApps: false, allowComputerUse: true, securityUserId: 'li' };

/** The panel with a bridge that returns the given values; a value `{ fails }` rejects. `window.calls` lists the calls. */
async function openPanel(page: Page, answers: Record<string, unknown>) {
  await page.addInitScript(answers => {
    const calls: unknown[][] = [];
    const qiwu = new Proxy({} as Record<string, unknown>, {
      // The proxy answers to every method name, so the page can call parts of the bridge that a
      // test doesn't care about; those resolve to undefined.
      get: (_target, name: string) => (value: unknown) => {
        // The listener is kept as `window.pushStatus`, with which a test can play the main process
        // and send a status.
        if (name === 'onStatus') return Object.assign(window, { pushStatus: value });
        calls.push([name, value]);
        const answer = answers[name] as { fails?: string } | undefined;
        return answer?.fails ? Promise.reject(new Error(answer.fails)) : Promise.resolve(answer);
      },
    });
    // The bridge reads from this same `answers` object at each call, so assigning to it later
    // changes what the next call returns.
    Object.assign(window, { qiwu, calls, answers });
  }, answers);
  // The page's clock goes on only when a test says so.
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
  await page.goto(address);
  const calls = (name: string) =>
    page.evaluate(name => (window as unknown as { calls: unknown[][] }).calls.filter(call => call[0] === name).map(call => call[1]), name);
  const answer = (more: object) => page.evaluate(more => Object.assign((window as unknown as { answers: object }).answers, more), more);
  return { calls, answer };
}

test('a computer is bound by scanning', async ({ page }) => {
  const { answer } = await openPanel(page, {
    getStatus: { bound: false },
    startBinding: { binding: { id: 'B1' } },
    pollBinding: { fails: 'offline' },
  });
  // The answer holds no image, so the panel shows the id of the binding as text.
  await page.getByText('二维码生成失败，绑定码：B1').waitFor();
  // The first poll fails. Polling has to survive that, because the confirmation comes with the
  // second one, two seconds later.
  await page.clock.runFor(2_000);
  await answer({ pollBinding: { status: 'confirmed' }, getStatus: bound });
  await page.clock.runFor(2_000);
  await page.getByText('绑定成功').waitFor({ state: 'attached' });
  // Passes the pause between the success message and the refresh, which then reads the bound
  // status.
  await page.clock.runFor(400);
  await page.getByText('在线 · 可被 AI 助手调用').waitFor();
  expect(await page.locator('#avatar').textContent()).toBe('李');

  // The message contains "fetch", so the hint about the server address is expected instead of the
  // raw error.
  await answer({ startBinding: { fails: 'TypeError: fetch failed' } });
  await page.getByText('重新绑定').click();
  await page.getByText('连不上服务器，请检查 env 里的 SERVER_BASE_URL').waitFor();
});

test('a rejected change shows the setting in effect and the reason', async ({ page }) => {
  const reason = '登录用户已变化，请刷新后重新设置';
  const { calls, answer } = await openPanel(page, { getStatus: bound, getSecurity: security, setSecurity: { fails: reason } });
  await page.getByRole('heading', { name: '安全区' }).click();
  const openApps = page.getByRole('checkbox', { name: '允许打开应用' });
  await openApps.click();
  await page.getByRole('alert').getByText(reason).waitFor();
  // The click had ticked the box; after the rejection it must show the setting in effect again.
  expect(await openApps.isChecked()).toBe(false);
  expect(await page.getByText('⚠️ 已允许打开应用').isVisible()).toBe(false);

  await answer({ setSecurity: { ...security, allowOpenApps: true } });
  await openApps.click();
  await page.getByText('已保存 ✓').waitFor();
  expect(await openApps.isChecked()).toBe(true);
  expect(await page.getByRole('alert').isVisible()).toBe(false);
  // Both clicks ask for true, as the first was undone. A request carries the changed setting and
  // the user id, not all settings.
  expect(await calls('setSecurity')).toEqual(Array(2).fill({ securityUserId: 'li', allowOpenApps: true }));

  // This save succeeds with a warning and returns the setting as off, so the warning takes the
  // place of the saved message.
  await answer({ setSecurity: { ...security, warning: '没能写入磁盘' } });
  await openApps.click();
  await page.getByRole('alert').getByText('没能写入磁盘').waitFor();
  expect([await openApps.isChecked(), await page.getByText('已保存 ✓').isVisible()]).toEqual([false, false]);
});

test('folders chosen while another user signs in belong to the user who opened the picker', async ({ page }) => {
  const { calls, answer } = await openPanel(page, { getStatus: bound, getSecurity: security, setSecurity: { fails: '登录用户已变化' } });
  await page.getByRole('heading', { name: '安全区' }).click();
  // The folder picker stays open until the test calls `choose`, which leaves time to change the
  // user in between.
  await page.evaluate('void (answers.pickFolders = new Promise(done => { window.choose = done }))');
  await page.getByText('＋ 添加文件夹').click();
  await answer({ getSecurity: { ...security, securityUserId: 'wang', allowedDirs: ['/home/wang'] } });
  // A status makes the panel load its security settings again, now those of the other user.
  await page.evaluate(`pushStatus(${JSON.stringify(bound)})`);
  await page.getByText('/home/wang').waitFor();
  await page.evaluate(`choose(['/b'])`);
  // The request must carry the id from the moment the picker was opened, although the panel
  // already shows the settings of `wang`.
  await expect.poll(() => calls('setSecurity')).toMatchObject([{ securityUserId: 'li' }]);
});

test('folders are added once and removed; a cancelled choice saves nothing', async ({ page }) => {
  const { calls, answer } = await openPanel(page, {
    getStatus: bound,
    getSecurity: security,
    setSecurity: security,
    pickFolders: ['/home/li/文档', '/b'],
  });
  await page.getByRole('heading', { name: '安全区' }).click();
  await page.getByText('＋ 添加文件夹').click();
  await page.getByText('已保存 ✓').waitFor();
  // An empty list stands for a cancelled choice. The exact list of calls below proves that it
  // saved nothing.
  await answer({ pickFolders: [] });
  await page.getByText('＋ 添加文件夹').click();
  // The fake save returned the original settings, so one folder is listed and removing it leaves
  // an empty list.
  await page.getByRole('button', { name: '移除' }).click();
  await expect
    .poll(() => calls('setSecurity'))
    .toEqual([
      { securityUserId: 'li', allowedDirs: ['/home/li/文档', '/b'] },
      { securityUserId: 'li', allowedDirs: [] },
    ]);
});

test('missing macOS permissions are listed until they are granted', async ({ page }) => {
  const missing = { platform: 'darwin', accessibility: false, screenRecording: 'denied' };
  const { answer } = await openPanel(page, { getStatus: bound, getSecurity: security, getPermissions: missing });
  const notice = page.locator('#permissions');
  await notice.getByText('去授权').first().waitFor();
  // One button is expected for each missing permission, followed by the one that restarts the app.
  expect(await notice.getByRole('button').allTextContents()).toEqual([
    '① 去授权「辅助功能」（鼠标键盘操作需要）›',
    '① 去授权「屏幕录制」（截图功能需要）›',
    '② 授权好了？点此重启生效 ↻',
  ]);
  await answer({ getPermissions: { ...missing, accessibility: true, screenRecording: 'granted' } });
  // Nothing but the clock moves here, so the panel has to ask for the permissions again on its
  // own.
  await page.clock.runFor(3_000);
  await notice.waitFor({ state: 'hidden' });
});
