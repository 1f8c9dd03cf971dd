/*
 * Serves the chat's sessions, messages and replies, and registers the group and administration
 * handlers next to them. Requests resolve the caller first, and those about one session go through
 * `enter`, which also looks it up for that caller. Sessions and messages live in the shared chat
 * store; replies run apart from the request that started them and are read back as streams of
 * events. Sending a message only stores it, and a separate stream request starts the reply.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { on } from 'node:events';
import { type AssistantMessage, assistantStreams, assistantTable, traceIdHeader } from '../../../../common/api/chat';
import { company } from '../../company';
import { type Area, type Call, Refusal, type ServerKit } from '../../kit';
import { serveAdministration } from './admin';
import { serveGroups } from './groups';
import { pendingMessages } from './queue';
import { assistantReplies } from './replies';
import { assistantName, chatStore } from './store';

/** The chat with the assistant. */
export const chat: Area = kit => {
  for (const serve of [serveSessions, serveMessages, serveReplies, serveGroups, serveAdministration]) serve(kit);
};

function enter(kit: ServerKit, call: Pick<Call, 'token' | 'params'>) {
  const caller = company(kit).caller(call);
  return { caller, session: chatStore(kit).find(caller, call.params.id) };
}

/**
 * An absent, zero or unreadable limit becomes 30, '-5' becomes 1 and '500' becomes 200.
 */
const pageSize = (limit: string | undefined) => Math.min(Math.max(Number(limit) || 30, 1), 200);

function serveSessions(kit: ServerKit) {
  const [people, store] = [company(kit), chatStore(kit)];
  const shares = kit.records.list<{ shareCode: string; sessionId: string; until: string }>('chatShares');

  kit.serve(assistantTable, {
    getFeature(call) {
      people.caller(call);
      return { assistant: { name: assistantName, avatarUrl: '' } };
    },
    relayAttachment(call) {
      people.caller(call);
      return { relayed: false }; // there is no sibling service here
    },
    listSessions(call) {
      const caller = people.caller(call);
      const { scene = '', limit, beforeUpdatedAt, beforeId = '' } = call.filters;
      // Sorts by time as text, with the id deciding between sessions of the same moment. The
      // cursor below must be built in the same form.
      const place = ({ updatedAt, id }: { updatedAt: string; id: string }) => `${updatedAt} ${id}`;
      const own = store.sessions.filter(session => session.scene === scene && store.seatOf(session, caller));
      const pinned = own.filter(session => store.seatOf(session, caller)?.pinnedAt);
      // Pinned sessions stay out of the paging altogether, so the cursor, the order and `hasMore`
      // concern only the others.
      const others = own
        .filter(session => !pinned.includes(session) && (!beforeUpdatedAt || place(session) < `${beforeUpdatedAt} ${beforeId}`))
        .sort((one, other) => (place(one) < place(other) ? 1 : -1));
      // Pinned sessions appear on the first page only and do not count towards the limit: with 1
      // pinned and a limit of 2, the page can hold 3.
      const page = [...(beforeUpdatedAt ? [] : pinned), ...others.slice(0, pageSize(limit))];
      return { sessions: page.map(session => store.toSession(session, caller)), hasMore: others.length > pageSize(limit) };
    },
    createSession(call) {
      const caller = people.caller(call);
      return { session: store.toSession(store.create(caller, call.body.title, call.body.scene), caller) };
    },
    renameSession(call) {
      const { caller, session } = enter(kit, call);
      const title = String(call.body.title ?? '').trim();
      if (!title) throw new Refusal(400, '请填写会话名称');
      session.title = title.slice(0, 100);
      store.save();
      return { session: store.toSession(session, caller) };
    },
    pinSession(call) {
      const { caller, session } = enter(kit, call);
      // The pin sits on the caller's own seat, so other members of a group keep their own order.
      store.seatOf(session, caller)!.pinnedAt = call.body.isPinned ? new Date().toISOString() : undefined;
      store.save();
      return { session: store.toSession(session, caller) };
    },
    createSessionShare(call) {
      const { session } = enter(kit, call);
      const shareCode = randomBytes(12).toString('base64url');
      // `until` keeps the session's time at the moment of sharing; later activity does not move
      // it.
      shares.push({ shareCode, sessionId: session.id, until: session.updatedAt });
      store.save();
      return { shareCode };
    },
  });
}

/** A page of messages carries the steps without their details. */
function deferDetails(message: AssistantMessage): AssistantMessage {
  const steps = message.metadata?.processSteps;
  if (!steps?.some(step => step.detail)) return message;
  // Builds new step objects, because the details must survive in the stored message for
  // `getMessageProcessDetails`. The flag set below tells the client that they can be fetched.
  const processSteps = steps.map(({ detail: _detail, ...step }) => step);
  return { ...message, metadata: { ...message.metadata, processSteps, processDetailsDeferred: true } };
}

