import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Env } from '../env';
import { buildArgs, normalizeMaxTurns } from './commandLine';
import { createEventStream } from './eventStream';
import { expandHome } from './homeFolder';
import { terminateZaruProcessTree } from './processTree';
import type { Variables } from './runtimePath';
import type { Security } from './securitySettings';
import { createTimers } from './timers';
import { type Log, runKind, type ZaruRunOutcome, type ZaruTaskOptions } from './types';
import { resolveZaruBin } from './zaruBin';
import { TOKEN_ENV } from './zaruConfig';
import { createZaruSessionLifecycleFollower, createZaruSessionUpdateFollower, type ZaruSessionFollower } from './zaruSessionUpdateFollower';
import { isProcessStopReason } from './zaruStreamText';

/** One start of the engine: the task's options with what was worked out for all its starts. */
export interface ZaruStartOptions extends ZaruTaskOptions {
  environment: Variables;
  cloudSkills: unknown[];
}

const fixedTimes = {
  /** Between the silence watchdog's soft signal and the forced end. */
  stuckKillMs: 5000,
  guardKillMs: 3000,
  stopKillMs: 2000,
  /** After a stop the caller is answered at the latest now, whatever the process does. */
  stopGiveUpMs: 6000,
  /** A process that has gone may leave a child that holds its output open. */
  exitFlushMs: 1500,
  /** The engine's files stay as they are until its first output, but no longer than this. */
  startLockMs: 3000,
};
export type RunTimes = ReturnType<typeof runTimes>;

/** The time limits of a run, from the settings. */
export function runTimes(zaru: Env['ZARU'], isCode: boolean) {
  const budget = (setting: number, standardSec: number, floorSec: number) => Math.max(floorSec, Number(setting) || standardSec) * 1000;
  return {
    ...fixedTimes,
    silenceMs: isCode ? budget(zaru.CODE_STUCK_TIMEOUT_SEC, 600, 60) : budget(zaru.STUCK_TIMEOUT_SEC, 120, 30),
    startupMs: budget(zaru.STARTUP_STUCK_TIMEOUT_SEC, 120, 30),
    finishGraceMs: budget(zaru.FINISH_GRACE_SEC, 20, 5),
  };
}

const stopped = () => new Error('任务已被停止');
const failedStart = (prefix: string, cause: unknown) =>
  new Error(`${prefix}${cause instanceof Error ? cause.message : String(cause)}`, { cause });

