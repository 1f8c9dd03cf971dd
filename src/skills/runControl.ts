import { unlessStopped } from '../unlessStopped';

export const stoppedSentence = '技能执行已停止';

/** A barrier that can be put down before a run and lifted again. */
function createBarrier() {
  let lift: (() => void) | undefined;
  let lifted = Promise.resolve();
  return {
    isDown: () => lift !== undefined,
    lower() {
      if (!lift) lifted = new Promise(done => (lift = done));
    },
    raise() {
      lift?.();
      lift = undefined;
    },
    passed: () => lifted,
  };
}

/**
 * Pausing, going on and stopping of one run. There are two ways to hold it: a debug pause, at a breakpoint, and the ordinary
 * task pause, which waits for the end of the step so that no load and no download is frozen half-way.
 */
export function createRunControl({
  tell,
  signal: outside,
}: {
  tell(event: { stage: string; message: string }): void;
  signal?: AbortSignal;
}) {
  const controller = new AbortController();
  const { signal } = controller;
  const debugPause = createBarrier();
  const taskPause = createBarrier();

  const stop = () => {
    controller.abort();
    outside?.removeEventListener('abort', stop);
  };
  if (outside?.aborted) controller.abort();
  else outside?.addEventListener('abort', stop, { once: true });

  const check = () => {
    if (signal.aborted) throw new Error(stoppedSentence);
  };
  /** Settles as the work does, or fails as soon as the run is stopped. The work itself goes on. */
  const withRunAbort = <Value>(work: Promise<Value>): Promise<Value> =>
    unlessStopped(signal, work, new Error(stoppedSentence)) as Promise<Value>;
  async function hold(barrier: ReturnType<typeof createBarrier>) {
    while (barrier.isDown()) await withRunAbort(barrier.passed());
    check();
  }
  /** Fails when the run is stopped; waits while it is held at a breakpoint. */
  const gate = async () => {
    check();
    await hold(debugPause);
  };

  return {
    signal,
    withRunAbort,
    gate,
    /** Where a requested pause takes effect: between two steps. */
    async taskBoundaryGate() {
      check();
      if (!taskPause.isDown()) return;
      tell({ stage: 'paused', message: '当前步骤已完成，任务已暂停' });
      await hold(taskPause);
    },
    /** A stop ends the wait at once. */
    async waitDuration(ms: number) {
      await gate();
      const time = Math.max(0, Math.floor(Number(ms)) || 0);
      if (time > 0) {
        let timer: NodeJS.Timeout | undefined;
        try {
          await withRunAbort(new Promise<void>(done => (timer = setTimeout(done, time))));
        } finally {
          clearTimeout(timer);
        }
      }
      await gate();
    },
    /** The next gate holds until `resume`. */
    holdForDebugging: debugPause.lower,

    pause(): boolean {
      if (signal.aborted || taskPause.isDown()) return false;
      taskPause.lower();
      tell({ stage: 'pause-requested', message: '正在完成当前步骤，随后暂停' });
      return true;
    },
    /** Lifts the debug pause first, and the task pause the next time. */
    resume(): boolean {
      if (debugPause.isDown()) {
        debugPause.raise();
        return true;
      }
      if (!taskPause.isDown()) return false;
      taskPause.raise();
      tell({ stage: 'resumed', message: '任务已继续执行' });
      return true;
    },
    stop,
    /** After the end of the run nothing outside refers to it any more. */
    dispose: () => outside?.removeEventListener('abort', stop),
  };
}
export type RunControl = ReturnType<typeof createRunControl>;
