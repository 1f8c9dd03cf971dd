import type { AssistantSession } from '../../../api/chat';
import { isMentioned } from '../../mentions';
import { type Chat, markUnseen, messagePageSize } from './chatState';

/** More messages than this are announced by their number; those that mention the user still by themselves. */
const maxSingleNotices = 3;

/** Announces what others have written in a group that isn't open. `before` is the group as it was last listed. */
export async function announceGroupNews(chat: Chat, group: AssistantSession, before: AssistantSession | undefined): Promise<void> {
  const { id: sessionId, title: groupTitle, unreadCount = 0, updatedAt } = group;
  const notifyCount = (count: number) =>
    count > 0 && chat.notices.notifyGroupUnread({ key: `${sessionId}:${updatedAt}`, sessionId, groupTitle, count });
  const [page, answer] = await Promise.all([
    chat.api.listMessages(sessionId, { limit: messagePageSize, scene: chat.scene }).catch(() => undefined),
    chat.api.listSessionMembers(sessionId).catch(() => undefined),
  ]);
  if (chat.closed || chat.get().viewedId === sessionId) return;
  if (!page || page.sessionStale) return void notifyCount(unreadCount);

  const fromOthers = page.messages.filter(({ isOwnMessage }) => isOwnMessage === false);
  const known = before?.updatedAt;
  const news = known ? fromOthers.filter(({ createdAt }) => createdAt > known) : fromOthers.slice(-(unreadCount || 1));
  const names = answer?.members.map(({ displayName }) => displayName);
  const ownName = answer?.members.find(({ isSelf }) => isSelf)?.displayName ?? '';
  if (news.length > 0) markUnseen(chat, sessionId);
  const single = news.length > maxSingleNotices ? news.filter(({ content }) => isMentioned(content, ownName, names)) : news;
  for (const { id, senderName, content } of single) {
    const mentioned = isMentioned(content, ownName, names);
    chat.notices.notifyGroupMessage({ key: id, sessionId, groupTitle, senderName, content, mentioned, viewing: false });
  }
  notifyCount(news.length - single.length);
}
