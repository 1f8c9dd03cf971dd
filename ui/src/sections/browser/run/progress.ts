/*
 * Turns a run's progress events and its result into what the user sees: a line of text, a closing
 * notice and the fields of a run card. `withProgress` returns a new card for each event, and
 * `runCardResultFields` gives the fields to lay over a card once the result is there. Both leave
 * out counts and files that are undefined, so neither wipes what the other has already supplied.
 * Nothing here keeps state; the only outside input is the clock, for `finishedAt`.
 */
import type { BrowserRunCard, ReportedRunResult, RunCardStatus } from '../../../../../common/api/browser';
import type { SkillProgressEvent } from '../../../../../common/bridge/browser';
import { stepActionLabel } from '../../../../../common/skill/actions';
import type { RunArtifact, SkillRunSummary } from '../../../../../common/skill/run';
import { isRecord, listOf, recordOf, textOf } from '../../../../../common/skill/values';
import { type RunVerdict, verdictLine, verdictOf } from '../../../../../common/skill/verdict';

const maxCardEntries = 120;
const maxCardTextLength = 500;
/** Screenshots, DOM snapshots and network events are not sent to the server. */
const bulkyFields = new Set(['snapshots', 'domSnapshots', 'technicalEvidence', 'events']);

export const isTerminal = ({ stage }: SkillProgressEvent) => stage === 'done' || stage === 'stopped' || stage === 'error';
const summaryOf = (event: SkillProgressEvent) => recordOf<SkillRunSummary>(event.summary);
/**
 * The event's own status comes before the summary's, and a `done` event with neither counts as a
 * success.
 */
const doneStatusOf = (event: SkillProgressEvent) => textOf(event.status) || summaryOf(event).status || 'success';

/** One line on what a run is doing. */
export function formatRunProgress(event?: SkillProgressEvent | null): string {
  if (!event) return '准备中…';
  if (event.stage === 'start') return `准备执行《${textOf(event.name)}》…`;
  if (event.stage === 'stopped') return '已停止';
  if (event.stage === 'error') return `出错：${textOf(event.message)}`;
  if (event.stage !== 'done') return placeOf(event) + activityOf(event);
  // A status outside these three, such as 'failed', reads as a failure. The step counts are shown
  // only if the event brought a summary.
  const word = { success: '成功', partial: '部分完成', needs_confirmation: '待确认成果' }[doneStatusOf(event)] ?? '失败';
  const { fastSteps = 0, escalatedSteps = 0, failedSteps = 0 } = summaryOf(event);
  return event.summary
    ? `${word}（快路径 ${fastSteps} 步，AI 接管 ${escalatedSteps} 步${failedSteps > 0 ? `，失败 ${failedSteps} 步` : ''}）`
    : word;
}

/** In a batch, the steps are counted within the row. */
function placeOf({ stage, index, total, batchItem, batchCount }: SkillProgressEvent): string {
  // A zero or missing index or total gives no place. `batch-item` already names its row in its own
  // text.
  if (!index || !total || stage === 'batch-item' || stage === 'paused') return '';
  if (!batchItem || !batchCount) return `第 ${index}/${total} 步 · `;
  // Index and total run through the whole batch, so the total has to be a multiple of the row
  // count. With 3 rows and a total of 12, each row has 4 steps, and index 6 in row 2 is step 6 - 1
  // × 4 = 2.
  const [row, steps] = [Number(batchItem), Number(total) / Number(batchCount)];
  return `第 ${row}/${batchCount} 条 · 第 ${Number(index) - (row - 1) * steps}/${steps} 步 · `;
}

function activityOf(event: SkillProgressEvent): string {
  const label = textOf(event.intent) || stepActionLabel(textOf(event.action)) || '当前步骤';
  const item = `${event.item ?? 1}/${event.itemCount ?? 0}`;
  const collected = event.collected === undefined ? '' : `，${event.collected} 条`;
  // All these texts are built for every event, whatever its stage, so each value needs a fallback
  // even where the event doesn't carry it.
  const texts: Record<string, string> = {
    foreach: `批量操作（共 ${event.count ?? 0} 项）`,
    'foreach-item': `处理列表第 ${item} 项`,
    'batch-item': `正在处理第 ${item} 条任务`,
    'foreach-step': `第 ${item} 项 · 正在执行：${label}`,
    'waiting-done': `${label}已完成`,
    'pause-requested': '正在完成当前步骤，随后暂停',
    paused: '已暂停',
    resumed: '继续执行',
    analyze: 'AI 分析当前页面…',
    'scrape-page': '正在等待页面数据渲染完成…',
    'scrape-progress': textOf(recordOf(event.event).text) || '正在采集网页数据…',
    'artifact-updated': '采集结果已写入文件，正在确认完整性…',
    'collection-complete': `数据采集完成${event.pages === undefined ? collected : `（${event.pages} 页${collected}）`}`,
    escalate: `这步遇阻，AI 正在接管：${textOf(event.intent)}`,
    'escalate-step': 'AI 接管处理中…',
  };
  // Stages without an entry, such as `step`, show the step's label.
  return texts[event.stage] ?? `正在执行：${label}`;
}

export interface EndNotice {
  tone: RunVerdict['tone'];
  text: string;
}

