/*
 * Turns the event stream of a coding run into what a page can show: the reply so far, the pending
 * question and the list of sub-agents. A snapshot holds the events up to its revision; events
 * pushed meanwhile are buffered, and mergeCodeTaskSnapshot folds both into one reply state.
 * Revisions decide what is new, so an event that arrives by both ways counts once. The functions
 * keep no state of their own; callers pass the previous value in and keep the returned one.
 */
import { type AssistantReplyState, freshReply } from '../../../../../common/assistantReply';
import type { CodeInteractionRequest, CodeTaskProgressEvent, CodeTaskSnapshot } from '../../../../../common/codeTask';
import { foldCodeTaskProgress } from '../../../shared/thread/process/codeProgress';

export const stoppedText = '已停止本次回复';
export const failedText = 'AI 编程任务执行失败';
export const notSentText = '消息没有发送成功，请检查网络后重试';
export const notStartedText = '消息已保存，但任务未能开始执行，请重新发送';

export const idleReply: AssistantReplyState = { ...freshReply(), status: 'idle' };

/**
 * The default is created anew for each call. Passing a start state continues a reply instead of
 * replaying it from the beginning.
 */
export const foldEvents = (events: readonly CodeTaskProgressEvent[], start = freshReply()): AssistantReplyState =>
  events.reduce((state, event) => foldCodeTaskProgress(state, event), start);

/** The buffered events that a snapshot doesn't hold yet, in order and each once. */
export function eventsAfter(snapshot: CodeTaskSnapshot, buffered: readonly CodeTaskProgressEvent[]): CodeTaskProgressEvent[] {
  // Strictly greater, because the snapshot already contains its own revision. A missing or
  // non-numeric revision counts as 0.
  const newer = buffered.filter(({ revision }) => revision > (Number(snapshot.revision) || 0));
  // Sorting must come before the comparison with the predecessor, which finds only adjacent
  // duplicates. With a snapshot at 2, buffered revisions 2, 4, 3, 3 become 3, 4.
  return newer.toSorted((one, other) => one.revision - other.revision).filter((event, at, all) => event.revision !== all[at - 1]?.revision);
}

/** The reply that a snapshot and the newer pushed events describe, and the highest revision in it. */
export function mergeCodeTaskSnapshot(snapshot: CodeTaskSnapshot, buffered: readonly CodeTaskProgressEvent[] = []) {
  const newer = eventsAfter(snapshot, buffered);
  const folded = foldEvents([...snapshot.events, ...newer]);
  // The order of the spreads decides: a non-empty stored result beats the text folded from events,
  // and the end of the run overrides the folded status.
  const state: AssistantReplyState = { ...folded, content: snapshot.result?.content || folded.content, ...endOf(snapshot) };
  return { state, revision: newer.at(-1)?.revision ?? (Number(snapshot.revision) || 0) };
}

/**
 * A running snapshot adds nothing, so the folded status stays. For an aborted run the error is set
 * even when undefined, which clears an error message left by the events.
 */
function endOf({ status, result, error }: CodeTaskSnapshot): Partial<AssistantReplyState> {
  if (status === 'completed') return { status: result?.status === 'loop_limit' ? 'loop_limit' : 'done' };
  if (status === 'failed') return { status: 'error', errorMessage: error || failedText };
  return status === 'aborted' ? { status: 'aborted', errorMessage: error } : {};
}

type RunIds = Pick<CodeTaskSnapshot, 'executionId' | 'sessionId' | 'projectId'>;

/** The final snapshot for a run that the runner has no record of. */
export function ownSnapshot(
  { executionId, sessionId, projectId }: RunIds,
  end: Pick<CodeTaskSnapshot, 'status' | 'result' | 'error'>,
): CodeTaskSnapshot {
  // Revision 0 lets buffered events from revision 1 on count as newer. The given end is spread
  // last.
  return { executionId, sessionId, projectId, startedAt: Date.now(), updatedAt: Date.now(), revision: 0, events: [], ...end };
}
export const staleStopSnapshot = (run: RunIds) => ownSnapshot(run, { status: 'aborted', error: stoppedText });

export type RunHeader = Omit<CodeTaskSnapshot, 'events' | 'result' | 'error'>;

/** The header of a session's newest run, once this snapshot has been seen. */
export function newerHeader(kept: RunHeader | undefined, { events: _events, result: _result, error: _error, ...seen }: CodeTaskSnapshot) {
  // The events, result and error are dropped by the destructuring, so the kept header stays small.
  if (!kept) return seen;
  // Within one run, a lower revision is older, and a "running" snapshot can't revive a run already
  // seen to end, even with a higher revision. Between runs the later start wins, then the later
  // update; on a full tie the snapshot just seen wins.
  const isOlder =
    kept.executionId === seen.executionId
      ? seen.revision < kept.revision || (seen.status === 'running' && kept.status !== 'running')
      : seen.startedAt < kept.startedAt || (seen.startedAt === kept.startedAt && seen.updatedAt < kept.updatedAt);
  return isOlder ? kept : seen;
}

/**
 * A new request replaces the pending one, a resolved event clears it, and other events leave it as
 * it is.
 */
export function foldInteraction(pending: CodeInteractionRequest | undefined, event: CodeTaskProgressEvent) {
  if (event.stream === 'interaction' && event.interaction) return event.interaction as CodeInteractionRequest;
  return event.stream === 'interaction_resolved' ? undefined : pending;
}
export const currentInteraction = (events: readonly CodeTaskProgressEvent[]) => events.reduce(foldInteraction, undefined);

export interface CodeSubagent {
  id: string;
  description: string;
  type: string;
  model: string;
  progress: string;
  status: 'running' | 'stopping' | 'completed' | 'failed' | 'cancelled';
}

/**
 * Non-strings become empty, so the || chains in foldSubagent fall through to the known value.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export function foldSubagent(subagents: CodeSubagent[], event: CodeTaskProgressEvent): CodeSubagent[] {
  // Events of other streams, or without an id, return the same array, not a copy.
  const id = event.stream === 'subagent' ? textOf(event.subagentId) : '';
  if (!id) return subagents;
  const known = subagents.find(subagent => subagent.id === id);
  // An event may carry just some fields; the missing ones come from the known entry. A "stopping"
  // entry stays so until its finished event, as later progress would otherwise show it as running
  // again.
  const next: CodeSubagent = {
    id,
    description: textOf(event.description) || known?.description || '子任务',
    type: textOf(event.subagentType) || known?.type || '',
    model: textOf(event.model) || known?.model || '',
    progress: textOf(event.progress) || known?.progress || '',
    status: event.action === 'finished' ? finishedStatus(textOf(event.status)) : known?.status === 'stopping' ? 'stopping' : 'running',
  };
  // A known sub-agent is replaced in place, so the list keeps the order of first appearance.
  return known ? subagents.map(subagent => (subagent === known ? next : subagent)) : [...subagents, next];
}
export const collectSubagents = (events: readonly CodeTaskProgressEvent[]) => events.reduce(foldSubagent, []);

function finishedStatus(status: string): CodeSubagent['status'] {
  // Tested before failure, so a text that mentions both counts as cancelled. A finished event
  // without a recognised status counts as completed.
  if (/cancel|stop/i.test(status)) return 'cancelled';
  return /fail|error/i.test(status) ? 'failed' : 'completed';
}
