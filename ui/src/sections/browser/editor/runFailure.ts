import type { ReportedRunResult } from '../../../../../common/api/browser';
import type { TraceEntry } from '../../../../../common/skill/run';

const stepFailed = '有步骤没有成功，请查看执行窗口';

const readResult = (text: unknown): ReportedRunResult => (typeof text === 'string' ? JSON.parse(text) : {});

/** A failed container has no error message; its failed child has. */
function innermostError(entries: TraceEntry[] = []): string | undefined {
  const failed = entries.findLast(({ ok }) => ok === false);
  return failed && (innermostError(failed.children) || failed.error);
}

/** Why a run, given as the runner's JSON text, did not succeed; empty when it did. */
export function failureOf(resultText: unknown): string {
  const { status, error, runTrace } = readResult(resultText);
  if (status === 'success') return '';
  return innermostError(runTrace) || error || (status === 'failed' || status === 'partial' ? stepFailed : '');
}

/** Why a step that was tried on its own did not pass. The run succeeds even if its step is disabled, tolerates failure or only warns. */
export function trialFailureOf(resultText: unknown): string {
  const { status, runTrace = [] } = readResult(resultText);
  if (runTrace[0]?.reason === 'disabled') return '这个节点已停用，没有执行；请先启用再调试';
  if (status === 'needs_confirmation') return '成果验证未通过';
  if (status === 'success' && runTrace.some(({ ok }) => ok === false)) return innermostError(runTrace) || stepFailed;
  return failureOf(resultText);
}