/** Starts engine processes and watches each until it has given its outcome. */
export function createSupervisor(deps: { env: Env; security: Security; log: Log; homeDir?: string; times?: Partial<RunTimes> }) {
  const { env, security, homeDir } = deps;
  const activeZaruProcesses = new Set<ChildProcess>();

  /**
   * Runs the engine once. `onSpawned` is called once: when the engine has begun to write (it has read its files then),
   * has ended, or was not started at all.
   */
  function spawnZaruOnce(
    task: string,
    options: ZaruStartOptions,
    resumeId?: string,
    onSpawned: () => void = () => {},
  ): Promise<ZaruRunOutcome> {
    const { signal, environment, log = deps.log } = options;
    const kind = runKind(options);
    const cwd = options.cwd ? resolve(options.cwd) : security.outputRoot(options.userDataDir);
    const workspaces = (options.workspacePaths ?? []).map(path => resolve(path));
    const allowed = kind.standardCode ? [] : security.allowedDirs(options.userDataDir);
    const maxTurns = normalizeMaxTurns(options.maxTurns, env);
    const requestedId = resumeId || randomUUID();
    const times = { ...runTimes(env.ZARU, kind.isCode), ...deps.times };

    if (signal?.aborted) {
      onSpawned();
      return Promise.reject(stopped());
    }

    const timers = createTimers<'silence' | 'finish' | 'turnLimit' | 'exitFlush' | 'stopKill' | 'stopGiveUp' | 'startLock'>();
    const place = {
      cwd,
      sessionId: requestedId,
      resume: !!resumeId,
      homeDir,
      zaruHomeDir: environment.ZARU_HOME || process.env.ZARU_HOME,
    };
    let child: ChildProcess | undefined;
    let sawEngineOutput = false;
    let isTurnLimitArmed = false;
    let stall: { budgetMs: number; activity: string } | undefined;
    let isSettled = false;

    const stream = createEventStream({
      maxTurns,
      sessionId: requestedId,
      onProgress: options.onProgress,
      log,
      guards: {
        cancelFinish: () => timers.cancel('finish'),
        armFinish(stopReason) {
          if (isProcessStopReason(stopReason)) return;
          timers.start('finish', times.finishGraceMs, () => {
            log('warn', `[zaru] 结果已产出但 ${seconds(times.finishGraceMs)}s 内未退出，判定为残留子进程占用管道，直接收尾`);
            reclaim();
          });
        },
        armTurnLimit() {
          if (isTurnLimitArmed) return;
          isTurnLimitArmed = true;
          timers.start('turnLimit', times.finishGraceMs, () => {
            log('warn', `[zaru] 本轮已达到 ${maxTurns} 轮上限，回收未退出的引擎`);
            reclaim();
          });
        },
      },
    });
    let finalize: (exitCode: number | null) => void = () => {};

    /** Ends a process tree softly, then by force; the force comes even when the run has been settled by then. */
    function endTree(killAfterMs: number) {
      terminateZaruProcessTree(child, 'SIGTERM');
      setTimeout(() => terminateZaruProcessTree(child, 'SIGKILL'), killAfterMs).unref();
    }

    /** Ends an engine that has answered but stays. */
    function reclaim() {
      endTree(times.guardKillMs);
      finalize(0);
    }

    function armStuck() {
      const budgetMs = sawEngineOutput ? times.silenceMs : times.startupMs;
      timers.start('silence', budgetMs, () => {
        stall = { budgetMs, activity: stream.lastActivity() };
        log('error', `[code-watchdog] ${seconds(budgetMs)}s 无输出，最后活动：${stall.activity}`);
        endTree(times.stuckKillMs);
      });
    }

    const followers: ZaruSessionFollower[] = [createZaruSessionLifecycleFollower({ ...place, onEvent: stream.onLifecycleEvent })];
    const stopFollowers = () => {
      for (const follower of followers.toReversed()) follower.stop();
    };
    const prompt = createPromptFolder(log);
    try {
      const args = buildArgs(
        {
          promptFile: prompt.write(task),
          cwd,
          taskFolders: [...new Set([cwd, ...workspaces, ...allowed])],
          workspaceRoot: security.workspaceRoot(options.userDataDir),
          kind,
          maxTurns,
          cloudSkills: options.cloudSkills,
          resumeId,
          newSessionId: requestedId,
        },
        { env, security, homeDir },
      );
      const program = env.ZARU.BIN ? expandHome(env.ZARU.BIN, homeDir) : resolveZaruBin();
      child = spawn(program, args, {
        cwd,
        env: engineEnvironment(environment, options.deviceToken, kind.isCode),
        stdio: 'pipe',
        detached: process.platform !== 'win32',
        windowsHide: true,
      });
    } catch (error) {
      prompt.remove();
      stopFollowers();
      onSpawned();
      return Promise.reject(failedStart('无法启动 AI 执行引擎：', error));
    }

    const engine = child;
    activeZaruProcesses.add(engine);
    followers.push(createZaruSessionUpdateFollower({ ...place, onEvent: stream.emitSubagentEvents }));
    let releaseStart = () => {
      releaseStart = () => {};
      timers.cancel('startLock');
      onSpawned();
    };
    timers.start('startLock', times.startLockMs, () => releaseStart());

    return new Promise((resolveRun, reject) => {
      const onAbort = () => {
        terminateZaruProcessTree(engine, 'SIGTERM');
        timers.start('stopKill', times.stopKillMs, () => terminateZaruProcessTree(engine, 'SIGKILL'));
        timers.start('stopGiveUp', times.stopGiveUpMs, () => reject(stopped()));
      };

      finalize = exitCode => {
        if (isSettled) return;
        isSettled = true;
        prompt.remove();
        timers.cancel('silence', 'finish', 'turnLimit', 'exitFlush', 'stopKill', 'stopGiveUp');
        signal?.removeEventListener('abort', onAbort);
        stopFollowers();
        timers.cancel('turnLimit'); // the followers' last read may have started it
        if (signal?.aborted) {
          // What the engine started and did not end with itself goes too.
          terminateZaruProcessTree(engine, 'SIGKILL');
          return reject(stopped());
        }
        if (stall) {
          const text = stallText({ ...stall, isCode: kind.isCode, sawEngineOutput, done: stream.answerText() });
          return resolveRun({
            text,
            sessionId: stream.sessionId(),
            overflow: false,
            status: 'failed',
            failureCode: 'code_task_stalled',
            startupStuck: !sawEngineOutput,
          });
        }
        try {
          resolveRun(stream.outcome(exitCode));
        } catch (error) {
          reject(error);
        }
      };

      const hear = (handle: (text: string) => void) => (text: string) => {
        if (isSettled) return; // what a leftover process still writes belongs to no run
        sawEngineOutput = true;
        releaseStart();
        armStuck();
        handle(text);
      };
      engine.stdout!.setEncoding('utf8').on('data', hear(stream.stdout));
      engine.stderr!.setEncoding('utf8').on(
        'data',
        hear(text => {
          timers.cancel('finish');
          stream.stderr(text);
        }),
      );
      engine.stdin!.on('error', () => {}); // never written to; an engine that closes it is no failure

      engine.on('error', error => {
        if (engine.pid) return; // a signal that could not be delivered, not a failed start
        activeZaruProcesses.delete(engine);
        reject(failedStart('AI 执行引擎启动失败：', error));
        releaseStart();
        finalize(null);
      });
      engine.on('exit', code => {
        activeZaruProcesses.delete(engine);
        prompt.remove();
        releaseStart();
        if (!isSettled && !timers.has('exitFlush')) timers.start('exitFlush', times.exitFlushMs, () => finalize(code));
      });
      engine.on('close', code => finalize(code));

      signal?.addEventListener('abort', onAbort, { once: true });
      armStuck();
    });
  }

  return {
    spawnZaruOnce,
    /** Ends every engine with all it started, at once: for the application's end. */
    stopAllZaruProcesses(signal: NodeJS.Signals = 'SIGKILL') {
      for (const child of activeZaruProcesses) terminateZaruProcessTree(child, signal);
      activeZaruProcesses.clear();
    },
  };
}

