import {
  chmodSync,
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  mkdtempSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { MacTools } from './macBundles';
import { applicationEnvironment, type StartDetached } from './runFile';
import { writeMarker } from './updateFiles';
import { waitForEnd } from './waitForEnd';

export interface HelperPayload {
  parentPid: number;
  platform: 'darwin' | 'linux';
  version: string;
  installerPath: string;
  /** What is replaced: the application bundle, or the AppImage's file. */
  appPath: string;
  stagingPath?: string;
  backupArchivePath?: string;
  markerPath: string;
  errorPath: string;
}
interface Tools {
  mac: MacTools;
  startDetached: StartDetached;
}

/** Replaces the application after it has exited and starts the new version. Any failure leaves a working version in place. */
export async function runInstallHelper(payload: HelperPayload, tools: Tools) {
  try {
    await waitForEnd(payload.parentPid, '等待旧版本退出超时');
    await (payload.platform === 'darwin' ? replaceBundle(payload, tools.mac) : replaceAppImage(payload, tools.startDetached));
  } catch (error) {
    writeFileSync(payload.errorPath, String((error as Error).stack ?? error));
  }
}

async function replaceAppImage({ appPath, installerPath, version, markerPath }: HelperPayload, startDetached: StartDetached) {
  const temporary = join(dirname(appPath), `.${basename(appPath)}.updating`);
  try {
    // Copy first, then rename over the old file, so that a full disk or a power cut leaves the old version intact.
    copyFileSync(installerPath, temporary);
    chmodSync(temporary, 0o755);
    const file = openSync(temporary, 'r+');
    fsyncSync(file);
    closeSync(file);
    renameSync(temporary, appPath);
    writeMarker(markerPath, { version, installerPath, completedAt: Date.now() });
  } finally {
    rmSync(temporary, { force: true });
    await startDetached(appPath, [], applicationEnvironment());
  }
}

async function replaceBundle(payload: HelperPayload, mac: MacTools) {
  const { appPath, stagingPath = '', backupArchivePath = '', version, installerPath, markerPath } = payload;
  const open = () => mac.open(appPath, applicationEnvironment());
  try {
    if (!existsSync(stagingPath)) throw new Error('已准备的更新文件不存在');
    if (!existsSync(backupArchivePath)) throw new Error('旧版本回滚备份不存在');
    await mac.verify(stagingPath);
    swap(appPath, stagingPath);
    await mac.verify(appPath);
    writeMarker(markerPath, { version, installerPath, appPath, backupArchivePath, completedAt: Date.now() });
    await open();
  } catch (error) {
    if (existsSync(backupArchivePath)) await restore(appPath, backupArchivePath, mac);
    if (existsSync(appPath)) await open().catch(() => {}); // the user can still open it manually
    throw error;
  }
}

async function restore(appPath: string, archive: string, mac: MacTools) {
  const folder = mkdtempSync(join(dirname(appPath), '.rollback-'));
  try {
    await mac.extract(archive, folder);
    swap(appPath, join(folder, basename(appPath)));
    await mac.verify(appPath);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Two renames, so that an interruption can't leave a partial application. The next start removes any leftover backup. */
function swap(appPath: string, stagingPath: string) {
  const aside = join(dirname(appPath), `.${basename(appPath)}.previous`);
  rmSync(aside, { recursive: true, force: true });
  const isThere = existsSync(appPath);
  if (isThere) renameSync(appPath, aside);
  try {
    renameSync(stagingPath, appPath);
  } catch (error) {
    if (isThere) renameSync(aside, appPath);
    throw error;
  }
  rmSync(aside, { recursive: true, force: true });
}
