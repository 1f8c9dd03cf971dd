import { spawn, spawnSync } from 'node:child_process';

const graceMs = 3000;

export type ProcessEnder = ReturnType<typeof createProcessEnder>;

/** Ends processes together with everything that they started. */
export function createProcessEnder() {
  /** Ends begun within the time of grace. */
  const underWay = new Set<number[]>();

  return {
    /**
     * Asks softly, then ends by force; also when the process itself has gone, since what it started may still hold its
     * ports. Shells ignore `SIGTERM`: `SIGHUP` tells them that their window has closed.
     */
    terminateProcessTree(pid: number | undefined, softSignals: readonly NodeJS.Signals[] = ['SIGTERM']) {
      if (!pid) return;
      const groups = process.platform === 'win32' ? [] : processGroups(pid);
      underWay.add(groups);
      if (groups.length === 0) signal(pid, 'SIGTERM');
      for (const softSignal of softSignals) for (const group of groups) signal(-group, softSignal);
      setTimeout(() => {
        underWay.delete(groups);
        if (process.platform === 'win32') killTree(pid);
        for (const group of groups) signal(-group, 'SIGKILL');
      }, graceMs).unref();
    },

    /** At the application's end no timer comes any more: a small program that ends with its task uses the force in its place. */
    finishAfterQuit() {
      const left = [...underWay].flat().filter(group => signal(-group, 0));
      if (left.length === 0) return;
      const script = 'for i in 1 2 3 4 5 6; do sleep 0.5; kill -0 "$@" 2>/dev/null || exit 0; done; kill -9 "$@" 2>/dev/null';
      spawn('/bin/sh', ['-c', script, 'sh', '--', ...left.map(group => `-${group}`)], { detached: true, stdio: 'ignore' })
        .on('error', () => {})
        .unref();
    },
  };
}

function killTree(pid: number) {
  spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' }).on('error', () => {});
}

/** The process's own group and those of all that it started: a shell gives each of its jobs one. */
function processGroups(root: number): number[] {
  const { stdout } = spawnSync('ps', ['-A', '-o', 'pid=,ppid=,pgid='], { encoding: 'utf8', timeout: 2000 });
  const processes = (stdout ?? '').split('\n').map(line => line.trim().split(/\s+/).map(Number));
  const groups = new Set([root]);
  const tree = [root];
  for (const parent of tree)
    for (const [pid, ppid, group] of processes)
      if (ppid === parent && !tree.includes(pid)) {
        tree.push(pid);
        groups.add(group);
      }
  return [...groups];
}

/** Whether there was somebody to signal. */
function signal(pid: number, name: NodeJS.Signals | 0) {
  try {
    return process.kill(pid, name);
  } catch {
    return false; // it has gone
  }
}
