/*
 * Follows one person through two starts of the application that share a data folder. The first
 * start signs in, opens a notice and uses the tray window to change the main window's section. The
 * second must find the person signed in at that same section, and then signs out. State passes
 * between the starts through the folder and the server, so the order of the two halves matters.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { notify } from '../standins/server/areas/notices';
import { launchApp, openTrayPopover, type RunningApp } from './support/app';
import { removeFolder } from './support/removeFolder';
import { openServer } from './support/server';
import { signIn } from './support/signIn';

declare const qiwu: Qiwu;

const data = mkdtempSync(join(tmpdir(), 'product-'));
afterAll(() => removeFolder(data));

test('a person signs in, follows a notice, opens the tray window, comes back signed in, and leaves', async () => {
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  const [account] = server.people.accounts;
  const [team] = server.people.teams;
  // The notice is there before the application starts, so the first view after signing in already
  // counts one unread. Its `targetId` is what the address must contain once the notice is opened.
  notify(server.kit, account.id, { title: '请确认采购清单', enterpriseId: team.id, type: 'task_assigned', targetId: 'task-7' });
  const start = () => launchApp({ data, env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  const mainPage = async (app: RunningApp) => {
    await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
    return app.page('栖梧');
  };

  // The block sets the lifetime of the first application: `await using` closes it at the closing
  // brace, before the second start opens the same data folder.
  {
    await using app = await start();
    const { page } = await mainPage(app);
    await signIn(page, account);
    await page.getByRole('button', { name: team.name }).click();
    await page.getByRole('navigation', { name: '主导航' }).waitFor();
    await expect.poll(() => page.evaluate(() => qiwu.getStatus())).toMatchObject({ bound: true, userDisplayName: account.displayName });

    await page.getByRole('button', { name: /1 条未读通知/ }).click();
    await page.getByRole('menuitem', { name: /通知中心/ }).click();
    await page.getByRole('button', { name: /请确认采购清单/ }).click();
    await expect.poll(() => new URL(page.url()).searchParams.get('taskId')).toBe('task-7');
    await expect.poll(() => page.locator('[aria-current=page]').textContent()).toBe('AI应用');

    await openTrayPopover(app);
    const tray = await app.page('#tray');
    const trayWindow = async () => (await app.desktop.desk()).windows.find(({ id }) => id === tray.window);
    await expect.poll(async () => (await trayWindow())?.visible).toBe(true);
    // Window bounds are whole pixels, so the content's height is rounded up: 410.2 needs a window
    // of 411. Both values are read again in each round, because the content may still be growing.
    const height = () => tray.page.locator('#root').evaluate(root => Math.ceil(root.getBoundingClientRect().height));
    await expect.poll(async () => (await trayWindow())?.bounds.height === (await height())).toBe(true);
    expect((await trayWindow())?.bounds.width).toBe(328);
    await tray.page.getByRole('button', { name: '资料库' }).click();
    // The button was clicked in the tray window, but the section changes in the main window.
    await expect.poll(() => page.locator('[aria-current=page]').textContent()).toBe('资料库');
  }

  await using app = await start();
  const { page } = await mainPage(app);
  // No sign-in comes before this, so a lost session would fail here. The section also shows that
  // the last place was kept.
  await expect.poll(() => page.locator('[aria-current=page]').textContent()).toBe('资料库');
  await page.locator('[data-sidebar-profile]').click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.getByRole('tab', { name: '账号登录' }).waitFor();
  // Signing out releases the computer too: the status that was bound in the first half is no
  // longer so.
  await expect.poll(() => page.evaluate(() => qiwu.getStatus())).toMatchObject({ bound: false });
});
