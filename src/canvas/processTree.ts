import { spawn, spawnSync } from 'node:child_process';

const graceMs = 3000;
/** Waits for the groups that it is given until all have gone, for the time of grace at most. */
const lastForce = `
  for turn in 1 2 3 4 5 6; do
    sleep 0.5
    left=
    for group; do kill -s 0 -- "$group" && left=1; done
    [ "$left" ] || exit 0
  done
  for group; do kill -s KILL -- "$group"; done`;

export type ProcessEnder = ReturnType<typeof createProcessEnder>;

/** Ends processes together with everything that they started. */
export const createProcessEnder = (platform: string = process.platform) => (platform === 'win32' ? endTrees() : endGroups());

function endGroups() {
  /** Ends begun within the time of grace: the process, and the groups of its tree. */
  const underWay = new Map<number, number[]>();

  return {
    /**
     * Asks softly, then ends by force; also when the process itself has gone, since what it started may still hold its
     * ports. Shells ignore `SIGTERM`: `SIGHUP` tells them that their window has closed.
     */
    terminateProcessTree(pid: number | undefined, softSignals: readonly NodeJS.Signals[] = ['SIGTERM']) {
      if (!pid) return;
      const groups = processGroups(pid);
      underWay.set(pid, groups);
      for (const softSignal of softSignals) for (const group of groups) signal(-group, softSignal);
      setTimeout(() => {
        underWay.delete(pid);
        for (const group of groups) signal(-group, 'SIGKILL');
      }, graceMs).unref();
    },

    /** At the application's end no timer comes any more: a small program that ends with its task uses the force in its place. */
    finishAfterQuit() {
      const left = [...underWay.values()].flat().filter(group => signal(-group, 0));
      if (left.length === 0) return;
      spawn('/bin/sh', ['-c', lastForce, 'sh', ...left.map(group => `-${group}`)], { detached: true, stdio: 'ignore' })
        .on('error', () => {})
        .unref();
    },
  };
}

/** Windows knows no soft signal for them, and finds a tree only while its root still runs: the force comes at once. */
function endTrees(): ReturnType<typeof endGroups> {
  const underWay = new Set<number>();
  const treeOf = (pid: number) => ['/pid', String(pid), '/T', '/F'];
  const quietly = { windowsHide: true, stdio: 'ignore' } as const;

  return {
    terminateProcessTree(pid) {
      if (!pid) return;
      underWay.add(pid);
      spawn('taskkill', treeOf(pid), quietly)
        .on('error', () => {})
        .on('close', () => underWay.delete(pid));
    },
    /** What the application started ends with it, this command too: it has to be through before. */
    finishAfterQuit() {
      for (const pid of underWay) spawnSync('taskkill', treeOf(pid), quietly);
    },
  };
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
