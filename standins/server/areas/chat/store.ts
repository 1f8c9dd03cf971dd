/*
 * Holds the chat sessions and their messages and keeps the rules for access, order and unread
 * counts. Sessions share one list, while each session's messages have a list of their own. Callers
 * get a session through `lookUp` or `find`, which treat one without a seat for the caller as
 * nonexistent. Changes that clients should hear about end in `announce`, which saves and then
 * emits an event under the session's id. Unread counts compare each member's `readAt` with times
 * from `nextTime`, which only move forward within a session.
 */
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { AssistantMessage, AssistantMessageMetadata, AssistantSession, AssistantSessionEvent } from '../../../../common/api/chat';
import { type Caller, company } from '../../company';
import { Refusal } from '../../kit';
import { perServer } from '../../perServer';
import { seedChat } from './seed';

export const assistantName = '梧宝';
/**
 * Also marks a session as untitled: the first user message with text replaces it.
 */
const defaultTitle = '新的对话';

export interface StoredSession {
  id: string;
  teamId: string;
  ownerId: string;
  title: string;
  scene: string;
  isGroup: boolean;
  /** All members of the session, including the owner. */
  members: { userId: string; readAt: string; pinnedAt?: string }[];
  /** The message of the reply that is being written. */
  replyingId?: string;
  createdAt: string;
  updatedAt: string;
}

export interface StoredMessage extends Pick<AssistantMessage, 'id' | 'role' | 'content' | 'createdAt' | 'attachments'> {
  senderId?: string;
  /** When a reply was complete: it is unread from then on. */
  endedAt?: string;
  metadata: AssistantMessageMetadata;
}

