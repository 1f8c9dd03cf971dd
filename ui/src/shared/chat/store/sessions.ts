import type { AssistantSession } from '../../../api/chat';
import { type Chat, markUnseen } from './chatState';
import { announceGroupNews } from './groupNews';

const sessionPageSize = 30;
const defaultTitles = ['', '新的对话', '新对话', '未命名会话'];

export const hasDefaultTitle = ({ title = '' }: AssistantSession) => defaultTitles.includes(title);
const timeOf = ({ updatedAt, createdAt }: AssistantSession) => updatedAt ?? createdAt;

/** Pinned sessions first, the last pinned on top; then the most recent. */
function sortSessions(sessions: AssistantSession[]): AssistantSession[] {
  const place = (session: AssistantSession) => (session.isPinned ? `1${session.pinnedAt ?? ''}` : `0${timeOf(session)}`);
  return sessions.toSorted((one, other) => (place(one) === place(other) ? 0 : place(one) < place(other) ? 1 : -1));
}

export function putSessions(chat: Chat, sessions: AssistantSession[]): void {
  const others = chat.get().sessions.filter(known => !sessions.some(({ id }) => id === known.id));
  chat.set({ sessions: sortSessions([...sessions, ...others]) });
}

/** Merges the session record that came with a page of messages. */
export function mergeSession(chat: Chat, session: AssistantSession): void {
  const known = chat.sessionOf(session.id);
  if (!known && !session.title) return;
  const keepsTitle = known?.source === 'dudarez' && hasDefaultTitle(session) && !hasDefaultTitle(known);
  const own = known && { isPinned: known.isPinned, pinnedAt: known.pinnedAt, ...(keepsTitle && { title: known.title }) };
  putSessions(chat, [{ ...known, ...session, ...own }]);
}

/** Reads the newest sessions again; older pages that are listed stay. Rejects when the list can't be read. */
export async function loadSessions(chat: Chat): Promise<void> {
  const listedBefore = new Map(chat.get().sessions.map(session => [session.id, session]));
  const { sessions, hasMore = sessions.length >= sessionPageSize } = await chat.api.listSessions({
    limit: sessionPageSize,
    scene: chat.scene,
  });
  if (chat.closed) return;
  const { ready, viewedId, sessionPages } = chat.get();
  const oldest = hasMore
    ? sessions
        .filter(({ isPinned }) => !isPinned)
        .map(timeOf)
        .sort()[0]
    : '';
  const isGone = (session: AssistantSession) => listedBefore.has(session.id) && session.id !== viewedId && timeOf(session) >= oldest;
  // Local changes made while the request was in flight are newer than the response.
  const isUntouched = (id: string) => chat.sessionOf(id) === listedBefore.get(id);
  const fresh = sessions.filter(({ id }) => isUntouched(id));
  const listed = new Set(sessions.map(({ id }) => id));

  for (const session of ready ? fresh.filter(({ id }) => id !== viewedId) : []) {
    const before = listedBefore.get(session.id);
    if (before?.replying && !session.replying) markUnseen(chat, session.id);
    // A server need not count unread messages.
    const hasNews =
      session.unreadCount === undefined
        ? timeOf(session) > (before ? timeOf(before) : '')
        : session.unreadCount > (before?.unreadCount ?? 0);
    if (session.isGroup && hasNews) void announceGroupNews(chat, session, before);
  }
  const keepsPaging = hasMore && listedBefore.size > sessions.length;
  chat.set({
    sessions: chat.get().sessions.filter(session => listed.has(session.id) || !isGone(session)),
    sessionPages: keepsPaging ? sessionPages : hasMore ? 'more' : 'complete',
  });
  putSessions(chat, fresh);
  for (const id of listedBefore.keys()) if (!chat.sessionOf(id)) keepDraft(chat, id);
}

/** Like `loadSessions`, but ignores failures: the next refresh retries. */
export const refreshSessions = (chat: Chat) => loadSessions(chat).catch(() => {});

export async function loadMoreSessions(chat: Chat): Promise<void> {
  const { sessions: known, sessionPages } = chat.get();
  if (sessionPages === 'loading' || sessionPages === 'complete') return;
  const last = known.findLast(({ isPinned }) => !isPinned);
  chat.set({ sessionPages: 'loading' });
  try {
    const query = { limit: sessionPageSize, beforeUpdatedAt: last && timeOf(last), beforeId: last?.id, scene: chat.scene };
    const { sessions, hasMore = sessions.length >= sessionPageSize } = await chat.api.listSessions(query);
    putSessions(chat, sessions);
    chat.set({ sessionPages: hasMore ? 'more' : 'complete' });
  } catch {
    chat.set({ sessionPages: 'failed' }); // the list offers to try again
  }
}

/** Shows a session, or a new conversation for the empty id. The background work for the previously viewed session is aborted. */
export function viewSession(chat: Chat, sessionId: string): void {
  const { viewedId: leftId } = chat.get();
  if (leftId === sessionId) return;
  // The list may have been read before the server noticed that the session was open.
  chat.changeSession(leftId, { unreadCount: 0 });
  chat.visit.abort();
  chat.visit = new AbortController();
  chat.followsBottom = true;
  chat.remembered?.set(sessionId);
  const loadingMessages = sessionId !== '' && !chat.get().messages[sessionId];
  chat.set({ viewedId: sessionId, history: 'complete', members: [], loadingMembers: true, loadingMessages, loadError: '' });
  chat.put('unseen', sessionId, undefined);
}

/** Nothing typed is lost with its session. */
function keepDraft(chat: Chat, sessionId: string): void {
  if (chat.drafts.rescue(sessionId)) chat.toast.info('会话已不存在，未发送的内容已移到新对话');
}

/** Removes a session that no longer exists for this user from the list, the view and the caches. */
export function dropSession(chat: Chat, sessionId: string): void {
  chat.put('live', sessionId, undefined);
  chat.sends.get(sessionId)?.abort();
  if (chat.get().viewedId === sessionId) viewSession(chat, '');
  keepDraft(chat, sessionId);
  chat.set({ sessions: chat.get().sessions.filter(({ id }) => id !== sessionId) });
  chat.put('messages', sessionId, undefined);
  chat.cache?.remove(sessionId);
}
