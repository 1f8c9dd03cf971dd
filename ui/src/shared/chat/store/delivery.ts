import { onceWithRetry } from '../../../../../common/onceWithRetry';
import { isUnanswered, statusOf } from '../../../api';
import type { AssistantPendingMessage } from '../../../api/chat';
import type { Chat } from './chatState';

const retryPauseMs = 3000;

/** No response, or one from a gateway that didn't reach the server. A server that reports a fault would do so again. */
const isUnreached = (error: unknown) => isUnanswered(error) && [undefined, 502, 503, 504].includes(statusOf(error));

/** Repeats a request that doesn't reach the server until it answers, or until the workspace is closed. */
export async function untilAnswered<Answer>(chat: Chat, send: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await send();
    } catch (error) {
      if (chat.closed || !isUnreached(error)) throw error;
    }
    await new Promise(done => setTimeout(done, retryPauseMs));
  }
}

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
