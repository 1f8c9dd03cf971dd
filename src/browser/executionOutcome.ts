/*
 * Reduces whatever a browser task returned or threw to a success flag, a status and a message for
 * its window. An abort outweighs everything else, then comes the verdict on a `summary`, and only
 * then the plain flags of the result. Results may arrive as objects or as JSON text, so `toRecord`
 * brings both to one form first.
 */
import { isRecord, recordOf } from '../../common/looseValues';
import type { SkillRunStatus } from '../../common/skill/run';
import { verdictLine, verdictOf } from '../../common/skill/verdict';

interface Outcome {
  success: boolean;
  status: SkillRunStatus;
  message: string;
}
/**
 * Shared by both functions, which return copies so that a caller's change cannot reach it.
 */
const stopped: Outcome = { success: false, status: 'stopped', message: '执行已停止，当前页面已保留' };
const stopPhrases = ['任务已停止', '技能执行已停止', '任务已被停止', '抽取任务已停止'];
const failures = ['failed', 'partial', 'stopped'];

/** Converts a browser task's result to the outcome shown in its window. */
export function browserExecutionOutcome(result: unknown, aborted: boolean): Outcome {
  if (aborted) return { ...stopped };
  const record = toRecord(result);
  const { ok, success, status, error } = record;
  if (isRecord(record.summary)) {
    const verdict = verdictOf(record);
    return { success: verdict.status === 'success', status: verdict.status, message: verdictLine(verdict) || verdict.title };
  }
  const message = typeof error === 'string' ? error : '';
  // Failure must be stated: a result with none of these fields, such as plain text, counts as
  // success. A 'partial' status without a summary ends as 'failed'.
  const hasFailed = ok === false || success === false || failures.includes(status as string);
  if (!hasFailed) return { success: true, status: 'success', message: message || '执行完成，结果页面已保留' };
  if (status === 'stopped') return { ...stopped, message: message || stopped.message };
  return { success: false, status: 'failed', message: message || '执行未完成，当前页面已保留' };
}

/** The same for a task that ended with an error. */
export function browserExecutionErrorOutcome(error: unknown, aborted: boolean): Outcome {
  const message = String((error as Error)?.message ?? error ?? '');
  // Phrases are matched at the start, so a message with further details after the phrase still
  // counts as stopped.
  const wasStopped = aborted || (error as Error)?.name === 'AbortError' || stopPhrases.some(phrase => message.startsWith(phrase));
  return wasStopped ? { ...stopped } : { success: false, status: 'failed', message };
}

function toRecord(result: unknown): Record<string, unknown> {
  let value = result;
  if (typeof result === 'string') {
    try {
      value = JSON.parse(result);
    } catch {
      value = undefined; // a task may return plain text
    }
  }
  return recordOf(value);
}
