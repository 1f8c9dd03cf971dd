import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Kills a process and its group if this application is killed, so that it doesn't keep running unsupervised. The guard waits on a pipe that
 * closes when the application exits. Not available on Windows, which has no process groups. The guard also removes `privateFolder`, which
 * holds data meant only for the process.
 */
export function guardProcess(child: ChildProcess, privateFolder = '') {
  if (!child.pid || process.platform === 'win32') return;
  const end = 'read -r _; [ "$1" ] && rm -rf -- "$1"; kill -s TERM -- "-$0" && sleep 3 && kill -s KILL -- "-$0"';
  const guard = spawn('/bin/sh', ['-c', end, String(child.pid), privateFolder], { stdio: ['pipe', 'ignore', 'ignore'], detached: true });
  guard.on('error', () => {}); // the process can run without a guard
  guard.stdin!.on('error', () => {}); // the guard has already exited
  guard.unref();
  child.once('exit', () => guard.kill('SIGKILL'));
}
