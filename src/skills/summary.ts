/*
 * Turns the trace of a run into counts, a status, an outcome and a hint. It walks the entries with
 * their children, counts the steps and remembers the last check that wasn't skipped. Failed steps
 * decide the status first, then that check; without a check, the outcome is only inferred from the
 * steps.
 */
import type { SkillRunSummary, TraceEntry } from '../../common/skill/run';
import type { BrowserSkillSpec } from '../../common/skill/spec';

const singleStep = '本次是单步调试，只验证当前步骤，不校验完整业务成果；请通过完整执行完成成果验收。';
const hints = {
  changed: '运行中发生了 Tendril 介入。请分析页面变化原因，生成候选修复并验证；未经确认不要覆盖当前版本。',
  same: '全部走确定性快路径，技能与页面一致。',
};

/** Summarizes a run as counts and as a sentence for the assistant. */
export function summarize(trace: TraceEntry[], meta: NonNullable<BrowserSkillSpec['meta']> = {}): SkillRunSummary {
  const counts = { fastSteps: 0, escalatedSteps: 0, failedSteps: 0, skippedSteps: 0, continuedSteps: 0 };
  let processedItems = 0;
  let check: TraceEntry | undefined;

  // An entry with children isn't counted as a step itself, only its children are. Checks aren't
  // counted either, and a later one replaces an earlier one.
  function count(entry: TraceEntry) {
    if (entry.action === 'verify' && !entry.skipped) {
      check = entry;
      return;
    }
    // A recovered list reports how many items it has, not how many were processed.
    if (entry.action === 'forEach' && entry.path !== 'recovered') processedItems += Number(entry.items) || 0;
    if (entry.children?.length) {
      entry.children.forEach(count);
      return;
    }
    if (entry.path === 'skipped') {
      counts.skippedSteps++;
      return;
    }
    // A failure that the step's policy allows counts as continued, not as failed, so it doesn't
    // spoil the status.
    const isTolerated = entry.ok === false && entry.failurePolicy === 'continue';
    if (isTolerated) counts.continuedSteps++;
    if (entry.path === 'fast' || entry.path === 'sandbox') counts.fastSteps++;
    if (entry.path === 'escalated') counts.escalatedSteps++;
    if (entry.ok === false && !isTolerated) counts.failedSteps++;
  }
  trace.forEach(count);

  const { fastSteps, escalatedSteps, failedSteps } = counts;
  const isMissed = check !== undefined && check.outcomeReached !== true;
  // A failed step on the fast path is in `fastSteps` too, hence the strict comparison: one such
  // failure alone gives 1 > 1 and is "failed", while one more fast step that worked gives 2 > 1
  // and is "partial".
  const status =
    failedSteps > 0
      ? fastSteps + escalatedSteps + processedItems > failedSteps
        ? 'partial'
        : 'failed'
      : isMissed
        ? 'needs_confirmation'
        : 'success';
  return {
    status,
    ...counts,
    interventions: escalatedSteps,
    outcome: {
      goal: String((meta.outcome as { goal?: unknown } | undefined)?.goal ?? ''),
      ...outcome(),
      ...(processedItems > 0 && { processedItems }),
    },
    hint: escalatedSteps > 0 ? hints.changed : hints.same,
  };

  function outcome(): Pick<SkillRunSummary['outcome'], 'reached' | 'note' | 'evidence' | 'finalUrl'> {
    if (check) {
      return {
        reached: !isMissed,
        evidence: Array.isArray(check.evidence) ? check.evidence : [],
        finalUrl: String(check.finalUrl ?? ''),
        note: isMissed ? '页面上没找到明确的成功提示，请人工确认是否达成' : '',
      };
    }
    // A single step can't prove the whole outcome, so it is reported as not checked rather than
    // likely.
    if (meta.debugMode === 'single-step') return { reached: 'not-checked', note: singleStep };
    return { reached: failedSteps === 0 ? 'likely' : false, note: '本技能未设置成果验收依据，结论仅按步骤执行情况推断' };
  }
}
