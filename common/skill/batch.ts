import type { SkillBatchItem, SkillBatchOutcome, SkillRunSummary } from './run';

const maxNames = 3;
const maxNotes = 3;

export function countRows(items: SkillBatchItem[]): SkillBatchOutcome {
  const count = (test: (item: SkillBatchItem) => unknown) => items.filter(test).length;
  return {
    total: items.length,
    succeeded: count(({ ok, unconfirmed }) => ok && !unconfirmed),
    failed: count(({ ok, notBegun }) => !ok && !notBegun),
    unconfirmed: count(({ ok, unconfirmed }) => ok && unconfirmed),
    notBegun: count(({ notBegun }) => notBegun),
    items,
  };
}

/** The rows in one short text. */
export function nameRows(items: Partial<SkillBatchItem>[]): string {
  const names = items.slice(0, maxNames).map(({ label, index }) => label || `第 ${index} 条`);
  return `${names.join('、')}${items.length > maxNames ? ` 等 ${items.length} 条` : ''}`;
}

/** What there is to know about the rows that went through. */
function notesOf(items: SkillBatchItem[]): string[] {
  const noted = items.filter(({ ok, note }) => ok && note);
  const notes = [...new Set(noted.map(({ note }) => note))].slice(0, maxNotes);
  return notes.map(note => `${nameRows(noted.filter(item => item.note === note))}：${note}`);
}

/** In a batch, the outcome is determined by the rows, not by the steps. */
export function withBatch(summary: SkillRunSummary, batch: SkillBatchOutcome): SkillRunSummary {
  const { total, succeeded, failed, unconfirmed = 0, notBegun = 0, items } = batch;
  const isComplete = failed + notBegun === 0;
  const counts = [
    // Next to rows that may have been done, "0" would read as if none was.
    (succeeded > 0 || unconfirmed === 0) && `${succeeded} 条成功`,
    unconfirmed > 0 && `${unconfirmed} 条待确认`,
    failed > 0 && `${failed} 条失败`,
    notBegun > 0 && `${notBegun} 条没有执行`,
  ];
  const rowsNote = succeeded === total ? `${total} 条全部执行成功` : counts.filter(Boolean).join('，');
  const ofComplete = unconfirmed > 0 && summary.status === 'success' ? 'needs_confirmation' : summary.status;
  return {
    ...summary,
    status: isComplete ? ofComplete : succeeded + unconfirmed > 0 ? 'partial' : 'failed',
    outcome: {
      ...summary.outcome,
      processedItems: total,
      succeededItems: succeeded,
      failedItems: failed,
      note: [rowsNote, ...notesOf(items)].join('；'),
    },
  };
}

/** The value of a row, beside its fields, that names the row of an earlier run which it repeats. */
export const repeatedRow = '_repeats';
