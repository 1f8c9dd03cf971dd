import { spawn, spawnSync } from 'node:child_process';

const graceMs = 3000;
/** A shell script that waits for the given process groups to exit, and kills them after the grace period. */
const delayedKillScript = `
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
  /** Terminations still in their grace period: the process id, and the process groups of its tree. */
  const underWay = new Map<number, number[]>();

  return {
    /**
     * Sends termination signals, then kills the tree, even if the root has exited: its children may still hold its ports. Shells ignore
     * `SIGTERM` and need `SIGHUP`.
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

    /** Timers don't fire after quitting, so a short-lived helper process does the forced kill instead. */
    finishAfterQuit() {
      const left = [...underWay.values()].flat().filter(group => signal(-group, 0));
      if (left.length === 0) return;
      spawn('/bin/sh', ['-c', delayedKillScript, 'sh', ...left.map(group => `-${group}`)], { detached: true, stdio: 'ignore' })
        .on('error', () => {})
        .unref();
    },
  };
}

/** Windows has no graceful signal and finds a tree only while its root is running, so the tree is killed immediately. */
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
    /** Runs synchronously: an asynchronous `taskkill` would be ended together with the application. */
    finishAfterQuit() {
      for (const pid of underWay) spawnSync('taskkill', treeOf(pid), quietly);
    },
  };
}

/** The process groups of a process and its descendants; a shell gives each job its own group. */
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

/** Returns whether the process existed. */
function signal(pid: number, name: NodeJS.Signals | 0) {
  try {
    return process.kill(pid, name);
  } catch {
    return false; // the process has exited
  }
}
