import type { SkillBatchOutcome, SkillRunStatus, SkillRunSummary } from './run';

export interface RunVerdict {
  status: SkillRunStatus;
  title: string;
  /** Why it isn't a plain success, or what was done; may be empty. */
  reason: string;
  tone: 'success' | 'warning' | 'error';
}

/** What is known about a run that has ended: its result, a record of it, or its last progress event. */
interface EndedRun {
  status?: unknown;
  ok?: boolean;
  aborted?: boolean;
  error?: unknown;
  summary?: Partial<SkillRunSummary> | null;
  batch?: SkillBatchOutcome | null;
}

const titles: Record<SkillRunStatus, string> = {
  success: '执行完成',
  partial: '部分任务已完成',
  needs_confirmation: '成果待确认',
  stopped: '执行已停止',
  failed: '执行失败',
};
const tones: Record<SkillRunStatus, RunVerdict['tone']> = {
  success: 'success',
  partial: 'warning',
  needs_confirmation: 'warning',
  stopped: 'warning',
  failed: 'error',
};

/** The error of a run that the user has stopped. */
export const stoppedSentence = '技能执行已停止';

/** The note of a run whose flow has no verification. It says nothing that a user could act on. */
export const unverifiedNote = '本技能未设置成果验收依据，结论仅按步骤执行情况推断';

export function endStatusOf({ status, ok, aborted }: EndedRun): SkillRunStatus {
  if (aborted === true) return 'stopped';
  const known = (Object.keys(titles) as SkillRunStatus[]).find(name => name === status);
  return known ?? (ok === true ? 'success' : 'failed');
}

/** The verdict with its reason in one line; empty if there is nothing to explain. */
export const verdictLine = ({ title, reason, tone }: RunVerdict) => (reason && tone !== 'success' ? `${title}：${reason}` : reason);

/** The one judgement of a run that every screen shows. */
export function verdictOf(run: EndedRun): RunVerdict {
  const status = endStatusOf(run);
  const { outcome, continuedSteps = 0 } = run.summary ?? {};
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const note = text(outcome?.note);
  const error = text(run.error);
  // Of a stopped batch, the user wants to know how many rows are done.
  const rowCounts = status === 'stopped' && outcome?.succeededItems !== undefined ? note : '';
  const reasons = rowCounts ? [error === stoppedSentence ? '' : error, rowCounts] : [error || (note.includes(unverifiedNote) ? '' : note)];
  const hasSkipped = status === 'success' && continuedSteps > 0;
  return {
    status,
    title: hasSkipped ? `${titles.success}，其中 ${continuedSteps} 步失败后已跳过` : titles[status],
    reason: reasons.filter(Boolean).join('；'),
    tone: hasSkipped ? 'warning' : tones[status],
  };
}
