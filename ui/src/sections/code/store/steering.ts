import type { Qiwu } from '../../../../../common/bridge';
import type { CodeSessionMessage } from '../../../api';
import { toast } from '../../../kit';
import { answers, latestUserMessageId, withMessage, withStoredMessages } from '../model/messageOrder';
import { type CodeSubagent, currentInteraction, staleStopSnapshot, stoppedText } from '../model/progress';
import { isStoppedReply, persistableProcessSteps } from '../model/storedReplies';
import { showFailure, toastFailure } from './failures';
import { finalizeCodeTask } from './finishing';
import { noteSnapshot, readTaskState, showSnapshot } from './liveReply';
import { changeMessages, messagesOf } from './messages';
import { changeQueue, deleteQueuedMessage, latestExecutionId, sendQueuedMessage, waitsForCode } from './sending';
import { changeSession } from './sessionLists';
import { isReplying, noLiveReply, type SessionRef, type Workspace } from './workspace';

// What the user can do while the assistant works: stop it, guide it, answer it, and pause one of its sub-agents.

/** `terminal`: the run had already ended. */
type StopResult = 'stopped' | 'terminal' | 'failed';

export async function stopCodeReply(ws: Workspace, { projectId, sessionId }: SessionRef = ws.get()): Promise<StopResult> {
  const session = { projectId, sessionId };
  const { stopping, preparing, tracker } = ws.runOf(sessionId);
  if (!projectId || !sessionId || stopping) return 'failed';
  // There is nothing to cancel yet, and a stop through the server could use up the idempotency key of the coming answer.
  if (preparing && !tracker) return 'failed';
  ws.changeRun(sessionId, { stopping: true });
  try {
    const result = (ws.bridge && (await stopHere(ws, ws.bridge, session))) || (await stopElsewhere(ws, session));
    // A send that is still in flight clears the flag when it ends.
    if (!tracker || ws.runOf(sessionId).tracker !== tracker) ws.changeRun(sessionId, { stopping: false });
    return result;
  } catch (error) {
    // The run continues, so its progress is applied again.
    const kept = await readTaskState(ws, sessionId);
    if (tracker) tracker.cancelled = false;
    for (const id of [kept?.executionId, tracker?.executionId]) ws.stopped.delete(id ?? '');
    if (kept?.status === 'running') showSnapshot(ws, kept);
    ws.changeRun(sessionId, { stopping: false });
    if (ws.isOnScreen(sessionId)) showFailure(ws, error, '暂停回复失败，请稍后重试');
    return 'failed';
  }
}

/** Cancels the page's own send and stops the runner. Returns the execution that the runner stopped. */
export async function stopLocalRun(ws: Workspace, sessionId: string): Promise<string | undefined> {
  const { tracker } = ws.runOf(sessionId);
  if (tracker) tracker.cancelled = true;
  if (tracker?.executionId) ws.stopped.add(tracker.executionId);
  const answer = await ws.bridge?.code.stopTask({ sessionId, executionId: tracker?.executionId || undefined });
  if (!answer?.stopped || !answer.executionId) return undefined;
  ws.stopped.add(answer.executionId);
  return answer.executionId;
}

/** Undefined when this computer knows of no run of the session. */
async function stopHere(ws: Workspace, { code }: Qiwu, { projectId, sessionId }: SessionRef): Promise<StopResult | undefined> {
  const { tracker } = ws.runOf(sessionId);
  if (await stopLocalRun(ws, sessionId)) return 'stopped';
  const kept = await code.getTaskState(sessionId);
  if (kept?.status === 'running') {
    ws.stopped.add(kept.executionId);
    if ((await code.stopTask({ sessionId, executionId: kept.executionId })).stopped) return 'stopped';
    ws.stopped.delete(kept.executionId);
  } else if (kept && (!tracker || tracker.executionId === kept.executionId)) {
    noteSnapshot(ws, kept);
    showSnapshot(ws, kept);
    await finalizeCodeTask(ws, kept, projectId);
    return kept.status === 'aborted' ? 'stopped' : 'terminal';
  }
  // A send that is still being prepared ends itself as stopped.
  return tracker && 'stopped';
}

/** Stops through the server, which asks the user's computers. */
async function stopElsewhere(ws: Workspace, session: SessionRef): Promise<StopResult> {
  const { projectId, sessionId } = session;
  const { available, found } = await ws.api.stopCodeSessionTask(projectId, sessionId);
  if (!available) throw new Error('应用所在的电脑当前不在线，无法停止回复');
  const { replyStatus, message } = await ws.api.getCodeSessionTaskState(projectId, sessionId);
  if (ws.isOnScreen(sessionId)) ws.live.set(noLiveReply);
  if (message) changeMessages(ws, sessionId, withStoredMessages([message]));
  if (replyStatus !== 'replying') {
    changeSession(ws, session, { replyStatus });
    return message && isStoppedReply(message) ? 'stopped' : 'terminal';
  }
  // The computer that holds a run stores its end. A reply stored here would use up that answer's idempotency key.
  if (found || !ws.bridge) return 'terminal';
  const executionId = latestUserMessageId(messagesOf(ws, sessionId)) || `stale-stop-${sessionId}`;
  await finalizeCodeTask(ws, staleStopSnapshot({ ...session, executionId }), projectId);
  return 'stopped';
}

