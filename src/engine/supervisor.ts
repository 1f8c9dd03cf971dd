import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { dirname, resolve } from 'node:path';
import type { Env } from '../env';
import { guardProcess } from '../guardProcess';
import { programLaunch } from '../programLaunch';
import { buildArgs, normalizeMaxTurns } from './commandLine';
import { terminateZaruProcessTree } from './processTree';
import { createPromptFolder } from './promptFolder';
import { type RunTimes, runTimes } from './runTimes';
import type { Variables } from './runtimePath';
import type { Security } from './securitySettings';
import { stopped, superviseRun } from './superviseRun';
import { type Log, runKind, type ZaruRunOutcome, type ZaruTaskOptions } from './types';
import { resolveZaruBin } from './zaruBin';
import { TOKEN_ENV } from './zaruConfig';

/** The options of one engine start: the task's options plus the values computed once for all its starts. */
interface ZaruStartOptions extends ZaruTaskOptions {
  environment: Variables;
  cloudSkills: unknown[];
}

/** Starts engine processes and tracks the running ones. */
export function createSupervisor(deps: { env: Env; security: Security; log: Log; homeDir?: string; times?: Partial<RunTimes> }) {
  const { env, security, homeDir } = deps;
  const activeZaruProcesses = new Set<ChildProcess>();

  function startProcess(args: string[], { cwd, promptFile }: { cwd: string; promptFile: string }, environment: Variables) {
    const launch = programLaunch({ cmd: resolveZaruBin({ configured: env.ZARU.BIN }), args });
    // Use a separate process group, so that one signal reaches all of the engine's children.
    const detached = process.platform !== 'win32';
    const engine = spawn(launch.cmd, launch.args, { cwd, env: environment, stdio: 'pipe', detached, windowsHide: true });
    if (engine.pid) activeZaruProcesses.add(engine);
    engine.once('exit', () => activeZaruProcesses.delete(engine));
    guardProcess(engine, dirname(promptFile));
    return engine;
  }

  /** Runs the engine once. `onSpawned` is called once: when the engine has read its files, has ended, or was not started at all. */
  function spawnZaruOnce(task: string, options: ZaruStartOptions, resumeId?: string, onSpawned = () => {}): Promise<ZaruRunOutcome> {
    const { signal, environment, userDataDir, log = deps.log } = options;
    const kind = runKind(options);
    const cwd = options.cwd ? resolve(options.cwd) : security.outputRoot(userDataDir);
    const workspaces = (options.workspacePaths ?? []).map(path => resolve(path));
    const allowed = kind.standardCode ? [] : security.allowedDirs(userDataDir);
    const maxTurns = normalizeMaxTurns(options.maxTurns, env);
    const sessionId = resumeId || randomUUID();
    if (signal?.aborted) {
      onSpawned();
      return Promise.reject(stopped());
    }

    const prompt = createPromptFolder(log);
    const start = () => {
      const run = {
        promptFile: prompt.write(task),
        cwd,
        taskFolders: [...new Set([cwd, ...workspaces, ...allowed])],
        workspaceRoot: security.workspaceRoot(userDataDir),
        kind,
        maxTurns,
        cloudSkills: options.cloudSkills,
        resumeId,
        newSessionId: sessionId,
      };
      const args = buildArgs(run, { env, security, homeDir });
      return startProcess(args, run, engineEnvironment(environment, options.deviceToken, kind.isCode));
    };
    return superviseRun({
      start,
      session: { cwd, sessionId, resume: !!resumeId, homeDir, zaruHomeDir: environment.ZARU_HOME },
      isCode: kind.isCode,
      maxTurns,
      times: { ...runTimes(env.ZARU, kind.isCode), ...deps.times },
      log,
      signal,
      userWait: options.userWait,
      onProgress: options.onProgress,
      onStarted: onSpawned,
      onEnded: prompt.remove,
    });
  }

  return {
    spawnZaruOnce,
    /** Kills every engine and its children immediately. Called when the application quits. */
    stopAllZaruProcesses(signal: NodeJS.Signals = 'SIGKILL') {
      // Synchronous, because Windows would end an asynchronous `taskkill` together with the application.
      for (const engine of activeZaruProcesses) terminateZaruProcessTree(engine, signal, { atOnce: true });
      activeZaruProcesses.clear();
    },
  };
}

function engineEnvironment(environment: Variables, deviceToken: string, isCode: boolean): Variables {
  return {
    ...environment,
    ...(isCode && { CI: '1', GIT_TERMINAL_PROMPT: '0', NPM_CONFIG_YES: 'true', COREPACK_ENABLE_DOWNLOAD_PROMPT: '0' }),
    [TOKEN_ENV]: deviceToken,
    ZARU_DISABLE_AUTOUPDATER: '1',
  };
}
