/*
 * Reduces a run's trace to counts, a status, a note for the user and the failures. `readTrace`
 * walks the entries in order, descending into children, and its result feeds both `summarize` and
 * `doubtsIn`. The order of entries matters, because a successful check clears doubts raised before
 * it, and what was done earlier decides whether a missed check counts. Status and note are then
 * derived separately from the same numbers.
 */
import type { FailedStep, SkillRunStatus, SkillRunSummary, TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillSpec } from '../../../common/skill/spec';
import { unverifiedNote } from '../../../common/skill/verdict';

const singleStep = '本次是单步调试，只验证当前步骤，不校验完整业务成果；请通过完整执行完成成果验收。';
const unconfirmed = '页面上没找到明确的成功提示，请人工确认是否达成';
const hints = {
  changed: '运行中发生了 Tendril 介入。请分析页面变化原因，生成候选修复并验证；未经确认不要覆盖当前版本。',
  same: '全部走确定性快路径，技能与页面一致。',
};
const maxFailures = 20;
const maxDoubts = 5;

/** Opening a page, and the notes about a list, don't count as something done. */
const isDone = ({ ok, skipped, action, path }: TraceEntry) =>
  ok !== false && !skipped && action !== 'navigate' && path !== 'recovered' && path !== 'guard';

/** A box or a switch that was found as the user wants it. */
const isFoundSet = ({ reason = '' }: TraceEntry) => ['already-in-target-state', 'state-already-correct'].includes(reason);

/** What the steps of a trace add up to. */
function readTrace(trace: TraceEntry[]) {
  const counts = { fastSteps: 0, escalatedSteps: 0, failedSteps: 0, skippedSteps: 0, continuedSteps: 0 };
  const found = { ...counts, processedItems: 0, failedItems: 0, leftOut: 0, isCut: false, passedOver: 0, movedUp: 0, similar: 0, done: 0 };
  const checks: TraceEntry[] = [];
  const missed: TraceEntry[] = [];
  // Stays true once set. It excuses a missed check if nothing has been done or has failed so far
  // and the check has `needsConfirmation`.
  let isSetAlready = false;
  /** The number of the list item that was processed last. */
  let lastIteration: unknown;
  // A check that succeeds thins this list. With doubts from iterations 0 and 2 and one outside any
  // list, a check after iteration 2 leaves just the doubt from iteration 0.
  let doubts: TraceEntry[] = [];
  const failures: FailedStep[] = [];

  function read(entry: TraceEntry) {
    lastIteration = entry.iteration ?? lastIteration;
    if (entry.doubt) doubts.push(entry);
    // Such an entry carries a doubt about another step, so it must not be counted as a step
    // itself.
    if (entry.doubt && entry.path === 'effect') return;
    if (entry.action === 'verify' && !entry.skipped) {
      checks.push(entry);
      // What the author has chosen as proof counts more, but after a list it proves only the last item.
      if (entry.outcomeReached === true) doubts = doubts.filter(({ iteration }) => iteration !== undefined && iteration !== lastIteration);
      // A page reports no success if nothing had to be changed.
      else if (!isSetAlready || found.done + failures.length > 0 || !entry.needsConfirmation) missed.push(entry);
      return;
    }
    isSetAlready ||= isFoundSet(entry);
    found.leftOut += Number(entry.leftOut) || 0;
    found.isCut ||= entry.isCut === true;
    found.passedOver += Number(entry.passedOver) || 0;
    found.movedUp += Number(entry.movedUp) || 0;
    found.similar += Number(entry.similar) || 0;
    // A recovered list reports how many items it has, not how many were processed.
    if (entry.action === 'forEach' && entry.path !== 'recovered') {
      found.processedItems += Number(entry.items) || 0;
      // Several steps can fail in one item, so iterations are counted, not entries: failures in
      // iterations 3, 3 and 5 make 2 failed items.
      const failed = (entry.children ?? []).filter(({ ok, iteration }) => ok === false && iteration !== undefined);
      found.failedItems += new Set(failed.map(({ iteration }) => iteration)).size;
    }
    // A parent's children are counted in its place, otherwise the same work would count twice. The
    // list totals above must be taken before this return.
    if (entry.children?.length) {
      entry.children.forEach(read);
      return;
    }
    if (entry.path === 'skipped') {
      found.skippedSteps++;
      return;
    }
    const isTolerated = entry.ok === false && entry.failurePolicy === 'continue';
    if (entry.ok === false) {
      const { stepId, intent, error = '', item } = entry;
      // The list stops at 20 failures while the counters below go on. `item` counts from 0 in the
      // trace and from 1 for the user.
      if (failures.length < maxFailures)
        failures.push({ stepId, name: String(intent ?? ''), error, ...(typeof item === 'number' && { item: item + 1 }) });
      found[isTolerated ? 'continuedSteps' : 'failedSteps']++;
    }
    // A failed step gets here too, so it can count both as failed and under its path.
    if (entry.path === 'fast' || entry.path === 'sandbox') found.fastSteps++;
    if (entry.path === 'escalated') found.escalatedSteps++;
    if (isDone(entry)) found.done++;
  }
  trace.forEach(read);
  return { ...found, checks, missed, doubts, failures };
}

