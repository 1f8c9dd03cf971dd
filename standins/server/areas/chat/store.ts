import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { AssistantMessage, AssistantMessageMetadata, AssistantSession, AssistantSessionEvent } from '../../../../common/api/chat';
import { type Caller, company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { seedChat } from './seed';

export const assistantName = '梧宝';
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
  metadata: AssistantMessageMetadata;
}

/** Creates one instance per server, on first use. */
export function perServer<Thing>(create: (kit: ServerKit) => Thing): (kit: ServerKit) => Thing {
  const things = new WeakMap<ServerKit, Thing>();
  return kit => {
    if (!things.has(kit)) things.set(kit, create(kit));
    return things.get(kit)!;
  };
}

/** The chat sessions of a server with their messages. */
export const chatStore = perServer(kit => {
  const { records } = kit;
  const people = company(kit);
  const messagesOf = ({ id }: StoredSession) => records.borrow<StoredMessage>(`chatMessages/${id}`);
  const sessions = records.list<StoredSession>('chatSessions', () =>
    seedChat(people).map(({ session, messages }) => {
      messagesOf(session).splice(0, Number.POSITIVE_INFINITY, ...messages);
      return session;
    }),
  );
  const news = new EventEmitter().setMaxListeners(0);
  /** Also writes the message lists that were accessed since the last save. */
  const save = () => records.save('chatSessions');

  const seatOf = (session: StoredSession, { user, team }: Caller) =>
    session.teamId === team.id ? session.members.find(member => member.userId === user.id) : undefined;
  const lookUp = (caller: Caller, id: string) => sessions.find(session => session.id === id && seatOf(session, caller));

  function announce(session: StoredSession, type: AssistantSessionEvent['type']) {
    save();
    news.emit(session.id, { type, sessionId: session.id });
  }

  return {
    sessions,
    news,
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
      messagesOf(session).length = 0;
      announce(session, 'session_removed');
    },

    addMessage(session: StoredSession, fields: Omit<StoredMessage, 'id' | 'createdAt'>): StoredMessage {
      // Clients sort messages by time, so timestamps must be unique within a session.
      session.updatedAt = new Date(Math.max(Date.now(), Date.parse(session.updatedAt) + 1)).toISOString();
      const message = { ...fields, id: randomUUID(), createdAt: session.updatedAt };
      messagesOf(session).push(message);
      if (session.title === defaultTitle && fields.role === 'user')
        session.title = fields.content.replace(/\s+/g, ' ').slice(0, 24) || defaultTitle;
      announce(session, 'message_created');
      return message;
    },

    toSession(session: StoredSession, caller: Caller): AssistantSession {
      const { id, title, scene, isGroup, members, createdAt, updatedAt } = session;
      const { pinnedAt = null, readAt = updatedAt } = seatOf(session, caller) ?? {};
      const isUnread = (message: StoredMessage) => message.createdAt > readAt && message.senderId !== caller.user.id;
      const unreadCount = updatedAt > readAt ? messagesOf(session).slice(-100).filter(isUnread).length : 0;
      const group = isGroup && {
        memberCount: members.length,
        memberAvatars: members.flatMap(({ userId }) => people.accountOf(userId)?.avatarUrl || []),
        viewerRole: session.ownerId === caller.user.id ? 'owner' : 'member',
      };
      const replying = session.replyingId !== undefined;
      return { id, title, scene, isGroup, isPinned: pinnedAt !== null, pinnedAt, replying, unreadCount, createdAt, updatedAt, ...group };
    },

    toMessage(session: StoredSession, { senderId, ...message }: StoredMessage, viewerId: string): AssistantMessage {
      const sender = senderId ? people.accountOf(senderId) : undefined;
      const author = sender && { isOwnMessage: sender.id === viewerId, senderName: sender.displayName, senderAvatarUrl: sender.avatarUrl };
      return { ...message, sessionId: session.id, ...author };
    },
  };
});
