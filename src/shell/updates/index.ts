import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, shell } from 'electron';
import { qiwuBridge } from '../../../common/bridge/index';
import { download } from '../../download';
import { apiBase, ENV } from '../../env';
import type { Ipc } from '../../ipc';
import { appRoot } from '../../paths';
import type { Log } from '../log';
import type { Notice } from '../notifications';
import { redirectIfRunningFromBackup, terminateRunningBackupCopies } from './launchGuard';
import { runFile, startDetached } from './runFile';
import { createUpdateCheck } from './updateCheck';
import { createUpdateManager } from './updateManager';

/** Set by the build; see `scripts/build.mjs`. */
declare const UPDATE_PUBLIC_KEY: string | undefined;

interface Options {
  ipc: Ipc;
  log: Log;
  userDataDir: string;
  notifyUser(notice: Notice): void;
  /** Runs what ends with quitting, unless the user wants to go on working: then it returns nothing. */
  quitAfter<Result>(prepare: () => Promise<Result>): Promise<Result | undefined>;
}

const manualQuitDelayMs = 500;
// Reads a helper script, which must be copied out of the application that it replaces.
const program = (name: string) => () => readFileSync(join(appRoot, `build/servers/${name}.js`), 'utf8');

/** Prevents running from a backup left by an older version. Returns true if this process is such a copy and is exiting. */
export function guardLaunch(): boolean {
  if (redirectIfRunningFromBackup({ app, helperScript: program('launchRedirect') })) return true;
  terminateRunningBackupCopies();
  return false;
}

/** Finds, downloads and installs new versions of the application, and handles the pages' update requests. */
export function createUpdates({ ipc, log, userDataDir, notifyUser, quitAfter }: Options) {
  const builtKey = typeof UPDATE_PUBLIC_KEY === 'string' ? UPDATE_PUBLIC_KEY : '';
  const manager = createUpdateManager({
    userDataDir,
    app,
    appImage: process.env.APPIMAGE,
    publicKey: (ENV.BUILD_ENV === 'dev' && process.env.QIWU_UPDATE_PUBLIC_KEY) || builtKey,
    helperScript: program('updateHelper'),
    runFile,
    startDetached,
    fetch: (url: string, { credentials }: RequestInit = {}) => download(url, { credentials }),
    log,
    onState: state => ipc.push('main', qiwuBridge.onUpdateState, state),
  });
  const check = createUpdateCheck({
    current: app.getVersion(),
    platform: process.platform,
    arch: process.arch,
    apiBase,
    fetch: (url: string, { credentials }: RequestInit = {}) => download(url, { credentials }),
    log,
    notifyUser,
    onAvailable: info => ipc.push('main', qiwuBridge.onUpdateAvailable, info),
  });

  ipc.handle(qiwuBridge.checkUpdate, async () => (await check.checkForUpdate({ manual: true }))!);
  ipc.handle(qiwuBridge.getUpdateInfo, check.latest);
  ipc.handle(qiwuBridge.getForcedUpdate, () => (check.latest()?.forceUpdate ? check.latest() : null));
  ipc.handle(qiwuBridge.getUpdateState, manager.getState);
  ipc.handle(qiwuBridge.downloadUpdate, asked => {
    const latest = check.latest();
    const info = latest?.hasUpdate ? latest : asked;
    if (!info?.hasUpdate || !info.downloadUrl) throw new Error('当前没有可下载的更新');
    return manager.download(info);
  });
  // Once the installer has taken over, it waits for the application to exit, so the user is asked before.
  ipc.handle(qiwuBridge.installUpdate, async () => (await quitAfter(manager.install)) ?? manager.getState());
  ipc.handle(qiwuBridge.manualInstallUpdate, () => {
    shell.showItemInFolder(manager.prepareManualInstall().filePath);
    setTimeout(() => app.quit(), manualQuitDelayMs); // an installer can't replace what is running
    return { opened: true };
  });

  return {
    start: check.start,
    dispose: check.dispose,
    /** Call once the application has started successfully. */
    confirmLaunch: () => void manager.confirmSuccessfulLaunch(app.getVersion()),
  };
}
