/*
 * Turns the final snapshot of a run into a stored session message and brings the page's state in
 * line with it. A local copy is shown first, the server's message then takes its place, and only
 * after that is the runner told that it may let go. `ws.finishing` holds the work in progress for
 * each execution, so that repeated reports of one end share a single attempt.
 */
import type { CodeTaskSnapshot } from '../../../../../common/codeTask';
import type { CodeSessionMessage, NewCodeSessionMessage } from '../../../api';
import { answers, isLocal, isOvertaken, withMessage } from '../model/messageOrder';
import { newerHeader } from '../model/progress';
import { codeTaskFinalMessage } from '../model/storedReplies';
import { codeErrorText, isServerUnavailable } from './failures';
import { noteEnd } from './heldMessages';
import { changeMessages, messagesOf } from './messages';
import { followRepairSession } from './repairs';
import { changeSession, markSessionRead } from './sessionLists';
import { isGone, type SessionRef, type Workspace } from './workspace';

const justFinishedMs = 1000;
const syncFailedText = '任务已结束，但最终结果同步失败，返回本会话后会自动重试';
/**
 * This matches a part of `syncFailedText`, so the two wordings must change together. Otherwise the
 * error would no longer be cleared after a successful retry.
 */
const isSyncFailure = (error: string) => error.includes('最终结果同步失败');

/**
 * Stores the end of a run as one message, then clears it from the runner. Until then the runner's snapshot allows a retry:
 * the execution id is the idempotency key, so finishing it again stores nothing new. Rejects when storing failed.
 */
export async function finalizeCodeTask(ws: Workspace, snapshot: CodeTaskSnapshot, projectId = snapshot.projectId || ws.get().projectId) {
  const { sessionId, executionId } = snapshot;
  const message = codeTaskFinalMessage(snapshot);
  // Without a final message or a project, or once the session is gone, this resolves with nothing
  // stored and the end isn't noted.
  if (!message || !projectId || isGone(ws, { projectId, sessionId })) return;
  noteEnd(ws, snapshot);

  // For project `p1`, session `s1` and execution `e1` the key is `p1:s1:e1`; `isFinishing` relies
  // on this order.
  const key = `${projectId}:${sessionId}:${executionId}`;
  const running = ws.finishing.get(key);
  if (running) return running;
  // The entry is deleted before `changeRun`, so whoever reacts to that change no longer sees the
  // session as finishing. Both happen after a failure too, which lets a later call try again.
  const work = storeAndAcknowledge(ws, { projectId, sessionId }, snapshot, message).finally(() => {
    ws.finishing.delete(key);
    // The session's queue waits for this.
    ws.changeRun(sessionId, {});
  });
  ws.finishing.set(key, work);
  return work;
}

/**
 * The closing colon matters: without it, session `s1` would also match the keys of `s12`.
 */
export const isFinishing = (ws: Workspace, { projectId, sessionId }: SessionRef) =>
  [...ws.finishing.keys()].some(key => key.startsWith(`${projectId}:${sessionId}:`));

async function storeAndAcknowledge(ws: Workspace, session: SessionRef, snapshot: CodeTaskSnapshot, message: NewCodeSessionMessage) {
  const { projectId, sessionId } = session;
  const { executionId } = snapshot;
  const { header } = ws.runOf(sessionId);
  // A timer left from the previous run would otherwise reset `justFinished` too early for this
  // one.
  clearTimeout(ws.justFinishedTimers.get(sessionId));
  // The header is updated only if it belongs to this execution, so a late end doesn't overwrite
  // the header of another run.
  ws.changeRun(sessionId, { justFinished: true, ...(header?.executionId === executionId && { header: newerHeader(header, snapshot) }) });
  if (ws.isOnScreen(sessionId)) showLocalCopy(ws, snapshot, message);
  try {
    const { message: stored } = await ws.api.appendCodeSessionMessage(projectId, sessionId, message);
    showStored(ws, session, executionId, stored);
    closeOpenRun(ws, executionId);
    // Acknowledging comes last, because a failed append must leave the runner's snapshot in place.
    // If the acknowledgement itself fails, it takes the same path as a failed append.
    await ws.bridge?.code.acknowledgeTask(sessionId, executionId);
  } catch (error) {
    const text = isServerUnavailable(error) ? syncFailedText : codeErrorText(error, syncFailedText);
    // A retry in the background doesn't replace what was said about the first failure.
    if (ws.isOnScreen(sessionId) && !isSyncFailure(ws.get().error)) ws.set({ error: text });
    throw error;
  }
  // Reached only after success, so a failed attempt keeps the run's entries in both maps.
  ws.buffers.delete(executionId);
  ws.appliedRevisions.delete(executionId);
  ws.justFinishedTimers.set(
    sessionId,
    setTimeout(() => ws.changeRun(sessionId, { justFinished: false }), justFinishedMs),
  );
}

function showLocalCopy(ws: Workspace, { sessionId, executionId, updatedAt }: CodeTaskSnapshot, message: NewCodeSessionMessage) {
  // A stored answer already on show isn't replaced by a local copy, but an earlier local copy is.
  if (messagesOf(ws, sessionId).some(shown => answers(executionId)(shown) && !isLocal(shown))) return;
  const { role, content, status = 'completed', metadata = {} } = message;
  const createdAt = new Date(updatedAt || Date.now()).toISOString();
  const copy = { id: `local-terminal-${executionId}`, sessionId, role, content, status, metadata, createdAt };
  changeMessages(ws, sessionId, withMessage(copy, answers(executionId)));
}

function showStored(ws: Workspace, session: SessionRef, executionId: string, stored: CodeSessionMessage) {
  const { sessionId } = session;
  const failed = stored.role === 'system';
  const { tracker } = ws.runOf(sessionId);
  // A newer run of the session keeps it replying, and the end of a newer one stays its state.
  const isCurrent = tracker ? tracker.executionId === executionId : !isOvertaken(messagesOf(ws, sessionId), executionId);
  // If execution `a` is stored while the tracker follows `b`, the session's status stays as it is,
  // yet the message of `a` still enters the cached list below.
  if (isCurrent) {
    changeSession(ws, session, { replyStatus: failed ? 'failed' : 'completed', updatedAt: stored.createdAt, hasUnread: true });
    followRepairSession(ws, sessionId, stored.metadata.executionStatus === 'completed' ? 'completed' : 'failed');
  }
  // A session whose messages aren't cached gets no list here, as one holding just this message
  // would look complete.
  if (ws.messageCache.has(sessionId)) changeMessages(ws, sessionId, withMessage(stored, answers(executionId)));
  if (!ws.isOnScreen(sessionId)) return;
  if (failed && isCurrent) ws.set({ error: stored.content });
  else if (isSyncFailure(ws.get().error)) ws.set({ error: '' });
  // The session was marked unread above if this run is current; being on screen, it is marked read
  // again.
  void markSessionRead(ws, session);
}

/**
 * The keys of `openRuns` aren't used to find the run; each entry's `executionId` is compared
 * instead.
 */
export function closeOpenRun(ws: Workspace, executionId: string) {
  for (const [key, run] of Object.entries(ws.openRuns.all())) if (run.executionId === executionId) ws.openRuns.set(key, undefined);
}
