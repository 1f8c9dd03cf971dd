import { messageOf } from '../../common/looseValues';
import { failurePolicyOf, isBlockingFailure, type SkillBatchItem, type SkillRunResult, type TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { batchRowsOf, notBegunItem, toBatchItem, withRowValues } from './batchRows';
import { runAnyStep } from './controlFlow';
import { maybeEscalateFailedStep } from './escalation';
import { nextLocatorAfter } from './lists/loop';
import { progressIntent } from './progress';
import { downloadErrors } from './records/downloads';
import { complete, interrupt } from './records/runResult';
import { doubtsIn } from './records/summary';
import { awaitStartedDownload, finalAnswer } from './site/answer';
import { forgetLastAction } from './site/lastAction';
import type { SkillRun } from './skillRun';
import { executeStepWithDiagnostics, pauseAfterDebugStep } from './stepFrame';
import { beginTabs, letWindowsWork, resetTabs } from './tabs';
import { forgetTypedFields, keepTypedFields } from './typedFields';
import { resolveRuntimeParams, subst } from './variables';

const stoppedWhileSending = '停止时网站还没有答复最后一次提交，它可能已经生效，请核对后再执行';

/** Runs a skill to its end. Once started it never rejects; failures are reported in the result. */
export async function driveRun(run: SkillRun, executionDevice: SkillRunResult['executionDevice']): Promise<SkillRunResult> {
  const { spec } = run.flow;
  const { records } = run.services;
  const trace: TraceEntry[] = [];
  const rows = batchRowsOf(spec);
  const ended = { trace, rows: [] as SkillBatchItem[], startedAt: new Date().toISOString(), executionDevice };
  const { topLevel } = run.flow;
  const total = topLevel.length * Math.max(1, rows.length);

  beginTabs(run);
  const unrecorded = records.begin(run);
  run.diagnostics.ensureTechnicalDiagnostics(run.browser.getActiveWebContents());
  run.progress({ stage: 'start', name: String(run.meta.name ?? ''), total, ...(rows.length > 0 && { batchCount: rows.length }) });
  const unlock = lockWidth(run);
  let result: SkillRunResult;
  try {
    // After a crash nobody would know which rows have been submitted.
    if (unrecorded && rows.length > 0) throw new Error(`无法保存执行进度（${unrecorded}），批量执行没有开始`);
    await (rows.length > 0 ? runBatch(ended.rows) : runOnce());
    await run.taskBoundaryGate(); // honour a pause requested during the last step
    await records.writeExtractionDiagnostics(run);
    result = complete(run, ended);
  } catch (error) {
    await records.writeExtractionDiagnostics(run);
    const isUnanswered = run.signal.aborted && rows.length === 0 && run.requests.isSubmitting(); // a batch tells it of its row
    result = interrupt(run, ended, isUnanswered ? stoppedWhileSending : run.conceal(String((error as Error)?.message ?? error)));
  } finally {
    unlock();
  }
  records.persistLocalRun(run, result.batch ? { ...result, batch: withRowValues(result.batch, run) } : result);
  return result;

  /** Runs the steps once; returns the error message if a failure stopped them. */
  async function walk(firstIndex: number, batchIndex?: number): Promise<string> {
    const startAt = run.options.startAtStepId;
    const start = startAt ? topLevel.findIndex(({ id }) => String(id) === String(startAt)) : 0;
    if (start < 0) return '要从它开始执行的步骤已经不在流程里，请重新选择';
    const batch = batchIndex === undefined ? {} : { batchItem: batchIndex + 1 };
    const begunAt = trace.length;
    let index = firstIndex;
    let error = '';
    for (const step of topLevel.slice(start)) {
      const entry = await executeTopLevelStep(run, trace, step, { index: index++, total, batch, batchCount: rows.length });
      if (entry.ok === false && failurePolicyOf(step) !== 'continue') error = failureOf(step, entry);
      if (error) break;
    }
    const page = run.browser.getActiveWebContents();
    if (page && !error) error = await keepTypedFields(run, page);
    if (page) await run.requests.settled(page); // the page may be closed next
    if (!error) await letWindowsWork(run);
    const last = trace.at(-1);
    await recordDownloads(run, trace, batch);
    const answer = error ? undefined : await finalAnswer(run, last);
    if (answer?.doubt && last) run.appendTrace(trace, { ...last, children: undefined, path: 'effect', ...answer });
    if (!error) return answer?.error ?? '';
    // Who does it again has to know what may have been done already.
    return [error, doubtsIn(trace.slice(begunAt))].filter(Boolean).join('；');
  }

  async function runOnce() {
    const error = await walk(1);
    if (error) throw new Error(error);
  }

  /** A stopped batch still tells which rows were done: running them again could submit them twice. */
  async function runBatch(items: SkillBatchItem[]) {
    for (const [row, values] of rows.entries()) {
      const begunAt = new Date().toISOString();
      const done = trace.length;
      const end = (error: string) => {
        if (error) records.note(run, { failedRow: row + 1, error: run.conceal(error) }); // not every failure is one of a step
        items.push(toBatchItem(run, { index: row + 1, startedAt: begunAt, entries: trace.slice(done), error }));
      };
      let hasBegun = false;
      try {
        await run.taskBoundaryGate();
        if (row > 0) {
          await resetTabs(run);
          forgetLastAction(run);
          forgetTypedFields(run); // a failed row may have left some
        }
        hasBegun = true;
        records.note(run, { begunRow: row + 1 });
        const firstIndex = row * topLevel.length + 1;
        run.progress({ stage: 'batch-item', item: row + 1, itemCount: rows.length, index: firstIndex, total });
        const vars = resolveRuntimeParams(spec, values);
        run.conceal.learn(vars); // earlier rows' secrets stay masked: late network events may still contain them
        end(await run.at({ vars }, () => walk(firstIndex, row)));
      } catch (error) {
        if (!run.signal.aborted) {
          end(messageOf(error));
          continue;
        }
        if (hasBegun) end('执行到这一条时被停止，请核对后再决定是否重试');
        for (let index = items.length; index < rows.length; index++) items.push(notBegunItem(index + 1));
        throw error;
      }
    }
  }
}

interface Place {
  /** The number of the step, among all that will run. */
  index: number;
  total: number;
  /** The row of a batch. */
  batch: { batchItem?: number };
  batchCount: number;
}

async function executeTopLevelStep(run: SkillRun, trace: TraceEntry[], step: BrowserSkillStep, place: Place) {
  const { index, total, batch, batchCount } = place;
  await run.taskBoundaryGate();
  const intent = String(subst(progressIntent(step), run.vars));
  run.progress({
    stage: 'step',
    stepId: step.id,
    index,
    total,
    action: step.action,
    intent,
    url: step.url ?? '',
    ...batch,
    ...(batch.batchItem && { batchCount }),
  });
  const nextLocator = nextLocatorAfter(run.flow, step);
  const result = await executeStepWithDiagnostics(step, run, () => run.at({ nextLocator }, () => runAnyStep(step, run)));
  const outcome = await maybeEscalateFailedStep(step, result, run);
  const entry = run.appendTrace(trace, { ...outcome, intent, failurePolicy: failurePolicyOf(step), ...batch });
  await pauseAfterDebugStep(step, run, entry);
  return entry;
}

/** Adds the files that the pages have downloaded without a step for it, once they are complete. */
async function recordDownloads(run: SkillRun, trace: TraceEntry[], batch: Place['batch']) {
  await awaitStartedDownload(run, trace.at(-1));
  for (const download of await run.withRunAbort(run.keptDownloads.finish())) {
    const ok = download.state === 'completed';
    const result = ok ? { ok } : { ok, error: `下载未完成：${downloadErrors[download.state]}`, failurePolicy: 'continue' as const };
    run.appendTrace(trace, {
      stepId: '',
      action: 'download',
      path: 'effect',
      intent: '保存网页下载的文件',
      download,
      ...result,
      ...batch,
    });
  }
}

const maxReasons = 10;

/** The reason for a failed step; for a loop or branch, that of the step inside it which stopped it. */
function failureOf(step: BrowserSkillStep, entry: TraceEntry): string {
  const name = step.intent || progressIntent(step);
  const own = `步骤「${name}」执行失败`;
  if (entry.error) return entry.error;
  // A list goes on after an item that its site has refused: each has its own reason.
  const failed = (entry.children ?? []).filter(isBlockingFailure).flatMap(child => firstBlocking([child]) ?? []);
  const reasons = failed.flatMap(({ item, error }) => (error ? `${typeof item === 'number' ? `第 ${item + 1} 条：` : ''}${error}` : []));
  if (reasons.length === 0) return own;
  const more = reasons.length > maxReasons ? ` 等 ${reasons.length} 条` : '';
  return `${own}：${reasons.slice(0, maxReasons).join('；')}${more}`;
}

function firstBlocking(entries: TraceEntry[] = []): TraceEntry | undefined {
  const failed = entries.find(isBlockingFailure);
  if (!failed || failed.error) return failed;
  const inner = firstBlocking(failed.children);
  return inner && { ...inner, item: inner.item ?? failed.item };
}

/** Lays the pages out as wide as they were when the skill was recorded. */
function lockWidth({ browser, meta }: SkillRun): () => void {
  const width = Number(meta.recordedViewportWidth) || 0;
  if (width <= 0) return () => {};
  const lock = (fitWidth: number) => {
    try {
      browser.lockFitWidth(fitWidth);
    } catch {
      // the pages then keep the width they have
    }
  };
  lock(width);
  return () => lock(0);
}
