/*
 * Starts whole applications from a small main script and handles them as a person at a desktop
 * would. The script written in `beforeAll` reads the site's address from `SITE`, hides its window
 * instead of closing it, and ends with code 3 through a dialog opened from the tray. The tests
 * share that script and the site, while browser wrapper, crash marker and data folder each belong
 * to one test.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchApp } from '../../tests/support/app';
import { drawn } from '../../tests/support/drawn';
import { removeFolder } from '../../tests/support/removeFolder';
import { type Site, startSite } from '../../tests/support/site';
import { findChromium } from '../chromium';

const folder = mkdtempSync(join(tmpdir(), 'desktop-test-'));
const main = join(folder, 'main.js');
let site: Site;

beforeAll(async () => {
  site = await startSite({
    '/': '<title>主窗口</title><body style="margin:0"><div style="-webkit-app-region:drag;height:40px">拖动</div>',
    '/view': `<title>视图</title><body style="margin:0"><button style="position:absolute;left:0;top:0;width:100px;height:50px"
      onclick="textContent = Number(textContent) + 1">0</button>`,
  });
  // Exit code 3 is reached only through the second dialog button, whose index is 1. The view lies
  // at 200, 100 inside the window and keeps its storage in a persistent partition.
  writeFileSync(
    main,
    `const { app, BrowserWindow, dialog, Menu, Tray, nativeImage, WebContentsView } = require('electron');
    app.setName('样例');
    if (!app.requestSingleInstanceLock()) app.quit();
    else app.whenReady().then(() => {
      app.on('child-process-gone', (_event, { reason }) => console.log('browser', reason));
      app.on('second-instance', () => console.log('second start'));
      const window = new BrowserWindow({ width: 800, height: 600, frame: false });
      let quitting = false;
      app.on('before-quit', () => { quitting = true; });
      window.on('close', event => { if (!quitting) { event.preventDefault(); window.hide(); } });
      const view = new WebContentsView({ webPreferences: { partition: 'persist:kept' } });
      window.contentView.addChildView(view);
      view.setBounds({ x: 200, y: 100, width: 400, height: 300 });
      window.loadURL(process.env.SITE + '/');
      view.webContents.loadURL(process.env.SITE + '/view');
      const tray = new Tray(nativeImage.createEmpty());
      tray.on('click', () => window.show());
      const click = async () => {
        const { response } = await dialog.showMessageBox(window, { message: '退出？', buttons: ['否', '是'] });
        if (response === 1) app.exit(3);
      };
      tray.setContextMenu(Menu.buildFromTemplate([{ label: '退出', click }]));
    });`,
  );
});
afterAll(async () => {
  await site.close();
  await removeFolder(folder);
});

/**
 * `ww` stops `ps` from cutting long command lines, so a path is found however late it stands among
 * the arguments. No match gives an empty list.
 */
const chromiumsBelow = (path: string) =>
  execFileSync('ps', ['axww', '-o', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(path));

test('a person clicks a view, closes the window, finds it again in the tray and ends the application there', async () => {
  await using app = await launchApp({ main, env: { SITE: site.origin } });
  const { page, window } = await app.page('视图');
  await drawn(page);
  // The view begins at 200, 100, so this point is 10, 10 within it, inside the button of 100 by 50
  // at its corner.
  await app.desktop.click(window, 210, 110);
  await expect.poll(() => page.textContent('button')).toBe('1');

  // The script's `close` handler prevents the closing and hides the window, so it stays first in
  // the list with `visible` false.
  await app.desktop.closeWindow(window);
  expect((await app.desktop.desk()).windows[0].visible).toBe(false);
  await app.desktop.clickTray();
  expect((await app.desktop.desk()).windows[0].visible).toBe(true);

  await app.desktop.chooseInTrayMenu('退出');
  const [dialog] = (await app.desktop.desk()).dialogs;
  expect(dialog.message).toBe('退出？');
  // An unknown label is refused with the list of existing ones, and the dialog stays open for the
  // next answer.
  await expect(app.desktop.answerDialog(dialog.id, { button: '也许' })).rejects.toThrow('否, 是');
  app.desktop.answerDialog(dialog.id, { button: '是' }).catch(() => {}); // the application exits before it responds
  expect(await app.exited).toBe(3);
});

test('a browser that crashes as it starts is started again', async () => {
  const chromium = join(folder, 'chromium');
  const crashed = join(folder, 'crashed');
  // The first run finds no marker, creates it and exits with 1. The second finds it and becomes
  // the real browser through `exec`, with the same arguments.
  writeFileSync(chromium, `#!/bin/sh\nif [ ! -e '${crashed}' ]; then touch '${crashed}'; exit 1; fi\nexec '${findChromium()}' "$@"\n`);
  chmodSync(chromium, 0o755);
  await using app = await launchApp({ main, env: { SITE: site.origin, QIWU_CHROMIUM: chromium } });
  expect((await app.page('视图')).page.url()).toBe(`${site.origin}/view`);
  expect(existsSync(crashed)).toBe(true);
  // The main script prints `browser` and the reason at `child-process-gone`, so this text would
  // show that the early crash had been reported to the application.
  expect(app.output()).not.toContain('browser crashed');
});

test('a killed application leaves no browser behind, and the next one finds what its pages stored', async () => {
  const data = join(folder, 'data');
  // Both the lock for a single instance and the stored pages depend on the data folder, so each
  // start here must use the same one.
  const start = () => launchApp({ main, data, env: { SITE: site.origin } });
  const first = await start();
  const { page } = await first.page('视图');
  await page.evaluate(() => localStorage.setItem('kept', '1'));
  // A failed start becomes its message; a successful one would yield an application object and
  // fail the next check.
  const second = await start().catch((error: Error) => error.message);
  expect(second).toContain('ended at once');
  await expect.poll(first.output).toContain('second start');
  // SIGKILL cannot be handled, so the application gets no chance to stop its browser itself.
  first.process.kill('SIGKILL');
  await first.exited;
  // The browser ends a little after its application, hence the polling. It must be gone before the
  // next start opens the same profile.
  await expect.poll(() => chromiumsBelow(data)).toEqual([]);
  await first.close();

  await using again = await start();
  const view = await again.page('视图');
  expect(await view.page.evaluate(() => localStorage.getItem('kept'))).toBe('1');
});
