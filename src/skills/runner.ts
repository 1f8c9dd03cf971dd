import { randomUUID } from 'node:crypto';
import type { WebContents } from 'electron';
import type { LocatorProbeResult, PageAnswer, StepLocator } from '../../common/skill/pageOperations';
import { opensFirstPage } from '../../common/skill/run';
import type { BrowserSkillSpec } from '../../common/skill/spec';
import type { BrowserViewFacade } from '../browser';
import { batchRowsOf } from './batchRows';
import { driveRun } from './driver';
import { assertSupportedWorkflowSchema, normalizeLegacyInteractionNavigations, normalizeLegacyLoopDialogChains } from './legacyWorkflows';
import { keepOwnTab } from './ownTab';
import { createSkillRun, type RunnerServices, type SkillRun, type SkillRunOptions } from './skillRun';
import { runOp } from './transport';
import { resolveRuntimeParams } from './variables';
import type { WebAgent } from './webAgent';

export interface SkillRunnerDeps extends Omit<RunnerServices, 'agent' | 'deviceToken' | 'log'> {
  /** The built-in browser of the main window. */
  browser: BrowserViewFacade;
  /** Creates an agent that works only in this browser. */
  createAgent(browser: BrowserViewFacade): WebAgent;
  store: { getState(): { deviceToken?: string; deviceId?: string; clientId?: string; deviceName?: string } };
  log(level: string, message: string): void;
}

/** Refuses a run: nothing of it was done. */
export class BusyError extends Error {
  constructor() {
    super('已有技能在执行，请稍候');
  }
}

export const invalidSpec = '技能内容无效（缺少 steps）';

/** The id used for the run's record, its screenshots and its folder's suffix. */
export function taskRunId(taskId: unknown, sequence: number): string {
  const safe = String(taskId ?? '')
    .replace(/[^A-Za-z0-9_.-]/g, '_')
    .slice(0, 100);
  return `browser-run-${safe || `${Date.now()}-${sequence}`}`;
}

/** Runs skills in one browser, one at a time. */
function createBrowserRunner(browser: BrowserViewFacade, deps: SkillRunnerDeps) {
  const agent = deps.createAgent(browser);
  const log = (message: string) => {
    try {
      deps.log('info', `[skill-runner] ${message}`);
    } catch {
      // a logging failure must not stop the run
    }
  };
  const { store } = deps;
  const services: RunnerServices = { ...deps, agent, log, deviceToken: () => store.getState().deviceToken };
  const executionDevice = () => {
    const { deviceId, clientId, deviceName } = store.getState();
    return { id: String(deviceId || clientId || ''), name: String(deviceName || '当前设备') };
  };
  let current: SkillRun | undefined;
  let sequence = 0;

  return {
    browser,
    agent,
    /** The run in progress. */
    current: () => current,
    isBusy: () => current !== undefined,
    /** `onStart` is called with the run before its first step. */
    async run(given: BrowserSkillSpec, options: SkillRunOptions = {}, onStart?: (run: SkillRun) => void): Promise<string> {
      if (current) throw new BusyError();
      if (!Array.isArray(given?.steps)) throw new Error(invalidSpec);
      if (given.steps.length === 0) throw new Error('流程里还没有步骤');
      const spec = normalizeLegacyInteractionNavigations(normalizeLegacyLoopDialogChains(given));
      assertSupportedWorkflowSchema(spec);
      deps.trustedAccess.assertTrusted(spec, options.isPart);
      const vars = resolveRuntimeParams(spec, batchRowsOf(spec)[0] ?? options.params);
      const id = taskRunId(options.taskId, ++sequence);
      const ownBrowser = options.browserViewFacade ?? keepOwnTab(browser, opensFirstPage(spec));
      const run = createSkillRun({ id, spec, vars, options, browser: ownBrowser, services });
      current = run;
      try {
        onStart?.(run);
        return JSON.stringify(await driveRun(run, executionDevice()));
      } finally {
        current = undefined;
        run.taskPage.follow(undefined);
        run.diagnostics.dispose();
        run.requests.dispose();
        run.dialogs.end();
        run.printing.end();
        run.control.dispose();
        run.keptDownloads.dispose();
      }
    },
    stop(): boolean {
      if (!current) return false;
      const { id, lastProgress, control } = current;
      const intent = lastProgress()?.intent;
      log(`收到停止请求：${id}${intent ? ` · ${intent}` : ''}`);
      control.stop();
      void (async () => agent.stopTask())().catch(error => log(`网页智能体没有正常停止：${error.message}`));
      return true;
    },
  };
}
export type BrowserRunner = ReturnType<typeof createBrowserRunner>;

/**
 * The web skill runner. The built-in browser runs one skill at a time; tasks that bring their own browser run concurrently and share no
 * state.
 */
export function createSkillRunner(deps: SkillRunnerDeps) {
  const main = createBrowserRunner(deps.browser, deps);
  const isolated = new Map<string, BrowserRunner>();
  const runnerOf = (taskId?: string) => (taskId && isolated.get(taskId)) || main;

  async function run(spec: BrowserSkillSpec, options: SkillRunOptions = {}): Promise<string> {
    const { browserViewFacade } = options;
    if (!browserViewFacade) return main.run(spec, options);
    const taskId = options.taskId ? String(options.taskId) : `isolated-${Date.now()}-${randomUUID()}`;
    if (isolated.has(taskId)) throw new Error('该浏览器任务已经在执行');
    const runner = createBrowserRunner(browserViewFacade, deps);
    isolated.set(taskId, runner);
    try {
      return await runner.run(spec, options);
    } finally {
      isolated.delete(taskId);
    }
  }

  return {
    main,
    run,
    pause: (taskId?: string) => runnerOf(taskId).current()?.control.pause() ?? false,
    resume: (taskId?: string) => runnerOf(taskId).current()?.control.resume() ?? false,
    /** Without a task id, stops all runs. */
    stop(taskId?: string): boolean {
      if (taskId) return runnerOf(taskId).stop();
      return [...isolated.values(), main].map(runner => runner.stop()).includes(true);
    },
    isBusy: (taskId?: string) => main.isBusy() || (taskId ? isolated.has(taskId) : isolated.size > 0),
    /** Moves a running task's web agent to another tab. */
    migrateTendril: (taskId: string, page: WebContents, tab: Record<string, unknown>) =>
      runnerOf(taskId).agent.migrateToWebContents(page, tab),
    async probeLocator(locator?: StepLocator): Promise<LocatorProbeResult | PageAnswer<'probe'>> {
      const page = deps.browser.getActiveWebContents();
      if (!page) throw new Error('没有可探测的活动网页');
      return runOp(page, { kind: 'probe', locator: locator ?? {} });
    },
    listLocalRuns: deps.records.listLocalRuns,
    isSnapshot: deps.records.isSnapshot,
  };
}
export type SkillRunner = ReturnType<typeof createSkillRunner>;
