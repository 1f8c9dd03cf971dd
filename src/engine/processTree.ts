import { type ChildProcess, spawn, spawnSync } from 'node:child_process';

/** Signals a process and its descendants; an exited process is not an error. `atOnce` makes the call synchronous. */
export function terminateZaruProcessTree(child: ChildProcess | undefined, signal: NodeJS.Signals = 'SIGTERM', { atOnce = false } = {}) {
  if (!child) return;
  if (child.pid && process.platform === 'win32') {
    // Windows has no process groups to signal, and a tree can only be found while its root still runs.
    const tree = ['/pid', String(child.pid), '/t', '/f'];
    if (atOnce) spawnSync('taskkill', tree, { stdio: 'ignore', windowsHide: true });
    else spawn('taskkill', tree, { stdio: 'ignore', windowsHide: true }).on('error', () => child.kill(signal));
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
