import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/** Whether anything of a process group still runs. One that has ended may stay listed until somebody asks for its end. */
export const isGroupRunning = (group: number) =>
  execFileSync('ps', ['-A', '-o', 'pgid=,stat='], { encoding: 'utf8' })
    .split('\n')
    .map(line => line.trim().split(/\s+/))
    .some(([id, state]) => Number(id) === group && !state.startsWith('Z'));

/** Whether a process still runs; one that has ended and is only listed does not. */
export function isAlive(pid: number) {
  try {
    process.kill(pid, 0);
    return !/^State:\s*Z/m.test(process.platform === 'linux' ? readFileSync(`/proc/${pid}/status`, 'utf8') : '');
  } catch {
    return false;
  }
}