/** The assistant bar's notice for a finished run. */
export function endNoticeOf(event: SkillProgressEvent): EndNotice {
  if (event.stage === 'error') {
    // An error event can still carry a status like 'partial'. Then the verdict's title leads the
    // text, and the fixed wording for errors is kept for 'failed'.
    const { status, title, reason, tone } = verdictOf({ status: event.status, error: event.message, summary: summaryOf(event) });
    return { tone, text: `${status === 'failed' ? '执行出错' : title}：${reason || '失败'}` };
  }
  if (event.stage === 'stopped') {
    const { reason } = verdictOf({ status: 'stopped', summary: summaryOf(event) });
    return { tone: 'warning', text: reason ? `已停止：${reason}` : '已停止' };
  }
  const status = doneStatusOf(event);
  const { title, reason, tone } = verdictOf({ status, summary: summaryOf(event) });
  // When the status says success but the verdict's tone doesn't, the verdict's title is used, so
  // that the notice doesn't announce a plain success.
  const word =
    status === 'success' && tone !== 'success'
      ? title
      : ({ success: '执行成功', needs_confirmation: '执行结束，成果待确认', partial: '执行部分完成' }[status] ?? '执行失败');
  const { fastSteps = 0, escalatedSteps, failedSteps } = summaryOf(event);
  // Zero or missing counts are filtered out, except for the fast steps: 3, 0 and 1 give '快路径 3
  // 步，失败 1 步'.
  const counts = [`快路径 ${fastSteps} 步`, escalatedSteps && `AI 接管 ${escalatedSteps} 步`, failedSteps && `失败 ${failedSteps} 步`];
  return {
    tone,
    text: `${word}${reason && `：${reason}`}${event.summary ? `（${counts.filter(Boolean).join('，')}）` : ''} · 技能可在「自动化」查看`,
  };
}

/** `takenOver` counts the steps that the web agent has taken over so far. */
export function withProgress(card: BrowserRunCard, event: SkillProgressEvent, takenOver: number): BrowserRunCard {
  const { stage } = event;
  const ended = summaryFields(summaryOf(event));
  // Only the three final stages have an entry. Any other stage, `paused` included, puts the card
  // at 'running'.
  const ends: Record<string, string> = { done: doneStatusOf(event), stopped: 'stopped', error: textOf(event.status) || 'failed' };
  const added = stage === 'artifact-updated' && isRecord(event.artifact) ? (event.artifact as unknown as RunArtifact) : undefined;
  // `ended` has to follow `escalatedSteps` and `artifacts`, so that the summary's final values
  // replace those gathered on the way. An updated artifact replaces the one with the same path and
  // moves to the end of the list. `tendrilReason` is set on `escalate` and stays on the card
  // afterwards.
  return {
    ...card,
    status: (ends[stage] ?? 'running') as RunCardStatus,
    currentStep: (event.index as number | undefined) ?? card.currentStep,
    totalSteps: (event.total as number | undefined) ?? card.totalSteps,
    currentIntent: formatRunProgress(event),
    tendrilActive: stage === 'escalate' || stage === 'escalate-step',
    tendrilStepId: textOf(event.stepId) || card.tendrilStepId,
    ...(stage === 'escalate' && { tendrilReason: textOf(event.reason || event.message) || '确定性定位失败，页面可能已变化' }),
    escalatedSteps: takenOver,
    outcomeNote: isTerminal(event)
      ? verdictLine(verdictOf({ status: ends[stage], error: event.message, summary: summaryOf(event) }))
      : card.outcomeNote,
    artifacts: added ? [...(card.artifacts ?? []).filter(({ path }) => path !== added.path), added] : card.artifacts,
    ...ended,
    ...(isTerminal(event) && { finishedAt: new Date().toISOString() }),
  };
}

/** A copy that is small enough for a chat message. */
function compact(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return value.slice(0, maxCardTextLength);
  if (typeof value !== 'object' || value === null) return value;
  // Strings and numbers have returned by now, so this cuts off only objects and lists nested more
  // than six levels down. It also ends the recursion for a value that contains itself.
  if (depth > 6) return undefined;
  // Lists inside an entry are cut to 40 items; the trace itself has its own limit,
  // `maxCardEntries`.
  if (Array.isArray(value)) return value.slice(0, 40).map(item => compact(item, depth + 1));
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, field]) => (bulkyFields.has(key) ? [] : [[key, compact(field, depth + 1)]])),
  );
}

/** The counts and files of a run that has ended. */
function summaryFields({ fastSteps, escalatedSteps, failedSteps, outcome, artifacts }: Partial<SkillRunSummary>) {
  const fields = { fastSteps, escalatedSteps, failedSteps, processedItems: outcome?.processedItems, artifacts };
  // An undefined value would overwrite the card's when spread, so such keys are removed. A zero is
  // a real count and stays.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<BrowserRunCard>;
}

/** What a card takes from the result. The run's last progress event may arrive later than it. */
export function runCardResultFields(result: ReportedRunResult): Partial<BrowserRunCard> {
  // Entries that aren't objects are dropped before counting, so `traceTruncated` refers to usable
  // entries: 120 of them don't set it, 121 do.
  const entries = listOf(result.runTrace).filter(isRecord);
  const [outputDirectory, runError] = [result.outputDirectory, result.error].map(text => textOf(text).trim());
  // Each trace entry is compacted by itself, so its depth counts from its own top level.
  const record = (value: unknown) => recordOf(compact(value));
  // A key is present only if the result has something for it, which leaves the card's earlier
  // value alone otherwise. `recoveryIds` differs: an empty list is passed on and clears the old
  // ids.
  return {
    ...(entries.length > 0 && { runTrace: entries.slice(0, maxCardEntries).map(record) }),
    ...(isRecord(result.summary) && { ...summaryFields(result.summary), runSummary: record(result.summary) }),
    ...(isRecord(result.collectionPreview) && { collectionPreview: record(result.collectionPreview) }),
    ...(outputDirectory && { outputDirectory }),
    ...(runError && { runError }),
    ...(entries.length > maxCardEntries && { traceTruncated: true }),
    ...(Array.isArray(result.recoveryIds) && { recoveryIds: result.recoveryIds.map(textOf).filter(Boolean) }),
  };
}
