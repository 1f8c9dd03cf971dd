import { mkdirSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { replaceFile } from '../../replaceFile';

/** The installed update, recorded until that version starts successfully. */
export interface PendingInstall {
  version: string;
  installerPath: string;
  completedAt: number;
  appPath?: string;
  backupArchivePath?: string;
  /** Only from older versions: a runnable copy beside the application. */
  backupPath?: string;
}

export type UpdateFiles = ReturnType<typeof updateFiles>;

/** The files that an update leaves between two runs of the application. */
export function updateFiles(userDataDir: string) {
  const folder = join(userDataDir, 'updates');
  return {
    folder,
    marker: join(folder, 'pending-install.json'),
    rollbackArchive: join(folder, 'macos-rollback.zip'),
    helper: join(folder, 'update-helper.js'),
    errorLog: join(folder, 'install-error.log'),
    /** Whether a path names something directly in the folder. */
    holds: (path: unknown): path is string => typeof path === 'string' && path !== '' && dirname(resolve(path)) === folder,
  };
}

export function writeMarker(path: string, marker: PendingInstall) {
  mkdirSync(dirname(path), { recursive: true });
  replaceFile(path, JSON.stringify(marker));
}
