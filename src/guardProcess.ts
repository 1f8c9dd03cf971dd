import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Ends a process, with all it started in its group, when this application is killed: nobody would see any more what it
 * does. The guard waits on a pipe that closes with the application. Windows has no process groups to end this way.
 * `privateFolder` is removed too: it holds what was meant for the process alone.
 */
export function guardProcess(child: ChildProcess, privateFolder = '') {
  if (!child.pid || process.platform === 'win32') return;
  const end = 'read -r _; [ "$1" ] && rm -rf -- "$1"; kill -s TERM -- "-$0" && sleep 3 && kill -s KILL -- "-$0"';
  const guard = spawn('/bin/sh', ['-c', end, String(child.pid), privateFolder], { stdio: ['pipe', 'ignore', 'ignore'], detached: true });
  guard.on('error', () => {}); // the process works without it
  guard.stdin!.on('error', () => {}); // it has ended already
  guard.unref();
  child.once('exit', () => guard.kill('SIGKILL'));
}
