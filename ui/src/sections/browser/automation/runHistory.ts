/*
 * Builds the run history from four sources: finished runs and running tasks, each as the server
 * and this computer know them. Every source is first converted to `RunHistoryItem`, then copies of
 * one run are recognised by skill and start time and merged into a single entry. Separately,
 * `withLaterRuns` updates an old batch with what later runs of the skill have achieved, so that a
 * retry offers just what is still open. Both return new entries or the given one and do no loading
 * themselves.
 */
import type { BrowserSkillRun, ReportedRunResult, RunningBrowserTask } from '../../../../../common/api/browser';
import type { ExecutionTask } from '../../../../../common/bridge/browser';
import { countRows, withBatch } from '../../../../../common/skill/batch';
import type { LocalRunRecord, SkillBatchItem, SkillRunSummary } from '../../../../../common/skill/run';
import { listOf, recordOf } from '../../../../../common/skill/values';
import { verdictLine, verdictOf } from '../../../../../common/skill/verdict';

/**
 * The sources share no common id that is compared here, so two starts of one skill less than this
 * many milliseconds apart are taken for the same run.
 */
const sameRunMs = 5000;
const unnamed = '自动化技能';
const here = { currentDevice: true, deviceName: '当前设备' };

export interface RunHistoryItem {
  key: string;
  /** Set for tasks with an execution window on this computer. */
  taskId?: string;
  skillId: string;
  skillName: string;
  status: string;
  startedAt: string;
  finishedAt?: string;
  running: boolean;
  currentDevice: boolean;
  deviceName: string;
  detail?: string;
  result: ReportedRunResult;
}

export interface RunSources {
  serverRuns: BrowserSkillRun[];
  serverTasks: RunningBrowserTask[];
  localRuns: LocalRunRecord[];
  localTasks: ExecutionTask[];
}

/**
 * The keys also define `RunFilter`, so a new filter needs a label here and a rule in
 * `matchesRunFilter`; without a rule it would let everything through.
 */
export const runFilters = { all: '全部', running: '进行中', success: '成功', attention: '未完成' };
export type RunFilter = keyof typeof runFilters;
export type RunCounts = Record<RunFilter, number>;

export function matchesRunFilter({ status, running }: Pick<RunHistoryItem, 'status' | 'running'>, filter: RunFilter): boolean {
  if (filter === 'running') return running || ['preparing', 'running', 'pausing', 'paused', 'stopping'].includes(status);
  if (filter === 'attention') return ['failed', 'partial', 'stopped', 'needs_confirmation'].includes(status);
  // Reached for `all` and `success`: the first lets every run pass, the second just those with
  // that status.
  return filter !== 'success' || status === 'success';
}

/**
 * Turns an object without keys into undefined, so that an empty batch or result counts as absent.
 * The type is asserted by the caller and not checked.
 */
const filled = <Value>(value: unknown) => (Object.keys(recordOf(value)).length > 0 ? (value as Value) : undefined);
const verdict = (status: string) => ({ status, ok: status === 'success' });

/** A run's reason, which its row shows below its name. */
const withReason = (item: RunHistoryItem): RunHistoryItem => ({ ...item, detail: verdictLine(verdictOf(item.result)) || undefined });

/**
 * The run is first attributed to another device. If this computer has its own copy,
 * `mergeRunHistory` overwrites that.
 */
function fromServer({ id, skillId, skillName, status, startedAt, createdAt, finishedAt, summary, trace }: BrowserSkillRun): RunHistoryItem {
  return {
    ...{ key: `server:${id}`, skillId, skillName: skillName || unnamed, status, startedAt: startedAt || createdAt, finishedAt },
    ...{ running: false, currentDevice: false, deviceName: summary?.executionDevice?.name || '原执行设备' },
    result: { ...verdict(status), summary, batch: filled(summary?.batch), runTrace: trace ?? [] },
  };
}

/**
 * A missing start becomes an empty string, which sorts to the end of the history and can't match
 * another run by time.
 */
function fromLocal(run: LocalRunRecord): RunHistoryItem {
  const {
    localRunId,
    skillId,
    name,
    status,
    startedAt = '',
    finishedAt,
    error,
    summary,
    artifacts,
    outputDirectory,
    batch,
    runTrace,
  } = run;
  return {
    ...{ key: `local:${localRunId}`, skillId, skillName: name || unnamed, status, startedAt, finishedAt, running: false, ...here },
    result: { ...verdict(status), error, summary: summary ?? {}, artifacts, outputDirectory, batch: batch ?? undefined, runTrace },
  };
}

/**
 * Uses the task's result if it has any content, else one derived from the status. The detail is
 * the current step, not the reason of a finished run.
 */
function fromTask({ taskId, skillId, skillName, status, startedAt, running, stepText, result }: ExecutionTask): RunHistoryItem {
  const known = filled<ReportedRunResult>(result);
  return {
    ...{ key: `task:${taskId}`, taskId, skillId, skillName: skillName || unnamed, status, startedAt, running, ...here },
    ...{ finishedAt: known?.finishedAt, detail: stepText, result: known ?? verdict(status) },
  };
}

const fromServerTask = ({ taskId, ...task }: RunningBrowserTask): RunHistoryItem => ({
  ...task,
  key: `remote-task:${taskId}`,
  running: true,
  currentDevice: false,
  result: { status: task.status, ok: false },
});

