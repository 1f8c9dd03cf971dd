import { basename, dirname, join, resolve } from 'node:path';
import { runFile } from './runFile';

// Older versions left runnable copies of themselves beside the application: dots, its name, and “.previous” once or more.
const backupName = /^\.+(.+?\.app)(?:\.previous)+$/;

/** The path of the application that a backup belongs to; empty when the name is not a backup's. */
export function canonicalPathForBackup(path: string): string {
  const name = backupName.exec(basename(path))?.[1];
  return name ? join(dirname(path), name) : '';
}

/** The application's regular path, even when it runs from a backup. */
export const canonicalMacAppPath = (path: string) => canonicalPathForBackup(resolve(path)) || resolve(path);

function findFolder(path: string, fits: (folder: string) => boolean): string {
  for (let folder = resolve(path); folder !== dirname(folder); folder = dirname(folder)) if (fits(folder)) return folder;
  return '';
}
/** The backup that contains a path, or the empty string. */
export const findBackupAppPath = (path: string) => findFolder(path, folder => canonicalPathForBackup(folder) !== '');
/** The nearest application bundle that contains a path, or the empty string. */
export const findContainingAppPath = (path: string) => findFolder(path, folder => folder.endsWith('.app'));

type RunFile = typeof runFile;

/** Wrappers for the system's disk image and code signing tools. Each rejects if its tool fails. */
export const createMacTools = (run: RunFile = runFile) => ({
  mount: (image: string, folder: string) => run('/usr/bin/hdiutil', ['attach', '-nobrowse', '-readonly', '-mountpoint', folder, image]),
  unmount: (folder: string) => run('/usr/bin/hdiutil', ['detach', folder, '-force']),
  /** Checks that the signature is valid and that the system would allow the application to run. */
  async verify(bundle: string) {
    await run('/usr/bin/codesign', ['--verify', '--deep', '--strict', bundle]);
    await run('/usr/sbin/spctl', ['--assess', '--type', 'execute', bundle]);
  },
  /** Checks that a bundle comes from the publisher of the installed one, whose signature names the requirement for its successors. */
  async verifyPublisher(bundle: string, installed: string) {
    const shown = await run('/usr/bin/codesign', ['--display', '--requirements', '-', installed]);
    const requirement = /^(?:# )?designated => (.+)$/m.exec(shown)?.[1];
    if (!requirement) throw new Error('无法确认当前应用的发布者');
    await run('/usr/bin/codesign', ['--verify', `-R=${requirement}`, bundle]);
  },
  /** Keeps links and signatures. */
  copy: (bundle: string, target: string) => run('/usr/bin/ditto', [bundle, target]),
  archive: (bundle: string, zip: string) => run('/usr/bin/ditto', ['-c', '-k', '--sequesterRsrc', '--keepParent', bundle, zip]),
  extract: (zip: string, folder: string) => run('/usr/bin/ditto', ['-x', '-k', zip, folder]),
  open: (bundle: string, env?: NodeJS.ProcessEnv) => run('/usr/bin/open', ['-n', bundle], env),
});
export type MacTools = ReturnType<typeof createMacTools>;
