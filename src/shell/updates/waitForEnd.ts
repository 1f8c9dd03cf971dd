import { setTimeout as wait } from 'node:timers/promises';

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false; // the process has exited, or belongs to another user
  }
}

/** Waits up to a minute for a process to end. */
export async function waitForEnd(pid: number, failure: string) {
  for (let probes = 0; isRunning(pid); probes++) {
    if (probes === 300) throw new Error(failure);
    await wait(200);
  }
}
