import { onceWithRetry } from '../../../../../common/onceWithRetry';
import type { AssistantPendingMessage } from '../../../api/chat';
import type { Chat } from './chatState';

/** Reads a session's queue again, silently: the next refresh tries again. */
export async function refreshPendingQueue(chat: Chat, sessionId: string): Promise<void> {
  const before = chat.get().queue[sessionId];
  const answer = await chat.api.listPendingMessages(sessionId).catch(() => undefined);
  if (!answer || chat.closed) return;
  const messages = answer.messages.filter(({ id }) => !chat.delivering.has(id));
  // The response may lack messages that were queued or sent while it was in flight.
  if (chat.get().queue[sessionId] !== before) return refreshPendingQueue(chat, sessionId);
  if (JSON.stringify(messages) !== JSON.stringify(before)) chat.put('queue', sessionId, messages);
}

/** Removes a claimed message from the local queue, and reports its outcome to the server exactly once. */
export function createDelivery(chat: Chat, sessionId: string, { id, claimToken }: AssistantPendingMessage) {
  let sentMessageId: string | undefined;
  chat.delivering.add(id);
  chat.put(
    'queue',
    sessionId,
    chat.get().queue[sessionId]?.filter(queued => queued.id !== id),
  );

  const confirm = onceWithRetry(async () => {
    await chat.api.finishPendingMessage(sessionId, id, { claimToken, sentMessageId });
    await refreshPendingQueue(chat, sessionId);
  });

  return {
    confirm,

    noteStored(messageId: string) {
      sentMessageId = messageId;
      confirm().catch(() => chat.toast.error('消息已发送，但队列确认失败，将在本轮结束时重试'));
    },

    /** True when the message was returned to the server's queue unsent. */
    async settleAfterFailure(): Promise<boolean> {
      if (sentMessageId) {
        await confirm().catch(() => chat.toast.error('消息已发送，但队列确认失败，请稍后刷新'));
        return false;
      }
      const answer = await chat.api.finishPendingMessage(sessionId, id, { claimToken, discard: true }).catch(() => undefined);
      chat.delivering.delete(id);
      await refreshPendingQueue(chat, sessionId);
      return answer?.finished === true;
    },
  };
}
