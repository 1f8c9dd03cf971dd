import { closeOpenSteps } from '../../../../../common/assistantReply';
import { newRequestKey } from '../../../api';
import type { AssistantPendingMessage } from '../../../api/chat';
import { untilAnswered } from '../../../host/connection';
import { type Chat, type ChatState, isBusy, waitingMessages } from './chatState';
import { refreshPendingQueue } from './delivery';
import { finishReply, reloadMessages } from './replies';
import { sendChatMessage } from './sending';

/** The viewed session is idle and has a message waiting. */
export function mayClaim(state: ChatState): boolean {
  const { viewedId, claiming, stopping, interaction, queue, editedId } = state;
  const [next] = waitingMessages(queue[viewedId]);
  return (
    next !== undefined && next.id !== editedId && !claiming && !stopping[viewedId] && !interaction[viewedId] && !isBusy(state, viewedId)
  );
}

function deliver(chat: Chat, sessionId: string, claimed: AssistantPendingMessage) {
  const { content: text, attachments, clientContext: context } = claimed;
  const skills = Array.isArray(context?.skillRefs) ? context.skillRefs : [];
  void sendChatMessage(chat, { text, attachments, skills, context, sessionId, claimed });
}

export async function claimNextMessage(chat: Chat, sessionId: string): Promise<void> {
  const [next] = waitingMessages(chat.get().queue[sessionId]);
  if (!next) return;
  chat.set({ claiming: true });
  // Named, since a server that ignores the key would answer a repeated claim with the message after it.
  const key = newRequestKey();
  // A refused claim delivers nothing; the next idle second tries again.
  const claim = () => chat.api.claimPendingMessage(sessionId, next.id, key);
  const answer = await untilAnswered(claim, () => chat.closed).catch(() => undefined);
  if (answer?.message) deliver(chat, sessionId, answer.message);
  chat.set({ claiming: false });
  await refreshPendingQueue(chat, sessionId);
}

/** Ends the running reply and sends a queued message at once. */
export async function guideQueuedMessage(chat: Chat, pendingId: string): Promise<void> {
  const { viewedId: sessionId, stopping, live } = chat.get();
  if (!sessionId || stopping[sessionId]) return;
  chat.set({ claiming: true, stopping: { ...stopping, [sessionId]: true } });
  chat.sends.get(sessionId)?.abort();
  const shown = live[sessionId];
  if (shown)
    finishReply(
      chat,
      sessionId,
      { ...shown.reply, status: 'aborted', processSteps: closeOpenSteps(shown.reply.processSteps) },
      shown.traceId,
    );

  let guided = false;
  try {
    const key = newRequestKey();
    const guide = () => chat.api.guidePendingMessage(sessionId, pendingId, key);
    const answer = await untilAnswered(guide, () => chat.closed);
    guided = answer.guided === true;
    if (guided && answer.message) deliver(chat, sessionId, answer.message);
  } catch (error) {
    chat.report(error, '引导失败');
  }
  chat.set({ claiming: false, stopping: { ...chat.get().stopping, [sessionId]: undefined } });
  // The reply was ended only locally; it may still be running on the server.
  if (!guided) await reloadMessages(chat, sessionId);
  await refreshPendingQueue(chat, sessionId);
}

/** Edits or deletes a queued message by `change`; the queue is read again either way. True when it succeeded. */
export async function changeQueue(chat: Chat, sessionId: string, change: Promise<unknown>, failure: string): Promise<boolean> {
  try {
    await change;
    return true;
  } catch (error) {
    chat.report(error, failure);
    return false;
  } finally {
    await refreshPendingQueue(chat, sessionId);
  }
}