function serveMessages(kit: ServerKit) {
  const store = chatStore(kit);
  function findMessage(call: Pick<Call, 'token' | 'params'>, id: string) {
    const entered = enter(kit, call);
    // The search covers only the session the caller has entered, so the id of a message elsewhere
    // ends in a 404.
    const message = store.messagesOf(entered.session).findLast(entry => entry.id === id);
    if (!message) throw new Refusal(404, '消息不存在', 'NOT_FOUND');
    return { ...entered, message };
  }

  kit.serve(assistantTable, {
    listMessages(call) {
      const caller = company(kit).caller(call);
      // Uses `lookUp` and not `find`, so a session that is gone gives a stale marker the client
      // can act on instead of an error.
      const session = store.lookUp(caller, call.params.id);
      if (!session) return { messages: [], sessionStale: true };
      const { beforeCreatedAt, limit } = call.filters;
      const all = store.messagesOf(session);
      // With 50 messages and a limit of 30, the first page covers indexes 20 to 49, and the next,
      // before message 20, covers 0 to 19. If nothing is older, -1 + 1 gives 0 and an empty page.
      // This counts on the messages being stored in order of time.
      const end = beforeCreatedAt ? all.findLastIndex(message => message.createdAt < beforeCreatedAt) + 1 : all.length;
      const start = Math.max(0, end - pageSize(limit));
      // Noted before `toSession` is called, so the session in the answer is built with this load
      // already counted.
      store.noteLoaded(session, caller);
      const messages = all.slice(start, end).map(message => deferDetails(store.toMessage(session, message, caller.user.id)));
      return { messages, hasMore: start > 0, session: store.toSession(session, caller), run: assistantReplies(kit).latestRun(session) };
    },
    getMessageProcessDetails: call => ({ processSteps: findMessage(call, call.params.messageId).message.metadata.processSteps ?? [] }),
    sendMessage(call) {
      const { caller, session } = enter(kit, call);
      const { content = '', attachments = [] } = call.body;
      if (!content.trim() && attachments.length === 0) throw new Refusal(422, '消息内容不能为空', 'EMPTY_MESSAGE');
      const message = store.addMessage(session, { role: 'user', senderId: caller.user.id, content, attachments, metadata: {} });
      return { message: store.toMessage(session, message, caller.user.id) };
    },
    createBrowserRunCard(call) {
      const { caller, session } = enter(kit, call);
      // The card is a message of the assistant without text, and no reply is started for it.
      const message = store.addMessage(session, { role: 'assistant', content: '', metadata: { browserRunCard: call.body.card } });
      return { message: store.toMessage(session, message, caller.user.id) };
    },
    updateBrowserRunCard(call) {
      const { caller, session, message } = findMessage(call, call.params.cardId);
      if (!message.metadata.browserRunCard) throw new Refusal(404, '执行卡片不存在', 'NOT_FOUND');
      // The card is replaced as a whole, so the client has to send all of its fields.
      message.metadata.browserRunCard = call.body.card;
      store.save();
      return { message: store.toMessage(session, message, caller.user.id) };
    },
  });
}

function serveReplies(kit: ServerKit) {
  const [store, replies, queue] = [chatStore(kit), assistantReplies(kit), pendingMessages(kit)];

  kit.serve(assistantTable, {
    stopStream(call) {
      const { session } = enter(kit, call);
      // The trace id must match, so a late stop for a finished reply does not hit the one that
      // followed it.
      if (replies.runningIn(session)?.traceId === call.body.traceId) replies.stop(session);
      return {};
    },
    getInteraction: call => ({ interaction: replies.runningIn(enter(kit, call).session)?.interaction }),
    resolveInteraction(call) {
      const run = replies.runningIn(enter(kit, call).session);
      // Without a running reply or an open question the left side is undefined, which also leads
      // to the 409.
      if (run?.interaction?.requestId !== call.params.interactionId) throw new Refusal(409, '这个问题已经处理过了', 'ALREADY_RESOLVED');
      // `typeof null` is 'object', hence the second test.
      if (typeof call.body.answer !== 'object' || !call.body.answer) throw new Refusal(400, '缺少回答');
      run.resolve(call.body.answer);
      return { resolved: true };
    },
  });

  kit.serve(assistantStreams, {
    streamAssistantMessage(call) {
      const { caller, session } = enter(kit, call);
      // Wrapped in a function so that the queue can decide when a pending delivery starts its
      // reply.
      const start = () => replies.start(caller, session, call.body, String(call.request.headers[traceIdHeader] || randomUUID()));
      const { pendingDelivery } = call.body;
      // Follows the run from its first event. The request's signal goes to `follow` and not to
      // `start`, so a closed connection ends the reading and is not passed on to the reply.
      return (pendingDelivery ? queue.deliver(session.id, pendingDelivery, start) : start()).run.follow(0, call.signal);
    },
    attachAssistantStream: call => replies.attach(enter(kit, call).session, call.filters.traceId ?? '', call.signal),
    async *subscribeAssistantSession(call) {
      // In a generator this runs when the first event is requested, so a refusal surfaces then and
      // not at the call.
      const { caller, session } = enter(kit, call);
      // `on` buffers from this moment, so news that arrives before the loop below starts is not
      // lost.
      const events = on(store.news, session.id, { signal: call.signal });
      const leave = store.show(session, caller);
      try {
        yield { type: 'connected', sessionId: session.id };
        for await (const [event] of events) {
          // A removed member receives this last event, then the stream ends.
          const isStillIn = store.lookUp(caller, session.id);
          yield event;
          if (!isStillIn) return;
        }
      } finally {
        // Runs on every way out, including the error that `on` throws when the client disconnects.
        leave();
      }
    },
  });
}
