/*
 * Takes a task from options to answer: it gathers the environment, cloud skills and sandbox
 * choice, decides whether the conversation's saved session can be resumed, launches the engine and
 * turns the outcome into text or a structured result. Each launch writes the configuration,
 * sandbox and skill files under a start lock before the supervisor spawns the process. The closure
 * of `createEngine` holds what runs share: the session map, the settings, the lock and the count
 * of active runs. That count decides when secrets leave the configuration file; they are also
 * dropped on creation and when all processes are stopped.
 */
import { messageOf } from '../../common/looseValues';
import { ENV, type Env } from '../env';
import { createSkillsWriter, fetchCloudSkills } from './engineSkills';
import { gitEnvironment } from './gitToolchain';
import { bundledNodeEnvironment } from './nodeToolchain';
import { publicText, withoutEngineName } from './publicText';
import { readableFileError } from './readableErrors';
import type { RunTimes } from './runTimes';
import { createSandboxWriter } from './sandboxConfig';
import { createSecuritySettings, type EngineStore } from './securitySettings';
import { canResume, createSessionMap, repairZaruSessionRuntime, sessionTerms } from './sessions';
import { createStartLock } from './startLock';
import { createSupervisor } from './supervisor';
import { type Log, runKind, type ZaruRunOutcome, type ZaruTaskOptions, type ZaruTaskResult } from './types';
import { type BridgeConnections, type Bridges, createConfigWriter, type EngineSkillLibrary, removeConfigSecrets } from './zaruConfig';

export interface EngineDeps {
  store: EngineStore;
  skillLibrary: EngineSkillLibrary;
  bridges: Bridges;
  /** The whole `SKILL.md` of the skill that prepares listings for the application market. */
  marketplacePreparation: string;
  log: Log;
  env?: Env;
  /** The user's home folder, where it isn't the system's. */
  homeDir?: string;
  times?: Partial<RunTimes>;
}

export type Engine = ReturnType<typeof createEngine>;

/** Phrases that, found in this order, mean that a session can't be resumed. */
const missingSession = [
  ['session ', 'not found'],
  ['no such session'],
  ['unknown session'],
  ['failed to load session'],
  ['failed to resume session'],
  ['resume', 'not found'],
  ['cannot resume', 'sandbox'],
  ['created with'],
];
/**
 * Holds true because `runToOutcome` clears the saved session on overflow, so the next task of the
 * conversation finds nothing to resume.
 */
const contextFull =
  '【注意：AI 编程上下文已满并已尽力总结。本会话下次将新开一个新会话继续；之前的对话记忆会重置，但电脑上产生的文件都在。】';

