import type { ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { messageOf } from '../../common/looseValues';
import { createEventStream } from './eventStream';
import { terminateZaruProcessTree } from './processTree';
import { readableFileError } from './readableErrors';
import type { RunTimes } from './runTimes';
import { type Stall, seconds, stallText } from './stallText';
import { createTimers } from './timers';
import type { Log, UserWait, ZaruProgressEvent, ZaruRunOutcome } from './types';
import { createZaruSessionLifecycleFollower, createZaruSessionUpdateFollower, type FollowerOptions } from './zaruSessionUpdateFollower';
import { isProcessStopReason } from './zaruStreamText';

interface SupervisedRun {
  /** Creates the process; may throw. */
  start(): ChildProcess;
  /** Where the engine keeps the run's session. */
  session: FollowerOptions;
  isCode: boolean;
  maxTurns: number;
  times: RunTimes;
  log: Log;
  signal?: AbortSignal;
  userWait?: UserWait;
  onProgress?(event: ZaruProgressEvent): void;
  /** Called once: when the engine has begun to write, has ended, or could not be started. */
  onStarted(): void;
  /** Called when the process has exited or the run is over. */
  onEnded(): void;
}

const largePiece = 16 * 1024;

export const stopped = () => new Error('任务已被停止');
const failedStart = (prefix: string, cause: unknown) =>
  new Error(`${prefix}${messageOf(readableFileError(cause, '临时文件夹'))}`, { cause });

/** Reads text so that a flood of it doesn't block the application: after each large piece, other work gets its turn. */
function readGently(output: Readable | null, onText: (text: string) => void) {
  output?.setEncoding('utf8').on('data', (text: string) => {
    onText(text);
    if (text.length < largePiece) return;
    output.pause();
    setImmediate(() => output.resume());
  });
}

/** Terminates the process tree, then kills it after a delay, even if the run has settled by then. */
function endTree(engine: ChildProcess | undefined, killAfterMs: number) {
  terminateZaruProcessTree(engine, 'SIGTERM');
  setTimeout(() => terminateZaruProcessTree(engine, 'SIGKILL'), killAfterMs).unref();
}

/** Starts one engine process and monitors it until it has an outcome. */
export function superviseRun(run: SupervisedRun): Promise<ZaruRunOutcome> {
  const { session, isCode, maxTurns, times, log, signal, userWait } = run;
  const timers = createTimers<'silence' | 'finish' | 'turnLimit' | 'exitFlush' | 'stopKill' | 'stopGiveUp' | 'startLock'>();
  let resolve: (outcome: ZaruRunOutcome) => void;
  let reject: (error: unknown) => void;
  const outcome = new Promise<ZaruRunOutcome>((...settle) => {
    [resolve, reject] = settle;
  });
  let engine: ChildProcess | undefined;
  let sawEngineOutput = false;
  let isTurnLimitArmed = false;
  let isStarted = false;
  let isSettled = false;
  let stall: Stall | undefined;

  const stream = createEventStream({
    maxTurns,
    sessionId: session.sessionId,
    onProgress: run.onProgress,
    log,
    guards: {
      cancelFinish: () => timers.cancel('finish'),
      armFinish(stopReason) {
        if (isProcessStopReason(stopReason)) return;
        const warning = `[zaru] 结果已产出但 ${seconds(times.finishGraceMs)}s 内未退出，判定为残留子进程占用管道，直接收尾`;
        timers.start('finish', times.finishGraceMs, () => reclaim(warning));
      },
      armTurnLimit() {
        if (isTurnLimitArmed) return;
        isTurnLimitArmed = true;
        timers.start('turnLimit', times.finishGraceMs, () => reclaim(`[zaru] 本轮已达到 ${maxTurns} 轮上限，回收未退出的引擎`));
      },
    },
  });

  // Created before the process starts, so that for a resumed session only this run's records are read.
  const lifecycle = createZaruSessionLifecycleFollower({ ...session, onEvent: stream.onLifecycleEvent });
  try {
    engine = run.start();
  } catch (error) {
    lifecycle.stop();
    run.onEnded();
    run.onStarted();
    return Promise.reject(failedStart('无法启动 AI 执行引擎：', error));
  }
  const updates = createZaruSessionUpdateFollower({ ...session, onEvent: stream.emitSubagentEvents });

  function releaseStart() {
    if (isStarted) return;
    isStarted = true;
    timers.cancel('startLock');
    run.onStarted();
  }

  /** Ends an engine that has delivered its result but doesn't exit. */
  function reclaim(warning: string) {
    log('warn', warning);
    endTree(engine, times.guardKillMs);
    finalize(0);
  }

  /** Starts the whole budget anew. An engine that waits for the user is silent for a good reason. */
  function armStuck() {
    if (userWait?.isWaiting()) return timers.cancel('silence');
    const budgetMs = sawEngineOutput ? times.silenceMs : times.startupMs;
    timers.startAwake('silence', budgetMs, () => {
      stall = { budgetMs, activity: stream.lastActivity() };
      log('error', `[code-watchdog] ${seconds(budgetMs)}s 无输出，最后活动：${stall.activity}`);
      endTree(engine, times.stuckKillMs);
      // A process that can't even be killed must not keep the next engine from starting.
      timers.start('startLock', 2 * times.stuckKillMs, releaseStart);
    });
  }

  function onAbort() {
    terminateZaruProcessTree(engine, 'SIGTERM');
    timers.start('stopKill', times.stopKillMs, () => terminateZaruProcessTree(engine, 'SIGKILL'));
    timers.start('stopGiveUp', times.stopGiveUpMs, () => reject(stopped()));
  }

  function finalize(exitCode: number | null) {
    if (isSettled) return;
    isSettled = true;
    run.onEnded();
    timers.cancel('silence', 'finish', 'turnLimit', 'exitFlush', 'stopKill', 'stopGiveUp');
    signal?.removeEventListener('abort', onAbort);
    endUserWait?.();
    updates.stop();
    lifecycle.stop();
    stream.end();
    timers.cancel('turnLimit'); // the followers' final read may have started this timer
    try {
      resolve(conclude(exitCode));
    } catch (error) {
      reject(error);
    }
  }

  function conclude(exitCode: number | null): ZaruRunOutcome {
    if (signal?.aborted) {
      // Also kill any processes that the engine left running.
      terminateZaruProcessTree(engine, 'SIGKILL');
      throw stopped();
    }
    if (!stall) return stream.outcome(exitCode);
    return {
      text: stallText(stall, { isCode, sawEngineOutput, done: stream.answerText() }),
      sessionId: stream.sessionId(),
      overflow: false,
      status: 'failed',
      failureCode: 'code_task_stalled',
      startupStuck: !sawEngineOutput,
    };
  }

  const whileRunning = (handle: (text: string) => void) => (text: string) => {
    if (isSettled) return; // ignore late output from a leftover process
    sawEngineOutput = true;
    releaseStart();
    armStuck();
    handle(text);
  };
  const onErrorOutput = whileRunning(text => {
    timers.cancel('finish');
    stream.stderr(text);
  });
  readGently(engine.stdout, whileRunning(stream.stdout));
  readGently(engine.stderr, onErrorOutput);
  engine.stdin?.on('error', () => {}); // stdin is unused, so it's fine if the engine closes it

  engine.on('error', error => {
    if (engine.pid) return; // a signal that could not be delivered, not a failed start
    reject(failedStart('AI 执行引擎启动失败：', error));
    releaseStart();
    finalize(null);
  });
  engine.on('exit', code => {
    run.onEnded();
    releaseStart();
    if (!isSettled && !timers.has('exitFlush')) timers.start('exitFlush', times.exitFlushMs, () => finalize(code));
  });
  engine.on('close', finalize);

  const endUserWait = userWait?.onChange(armStuck);
  signal?.addEventListener('abort', onAbort, { once: true });
  armStuck();
  return outcome;
}
