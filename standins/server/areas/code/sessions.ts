/*
 * Keeps the conversations with the coding assistant and answers the clients' calls about them.
 * Handlers first resolve the caller, through `sessionOf` for calls on one session, then work on
 * two shared record lists and save after changing them. Whether a reply is running, finished or
 * failed is not stored on the session but derived from its messages each time. Stopping a task
 * changes no record here: it goes out to the user's online computers.
 */
import { randomUUID } from 'node:crypto';
import { type CodeReplyStatus, type CodeSession, codeTable, type NewCodeSessionMessage } from '../../../../common/api/code';
import type { CodeTaskSnapshot } from '../../../../common/codeTask';
import { company } from '../../company';
import { type Call, Refusal, type ServerKit } from '../../kit';
import { deviceHub } from '../device/hub';
import { codeProjects, type StoredMessage, type StoredSession } from './projects';
import { seededMessages, seededSessions } from './seed';

/**
 * Also marks a session that may still be named after its first user message, see `append`.
 */
const untitled = '新会话';
const toMessage = ({ key: _key, ...message }: StoredMessage) => message;
/** A session's paging cursor. Unlike an offset, it stays valid after an earlier session is deleted. */
const cursorOf = ({ updatedAt, id }: StoredSession) => `${updatedAt}_${id}`;

function codeSessions(kit: ServerKit) {
  const { records } = kit;
  const { ofCaller } = codeProjects(kit);
  const sessions = records.list<StoredSession>('codeSessions', () => seededSessions(kit));
  const messages = records.list<StoredMessage>('codeMessages', seededMessages);
  // Keeps the stored order, which is the order of appending; `latestTurn` and the message paging
  // depend on it.
  const messagesOf = (sessionId: string) => messages.filter(message => message.sessionId === sessionId);
  // Newest first. Comparing cursors as text works because ISO timestamps in UTC sort by time, and
  // the id settles equal times. `filter` makes a copy, so sorting leaves the stored list alone.
  const sessionsOf = (projectId: string, userId: string) =>
    sessions
      .filter(session => session.projectId === projectId && session.userId === userId)
      .sort((one, other) => (cursorOf(one) < cursorOf(other) ? 1 : -1));

  /** The latest user message and the reply to it. A stopped run's reply can be stored after the message that follows it. */
  function latestTurn(sessionId: string) {
    const all = messagesOf(sessionId);
    // Without a user message this is -1, so `question` is undefined and the slice below covers all
    // messages.
    const at = all.findLastIndex(({ role }) => role === 'user');
    const question = all[at];
    // A reply without a source counts as answering the latest question. If question B follows A
    // and the stopped run of A stores its reply last, that reply names A and is skipped, so B
    // still counts as unanswered.
    const answersIt = ({ metadata }: StoredMessage) => !question || (metadata.sourceExecutionId ?? question.id) === question.id;
    return { question, reply: all.slice(at + 1).findLast(answersIt) };
  }
  function replyStatus(sessionId: string): CodeReplyStatus {
    const { question, reply } = latestTurn(sessionId);
    return reply?.status ?? (question ? 'replying' : 'idle');
  }

  return {
    sessions,
    messages,
    messagesOf,
    sessionsOf,
    latestTurn,
    replyStatus,
    // Removes the owner's ids and adds the derived status, so a stored session must pass through
    // here before it is sent.
    toSession: ({ projectId: _project, userId: _user, ...session }: StoredSession): CodeSession => ({
      ...session,
      replyStatus: replyStatus(session.id),
    }),

    /** The requested session; only its own user can access it. */
    sessionOf(call: Pick<Call, 'token' | 'params'>) {
      const { user, project } = ofCaller(call);
      // Another user's session is not in this list, so its id gives the same 404 as an unknown
      // one.
      const session = sessionsOf(project.id, user.id).find(({ id }) => id === call.params.sessionId);
      if (!session) throw new Refusal(404, '会话不存在或已被删除', 'NOT_FOUND');
      return session;
    },

    append(session: StoredSession, { role, content, status = 'completed', metadata = {}, idempotencyKey: key }: NewCodeSessionMessage) {
      const earlier = messagesOf(session.id);
      // A repeated request with the same key gets the stored message back and writes nothing. Keys
      // are compared within one session only.
      const known = key ? earlier.find(message => message.key === key) : undefined;
      if (known) return { message: toMessage(known) };
      if (!['user', 'assistant', 'system'].includes(role)) throw new Refusal(400, '消息内容不合法');
      // Clients sort messages by time, so timestamps must be unique.
      const createdAt = new Date(Math.max(Date.now(), Date.parse(session.updatedAt) + 1)).toISOString();
      const message = { id: randomUUID(), sessionId: session.id, role, content: String(content ?? ''), status, metadata, createdAt, key };
      // Decided before the title changes below, because the answer needs the same decision again.
      const isFirst = role === 'user' && earlier.length === 0 && session.title === untitled;
      messages.push(message);
      // `updatedAt` takes the message's time, which moves the session to the top and sets the
      // lower bound for the next message. If the clock still shows .500 after a message at .500,
      // the next one gets .501.
      Object.assign(session, { updatedAt: createdAt, hasUnread: role !== 'user' });
      // Uses at most 20 characters of the first line; a message that starts with a line break
      // leaves the session untitled.
      if (isFirst) session.title = message.content.split('\n')[0].slice(0, 20) || untitled;
      records.save();
      return { message: toMessage(message), ...(isFirst && { sessionTitle: session.title }) };
    },
  };
}

