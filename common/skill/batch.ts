import type { SkillBatchItem, SkillBatchOutcome, SkillRunSummary } from './run';

export function countRows(items: SkillBatchItem[]): SkillBatchOutcome {
  const succeeded = items.filter(({ ok }) => ok).length;
  const notBegun = items.filter(item => item.notBegun).length;
  return { total: items.length, succeeded, failed: items.length - succeeded - notBegun, notBegun, items };
}

/** In a batch, the outcome is determined by the rows, not by the steps. */
export function withBatch(summary: SkillRunSummary, { total, succeeded, failed, notBegun = 0 }: SkillBatchOutcome): SkillRunSummary {
  const isComplete = failed + notBegun === 0;
  const { note } = summary.outcome;
  const counts = [`${succeeded} 条成功`, failed > 0 && `${failed} 条失败`, notBegun > 0 && `${notBegun} 条没有执行`];
  const rowsNote = isComplete ? `${succeeded} 条全部执行成功` : counts.filter(Boolean).join('，');
  return {
    ...summary,
    status: isComplete ? summary.status : succeeded > 0 ? 'partial' : 'failed',
    outcome: {
      ...summary.outcome,
      processedItems: total,
      succeededItems: succeeded,
      failedItems: failed,
      note: isComplete && summary.status !== 'success' ? note : rowsNote,
    },
  };
}
