/*
 * Settles what became of an install that the marker file records. Leftover macOS backups are
 * removed first, with or without a marker, and then the marker's version is compared with the
 * running one. If the running version is the same or newer, the installer, error log and marker
 * are deleted; otherwise the marker's content goes to the callback. Errors end up in the log and
 * in the returned result.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import type { Log } from '../log';
import { compareVersions } from './compareVersions';
import { canonicalPathForBackup } from './macBundles';
import type { PendingInstall, UpdateFiles } from './updateFiles';

interface Launch {
  files: UpdateFiles;
  app: { getAppPath(): string };
  platform: string;
  log: Log;
  /** Called if the version that was being installed is not the one running. */
  onFailedUpdate(marker: Partial<PendingInstall>): void;
}

/** Checks after a start whether a pending update was installed, and removes its files if so. Never throws. */
export function confirmLaunch(launch: Launch, currentVersion: string) {
  const { files, log, onFailedUpdate } = launch;
  try {
    const cleanedBackup = removeBackups(launch);
    if (!existsSync(files.marker)) return { confirmed: false, cleanedBackup };
    const marker = JSON.parse(readFileSync(files.marker, 'utf8')) as Partial<PendingInstall>;
    const { version, backupArchivePath } = marker;
    if (backupArchivePath && resolve(backupArchivePath) === files.rollbackArchive) rmSync(files.rollbackArchive, { force: true });
    // The update also counts as done if a newer version was installed manually meanwhile.
    const isInstalled = version && (String(version) === currentVersion || compareVersions(currentVersion, version) > 0);
    // A marker without a version counts as not installed. With 1.9.0 pending, a running 1.10.0
    // passes, because parts are compared as numbers and 10 - 9 is positive.
    if (!isInstalled) {
      onFailedUpdate(marker);
      return { confirmed: false, pending: true };
    }
    removeUpdateFiles(files, marker);
    log('info', `新版 ${currentVersion} 已成功启动，更新安装包已清理`);
    return { confirmed: true };
  } catch (error) {
    const { message } = error as Error;
    log('error', `清理更新安装包失败：${message}`);
    return { confirmed: false, error: message };
  }
}

function removeUpdateFiles(files: UpdateFiles, { installerPath, appPath, backupPath }: Partial<PendingInstall>) {
  if (files.holds(installerPath)) rmSync(installerPath, { force: true });
  // The path is read from the marker and deleted recursively, so it must equal the name derived
  // from `appPath`: /Applications/X.app allows just /Applications/.X.app.previous.
  if (backupPath && appPath && resolve(backupPath) === join(dirname(resolve(appPath)), `.${basename(appPath)}.previous`))
    rmSync(backupPath, { recursive: true, force: true });
  rmSync(files.errorLog, { force: true });
  // The marker goes last: if a deletion above throws, it is still there and the next start tries
  // again.
  rmSync(files.marker);
}

/** Removes the runnable copies that older versions left behind. */
function removeBackups({ files, app, platform, log }: Launch): boolean {
  const bundle = resolve(app.getAppPath(), '../../..');
  // A leading dot means this process itself runs from a backup, so nothing is deleted.
  if (platform !== 'darwin' || !bundle.endsWith('.app') || basename(bundle).startsWith('.')) return false;
  const siblings = readdirSync(dirname(bundle)).map(name => join(dirname(bundle), name));
  const backups = siblings.filter(path => canonicalPathForBackup(path) === bundle);
  for (const path of backups) {
    rmSync(path, { recursive: true, force: true });
    log('info', `正式版本已成功启动，遗留更新备份已清理：${path}`);
  }
  const hasArchive = existsSync(files.rollbackArchive);
  if (hasArchive) {
    rmSync(files.rollbackArchive);
    log('info', `正式版本已成功启动，遗留回滚压缩包已清理：${files.rollbackArchive}`);
  }
  return backups.length > 0 || hasArchive;
}