const seconds = (ms: number) => Math.round(ms / 1000);

function engineEnvironment(environment: Variables, deviceToken: string, isCode: boolean): Variables {
  return {
    ...environment,
    ...(isCode && { CI: '1', GIT_TERMINAL_PROMPT: '0', NPM_CONFIG_YES: 'true', COREPACK_ENABLE_DOWNLOAD_PROMPT: '0' }),
    [TOKEN_ENV]: deviceToken,
    ZARU_DISABLE_AUTOUPDATER: '1',
  };
}

/** The private folder by which a task's text reaches the engine, whatever its length and without showing in a list of processes. */
function createPromptFolder(log: Log) {
  let folder: string | undefined;
  return {
    write(task: string) {
      folder = mkdtempSync(join(tmpdir(), 'qiwu-prompt-'));
      const file = join(folder, 'prompt.txt');
      writeFileSync(file, task, { flag: 'wx', mode: 0o600 });
      return file;
    },
    remove() {
      if (!folder) return;
      const path = folder;
      folder = undefined;
      try {
        rmSync(path, { recursive: true, force: true });
      } catch (error) {
        try {
          log('error', `[zaru] 清理任务临时文件失败：${(error as NodeJS.ErrnoException).code ?? 'unknown'}`);
        } catch {
          // a log that can't be written never changes a run's result
        }
      }
    },
  };
}

interface Stall {
  budgetMs: number;
  activity: string;
  isCode: boolean;
  sawEngineOutput: boolean;
  done: string;
}

function stallText({ budgetMs, activity, isCode, sawEngineOutput, done }: Stall) {
  const causes = isCode
    ? '常见原因：依赖安装或构建命令挂起、开发服务未退出、或子进程等待交互输入。'
    : '常见原因：等待某个系统权限（屏幕录制 / 辅助功能）、某个命令挂起、或目标窗口无响应。';
  return [
    `【执行失败：疑似卡住】${isCode ? 'AI 编程任务' : '电脑端'}连续约 ${seconds(budgetMs)} 秒无任何输出，已自动中止本次操作。`,
    `超时前最后活动：${activity}。`,
    sawEngineOutput
      ? causes
      : '本次执行从启动到中止没有产生任何输出，常见原因：执行引擎没能启动，或恢复上一轮会话时卡住。重试一般可以恢复。',
    ...(done ? [`已完成的部分：\n${done}`] : []),
    isCode ? '可以继续执行，或让 AI 检查并终止挂起的命令后重试。' : '可以换个说法重试，或让用户检查电脑助手的系统权限与安全区设置。',
  ].join('\n');
}
