import { clamp } from '../../common/clamp';
import { runsOtherSteps } from '../../common/skill/actions';
import type { CapturePhase, DebugSessionState, DomSnapshotReference, StepSnapshot, TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { matchesCondition } from './conditions';
import { perRun } from './perRun';
import { progressIntent } from './progress';
import { toldByLastPage } from './site/answer';
import { isSignInExpired, noteExpiredSignIn, whyMissing } from './site/expiredSignIn';
import type { SkillRun } from './skillRun';
import { entryOf } from './steps/entry';
import { addressOf } from './transport';
import { resolveStepInputs, subst } from './variables';

/** A result after which the page may already have taken the action: repeating it could submit twice. */
export const mayHaveActed = ({ reason, isUnanswered }: TraceEntry) =>
  reason === 'dialog-result-timeout' || reason === 'refused' || isUnanswered === true;

/** A failed load or a sign-in page explains a missing target better than the locator error does. */
async function explainMiss({ notFound, ...result }: TraceEntry, step: BrowserSkillStep, run: SkillRun): Promise<TraceEntry> {
  if (result.ok !== false || result.reason !== 'miss') return result;
  const told = await whyMissing(step, run);
  if (told?.signIn) noteExpiredSignIn(run);
  const said = !told && (await toldByLastPage(run));
  if (said) return { ...result, error: `网站提示“${said}”，所以没有继续：${result.error}` };
  const reason = told?.sentence ?? notFound;
  return reason ? { ...result, error: [result.error, reason].filter(Boolean).join('：') } : result;
}

/** Collects screenshots and events around one step and adds them to its result. */
export async function beginEvidence(step: BrowserSkillStep, run: SkillRun, extra?: Record<string, unknown>) {
  const { records } = run.services;
  const { technicalEvents, ensureTechnicalDiagnostics } = run.diagnostics;
  const watch = () => ensureTechnicalDiagnostics(run.browser.getActiveWebContents());
  const lastBefore = technicalEvents.at(-1);
  const snapshots: StepSnapshot[] = [];
  const domSnapshots: DomSnapshotReference[] = [];

  async function capture(phase: CapturePhase, more?: Record<string, unknown>) {
    const snapshot = await records.captureStepSnapshot(step, phase, run, { ...extra, ...more });
    if (snapshot) snapshots.push(snapshot);
    const domSnapshot = await records.captureDomSnapshot(step, phase, run);
    if (domSnapshot) domSnapshots.push(domSnapshot);
  }

  watch();
  return {
    capture,
    async complete(given: TraceEntry): Promise<TraceEntry> {
      const result = await explainMiss(given, step, run);
      await capture(result.ok === false ? 'failure' : 'after', result.ok === false ? { error: result.error ?? '' } : undefined);
      watch(); // the step may have opened a tab
      // The list is bounded: if its last event from before the step has been dropped, all of its events are new.
      const technicalEvidence = technicalEvents.slice(lastBefore ? technicalEvents.lastIndexOf(lastBefore) + 1 : 0);
      return { ...result, snapshots, domSnapshots, technicalEvidence };
    },
  };
}

/** Runs a step with its pauses, breakpoint, screenshots and retries. */
export async function executeStepWithDiagnostics(
  step: BrowserSkillStep,
  run: SkillRun,
  execute: () => Promise<TraceEntry>,
): Promise<TraceEntry> {
  await run.taskBoundaryGate();
  const evidence = await beginEvidence(step, run);
  await reachBreakpoint(step, run);
  await run.options.inspectStep?.(step, run);
  await evidence.capture('before');

  const retryCount = runsOtherSteps(step.action) ? 0 : Math.floor(clamp(Number(step.retryCount) || 0, 0, 10));
  const retryDelayMs = clamp(Number(step.retryDelayMs) || 0, 0, 60_000) || 300;
  const missed = () => entryOf(step)({ ok: false, reason: 'miss', error: `未能完成「${subst(progressIntent(step), run.vars)}」` });
  for (let attempt = 1; ; attempt++) {
    const mayRetry = () => attempt <= retryCount && !run.signal.aborted;
    let error: string;
    try {
      const result = (await isSignInExpired(step, run)) ? missed() : await execute();
      if (result.ok !== false || !mayRetry() || mayHaveActed(result)) return { ...(await evidence.complete(result)), attempts: attempt };
      error = result.error || result.reason || '';
    } catch (failure) {
      error = (failure as Error).message;
      if (!mayRetry()) {
        if (!run.signal.aborted) await evidence.capture('failure', { error, attempts: attempt });
        throw failure;
      }
    }
    run.progress({ stage: 'step-retry', stepId: step.id, action: step.action, attempt, retryCount, retryDelayMs, error });
    await run.waitDuration(retryDelayMs);
  }
}

async function holdForDebugging(
  step: BrowserSkillStep,
  run: SkillRun,
  phase: CapturePhase,
  extra: Record<string, unknown>,
  pauseState?: Pick<DebugSessionState, 'phase' | 'result'>,
) {
  const { records } = run.services;
  const snapshot = await records.captureStepSnapshot(step, phase, run, extra);
  const domSnapshot = await records.captureDomSnapshot(step, phase, run);
  run.control.holdForDebugging();
  const state: DebugSessionState = run.conceal({
    sessionId: run.id,
    status: 'paused',
    ...pauseState,
    stepId: String(step.id ?? ''),
    action: String(step.action ?? ''),
    intent: progressIntent(step),
    snapshot,
    domSnapshot,
    url: addressOf(run.browser.getActiveWebContents()),
  });
  run.options.debug?.onPause(state);
  run.progress({ stage: 'breakpoint', ...state });
  await run.gate();
  run.options.debug?.onResume();
}

const breakpoint = perRun(() => ({ hits: 0, isReached: false }));

/** Pauses the run before the breakpoint's step, once, on the configured hit. */
export async function reachBreakpoint(step: BrowserSkillStep, run: SkillRun): Promise<void> {
  const { breakBeforeStepId, breakpointCondition, breakpointHitCount } = run.options;
  const state = breakpoint(run);
  if (!breakBeforeStepId || state.isReached || String(step.id) !== String(breakBeforeStepId)) return;
  state.hits++;
  if (state.hits < (Number(breakpointHitCount) || 1)) return;
  if (
    breakpointCondition &&
    typeof breakpointCondition === 'object' &&
    !(await matchesCondition(resolveStepInputs({ condition: breakpointCondition }, run.vars), run).catch(() => false))
  ) {
    return;
  }
  state.isReached = true;
  await holdForDebugging(step, run, 'breakpoint', { breakpoint: true });
}

export async function pauseAfterDebugStep(step: BrowserSkillStep, run: SkillRun, result: TraceEntry): Promise<void> {
  const pauseOnFailure = run.options.pauseOnFailure === true || run.meta.pauseOnFailure === true;
  if (run.signal.aborted || !run.options.debug?.pausesAfter(result, pauseOnFailure)) return;
  const hasFailed = result.ok === false;
  await holdForDebugging(
    step,
    run,
    'debug-after-step',
    { result: hasFailed ? 'failed' : 'ok' },
    { phase: hasFailed && pauseOnFailure ? 'failure' : 'after-step', result },
  );
}