/** Runs tasks on the `zaru` engine and manages its local files. */
export function createEngine(deps: EngineDeps) {
  const { env = ENV, homeDir } = deps;
  const security = createSecuritySettings({ store: deps.store, env, homeDir });
  const sessions = createSessionMap(deps.store);
  const supervisor = createSupervisor({ env, security, homeDir, log: deps.log, times: deps.times });
  const withEngineStartLock = createStartLock();
  const writeZaruConfig = createConfigWriter({ ...deps, env, security });
  const writeSandboxConfig = createSandboxWriter({ security, env, homeDir });
  const writeSkills = createSkillsWriter(deps);
  // Runs can overlap and share one configuration file, so its secrets may go only when the last
  // run has ended.
  let activeRuns = 0;

  /** Runs one task to completion. Rejects with a user-facing error if it is stopped or can't be run. */
  function runZaruTask(task: string, options: ZaruTaskOptions & { structuredResult: true }): Promise<ZaruTaskResult>;
  function runZaruTask(task: string, options: ZaruTaskOptions & { structuredResult?: false }): Promise<string>;
  function runZaruTask(task: string, options: ZaruTaskOptions): Promise<string | ZaruTaskResult>;
  async function runZaruTask(task: string, options: ZaruTaskOptions): Promise<string | ZaruTaskResult> {
    const bridges = { computerUse: deps.bridges.computerUse(), mediaCapture: deps.bridges.mediaCapture() };
    activeRuns++;
    try {
      const outcome = await runToOutcome(task, options, bridges);
      return options.structuredResult ? toResult(outcome) : toText(outcome);
    } catch (error) {
      throw toReadableError(error, options.log ?? deps.log);
    } finally {
      // Runs on success and failure alike. With two overlapping runs, the first to end takes the
      // count from 2 to 1 and leaves the secrets for the other; the second takes it to 0 and
      // removes them.
      for (const access of Object.values(bridges)) access.end();
      if (--activeRuns === 0) dropSecrets();
    }
  }

  // Logs a failure instead of throwing it: thrown from the `finally` of `runZaruTask`, it would
  // replace the run's own result or error, and thrown during creation, it would leave the
  // application without an engine.
  function dropSecrets() {
    try {
      removeConfigSecrets(homeDir);
    } catch (error) {
      deps.log('error', `[zaru] 无法清除引擎配置中的密钥：${messageOf(error)}`);
    }
  }

  async function runToOutcome(task: string, options: ZaruTaskOptions, bridges: BridgeConnections): Promise<ZaruRunOutcome> {
    // The task's own variables are spread last, so they override those of the process.
    const environment = gitEnvironment(bundledNodeEnvironment({ ...process.env, ...options.environment }));
    if (!options.deviceToken) throw new Error('设备未绑定');
    const { conversationId, signal, log = deps.log } = options;
    const kind = runKind(options);
    const cloudSkills = kind.standardCode ? [] : await fetchCloudSkills(options.deviceToken, env, signal);
    // The sandbox and the session terms are fixed once per task, so a retry or a fresh session
    // passes the same sandbox argument, and the terms saved at the end are those the run began
    // with.
    const sandbox = security.currentSandboxArg(kind);
    const terms = sessionTerms(options, kind, sandbox);

    // Without `resumeId` this starts a new session. The files are written inside the lock because
    // another run's start would overwrite them before this engine is spawned. `release` is handed
    // on to the supervisor, not called here.
    const launch = (resumeId?: string) =>
      withEngineStartLock(release => {
        writeZaruConfig(options, kind, sandbox, bridges);
        writeSandboxConfig({ ...options, kind, environment });
        writeSkills(kind.isCode ? 'code' : 'desktop');
        return supervisor.spawnZaruOnce(task, { ...options, environment, cloudSkills }, resumeId, release);
      }, signal);

    const startNewSession = () => {
      // Cleared before the launch, so that the unusable session isn't tried again by the next task
      // if this launch fails.
      sessions.clearZaruSession(conversationId);
      return launch();
    };

    // Returns false when the repair throws, which makes `resume` fall back to a new session
    // instead of failing the task.
    function repair(sessionId: string) {
      log('warn', `[zaru] 恢复会话 ${sessionId} 启动阶段无输出，开始备份并清理未完成的运行时轨迹`);
      try {
        return repairZaruSessionRuntime(terms.cwd, sessionId, homeDir);
      } catch (error) {
        log('error', `[zaru] 会话运行时轨迹自动修复失败：${error instanceof Error ? error.message : error}`);
        return false;
      }
    }

    // Launches at most three times: the saved session, the same session after a repair if it got
    // stuck on startup, and finally a new session if the repair failed or the second attempt got
    // stuck too.
    async function resume(sessionId: string): Promise<ZaruRunOutcome> {
      let outcome: ZaruRunOutcome;
      try {
        outcome = await launch(sessionId);
      } catch (error) {
        // Only a session that can't be resumed leads to a new one. Any other error is passed on,
        // and the saved session stays for the next task.
        if (isMissingSession(error)) return startNewSession();
        throw error;
      }
      // After an abort the stuck outcome is returned as it is, since a repair and another launch
      // would carry on a task that was stopped.
      if (!outcome.startupStuck || signal?.aborted) return outcome;
      const again = repair(sessionId) ? await launch(sessionId) : undefined;
      return again && !again.startupStuck ? again : startNewSession();
    }

    const saved = sessions.getZaruSession(conversationId);
    const resumable = canResume(saved, terms);
    // A session saved under other terms is forgotten before the launch, so it is gone even if the
    // run throws.
    if (saved && !resumable) sessions.clearZaruSession(conversationId);
    const outcome = await (resumable ? resume(saved.id) : launch());

    // A run that hit the turn limit keeps its session, which lets the user ask for the rest as
    // `toText` offers. The terms are saved with the id for the next `canResume` check.
    if (outcome.overflow || outcome.status === 'failed') sessions.clearZaruSession(conversationId);
    else sessions.setZaruSession(conversationId, outcome.sessionId, terms);
    return outcome;
  }

  dropSecrets(); // the application may have crashed during a run

  return {
    runZaruTask,
    /** Forgets a conversation's session, so that its next task starts a new one. */
    discardZaruSession: sessions.clearZaruSession,
    spawnZaruOnce: supervisor.spawnZaruOnce,
    /** Kills every engine and its children immediately. Called when the application quits. */
    stopAllZaruProcesses(signal?: NodeJS.Signals) {
      supervisor.stopAllZaruProcesses(signal);
      dropSecrets();
    },
    getSecuritySettings: security.getSecuritySettings,
    saveSecuritySettings: security.saveSecuritySettings,
    workspaceRoot: security.workspaceRoot,
    allowedDirs: security.allowedDirs,
    outputRoot: security.outputRoot,
  };
}

