import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { canonicalPathForBackup, findBackupAppPath, findContainingAppPath } from './macBundles';
import type { RedirectPayload } from './redirectHelper';
import { type StartDetached, scriptEnvironment, startDetached } from './runFile';
import { updateFiles } from './updateFiles';

interface RedirectOptions {
  app: { getPath(name: 'userData'): string; exit(code: number): void };
  /** The helper script that opens the real application after this one has exited. */
  helperScript(): string;
  platform?: string;
  executablePath?: string;
  start?: StartDetached;
}

/** If this process was started from a backup, hands over to the real application and exits. Returns true in that case. */
export function redirectIfRunningFromBackup({
  app,
  helperScript,
  platform = process.platform,
  executablePath = process.execPath,
  start = startDetached,
}: RedirectOptions): boolean {
  const backupAppPath = platform === 'darwin' ? findBackupAppPath(executablePath) : '';
  if (!backupAppPath) return false;
  const { folder } = updateFiles(app.getPath('userData'));
  const script = join(folder, 'backup-launch-redirect.js');
  const errorPath = join(folder, 'backup-launch-error.log');
  mkdirSync(folder, { recursive: true });
  writeFileSync(script, helperScript());
  rmSync(errorPath, { force: true });
  const payload: RedirectPayload = {
    parentPid: process.pid,
    canonicalAppPath: canonicalPathForBackup(backupAppPath),
    backupAppPath,
    errorPath,
  };
  start(executablePath, [script, JSON.stringify(payload)], scriptEnvironment()).catch(() => {}); // this process is exiting, so the error can't be reported
  app.exit(0);
  return true;
}

interface TerminateOptions {
  platform?: string;
  executablePath?: string;
  /** Every process with its id and its command line. */
  processList?: string;
  kill?(pid: number, signal: NodeJS.Signals | 0): unknown;
  sleep?(ms: number): void;
}

/** Ends the copies that run from this application's backups, so that none holds the single-instance lock. */
export function terminateRunningBackupCopies({
  platform = process.platform,
  executablePath = process.execPath,
  processList,
  kill = process.kill,
  sleep = sleepSync,
}: TerminateOptions = {}): number[] {
  const own = platform === 'darwin' ? findContainingAppPath(executablePath) : '';
  if (!own || basename(own).startsWith('.')) return [];
  const executable = join('/Contents/MacOS', basename(executablePath));
  const copies = (processList ?? readProcessList()).split('\n').flatMap(line => {
    const [, id, command] = /^ *(\d+) +(.*)$/.exec(line) ?? [];
    const end = command?.indexOf(executable) ?? -1;
    const isCopy = end >= 0 && canonicalPathForBackup(findBackupAppPath(command.slice(0, end + executable.length))) === own;
    return isCopy && Number(id) > 0 && Number(id) !== process.pid ? [Number(id)] : [];
  });

  const succeeds = (pid: number, signal: NodeJS.Signals | 0) => {
    try {
      kill(pid, signal);
      return true;
    } catch {
      return false; // the process has exited
    }
  };
  let left = copies;
  for (const [signal, tries] of [
    ['SIGTERM', 50],
    ['SIGKILL', 20],
  ] as const) {
    for (const pid of left) succeeds(pid, signal);
    for (let count = 0; left.length > 0 && count < tries; count++) {
      sleep(100);
      left = left.filter(pid => succeeds(pid, 0));
    }
  }
  return copies;
}

function readProcessList(): string {
  try {
    return execFileSync('/bin/ps', ['-axo', 'pid=,command='], { encoding: 'utf8', maxBuffer: 16 * 1024 * 1024 });
  } catch {
    return ''; // start-up continues
  }
}

function sleepSync(ms: number) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