/** A task's window can open more than `sameRunMs` before its run starts, so the result's start time is preferred. */
function isSameRun(one: RunHistoryItem, other: RunHistoryItem): boolean {
  const startOf = ({ result, startedAt }: RunHistoryItem) => Date.parse(result.startedAt ?? startedAt);
  // The difference must be below the limit: 4 seconds match, exactly 5 don't. An unreadable time
  // gives NaN, for which the comparison is false, and runs without a skill id aren't matched at
  // all.
  return !!one.skillId && one.skillId === other.skillId && Math.abs(startOf(one) - startOf(other)) < sameRunMs;
}
const notAmong = (known: RunHistoryItem[]) => (item: RunHistoryItem) => !known.some(other => isSameRun(item, other));

/**
 * Finds what later runs have made of a row: those that were started from it, whatever values they had, else one with the same values, which counts
 * for a single row. Runs that were stored without their values are compared by the labels, if each row has its own.
 */
function createLaterRows(items: SkillBatchItem[], later: SkillBatchItem[]) {
  // Rows without a label add nothing to the set, so one missing label is enough to make it smaller
  // than the list and rule out matching by label.
  const hasOwnLabels = new Set(items.flatMap(({ label }) => label || [])).size === items.length;
  // Later rows that can still be claimed by equal values. Those that repeat a certain row are
  // excluded, as they count for that row alone.
  const left = new Set(later.filter(({ repeats }) => !repeats));
  return (row: SkillBatchItem, isWanted: (item: SkillBatchItem) => boolean): SkillBatchItem | undefined => {
    const ids = new Set(row.id ? [row.id] : []);
    // `ids` grows while filtering: a repeat of 1#1 adds its own id 2#1, by which the repeat 3#1 of
    // 2#1 is then found. This needs the later rows oldest first.
    const repeated = later.filter(({ id, repeats = '' }) => ids.has(repeats) && ids.add(id ?? ''));
    // Digests decide when both rows have one, even if the labels differ or agree; labels are the
    // fallback.
    const isSame = ({ digest, label }: SkillBatchItem) =>
      digest && row.digest ? digest === row.digest : hasOwnLabels && !!label && label === row.label;
    const found = repeated.find(isWanted) ?? [...left].find(item => isSame(item) && isWanted(item));
    // Used up, so that of two equal rows with one later success just the first counts as done.
    if (found) left.delete(found);
    return found;
  };
}

/** A batch as it stands after later runs of its skill. Rows that these have done count as done, so that nobody runs them twice. */
export function withLaterRuns(item: RunHistoryItem, history: RunHistoryItem[]): RunHistoryItem {
  const { batch } = item.result;
  const items = listOf<SkillBatchItem>(batch?.items);
  if (!batch) return item;
  // Start times are compared as text, which needs one uniform format. The strict comparison also
  // leaves out the run itself when it is part of the history.
  const later = history
    .filter(({ skillId, startedAt }) => skillId === item.skillId && startedAt > item.startedAt)
    .toSorted((one, other) => one.startedAt.localeCompare(other.startedAt));
  // Created once for the whole batch, because all rows draw from the same supply of later rows.
  const find = createLaterRows(
    items,
    later.flatMap(({ result }) => listOf<SkillBatchItem>(result.batch?.items)),
  );
  const now = (row: SkillBatchItem): SkillBatchItem => {
    if (row.ok && !row.unconfirmed) return row;
    // A confirmed success is preferred. A failed row also accepts an unconfirmed one, but a row
    // that is itself unconfirmed would gain nothing from that.
    const again = find(row, ({ ok, unconfirmed }) => ok && !unconfirmed) ?? (row.ok ? undefined : find(row, ({ ok }) => ok));
    if (!again) return row;
    const { unconfirmed, note } = again;
    // `notBegun` must be cleared, or the row would be counted as not begun although it was done
    // later.
    return { ...row, ok: true, notBegun: undefined, unconfirmed, note, error: unconfirmed ? undefined : '已在之后的执行中完成' };
  };
  const rowsNow = items.map(now);
  // `now` returns the same object for an unchanged row, so comparing identities is enough, and
  // callers get the original item back.
  if (rowsNow.every((row, place) => row === items[place])) return item;
  const counted = countRows(rowsNow);
  const summary = withBatch(recordOf<SkillRunSummary>(item.result.summary) as SkillRunSummary, counted);
  summary.outcome.note = `加上之后的执行：${summary.outcome.note}`; // the run itself keeps its status
  return { ...item, result: { ...item.result, summary, batch: { ...batch, ...counted } } };
}

/** Every run once, newest first, with the most useful copy of its result. */
export function mergeRunHistory({ serverRuns, serverTasks, localRuns, localTasks }: RunSources): RunHistoryItem[] {
  const local = localRuns.map(run => withReason(fromLocal(run)));
  // The local copy overwrites the server's fields, which brings in the files and this device's
  // name. Without a match nothing is spread, and the server's key is kept in either case.
  const reported = serverRuns
    .map(run => withReason(fromServer(run)))
    .map(run => ({ ...run, ...local.find(other => isSameRun(run, other)), key: run.key }));
  // Only the local history has the values of the rows that failed.
  const withBatch = (task: RunHistoryItem): RunHistoryItem => {
    // A running task keeps the batch it reports, since its recorded one could be out of date.
    const batch = task.running ? undefined : local.find(run => isSameRun(task, run))?.result.batch;
    return batch ? { ...task, result: { ...task.result, batch } } : task;
  };
  const own = localTasks.map(task => withBatch(fromTask(task)));
  // This computer's tasks come first, as they have a `taskId`; the server's copy of the same task
  // is dropped.
  const live = [...own, ...serverTasks.map(fromServerTask).filter(notAmong(own))];
  // Order of preference: tasks before recorded runs, and merged server runs before local ones. A
  // local run is left out if either has it already.
  const recorded = [...reported, ...local.filter(notAmong(reported))].filter(notAmong(live));
  return [...live, ...recorded].sort((one, other) => other.startedAt.localeCompare(one.startedAt));
}
