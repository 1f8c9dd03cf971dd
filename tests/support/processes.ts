import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/** Whether any process of a group is still running. Zombie processes, which stay listed until they are reaped, don't count. */
export const isGroupRunning = (group: number) =>
  execFileSync('ps', ['-A', '-o', 'pgid=,stat='], { encoding: 'utf8' })
    .split('\n')
    .map(line => line.trim().split(/\s+/))
    .some(([id, state]) => Number(id) === group && !state.startsWith('Z'));

/** Whether a process is still running; a zombie process is not. */
export function isAlive(pid: number) {
  try {
    process.kill(pid, 0);
    return !/^State:\s*Z/m.test(process.platform === 'linux' ? readFileSync(`/proc/${pid}/status`, 'utf8') : '');
  } catch {
    return false;
  }
}
