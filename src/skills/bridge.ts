/*
 * Answers the requests that `browserBridge` names: running a skill in place or in a window,
 * probing elements, debugging, pausing and stopping. A flow arrives as an object or as JSON text
 * and goes to the runner, a debug session or the inspection. For a run or session with a window,
 * progress and end go to `windows`, while the answer goes back through `reply`, which turns a
 * thrown error into a value. Debug requests share the id of the task whose end hasn't been shown,
 * so that several possible endings show one result.
 */
import { browserBridge, type SkillProgressEvent } from '../../common/bridge/browser';
import { isRecord, messageOf } from '../../common/looseValues';
import { opensFirstPage, type SkillRunResult } from '../../common/skill/run';
import type { BrowserSkillSpec, Variables } from '../../common/skill/spec';
import { verdictLine, verdictOf } from '../../common/skill/verdict';
import type { BrowserViewFacade } from '../browser';
import type { Ipc } from '../ipc';
import type { createInspection } from './debugger/inspection';
import { type DebugAnswer, type DebugSessions, type DebugStart, debugBusy } from './debugger/session';
import { BusyError, invalidSpec, type SkillRunner } from './runner';
import { secretParameterNames, subst } from './variables';

/** The windows that display tasks and inspections. */
export interface RunWindows {
  openForTask(options: {
    taskId: string;
    skillName: string;
    initialUrl: string;
    total: number;
    skillId?: string;
    canManageSkill?: boolean;
    actsThroughBrowser?: boolean;
    recordedViewportWidth: number;
    recordedZoomFactor: number;
  }): Promise<{ browserViewFacade: BrowserViewFacade }>;
  updateProgress(event: SkillProgressEvent): void;
  finishTask(end: {
    taskId: string;
    success: boolean;
    status: string;
    message: string;
    skillId?: string;
    skillName?: string;
    result?: unknown;
  }): unknown;
  openInspection(options: { skillName: string; initialUrl: string }): Promise<unknown>;
  closeInspection(): unknown;
}

interface Deps {
  ipc: Pick<Ipc, 'handle'>;
  runner: SkillRunner;
  debug: DebugSessions;
  inspection: ReturnType<typeof createInspection>;
  windows: RunWindows;
}

const parse = (given: unknown) => (typeof given === 'string' ? JSON.parse(given) : given);
/**
 * Awaiting inside the `try` catches a synchronous throw as well as a rejected promise, so both
 * become `ok: false` with a message. `isBusy` is present only for a `BusyError`, because spreading
 * `false` adds no key.
 */
async function reply<Result>(work: () => Promise<Result> | Result) {
  try {
    return { ok: true, result: await work() };
  } catch (error) {
    return { ok: false, error: messageOf(error), ...(error instanceof BusyError && { isBusy: true }) };
  }
}

/** The page that a skill begins with; may be empty. It is opened before anything is checked, so it doesn't get to know a password. */
function firstDebugNavigationUrl(spec: BrowserSkillSpec): string {
  const { steps, meta } = spec;
  const secrets = secretParameterNames(spec);
  const params = Object.fromEntries(Object.entries(spec.params ?? {}).filter(([name]) => !secrets.has(name)));
  // Skips disabled steps and blank addresses: a disabled `navigate` followed by an enabled one
  // yields the second. If no step qualifies, `startUrl` is taken before `siteOrigin`.
  const opening = steps.find(step => step && step.enabled !== false && step.action === 'navigate' && String(step.url ?? '').trim());
  return String(subst(opening?.url || meta?.startUrl || meta?.siteOrigin, params) ?? '').trim();
}

/**
 * The address stays empty when `opensFirstPage(spec)` holds; a caller that needs the page
 * regardless passes it, as `inspect` does. Missing or non-numeric recorded sizes become 0.
 */
function windowFor(spec: BrowserSkillSpec, skillName: string, initialUrl = opensFirstPage(spec) ? '' : firstDebugNavigationUrl(spec)) {
  const { recordedViewportWidth, recordedZoomFactor, skillId } = spec.meta ?? {};
  return {
    skillId: String(skillId ?? ''),
    skillName: String(spec.meta?.name || skillName),
    initialUrl,
    total: spec.steps.length,
    recordedViewportWidth: Number(recordedViewportWidth) || 0,
    recordedZoomFactor: Number(recordedZoomFactor) || 0,
  };
}