/** The conversations with the coding assistant. Tasks run on the users' computers, which store the results here. */
export function serveSessions(kit: ServerKit) {
  const { records } = kit;
  const { projects, ofCaller } = codeProjects(kit);
  const { sessions, messages, messagesOf, sessionsOf, latestTurn, replyStatus, toSession, sessionOf, append } = codeSessions(kit);

  kit.serve(codeTable, {
    listCodeProjectActivity(call) {
      const { team, user } = company(kit).caller(call);
      return {
        projects: projects.all(team).map(({ id }) => {
          // Only the caller's own sessions count, and a project without them is still listed, with
          // three empty lists.
          const own = sessionsOf(id, user.id).map(toSession);
          const ids = (isMeant: (session: CodeSession) => boolean) => own.filter(isMeant).map(session => session.id);
          return {
            projectId: id,
            replyingSessionIds: ids(session => session.replyStatus === 'replying'),
            unreadSessionIds: ids(session => session.hasUnread),
            failedSessionIds: ids(session => session.replyStatus === 'failed'),
          };
        }),
      };
    },
    listCodeSessions(call) {
      const { user, project } = ofCaller(call);
      const { cursor, limit } = call.filters;
      // The cursor is the last session already sent, so the next page takes strictly smaller ones.
      // A session updated in the meantime moves above the cursor and is not sent twice.
      const rest = sessionsOf(project.id, user.id).filter(session => !cursor || cursorOf(session) < cursor);
      const page = rest.slice(0, Number(limit) || 20);
      // With 45 sessions and the default limit, the pages hold 20, 20 and 5; the last equals
      // `rest`, so it carries no further cursor.
      const hasMore = page.length < rest.length;
      return { sessions: page.map(toSession), nextCursor: hasMore ? cursorOf(page[page.length - 1]) : '', hasMore };
    },
    createCodeSession(call) {
      const { user, project } = ofCaller(call);
      const [title, updatedAt] = [call.body?.title?.trim() || untitled, new Date().toISOString()];
      const session = { id: randomUUID(), projectId: project.id, userId: user.id, title, updatedAt, hasUnread: false };
      sessions.push(session);
      records.save();
      return { session: toSession(session) };
    },
    updateCodeSessionTitle(call) {
      sessionOf(call).title = String(call.body?.title ?? '').trim() || untitled;
      records.save();
      return {};
    },
    deleteCodeSession(call) {
      const { id } = sessionOf(call);
      // Both lists are refilled in place because the helpers above hold these same arrays; a new
      // array would leave them reading the old one.
      sessions.splice(0, sessions.length, ...sessions.filter(session => session.id !== id));
      messages.splice(0, messages.length, ...messages.filter(({ sessionId }) => sessionId !== id));
      records.save();
      return {};
    },
    markCodeSessionRead(call) {
      sessionOf(call).hasUnread = false;
      records.save();
      return {};
    },
    listCodeSessionMessages(call) {
      const all = messagesOf(sessionOf(call).id);
      const { beforeId, beforeCreatedAt = '', limit } = call.filters;
      // An id that is not found gives -1, and paging falls back to `beforeCreatedAt`.
      const at = beforeId ? all.findIndex(({ id }) => id === beforeId) : -1;
      const earlier = at >= 0 ? all.slice(0, at) : all.filter(({ createdAt }) => !beforeCreatedAt || createdAt < beforeCreatedAt);
      // Takes the newest of the earlier messages but keeps them oldest first: with 60 earlier ones
      // and no limit, numbers 21 to 60.
      return { messages: earlier.slice(-(Number(limit) || 40)).map(toMessage) };
    },
    getCodeSessionMessage(call) {
      const message = messagesOf(sessionOf(call).id).find(({ id }) => id === call.params.messageId);
      if (!message) throw new Refusal(404, '消息不存在', 'NOT_FOUND');
      return { message: toMessage(message) };
    },
    appendCodeSessionMessage: call => append(sessionOf(call), call.body ?? {}),
    getCodeSessionTaskState(call) {
      const { id } = sessionOf(call);
      const { reply } = latestTurn(id);
      return { replyStatus: replyStatus(id), ...(reply && { message: toMessage(reply) }) };
    },
    stopCodeSessionTask(call) {
      const session = sessionOf(call);
      // The id of the user message doubles as the execution id of the run that answers it, as in
      // `latestTurn`.
      return stopOnComputers(kit, session, latestTurn(session.id).question?.id);
    },
  });
}

/** Stops the session on each of its user's computers, and checks whether one of them is running its latest message. */
async function stopOnComputers(kit: ServerKit, { id: sessionId, userId }: StoredSession, executionId?: string) {
  const hub = deviceHub(kit);
  const online = hub.devices.filter(device => device.userId === userId && hub.isOnline(device.id));
  async function stopOn(deviceId: string) {
    const { success, answer = 'null' } = await hub.ask(deviceId, { type: 'code_task_state', sessionId });
    const snapshot: CodeTaskSnapshot | null = success ? JSON.parse(answer) : null;
    // Stops the execution that the computer reports, even if it belongs to an older message than
    // the latest.
    if (snapshot?.status === 'running') await hub.ask(deviceId, { type: 'code_stop_task', sessionId, executionId: snapshot.executionId });
    // A run of the latest message that is no longer running also counts as found.
    return snapshot?.status === 'running' || (snapshot !== null && snapshot.executionId === executionId);
  }
  // The computers are asked in parallel, and one rejected request rejects the whole stop.
  const held = await Promise.all(online.map(({ id }) => stopOn(id)));
  return { available: online.length > 0, found: held.includes(true) };
}
