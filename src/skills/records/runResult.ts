/*
 * Builds the result of a run from its trace, its batch rows and its artifacts. `complete` and
 * `interrupt` both collect the artifacts first, let `describe` summarize, report the final
 * progress and then add the remaining fields. They differ in the status: `complete` takes the one
 * derived from the trace, while `interrupt` sets its own and adds the error.
 */
import { withBatch } from '../../../common/skill/batch';
import type { RunArtifact, SkillBatchItem, SkillRunResult, SkillRunSummary, TraceEntry } from '../../../common/skill/run';
import { unverifiedNote } from '../../../common/skill/verdict';
import { toBatchOutcome } from '../batchRows';
import type { SkillRun } from '../skillRun';
import { summarize } from './summary';

/** What a run has left when it ends. */
interface Ended {
  trace: TraceEntry[];
  /** The rows of a batch. */
  rows: SkillBatchItem[];
  startedAt: string;
  executionDevice: SkillRunResult['executionDevice'];
}

/** The fields common to every result, however the run ended. */
function describe(run: SkillRun, { trace, rows, startedAt, executionDevice }: Ended, artifacts: RunArtifact[]) {
  const collectionPreview = run.services.records.buildCollectedDataPreview(run);
  const plain = summarize(trace, run.meta);
  const batch = rows.length > 0 ? toBatchOutcome(rows, run) : undefined;
  const summary = withRemarks({ ...(batch ? withBatch(plain, batch) : plain), artifacts }, run.remarks);
  return {
    summary,
    // A function, so that `finishedAt` and the diagnostics are read after the final progress
    // report rather than before it.
    rest: () => ({
      startedAt,
      finishedAt: new Date().toISOString(),
      name: String(run.meta.name ?? ''),
      outputDirectory: run.outputDirectory,
      executionDevice,
      artifacts,
      collectionPreview,
      ...(batch && { batch }),
      runTrace: trace,
      technicalEvidence: run.diagnostics.technicalEvents,
    }),
  };
}

/** The result of a run that has come to its end. */
export function complete(run: SkillRun, ended: Ended): SkillRunResult {
  const { summary, rest } = describe(run, ended, run.services.records.runArtifacts(run, ended.trace));
  const { status } = summary;
  run.progress({ stage: 'done', status, summary });
  return { ok: status === 'success', status, summary, ...rest() };
}

/** The result of a run that a failure or its user has ended. */
export function interrupt(run: SkillRun, ended: Ended, error: string): SkillRunResult {
  const { records } = run.services;
  const aborted = run.signal.aborted;
  let artifacts: RunArtifact[];
  // A failure to write the collected data must not replace the error that ended the run, so the
  // downloads named in the trace are returned instead.
  try {
    artifacts = records.runArtifacts(run, ended.trace);
  } catch (failure) {
    run.log(`采集结果写文件失败：${(failure as Error).message}`);
    artifacts = records.downloadArtifactsFromTrace(ended.trace);
  }
  const { summary: plain, rest } = describe(run, ended, artifacts);
  // Overrides the status from the trace. An abort counts first, whatever was done; otherwise 3
  // completed steps give `partial` and 0 give `failed`.
  const status = aborted ? 'stopped' : plain.completedSteps ? 'partial' : 'failed';
  const summary = { ...plain, status } as const;
  run.progress({ stage: aborted ? 'stopped' : 'error', status, message: error, summary });
  return { ok: false, status, error, aborted, summary, ...rest() };
}

function withRemarks(summary: SkillRunSummary, remarks: ReadonlySet<string>): SkillRunSummary {
  if (remarks.size === 0) return summary;
  const { note } = summary.outcome;
  // The generic note says nothing specific, so remarks replace it; any other note stays in front
  // of them.
  const known = note === unverifiedNote ? [] : [note];
  return { ...summary, outcome: { ...summary.outcome, note: [...known, ...remarks].filter(Boolean).join('；') } };
}