function doubtNote(doubts: TraceEntry[]): string {
  const reasonOf = ({ doubt }: TraceEntry) => `（${doubt}）`;
  const nameOf = ({ intent, item }: TraceEntry) => `${typeof item === 'number' ? `第 ${item + 1} 条` : ''}“${intent}”`;
  // A reason shared by all doubts is given once at the end instead of after each name. Needs at
  // least one doubt, which both callers check.
  const common = doubts.every(one => one.doubt === doubts[0].doubt) ? reasonOf(doubts[0]) : '';
  const names = doubts.slice(0, maxDoubts).map(one => nameOf(one) + (common ? '' : reasonOf(one)));
  // Gives the total, not the remainder: of 7 doubts, 5 are named and the text then says 7.
  const more = doubts.length > maxDoubts ? ` 等 ${doubts.length} 次操作` : '';
  return `${names.join('、')}${more}可能没有成功${common}，请人工确认`;
}

/** What may not have succeeded, for the user; empty if there is no doubt. */
export function doubtsIn(trace: TraceEntry[]): string {
  const { doubts } = readTrace(trace);
  return doubts.length > 0 ? doubtNote(doubts) : '';
}

/** Summarizes a run as counts, as the one verdict that every screen shows, and as a sentence for the assistant. */
export function summarize(trace: TraceEntry[], meta: NonNullable<BrowserSkillSpec['meta']> = {}): SkillRunSummary {
  const { checks, missed, doubts, failures, processedItems, failedItems, leftOut, isCut, passedOver, movedUp, similar, done, ...counts } =
    readTrace(trace);
  const { fastSteps, escalatedSteps, failedSteps, skippedSteps, continuedSteps } = counts;
  // An empty list doesn't count as failed. Since tolerated failures are included, a run can fail
  // this way with `failedSteps` at 0.
  const allItemsFailed = processedItems > 0 && failedItems >= processedItems;

  function statusOf(): SkillRunStatus {
    // The worst finding is tested first: a failure outranks items left out, and these outrank mere
    // doubts. Tolerated failures alone don't change the status.
    if (failedSteps > 0 || allItemsFailed) return done > 0 ? 'partial' : 'failed';
    if (leftOut > 0 || isCut) return 'partial';
    return missed.length + doubts.length + similar > 0 ? 'needs_confirmation' : 'success';
  }
  // Each part is false or a phrase, and the falsy ones are filtered out, so a run with nothing to
  // report gives an empty string.
  function noteOf(): string {
    const named = missed.map(({ intent }) => intent).filter(Boolean);
    return [
      missed.length > 0 && (checks.length > 1 && named.length > 0 ? `${unconfirmed}（${named.join('、')}）` : unconfirmed),
      doubts.length > 0 && doubtNote(doubts),
      leftOut > 0 && `还有 ${leftOut} 条没有处理`,
      isCut && '后面还有更多内容没有处理',
      passedOver > 0 && processedItems > 0 && `跳过了 ${passedOver} 条：其中没有要操作的内容`,
      movedUp > 0 && `后来移到本页的 ${movedUp} 条没有处理`,
      similar > 0 && `有 ${similar} 条和处理过的一样或只差数字，无法判断是不是同一条，没有处理，请核对`,
      allItemsFailed && `列表中的 ${processedItems} 条都没有完成`,
      continuedSteps > 0 &&
        failures.map(({ name, item, error }) => [item && `第 ${item} 条`, name, error].filter(Boolean).join('：')).join('；'),
    ]
      .filter(Boolean)
      .join('；');
  }
  function outcome(): Pick<SkillRunSummary['outcome'], 'reached' | 'note' | 'evidence' | 'finalUrl'> {
    const note = noteOf();
    // The last missed check is preferred even if a later one succeeded, so that the evidence shown
    // explains why the goal counts as not reached.
    const check = missed.at(-1) ?? checks.at(-1);
    if (check) {
      const { evidence, finalUrl } = check;
      return { reached: missed.length === 0, evidence: Array.isArray(evidence) ? evidence : [], finalUrl: String(finalUrl ?? ''), note };
    }
    if (meta.debugMode === 'single-step') return { reached: 'not-checked', note: singleStep };
    // Without a check the goal is at best `likely`, since nothing has confirmed it.
    const isLikely = failedSteps === 0 && !allItemsFailed && doubts.length + similar === 0;
    return { reached: isLikely ? 'likely' : false, note: note || unverifiedNote };
  }

  return {
    status: statusOf(),
    ...{ fastSteps, escalatedSteps, failedSteps, skippedSteps, continuedSteps },
    completedSteps: done,
    interventions: escalatedSteps,
    ...(failures.length > 0 && { failures }),
    outcome: {
      goal: String((meta.outcome as { goal?: unknown } | undefined)?.goal ?? ''),
      ...outcome(),
      ...(processedItems > 0 && { processedItems }),
    },
    hint: escalatedSteps > 0 ? hints.changed : hints.same,
  };
}
