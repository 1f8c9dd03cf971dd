import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Ends an engine, with all it started, when this application is killed: nobody would see any more what it does.
 * The folder with the task's text goes too. The guard waits on a pipe that closes with the application. Windows has no process groups to end this way.
 */
export function guardEngine(engine: ChildProcess, promptFolder: string) {
  if (!engine.pid || process.platform === 'win32') return;
  const guard = spawn('/bin/sh', ['-c', 'read -r _; kill -s KILL -- "-$0"; rm -rf -- "$1"', String(engine.pid), promptFolder], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  guard.on('error', () => {}); // the engine works without it
  guard.stdin!.on('error', () => {}); // it has ended already
  guard.unref();
  engine.once('exit', () => guard.kill('SIGKILL'));
}
