import { failurePolicyOf, type RunArtifact, type SkillBatchItem, type SkillRunResult, type TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep, Variables } from '../../common/skill/spec';
import { batchRowsOf, resetBrowserTabsForNextBatchItem, toBatchItem, toBatchOutcome, withBatch } from './batchRows';
import { runAnyStep } from './controlFlow';
import { maybeEscalateFailedStep } from './escalation';
import { nextLocatorAfter } from './listLoop';
import { progressIntent } from './progress';
import type { SkillRun } from './skillRun';
import { executeStepWithDiagnostics, pauseAfterDebugStep } from './stepFrame';
import { summarize } from './summary';
import { resolveRuntimeParams } from './variables';

/** Runs a skill to its end. Once started it never rejects; failures are reported in the result. */
export async function driveRun(run: SkillRun, executionDevice: SkillRunResult['executionDevice']): Promise<SkillRunResult> {
  const { spec } = run.flow;
  const { records } = run.services;
  const trace: TraceEntry[] = [];
  const rows = batchRowsOf(spec);
  const { topLevel } = run.flow;
  const startedAt = new Date().toISOString();
  const name = String(run.meta.name ?? '');
  run.total = topLevel.length * Math.max(1, rows.length);

  records.begin(run);
  run.diagnostics.ensureTechnicalDiagnostics(run.browser.getActiveWebContents());
  run.progress({ stage: 'start', name, total: run.total, ...(rows.length > 0 && { batchCount: rows.length }) });
  const unlock = lockWidth(run);
  let result: SkillRunResult;
  try {
    const items = rows.length > 0 ? await runBatch() : undefined;
    if (!items) await runOnce();
    await run.taskBoundaryGate(); // honour a pause requested during the last step
    result = complete(items);
  } catch (error) {
    result = interrupt(run.conceal(String((error as Error)?.message ?? error)));
  } finally {
    unlock();
  }
  records.persistLocalRun(run, result);
  return result;

  async function executeTopLevelStep(step: BrowserSkillStep, index: number, batchIndex = -1): Promise<TraceEntry> {
    await run.taskBoundaryGate();
    run.index = index;
    const batch = batchIndex < 0 ? {} : { batchItem: batchIndex + 1 };
    run.progress({
      stage: 'step',
      stepId: step.id,
      index,
      total: run.total,
      action: step.action,
      intent: progressIntent(step),
      url: step.url ?? '',
      ...batch,
      ...(batchIndex >= 0 && { batchCount: rows.length }),
    });
    const result = await executeStepWithDiagnostics(step, run, () => {
      if (!['forEach', 'if', 'while', 'subflow'].includes(step.action)) run.nextLocator = nextLocatorAfter(run.flow, step);
      return runAnyStep(step, run);
    });
    const outcome = await maybeEscalateFailedStep(step, result, run);
    const entry = run.appendTrace(trace, { ...outcome, failurePolicy: failurePolicyOf(step), ...batch });
    await pauseAfterDebugStep(step, run, entry);
    return entry;
  }

  /** Runs the steps once; returns the error message if a failure stopped them. */
  async function walk(firstIndex: number, batchIndex?: number): Promise<string> {
    const startAt = run.options.startAtStepId;
    const start = startAt ? topLevel.findIndex(({ id }) => String(id) === String(startAt)) : 0;
    let index = firstIndex;
    for (const step of start < 0 ? [] : topLevel.slice(start)) {
      const entry = await executeTopLevelStep(step, index++, batchIndex);
      if (entry.ok === false && failurePolicyOf(step) !== 'continue') {
        return entry.error || `步骤「${step.intent || step.id || step.action}」执行失败`;
      }
    }
    return '';
  }

  async function runOnce() {
    const error = await walk(1);
    if (error) throw new Error(error);
  }

  async function runBatch(): Promise<SkillBatchItem[]> {
    const items: SkillBatchItem[] = [];
    for (const [row, values] of rows.entries()) {
      await run.taskBoundaryGate();
      if (row > 0) await resetBrowserTabsForNextBatchItem(run);
      const begunAt = new Date().toISOString();
      const done = trace.length;
      startRow(values);
      const firstIndex = row * topLevel.length + 1;
      run.progress({ stage: 'batch-item', item: row + 1, itemCount: rows.length, index: firstIndex, total: run.total });
      const error = await walk(firstIndex, row);
      items.push(toBatchItem(run, { index: row + 1, startedAt: begunAt, entries: trace.slice(done), error }));
    }
    return items;
  }
  function startRow(values: Variables) {
    run.vars = resolveRuntimeParams(spec, values);
    run.conceal.learn(run.vars); // earlier rows' secrets stay masked: late network events may still contain them
  }

  /** The fields common to every result, however the run ended. */
  function outcome(artifacts: RunArtifact[]) {
    records.writeExtractionDiagnostics(run);
    const collectionPreview = records.buildCollectedDataPreview(run);
    const summary = { ...summarize(trace, run.meta), artifacts };
    return {
      summary,
      rest: () => ({
        startedAt,
        finishedAt: new Date().toISOString(),
        name,
        outputDirectory: run.outputDirectory,
        executionDevice,
        artifacts,
        collectionPreview,
        runTrace: trace,
        technicalEvidence: run.diagnostics.technicalEvents,
      }),
    };
  }

  function complete(items?: SkillBatchItem[]): SkillRunResult {
    const { summary: plain, rest } = outcome(records.runArtifacts(run, trace));
    const batch = items && toBatchOutcome(items);
    const summary = batch ? withBatch(plain, batch) : plain;
    const { status } = summary;
    run.progress({ stage: 'done', status, summary });
    return { ok: status === 'success', status, summary, ...rest(), ...(batch && { batch }) };
  }

  function interrupt(error: string): SkillRunResult {
    const aborted = run.signal.aborted;
    let artifacts: RunArtifact[];
    try {
      artifacts = records.runArtifacts(run, trace);
    } catch (failure) {
      run.log(`采集结果写文件失败：${(failure as Error).message}`);
      artifacts = records.downloadArtifactsFromTrace(trace);
    }
    const { summary: plain, rest } = outcome(artifacts);
    const { fastSteps, escalatedSteps } = plain;
    const hasMadeProgress = fastSteps + escalatedSteps + (plain.outcome.processedItems ?? 0) > 0;
    const status = aborted ? 'stopped' : hasMadeProgress ? 'partial' : 'failed';
    const summary = { ...plain, status } as const;
    run.progress({ stage: aborted ? 'stopped' : 'error', status, message: error, summary });
    return { ok: false, status, error, aborted, summary, ...rest() };
  }
}

/** Lays the pages out as wide as they were when the skill was recorded. */
function lockWidth({ browser, meta }: SkillRun): () => void {
  const width = Number(meta.recordedViewportWidth) || 0;
  if (width <= 0) return () => {};
  const lock = (...given: Parameters<typeof browser.lockFitWidth>) => {
    try {
      browser.lockFitWidth(...given);
    } catch {
      // the pages then keep the width they have
    }
  };
  lock(width, Number(meta.recordedZoomFactor) || 0);
  return () => lock(0);
}
