import { type ChildProcess, spawn } from 'node:child_process';

/** Signals a process with everything it started. A process that has already gone is no error. */
export function terminateZaruProcessTree(child: ChildProcess | undefined, signal: NodeJS.Signals = 'SIGTERM') {
  if (!child) return;
  if (child.pid && process.platform === 'win32') {
    // Windows has no process groups to signal, and a tree can only be found while its root still runs.
    spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true }).on('error', () =>
      child.kill(signal),
    );
    return;
  }
  try {
    if (child.pid) {
      process.kill(-child.pid, signal);
      return;
    }
  } catch {
    // no such group: try the process itself
  }
  child.kill(signal);
}
