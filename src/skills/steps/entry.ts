import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';

/** Builds the results of one step. `path` defaults to `fast`. */
export const entryOf =
  ({ id, action }: BrowserSkillStep) =>
  (result: Partial<TraceEntry> & Pick<TraceEntry, 'ok'>): TraceEntry => ({ stepId: id, action, path: 'fast', ...result });

/** The result fields for the page's answer to an action. An action without an answer may still be carried out, so it is never repeated. */
export function replyResult(answer: { status: string; error?: string }, otherwise: string): Pick<TraceEntry, 'ok' | 'reason' | 'error'> {
  const { status, error } = answer;
  if (status === 'ok') return { ok: true, reason: status };
  const isOwnSentence = status === 'timeout' || status === 'no-page' || status === 'foreign-site';
  return { ok: false, reason: status, error: (isOwnSentence && error) || otherwise, ...(status === 'timeout' && { isUnanswered: true }) };
}