/**
 * Standard error is preferred to the message, and case is ignored. "Session abc not found" matches
 * the first entry: `session ` is found at 0, and the search for `not found` starts at 8, behind
 * it, and succeeds at 12.
 */
function isMissingSession(error: unknown) {
  const { stderr, message } = error as { stderr?: string; message?: string };
  const text = (stderr || message || '').toLowerCase();
  // An entry with one phrase gets an empty second one, which `indexOf` finds at any position, so
  // the first phrase alone decides.
  return missingSession.some(([first, then = '']) => {
    const at = text.indexOf(first);
    return at >= 0 && text.indexOf(then, at + first.length) >= 0;
  });
}

/** What the user reads: no system error, no internal path and no name of the engine. The original is logged and kept as the cause. */
function toReadableError(error: unknown, log: Log) {
  const readable = readableFileError(error, '引擎的文件夹');
  const { cause } = readable as Error;
  if (cause) log('error', `[zaru] ${messageOf(cause)}`);
  const message = messageOf(readable);
  // An error whose message needs no change is returned itself, keeping its type and cause.
  return message === publicText(message) ? readable : new Error(publicText(message), { cause: error });
}

function textOf({ text, overflow }: ZaruRunOutcome) {
  const answer = withoutEngineName(text);
  // An overflow can leave no answer at all, so a placeholder stands before the notice.
  return overflow ? `${answer || '（已完成部分工作）'}\n${contextFull}` : answer;
}

function toText(outcome: ZaruRunOutcome) {
  if (outcome.status !== 'loop_limit') return textOf(outcome);
  return `【任务未完成：已达最大步数 ${outcome.maxTurns} 轮】\n${textOf(outcome)}\n（如需继续，可让我在此基础上接着做。）`;
}

/**
 * Uses `textOf`, not `toText`, because the turn limit is told by `status` and `maxTurns`. A
 * missing status counts as completed, and a condition that is false spreads nothing, so the key is
 * absent.
 */
function toResult(outcome: ZaruRunOutcome): ZaruTaskResult {
  const { status = 'completed', maxTurns, failureCode } = outcome;
  return {
    text: textOf(outcome),
    status,
    ...(status === 'loop_limit' && { maxTurns }),
    ...(status === 'failed' && failureCode && { failureCode }),
  };
}
