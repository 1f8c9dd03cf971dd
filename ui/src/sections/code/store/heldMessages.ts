import type { CodeTaskSnapshot } from '../../../../../common/codeTask';
import { messagesOf } from './messages';
import type { CodeQueuedMessage, Workspace } from './workspace';

/** Why a queued message isn't sent by itself. */
export const heldTexts = {
  unsent: '发送失败，不会自动发送',
  failed: '前面的消息没有执行成功，不会自动发送',
  stopped: '前面的回复已停止，不会自动发送',
  reloaded: '重新打开后不会自动发送',
  unfinished: '前面的任务还没有执行完，完成后才会发送',
};
export type HeldReason = keyof typeof heldTexts;

const waitsForEnd = ({ held }: CodeQueuedMessage) => held === 'unfinished';
const isFree = (entry: CodeQueuedMessage) => !entry.held || waitsForEnd(entry);

/** Keeps a session's queue from being sent: its messages may rely on what has not been done, as a publication does. */
export function holdQueue(ws: Workspace, sessionId: string, reason: HeldReason | undefined, which = isFree) {
  const { queue } = ws.runOf(sessionId);
  if (queue.some(which)) ws.changeRun(sessionId, { queue: queue.map(entry => (which(entry) ? { ...entry, held: reason } : entry)) });
}

/** Notes that a run has ended, and decides once what becomes of the messages that waited for it. */
export function noteEnd(ws: Workspace, { sessionId, executionId, status, result }: CodeTaskSnapshot) {
  if (ws.finished.has(executionId)) return;
  ws.finished.add(executionId);
  const { tracker, preparing, guiding } = ws.runOf(sessionId);
  // Guidance stops a run to send a message at once, and the others wait for that one.
  if (guiding || preparing || (tracker && tracker.executionId !== executionId)) return;
  if (status !== 'completed') return holdQueue(ws, sessionId, status === 'aborted' ? 'stopped' : 'failed');
  if (result?.status === 'loop_limit') return holdQueue(ws, sessionId, 'unfinished');
  const message = messagesOf(ws, sessionId).find(({ id }) => id === executionId);
  // A reply at the turn limit can't be continued any more once another message has been answered.
  holdQueue(ws, sessionId, message?.metadata.continuationOf ? undefined : 'failed', waitsForEnd);
}
