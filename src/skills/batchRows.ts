import { digestOf } from '../../common/digest';
import { isRecord } from '../../common/looseValues';
import { countRows, repeatedRow } from '../../common/skill/batch';
import { skillParamFields } from '../../common/skill/parameters';
import type { SkillBatchItem, SkillBatchOutcome, TraceEntry } from '../../common/skill/run';
import type { BrowserSkillSpec, Variables } from '../../common/skill/spec';
import { textOf } from '../../common/skill/values';
import { verdictOf } from '../../common/skill/verdict';
import { summarize } from './records/summary';
import type { SkillRun } from './skillRun';
import { holdsSecret } from './variables';

const maxLabelLength = 40;

/** The parameters of each row of a batch; none for an ordinary run. */
export function batchRowsOf({ runtime }: BrowserSkillSpec): Variables[] {
  const rows = isRecord(runtime) ? runtime.batchRows : undefined;
  return Array.isArray(rows) ? rows.filter(isRecord) : [];
}

/** How a row has ended. Without a failure, it can still await confirmation, as an ordinary run can. */
function rowOutcome(entries: TraceEntry[], error = '') {
  const failed = entries.filter(({ ok }) => ok === false);
  const summary = summarize(entries);
  const { status, tone, reason } = verdictOf({ status: summary.status, summary });
  const ok = failed.length === 0 && !error && status !== 'failed';
  const message = error || failed[0]?.error || failed[0]?.reason || reason;
  return {
    ok,
    completedSteps: entries.filter(({ ok, skipped }) => ok !== false && !skipped).length,
    failedSteps: failed.length,
    ...(!ok && message && { error: message }),
    ...(ok && status !== 'success' && { unconfirmed: true as const }),
    ...(ok && tone !== 'success' && reason && { note: reason }),
  };
}

export function toBatchItem(
  run: SkillRun,
  { index, startedAt, entries, error }: { index: number; startedAt: string; entries: TraceEntry[]; error: string },
): SkillBatchItem {
  const artifacts = run.services.records.downloadArtifactsFromTrace(entries);
  const finishedAt = new Date().toISOString();
  return { index, startedAt, finishedAt, artifactCount: artifacts.length, artifacts, ...rowOutcome(entries, error) };
}

/** A row that the run didn't reach. */
export const notBegunItem = (index: number): SkillBatchItem => ({
  ...{ index, ok: false, notBegun: true, startedAt: '', finishedAt: '' },
  ...{ completedSteps: 0, failedSteps: 0, artifactCount: 0, artifacts: [] },
});

/** Names the rows by the first text that is different in each, else by one that is not always the same. */
function withLabels(items: SkillBatchItem[], { flow: { spec }, conceal }: SkillRun): SkillBatchItem[] {
  const rows = batchRowsOf(spec);
  const texts = skillParamFields(spec).filter(({ type, secret }) => (type === 'string' || type === 'number') && !secret);
  const variety = texts.map(({ name }) => new Set(rows.map(row => textOf(row[name]))).size);
  const field = texts[variety.indexOf(rows.length)] ?? texts[variety.findIndex(count => count > 1)] ?? texts[0];
  if (!field) return items;
  return items.map(item => ({ ...item, label: conceal(textOf(rows[item.index - 1]?.[field.name]).trim()).slice(0, maxLabelLength) }));
}

/** Lets later runs say which of these rows they repeat. */
function withIds(items: SkillBatchItem[], { flow: { spec }, id }: SkillRun): SkillBatchItem[] {
  const rows = batchRowsOf(spec);
  return items.map(item => {
    const repeats = textOf(rows[item.index - 1]?.[repeatedRow]);
    return { ...item, id: `${id}#${item.index}`, ...(repeats && { repeats }) };
  });
}

/** The outcome for the local history: with the values of the rows that may have to be run again. */
export function withRowValues(batch: SkillBatchOutcome, run: SkillRun): SkillBatchOutcome {
  const { spec } = run.flow;
  const rows = batchRowsOf(spec);
  const fields = skillParamFields(spec).filter(({ secret }) => !secret);
  const withoutSecret = (value: unknown) => (holdsSecret(value, run) ? '' : value);
  const valuesAt = (index: number) => Object.fromEntries(fields.map(({ name }) => [name, withoutSecret(rows[index - 1]?.[name])]));
  return {
    ...batch,
    items: batch.items.map(item => {
      const values = valuesAt(item.index);
      const digest = digestOf(JSON.stringify(Object.entries(values).map(([name, value]) => [name, textOf(value)])));
      return { ...item, digest, ...(!item.ok && { values }) };
    }),
    stepIdByField: Object.fromEntries(fields.flatMap(({ name, stepId }) => (stepId ? [[name, stepId]] : []))),
  };
}

export const toBatchOutcome = (items: SkillBatchItem[], run: SkillRun): SkillBatchOutcome =>
  countRows(withLabels(withIds(items, run), run));

/** A batch before its first row. */
export function plannedBatch(run: SkillRun): SkillBatchOutcome | undefined {
  const items = batchRowsOf(run.flow.spec).map((_, index) => notBegunItem(index + 1));
  return items.length > 0 ? withRowValues(toBatchOutcome(items, run), run) : undefined;
}

/** What is known of a batch that the application's exit has interrupted. */
export function interruptedBatch(
  planned: SkillBatchOutcome,
  trace: TraceEntry[],
  begunRow: number,
  rowErrors: ReadonlyMap<number, string>,
): SkillBatchOutcome {
  const current = Math.max(begunRow, ...rowErrors.keys(), ...trace.map(({ batchItem = 0 }) => batchItem));
  const items = planned.items.map((item): SkillBatchItem => {
    if (item.index > current) return item;
    const entries = trace.filter(({ batchItem }) => batchItem === item.index);
    const error = rowErrors.get(item.index) ?? (item.index === current ? '执行到这一条时应用退出了，请核对后再决定是否重试' : '');
    return { ...item, notBegun: undefined, ...rowOutcome(entries, error) };
  });
  return { ...planned, ...countRows(items) };
}
