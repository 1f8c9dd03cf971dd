/*
 * Runs the built application against a small site for its main window and a development server,
 * and opens canvases for two Vite projects from that main window. The steps build on each other:
 * one canvas window and its page serve the editing, preview, tab, terminal and log checks, and are
 * then closed and reopened. State is polled, since a change reaches the page, the canvas window
 * and the processes at different times. The second project stays open meanwhile, so that closing
 * the first one can be seen to leave it alone.
 */
import { execFileSync } from 'node:child_process';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import { launchApp } from './support/app';
import { drawn } from './support/drawn';
import { openServer } from './support/server';
import { type Site, startSite } from './support/site';
import { createViteProject } from './support/viteProject';

declare const qiwu: Qiwu;

const token = 'development-session-4711';
let site: Site;
beforeAll(async () => {
  site = await startSite({ '/': '<title>主界面</title>' });
});
afterAll(() => site.close());

/** The processes whose working directory is in a folder. */
const processesIn = (folder: string) =>
  execFileSync('sh', ['-c', 'readlink /proc/[0-9]*/cwd || true'], { encoding: 'utf8' })
    .split('\n')
    .filter(cwd => cwd.startsWith(folder));
/**
 * Any response counts as an answer, even an error status; false means that the connection itself
 * failed.
 */
const answers = (url: string) =>
  fetch(url).then(
    () => true,
    () => false,
  );

test('a fresh application runs in its canvas while it is written, beside another one, and leaves nothing behind', async () => {
  using shop = createViteProject('花店');
  using bakery = createViteProject('面包房');
  const server = await openServer();
  await using app = await launchApp({ env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: server.origin } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page: main } = await app.page('主界面');
  // The callback runs inside the page, where it can't see this file's variables, so the folder and
  // the token are passed in. The folder is also the runtimeAppId, so two calls for one project
  // carry the same id.
  const open = (cwd: string) =>
    main.evaluate(([cwd, runtimeToken]) => qiwu.code.openCanvas({ cwd, runtimeToken, runtimeAppId: cwd }), [cwd, token]);

  // Open both concurrently, one of them twice: the second call reuses what the first one creates.
  await Promise.all([open(shop.root), open(bakery.root), open(shop.root)]);
  const { page: canvas, window } = await app.page('windows/canvas');
  const state = () => canvas.evaluate(() => qiwu.code.getCanvasState());
  const { page: flowers } = await app.page('花店');
  const { page: bread } = await app.page('面包房');
  await expect.poll(() => flowers.textContent('body')).toContain('花店的订单');
  await expect.poll(() => bread.textContent('body')).toContain('面包房的订单');
  expect((await state()).tabs).toHaveLength(1);
  expect((await state()).logs.filter(({ level }) => level === 'warning')).toEqual([]);
  // Kept for two later steps: finding the second tab, which has the same address, and asking the
  // address again once the window is closed.
  const address = flowers.url();

  shop.setHeading('新的花店');
  await expect.poll(() => flowers.textContent('h1')).toBe('新的花店');

  await canvas.getByRole('button', { name: '移动端' }).click();
  await expect.poll(() => flowers.evaluate(() => innerWidth)).toBe(430);
  await canvas.getByRole('button', { name: 'PC' }).click();

  // Full-window preview: the page fills the window, and returns to its place between the bars.
  const place = async () => {
    // The first surface gives the full height, the last one is the page. With a first surface 900
    // high and a page 766 high at y 96, below is 900 - 96 - 766 = 38.
    const { bounds, surfaces } = (await app.desktop.desk()).windows.find(({ id }) => id === window)!;
    const { x, y, height } = surfaces.at(-1)!.bounds;
    return { x, y, below: surfaces[0].bounds.height - y - height, isWide: bounds.width > 1320 };
  };
  // It is shown for a moment only, so the page itself looks out for it from before the click.
  const isHinted = (expected: boolean) =>
    flowers.waitForFunction(
      expected => getComputedStyle(document.documentElement, '::after').content.includes('按 Esc 退出') === expected,
      expected,
    );
  const between = { x: 0, y: 96, below: 38, isWide: false };
  await expect.poll(place).toEqual(between);
  const hinted = isHinted(true);
  await canvas.getByRole('button', { name: '全屏预览' }).click();
  await expect.poll(place).toEqual({ x: 0, y: 0, below: 0, isWide: true });
  await hinted;
  await isHinted(false);
  // The click puts the keyboard focus into the page, so that Escape is pressed there and not in
  // the canvas's own bars.
  await app.desktop.click(window, 300, 300);
  await app.desktop.press('Escape');
  await expect.poll(place).toEqual(between);

  // Keys pressed in the page belong to its tab; the menu's shortcuts would close the window with all terminals.
  await canvas.getByRole('button', { name: '新建页面标签' }).click();
  await expect.poll(async () => (await state()).tabs.map(({ title }) => title)).toEqual(['花店', '花店']);
  const added = () =>
    flowers
      .context()
      .pages()
      .find(page => page !== flowers && page.url() === address);
  // Both tabs have the same title and address, so the new page is recognised by not being the
  // first one.
  await drawn(await vi.waitUntil(added, { timeout: 60_000 }));
  await app.desktop.click(window, 300, 300);
  await app.desktop.press('Control+W');
  await expect.poll(async () => (await state()).tabs).toHaveLength(1);

  await canvas.getByRole('button', { name: '展开终端' }).click();
  const shell = () => state().then(({ terminals }) => terminals[0].output);
  await expect.poll(shell).toMatch(/[$#%] /);
  // Typing goes to whatever has the focus, so the terminal must have it before the first key.
  await expect.poll(() => canvas.evaluate(() => document.activeElement?.className)).toContain('xterm');
  await canvas.keyboard.type('node -i\n');
  await expect.poll(shell).toContain('> ');
  // The echo of this line contains the expression but not 42, so the text awaited next can come
  // only from node having evaluated it.
  await canvas.keyboard.type('`${6 * 7} 朵玫瑰`\n');
  await expect.poll(shell).toContain("'42 朵玫瑰'");
  await expect.poll(() => canvas.locator('.xterm-rows').textContent()).toContain("'42 朵玫瑰'");

  await canvas.getByRole('tab', { name: '日志' }).click();
  await canvas.getByText('页面里的错误 [已托管开发凭证]').first().waitFor();
  // Checked after the error with the replaced token has reached the log; earlier, the absence of
  // the token would prove nothing.
  expect(app.output() + JSON.stringify(await state())).not.toContain(token);

  await flowers.evaluate(() => localStorage.setItem('订单', '42 朵玫瑰'));
  // Shows that the search does find this project's processes, which gives the empty list after
  // closing its meaning.
  expect(processesIn(shop.root).length).toBeGreaterThan(3);
  await app.desktop.closeWindow(window);
  await expect.poll(() => processesIn(shop.root)).toEqual([]);
  expect(await answers(address)).toBe(false);
  expect(await bread.textContent('body')).toContain('面包房的订单');

  await open(shop.root);
  const { page: reopened } = await app.page('花店');
  await expect.poll(() => reopened.evaluate(() => localStorage.getItem('订单'))).toBe('42 朵玫瑰');
  await app.close();
  await expect.poll(() => [shop, bakery].flatMap(({ root }) => processesIn(root))).toEqual([]);
});