/** The chat sessions of a server with their messages. */
export const chatStore = perServer(kit => {
  const { records } = kit;
  const people = company(kit);
  // Callers change the returned list in place and rely on a later `save`.
  const messagesOf = ({ id }: StoredSession) => records.borrow<StoredMessage>(`chatMessages/${id}`);
  const sessions = records.list<StoredSession>('chatSessions', () =>
    seedChat(people).map(({ session, messages }) => {
      // Replaces the entire list in place, so that seeding doesn't add to messages that are
      // already there.
      messagesOf(session).splice(0, Number.POSITIVE_INFINITY, ...messages);
      return session;
    }),
  );
  const news = new EventEmitter().setMaxListeners(0);
  /** Also writes the message lists that were accessed since the last save. */
  const save = () => records.save('chatSessions');

  // Membership alone isn't enough: the caller must also be acting in the session's team.
  const seatOf = (session: StoredSession, { user, team }: Caller) =>
    session.teamId === team.id ? session.members.find(member => member.userId === user.id) : undefined;
  /** The open event streams of a session's members: a window that shows the session has one. */
  const streams: { sessionId: string; userId: string }[] = [];
  const lookUp = (caller: Caller, id: string) => sessions.find(session => session.id === id && seatOf(session, caller));

  // Saves first, because listeners run synchronously, before this function returns.
  function announce(session: StoredSession, type: AssistantSessionEvent['type']) {
    save();
    news.emit(session.id, { type, sessionId: session.id });
  }

  /** Clients sort messages by time, so timestamps must be unique within a session. */
  function nextTime(session: StoredSession): string {
    // If the clock stands still or goes back, the time moves on by 1 ms: after 10:00:00.500 comes
    // at least 10:00:00.501. ISO strings of this form sort like the times they stand for, so they
    // can be compared as text. The session's `updatedAt` moves along, so the caller has to save.
    session.updatedAt = new Date(Math.max(Date.now(), Date.parse(session.updatedAt) + 1)).toISOString();
    return session.updatedAt;
  }
  function markRead(session: StoredSession, caller: Caller) {
    const seat = seatOf(session, caller);
    // Skips the save when there is nothing new to read.
    if (!seat || seat.readAt === session.updatedAt) return;
    seat.readAt = session.updatedAt;
    save();
  }

  return {
    sessions,
    news,
    nextTime,
    messagesOf,
    seatOf,
    lookUp,
    announce,
    save,

    find(caller: Caller, id: string): StoredSession {
      const session = lookUp(caller, id);
      if (!session) throw new Refusal(404, '会话不存在或已被删除', 'NOT_FOUND');
      return session;
    },

    create({ user, team }: Caller, title = '', scene = ''): StoredSession {
      const now = new Date().toISOString();
      const owned = { id: randomUUID(), teamId: team.id, ownerId: user.id, members: [{ userId: user.id, readAt: now }] };
      const session = { ...owned, title: title.trim() || defaultTitle, scene, isGroup: false, createdAt: now, updatedAt: now };
      sessions.push(session);
      save();
      return session;
    },

    remove(session: StoredSession) {
      sessions.splice(sessions.indexOf(session), 1);
      // The list is emptied before the announcement, whose save then covers both the session and
      // its messages.
      messagesOf(session).length = 0;
      announce(session, 'session_removed');
    },

    /** The caller's window shows the session until the returned function is called. */
    show(session: StoredSession, caller: Caller): () => void {
      const stream = { sessionId: session.id, userId: caller.user.id };
      streams.push(stream);
      markRead(session, caller);
      // Looks for this very object, so a user with two windows keeps the other one's entry. It
      // must be called only once: a second call would find -1 and remove the latest stream of
      // somebody else.
      return () => void streams.splice(streams.indexOf(stream), 1);
    },

    /** Messages count as read once a window that shows their session has loaded them. */
    noteLoaded(session: StoredSession, caller: Caller) {
      if (streams.some(({ sessionId, userId }) => sessionId === session.id && userId === caller.user.id)) markRead(session, caller);
    },

    addMessage(session: StoredSession, fields: Omit<StoredMessage, 'id' | 'createdAt'>): StoredMessage {
      const message = { ...fields, id: randomUUID(), createdAt: nextTime(session) };
      messagesOf(session).push(message);
      // Runs of white space become one space and the title is cut to 24 characters. A message with
      // only attachments keeps the default, so the next one with text sets the title.
      if (session.title === defaultTitle && fields.role === 'user')
        session.title = fields.content.replace(/\s+/g, ' ').slice(0, 24) || defaultTitle;
      announce(session, 'message_created');
      return message;
    },

    toSession(session: StoredSession, caller: Caller): AssistantSession {
      const { id, title, scene, isGroup, members, createdAt, updatedAt } = session;
      // Without a seat the session counts as read up to its last change, which gives no unread
      // messages.
      const { pinnedAt = null, readAt = updatedAt } = seatOf(session, caller) ?? {};
      // A reply counts from its end, not its start: one begun at 10:00 and finished at 10:02 is
      // unread for a member who last read at 10:01. The viewer's own messages and the reply still
      // being written don't count.
      const isUnread = ({ id: messageId, senderId, createdAt: writtenAt, endedAt = writtenAt }: StoredMessage) =>
        endedAt > readAt && senderId !== caller.user.id && messageId !== session.replyingId;
      // Messages are examined only if something changed since the last reading, and then just the
      // latest 100, so the count never exceeds 100.
      const unreadCount = updatedAt > readAt ? messagesOf(session).slice(-100).filter(isUnread).length : 0;
      // For a session that isn't a group this is `false`, and spreading it adds no fields. Members
      // without an avatar are left out, so there can be fewer avatars than members.
      const group = isGroup && {
        memberCount: members.length,
        memberAvatars: members.flatMap(({ userId }) => people.accountOf(userId)?.avatarUrl || []),
        viewerRole: session.ownerId === caller.user.id ? 'owner' : 'member',
      };
      const replying = session.replyingId !== undefined;
      return { id, title, scene, isGroup, isPinned: pinnedAt !== null, pinnedAt, replying, unreadCount, createdAt, updatedAt, ...group };
    },

    // Removes the two fields that only the store uses. Author details are added only if the
    // sender's account is found, so replies have none.
    toMessage(session: StoredSession, { senderId, endedAt: _endedAt, ...message }: StoredMessage, viewerId: string): AssistantMessage {
      const sender = senderId ? people.accountOf(senderId) : undefined;
      const author = sender && { isOwnMessage: sender.id === viewerId, senderName: sender.displayName, senderAvatarUrl: sender.avatarUrl };
      return { ...message, sessionId: session.id, ...author };
    },
  };
});
