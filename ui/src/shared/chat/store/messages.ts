import type { AssistantMessage, MessagePage } from '../../../api/chat';
import { isLocalMessage, mergeServerMessages, sortMessages } from '../../thread/mergeServerMessages';
import { type Chat, changeMetadata, messagePageSize } from './chatState';
import { dropSession, mergeSession } from './sessions';

const reachedShownMs = 1500;

export const fetchLatestPage = (chat: Chat, sessionId: string, signal?: AbortSignal) =>
  chat.api.listMessages(sessionId, { limit: messagePageSize, scene: chat.scene }, { signal });

export const hasOlderMessages = ({ hasMore, messages }: MessagePage) => hasMore ?? messages.length > 0;

/** Merges the latest page into the session's list. False when the page is of no use: the session is gone, or the page is outdated. */
export function takeLatestPage(chat: Chat, sessionId: string, page: MessagePage): boolean {
  if (chat.closed || (page.run?.status === 'running' && chat.endedTraces.has(page.run.traceId))) return false;
  if (page.sessionStale) {
    reportGone(chat, sessionId);
    dropSession(chat, sessionId);
    return false;
  }
  const shown = chat.get().messages[sessionId] ?? [];
  const stored = shown.filter(message => !isLocalMessage(message));
  // If more than a page of messages has arrived meanwhile, keeping the older ones would leave a gap that scrolling never fills.
  const leavesHole = page.hasMore === true && stored.length > 0 && stored.at(-1)!.createdAt < page.messages[0]?.createdAt;
  chat.changeMessages(sessionId, known => sortMessages(mergeServerMessages(page.messages, { preserveAllMissing: !leavesHole })(known)));
  if (leavesHole && chat.get().viewedId === sessionId) chat.set({ history: 'more' });
  if (page.session) mergeSession(chat, page.session);
  return true;
}

function reportGone(chat: Chat, sessionId: string) {
  const session = chat.sessionOf(sessionId);
  // A panel that remembers its session across visits starts anew without a word.
  if (chat.get().viewedId !== sessionId || (chat.remembered && !session)) return;
  chat.toast.info(session?.isGroup ? `你已不在群聊「${session.title || '未命名会话'}」中` : '会话不存在或已被删除');
}

export async function loadOlderMessages(chat: Chat): Promise<void> {
  const { viewedId, history, messages } = chat.get();
  const oldest = messages[viewedId]?.find(message => !isLocalMessage(message));
  if (history !== 'more' || !oldest) return;
  const { signal } = chat.visit;
  chat.set({ history: 'loading' });
  try {
    const query = { limit: messagePageSize, beforeCreatedAt: oldest.createdAt, beforeId: oldest.id, scene: chat.scene };
    const page = await chat.api.listMessages(viewedId, query, { signal });
    if (signal.aborted) return;
    chat.changeMessages(viewedId, known => [...page.messages.filter(older => !known.some(({ id }) => id === older.id)), ...known]);
    chat.set({ history: hasOlderMessages(page) ? 'more' : 'reached' });
    setTimeout(() => !signal.aborted && chat.get().history === 'reached' && chat.set({ history: 'complete' }), reachedShownMs);
  } catch (error) {
    if (signal.aborted) return;
    chat.set({ history: 'more' });
    chat.report(error, '加载消息失败');
  }
}

export async function requestProcessDetails(chat: Chat, { sessionId, id }: AssistantMessage): Promise<void> {
  const { processSteps } = await chat.api.getMessageProcessDetails(sessionId, id);
  changeMetadata(chat, sessionId, id, { processSteps, processDetailsDeferred: false });
}

/** Marks a local user message as failed, so that it can be resent. False when the server's copy has already replaced it. */
export function markUndelivered(chat: Chat, sessionId: string, localId: string | undefined): boolean {
  const isThere = chat.get().messages[sessionId]?.some(({ id }) => id === localId) === true;
  if (isThere) changeMetadata(chat, sessionId, localId!, { localDeliveryStatus: 'failed' });
  return isThere;
}
