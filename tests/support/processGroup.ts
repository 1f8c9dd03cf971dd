import { execFileSync } from 'node:child_process';

/** Whether anything of a process group still runs. One that has ended may stay listed until somebody asks for its end. */
export const isGroupRunning = (group: number) =>
  execFileSync('ps', ['-A', '-o', 'pgid=,stat='], { encoding: 'utf8' })
    .split('\n')
    .map(line => line.trim().split(/\s+/))
    .some(([id, state]) => Number(id) === group && !state.startsWith('Z'));
