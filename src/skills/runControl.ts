import { stoppedSentence } from '../../common/skill/verdict';
import { unlessStopped } from '../unlessStopped';

/** Ends all work of a run that the user has stopped. */
export class StoppedError extends Error {
  constructor() {
    super(stoppedSentence);
  }
}

/** A barrier that can be lowered to block a run, and lifted again. */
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
 * Pauses, resumes and stops one run. There are two kinds of pause: the debug pause at a breakpoint, and the task pause, which waits for the
 * current step to end so that no load or download is left half done.
 */
export function createRunControl({
  report,
  signal: outside,
}: {
  report(event: { stage: string; message: string }): void;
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
    if (signal.aborted) throw new StoppedError();
  };
  /** Settles with the work, or rejects as soon as the run is stopped. The work itself continues. */
  const withRunAbort = <Value>(work: Promise<Value>): Promise<Value> => unlessStopped(signal, work, new StoppedError()) as Promise<Value>;
  async function hold(barrier: ReturnType<typeof createBarrier>) {
    while (barrier.isDown()) await withRunAbort(barrier.passed());
    check();
  }
  /** Rejects if the run is stopped; waits while it is paused at a breakpoint. */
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
      report({ stage: 'paused', message: '当前步骤已完成，任务已暂停' });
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
    /** Makes the next gate wait until `resume` is called. */
    holdForDebugging: debugPause.lower,

    pause(): boolean {
      if (signal.aborted || taskPause.isDown()) return false;
      taskPause.lower();
      report({ stage: 'pause-requested', message: '正在完成当前步骤，随后暂停' });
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
      report({ stage: 'resumed', message: '任务已继续执行' });
      return true;
    },
    stop,
    /** Removes the abort listener, so that nothing outside keeps a reference to the finished run. */
    dispose: () => outside?.removeEventListener('abort', stop),
  };
}
export type RunControl = ReturnType<typeof createRunControl>;