function readResult(text: unknown): Partial<SkillRunResult> {
  try {
    const value = parse(text);
    return isRecord(value) ? value : {};
  } catch {
    return {}; // the window then shows a run that failed
  }
}

/** The end of a run as its window shows it. */
function toTaskEnd(result: Partial<SkillRunResult>) {
  const verdict = verdictOf(result);
  return { success: verdict.status === 'success', status: verdict.status, message: verdictLine(verdict) };
}

/** The window in which a debug session runs, and which shows how it has ended. */
function createDebugWindow({ runner, debug, windows }: Pick<Deps, 'runner' | 'debug' | 'windows'>) {
  // Id of the debug task whose end is still to be shown; empty if there is none. `finish` clears
  // it before telling the window, so a later or nested call does nothing.
  let shownTask = '';

  /** Shows the end of the session. Only the first call has an effect. */
  function finish(end: unknown, otherwise: { status?: string; message?: string } = {}) {
    if (!shownTask) return;
    const taskId = shownTask;
    shownTask = '';
    // An answer may carry the outcome in `result`, possibly as JSON text; otherwise the answer
    // itself is read. `undefined` gives an empty record, which leaves the fallbacks to decide.
    const result = readResult(isRecord(end) && 'result' in end ? end.result : end);
    // The defaults fill in only what is `undefined`, so what the run reports wins. After a stop,
    // `end` is `undefined` and the status becomes 'stopped'.
    const { status = otherwise.status, error = otherwise.message } = result;
    windows.finishTask({ taskId, ...toTaskEnd({ ...result, status: status as SkillRunResult['status'], error }), result });
  }
  const finishWith = (answer: DebugAnswer | undefined) =>
    finish(answer, answer?.status === 'failed' ? { status: 'failed', message: answer.error } : {});

  async function start(given: unknown) {
    const payload = parse(given);
    const { spec: flow, ...options } = isRecord(payload) ? payload : {};
    const spec = flow as BrowserSkillSpec | undefined;
    if (!Array.isArray(spec?.steps)) throw new Error('调试流程内容无效');
    // Opening another window would replace the one that shows the running session.
    if (runner.main.isBusy()) throw new Error(debugBusy);
    const taskId = `local-debug-${Date.now()}`;
    // Run on the page that the user sees; the main window's browser may be hidden, or have no size yet.
    const { browserViewFacade } = await windows.openForTask({ ...windowFor(spec, '流程调试'), taskId, actsThroughBrowser: true });
    // Set after the window has opened, so a failed opening leaves nothing to finish, and before
    // the session starts, so that a stop during the start finds it.
    shownTask = taskId;
    try {
      const answer = await debug.startDebugSession(
        spec,
        {
          ...(options as DebugStart),
          isAttended: true,
          // This callback and `isAttended` follow the spread, so the payload can't replace them.
          // The event's own task id is overwritten too, because the window was opened under this
          // one.
          onProgress: event => windows.updateProgress({ ...event, taskId }),
        },
        browserViewFacade,
      );
      // A paused session is answered now, and its end is shown when `untilEnd` settles. Other
      // answers are taken as the end.
      if (answer.status === 'paused') void debug.untilEnd()?.then(finishWith);
      else finishWith(answer);
      return answer;
    } catch (error) {
      finish(undefined, { status: 'failed', message: messageOf(error) });
      throw error;
    }
  }

  async function goOn(work: () => Promise<unknown>) {
    const answer = await work();
    // The same end may also arrive through `untilEnd`; `finish` shows whichever comes first. A new
    // pause leaves the window waiting.
    if (isRecord(answer) && answer.status === 'completed') finish(answer);
    return answer;
  }

  return {
    start,
    goOn,
    stop() {
      const answer = debug.stopDebugSession();
      // Follows the stop in the same turn, so this message is shown before a callback of
      // `untilEnd` can report the end in its own words.
      finish(undefined, { status: 'stopped', message: '调试已停止，当前页面已保留' });
      return answer;
    },
  };
}