/**
 * Stops the running reply and sends a queued message at once. The message stays in the queue when the stop fails. One that was held is only let
 * go: several of them are then sent in their order.
 */
export async function guideQueuedMessage(ws: Workspace, queuedId: string): Promise<void> {
  const { projectId, sessionId } = ws.get();
  const { queue, guiding } = ws.runOf(sessionId);
  const entry = queue.find(({ id }) => id === queuedId);
  if (!entry || guiding || waitsForCode(ws, projectId)) return;
  if (entry.held)
    return changeQueue(ws, sessionId, entries => entries.map(other => (other === entry ? { ...entry, held: undefined } : other)));
  if (!isReplying(ws, sessionId)) return sendQueuedMessage(ws, sessionId, entry);
  const executionId = latestExecutionId(ws, sessionId);
  // Until its own message is stored, the running send has nothing that a guided message could follow.
  if (!executionId || executionId.startsWith('local-')) return;

  const guided = { ...entry, delivery: 'manual-guidance' as const, metadata: { ...entry.metadata, guidedAfterExecutionId: executionId } };
  ws.changeRun(sessionId, { guiding: queuedId, queue: [guided, ...queue.filter(other => other !== entry)] });
  const placeholder = optimisticStopReply(ws, sessionId, executionId);
  if (!messagesOf(ws, sessionId).some(answers(executionId))) changeMessages(ws, sessionId, withMessage(placeholder));

  const result = await stopCodeReply(ws, { projectId, sessionId });
  const isStillQueued = ws.runOf(sessionId).queue.includes(guided);
  const sending = result === 'stopped' && isStillQueued ? sendQueuedMessage(ws, sessionId, guided) : undefined;
  if (result !== 'stopped') {
    changeMessages(ws, sessionId, messages => messages.filter(({ id }) => id !== placeholder.id));
    changeQueue(ws, sessionId, entries => entries.map(other => (other === guided ? entry : other)));
  }
  ws.changeRun(sessionId, { guiding: undefined });
  await sending;
}

function optimisticStopReply(ws: Workspace, sessionId: string, executionId: string): CodeSessionMessage {
  const { reply } = ws.live.get();
  const processSteps = persistableProcessSteps(reply);
  return {
    id: `local-guidance-stop-${executionId}`,
    sessionId,
    role: 'assistant',
    content: stoppedText,
    status: 'completed',
    createdAt: new Date().toISOString(),
    metadata: {
      sourceExecutionId: executionId,
      optimisticGuidanceStop: true,
      executionStatus: 'stopped',
      replyStatus: 'stopped',
      ...(reply.content.trim() && { partialContent: reply.content }),
      ...(processSteps.length > 0 && { processSteps }),
    },
  };
}

/** Moves a queued message back into the composer, in front of what is being typed there. */
export function editQueuedMessage(ws: Workspace, queuedId: string): void {
  const { sessionId } = ws.get();
  const entry = ws.runOf(sessionId).queue.find(({ id }) => id === queuedId);
  if (!entry) return;
  deleteQueuedMessage(ws, sessionId, queuedId);
  ws.drafts.restore(sessionId, { text: entry.content, attachments: entry.attachments });
}

/** Answers the plan or questions on screen. Rejects with the message that the card shows. */
export async function resolveCodeInteraction(ws: Workspace, answer: unknown): Promise<void> {
  const { sessionId } = ws.get();
  const requestId = ws.runOf(sessionId).interaction?.requestId;
  if (!requestId || !ws.bridge) return;
  const { resolved } = await ws.bridge.code.resolveInteraction({ requestId, answer });
  if (resolved) {
    if (ws.runOf(sessionId).interaction?.requestId === requestId) ws.changeRun(sessionId, { interaction: undefined });
    return;
  }
  const current = currentInteraction((await readTaskState(ws, sessionId))?.events ?? []);
  ws.changeRun(sessionId, { interaction: current?.requestId === requestId ? undefined : current });
  const expired = '这条确认请求已失效，状态已刷新，请继续操作';
  // The answered card is no longer shown, so the failure becomes a toast.
  toast.warning(expired);
  throw new Error(expired);
}

export async function pauseSubagent(ws: Workspace, subagentId: string): Promise<void> {
  const { sessionId } = ws.get();
  if (!sessionId || !ws.bridge) return;
  const turn = (from: CodeSubagent['status'], status: CodeSubagent['status']) =>
    ws.changeRun(sessionId, {
      subagents: ws
        .runOf(sessionId)
        .subagents.map(other => (other.id === subagentId && other.status === from ? { ...other, status } : other)),
    });
  turn('running', 'stopping');
  try {
    if (!(await ws.bridge.code.cancelSubagent({ sessionId, subagentId })).queued) throw new Error('该子任务当前无法暂停');
    toast.info('已发出暂停指令，主 AI 将停止等待该子任务并继续主任务');
  } catch (error) {
    turn('stopping', 'running');
    toastFailure(error, '该子任务当前无法暂停');
  }
}
