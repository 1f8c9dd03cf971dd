/*
 * Runs an update of the desktop application from the offer to the start of the new version, with
 * shell scripts standing in for the AppImages. It is one long test because each step starts from
 * the state the previous one left: a cut download fails, a damaged one is refused at installation,
 * and a good one replaces the installed file and starts. The launched scripts share the temporary
 * folder with the test by absolute paths, and through its pid file the test finds and ends the new
 * version.
 */
import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import { desktopCommand } from '../scripts/runtime.mjs';
import { launchApp, userDataIn } from './support/app';
import { isAlive } from './support/processes';
import { removeFolder } from './support/removeFolder';
import { openServer } from './support/server';
import { startSite } from './support/site';

/**
 * Declared for the types only; the object exists in the page, where the callbacks given to
 * `evaluate` run.
 */
declare const qiwu: Qiwu;

const root = join(import.meta.dirname, '..');
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'update-')));
const file = (name: string) => join(folder, name);

/** Writes an entry script that runs the built application as an installed copy of this version. */
function writeMain(version: string) {
  // The version and `isPackaged` are set before the application is required, so its code already
  // sees them while loading.
  const main = file(`${version}.cjs`);
  writeFileSync(
    main,
    `const { app } = require('electron');
     Object.defineProperty(app, 'isPackaged', { value: true });
     app.getVersion = () => '${version}';
     require(${JSON.stringify(join(root, 'build/main.js'))});`,
  );
  return main;
}
/** Imitates an AppImage: it runs the application, or acts as the runtime for a plain script. */
function writeAppImage(path: string, version: string) {
  const { command, args } = desktopCommand({ data: file('data'), main: writeMain(version) });
  // With ELECTRON_RUN_AS_NODE set, the script hands its arguments to the Node that runs the tests.
  // Otherwise it writes its process id and uses exec, which keeps that id, so the pid file names
  // the launched command itself.
  writeFileSync(
    path,
    `#!/bin/sh
case "$*" in *--no-sandbox*) first= ;; *) first=--no-sandbox ;; esac
if [ -n "$ELECTRON_RUN_AS_NODE" ]; then exec '${process.execPath}' $first "$@"; fi
unset QIWU_DESKTOP_LIFELINE
echo $$ > '${file('pid')}'
exec ${[command, ...args].map(part => `'${part}'`).join(' ')}
`,
  );
  chmodSync(path, 0o755);
  // The test compares this text with the installed file to tell which version is in place.
  return readFileSync(path, 'utf8');
}

test('a new version is found, survives a broken and a damaged download, replaces the old one and starts', async () => {
  const server = await openServer();
  const site = await startSite({ '/': '<title>主界面</title>' });
  // Vitest runs these hooks in reverse order, so the application below has ended before its folder
  // is removed.
  onTestFinished(async () => {
    await site.close();
    await removeFolder(folder);
  });
  const installed = file('栖梧AI.AppImage');
  const old = writeAppImage(installed, '1.0.0');
  const offered = writeAppImage(file('offered'), '1.1.0');
  const offer = (fault: string) =>
    fetch(`${server.origin}/operator/updates`, {
      method: 'POST',
      body: new URLSearchParams({ version: '1.1.0', file: file('offered'), fault }),
    });
  // Made before the launch, so that the application's first look for updates already finds the
  // offer.
  await offer('cut');

  const app = await launchApp({
    data: file('data'),
    main: writeMain('1.0.0'),
    env: {
      APPIMAGE: installed,
      QIWU_API_DEV: server.origin,
      QIWU_APP_DEV_URL: `${site.origin}/`,
      QIWU_UPDATE_PUBLIC_KEY: await (await fetch(`${server.origin}/client-releases/key`)).text(),
    },
  });
  onTestFinished(async () => {
    // The new version keeps the old one's output open, so end it first.
    const pid = existsSync(file('pid')) && Number(readFileSync(file('pid'), 'utf8'));
    if (pid && isAlive(pid)) process.kill(pid);
    await expect.poll(() => pid && isAlive(pid)).toBeFalsy();
    await app.close();
  });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('主界面');
  await expect.poll(() => page.evaluate(() => qiwu.getUpdateInfo())).toMatchObject({ hasUpdate: true, latestVersion: '1.1.0' });

  const download = () => page.evaluate(() => qiwu.downloadUpdate());
  const install = () => page.evaluate(() => qiwu.installUpdate());
  await expect(download()).rejects.toThrow();
  expect(await page.evaluate(() => qiwu.getUpdateState())).toMatchObject({ status: 'error', recoverable: false });
  await offer('damaged');
  // The damaged file downloads without complaint; the fault shows only at installation, which must
  // leave the installed file untouched.
  await download();
  await expect(install()).rejects.toThrow('更新遇到问题，请卸载后重新安装');
  expect(readFileSync(installed, 'utf8')).toBe(old);

  await offer('none');
  expect(await download()).toMatchObject({ status: 'downloaded', percent: 100, version: '1.1.0' });
  await page.mouse.click(9, 9); // only a page that was used can refuse to close
  // The page objects in two ways, by beforeunload and by reporting unsaved edits once the restart
  // begins. The application has to exit with code 0 all the same.
  await page.evaluate(() => {
    addEventListener('beforeunload', event => event.preventDefault());
    qiwu.onUpdateState(({ installPhase }) => void (installPhase === 'restarting' && qiwu.setUnsavedEdits(true)));
  });
  install().catch(() => {}); // the page ends with the application
  expect(await app.exited).toBe(0);

  const updates = join(userDataIn(file('data')), 'updates');
  // The new version is not a child that `app` follows, so its log in the shared data folder is
  // what proves the start.
  await expect.poll(() => readFileSync(join(updates, '../logs/app.log'), 'utf8'), { timeout: 100_000 }).toContain('新版 1.1.0 已成功启动');
  // The downloaded file must be gone after the update; only the helper script may remain.
  expect(readdirSync(updates)).toEqual(['update-helper.js']);
  expect(readFileSync(installed, 'utf8')).toBe(offered);
});