/** Handles the requests of the product UI and the editor windows to the runner. */
export function handleSkillBridge({ ipc, runner, debug, inspection, windows }: Deps) {
  const debugging = createDebugWindow({ runner, debug, windows });
  // Keeps task ids apart when two runs start in the same millisecond.
  let windowRuns = 0;

  async function runInWindow(input: unknown): Promise<string> {
    const { skillId, canManageSkill, isScheduled } = isRecord(input) ? input : {};
    const spec: BrowserSkillSpec = parse(isRecord(input) && 'specJson' in input ? input.specJson : input);
    if (!Array.isArray(spec?.steps)) throw new Error(invalidSpec);
    const taskId = `library-run-${Date.now()}-${++windowRuns}`;
    // Spread after `windowFor`, so the id from the request replaces the one in `meta`, even when
    // it is empty.
    const about = { taskId, skillId: String(skillId ?? ''), skillName: String(spec.meta?.name || '浏览器技能') };
    const { browserViewFacade } = await windows.openForTask({
      ...windowFor(spec, '浏览器技能'),
      ...about,
      canManageSkill: canManageSkill === true,
    });
    try {
      const text = await runner.run(spec, {
        taskId,
        browserViewFacade,
        isAttended: isScheduled !== true,
        broadcastProgressToMainWindow: false,
        onProgress: event => windows.updateProgress({ ...event, taskId }),
      });
      const result = readResult(text);
      windows.finishTask({ ...about, ...toTaskEnd(result), result });
      return text;
    } catch (failure) {
      const error = messageOf(failure);
      windows.finishTask({ ...about, success: false, status: 'failed', message: error, result: { ok: false, status: 'failed', error } });
      throw failure;
    }
  }

  async function inspect(given: unknown) {
    if (runner.main.isBusy()) throw new Error('当前正在执行或调试技能，请结束后再检查元素');
    const spec: BrowserSkillSpec = parse(given);
    if (!Array.isArray(spec?.steps)) throw new Error(invalidSpec);
    // The address is passed explicitly, because `windowFor` would leave it empty for a flow that
    // opens its first page.
    const { skillName, initialUrl } = windowFor(spec, '浏览器技能', firstDebugNavigationUrl(spec));
    try {
      await windows.openInspection({ skillName, initialUrl });
      // The `await` keeps the window open until the probe has ended; without it, `finally` would
      // close the window first.
      return await inspection.probeWorkflow(spec, { executeSteps: true });
    } finally {
      windows.closeInspection();
    }
  }

  const table = browserBridge;
  ipc.handle(table.runSkill, given => reply(() => runner.run(parse(given), { isAttended: true })));
  ipc.handle(table.runSkillInWindow, given => reply(() => runInWindow(given)));
  ipc.handle(table.probeWorkflow, given => reply(() => inspect(given)));
  ipc.handle(table.probeLocator, locator => reply(() => runner.probeLocator(isRecord(locator) ? locator : {})));
  ipc.handle(table.debugStart, given => reply(() => debugging.start(given)));
  // Session methods are passed here and below without their object, so they must not rely on
  // `this`.
  ipc.handle(table.debugInspect, () => reply(debug.inspectDebugSession));
  ipc.handle(table.debugContinue, () => reply(() => debugging.goOn(debug.continueDebugSession)));
  ipc.handle(table.debugStep, () => reply(() => debugging.goOn(debug.stepDebugSession)));
  ipc.handle(table.debugSetVariables, values => reply(() => debug.setDebugVariables(values as Variables)));
  ipc.handle(table.debugStop, () => reply(debugging.stop));
  // For these three, `ok` is the runner's own yes or no. It is false when nothing is running,
  // which is no error.
  ipc.handle(table.skillPause, taskId => ({ ok: runner.pause(taskId) }));
  ipc.handle(table.skillResume, taskId => ({ ok: runner.resume(taskId) }));
  ipc.handle(table.skillStop, () => ({ ok: runner.main.stop() }));
  ipc.handle(table.localRunHistory, query => runner.listLocalRuns({ ...query, limit: query?.limit ?? 100 }));
  ipc.handle(table.busyState, () => {
    const run = runner.main.current();
    // A main run counts unless it has turned its broadcast off explicitly; leaving the option out
    // counts as on.
    const skill = run !== undefined && run.options.broadcastProgressToMainWindow !== false;
    const agent = isAgentBusy();
    return { skill, agent, busy: skill || agent, progress: skill ? (run.lastProgress() ?? null) : null };
  });
  function isAgentBusy() {
    try {
      return runner.main.agent.isMainWindowProgressVisible();
    } catch {
      return false;
    }
  }
}
