/*
 * Keeps the messages that a user has queued in a chat session until they are sent. A client lists,
 * edits or deletes waiting entries, then claims one and gets a token that the delivery and the
 * finishing call must both present. `deliver` runs the actual send for that token and marks the
 * entry as sent, and the finishing call takes it off the list. The handlers and `deliver` share
 * one list of records, which holds the entries of all sessions and users.
 */
import { randomUUID } from 'node:crypto';
import { type AssistantPendingMessage, assistantTable, type StreamRequest } from '../../../../common/api/chat';
import { company } from '../../company';
import { type Call, Refusal } from '../../kit';
import { perServer } from '../../perServer';
import { assistantReplies } from './replies';
import { chatStore } from './store';

interface Queued extends Omit<AssistantPendingMessage, 'status'> {
  sessionId: string;
  userId: string;
  claimedAt?: number;
  /** Set as soon as the message is stored, so that a lost confirmation can't send it again. */
  sent?: boolean;
}

/** A claim expires after this time, in case the page that made it was closed. */
const claimLifeMs = 30_000;

/**
 * An entry that was never claimed has a claim time of 0, so it counts as expired. A claim made
 * 30,000 ms ago still holds; one millisecond later the entry is waiting again.
 */
const isWaiting = ({ sent, claimedAt = 0 }: Queued) => !sent && Date.now() - claimedAt > claimLifeMs;
/**
 * Leaves out the claim token, so that listing the queue doesn't hand it to a page that made no
 * claim.
 */
const toPending = (entry: Queued): AssistantPendingMessage => {
  const { id, content, attachments, clientContext } = entry;
  return { id, content, attachments, clientContext, status: isWaiting(entry) ? 'pending' : 'claimed' };
};

/** The messages that each user has queued in a session. */
export const pendingMessages = perServer(kit => {
  const [store, replies] = [chatStore(kit), assistantReplies(kit)];
  const all = kit.records.list<Queued>('chatPendingMessages');

  // Resolves the caller and a session they belong to before anything else, and throws if either
  // fails. The queue holds only the caller's own entries, so members of a group can't see or
  // change each other's.
  function enter(call: Pick<Call, 'token' | 'params'>) {
    const caller = company(kit).caller(call);
    const session = store.find(caller, call.params.id);
    const queue = all.filter(entry => entry.sessionId === session.id && entry.userId === caller.user.id);
    return { caller, session, queue, entry: queue.find(({ id }) => id === call.params.pendingId) };
  }
  function waitingEntry(call: Pick<Call, 'token' | 'params'>): Queued {
    const { entry } = enter(call);
    if (!entry || !isWaiting(entry)) throw new Refusal(409, '这条消息已经发送或已被删除', 'NOT_PENDING');
    return entry;
  }
  // A new token replaces the earlier one. A page whose claim ran out and was taken over can
  // therefore neither deliver nor finish the entry.
  function claim(entry: Queued): AssistantPendingMessage {
    Object.assign(entry, { claimToken: randomUUID(), claimedAt: Date.now() });
    store.save();
    return { ...toPending(entry), claimToken: entry.claimToken };
  }
  // The entry must still be in the list: for any other, `indexOf` gives -1 and `splice` would drop
  // the last entry instead.
  function remove(entry: Queued) {
    all.splice(all.indexOf(entry), 1);
    store.save();
    return {};
  }

  kit.serve(assistantTable, {
    listPendingMessages: call => ({
      messages: enter(call)
        .queue.filter(entry => !entry.sent)
        .map(toPending),
    }),
    createPendingMessage(call) {
      const { caller, session } = enter(call);
      const { content = '', attachments = [], clientContext } = call.body;
      if (!content.trim() && attachments.length === 0) throw new Refusal(422, '消息内容不能为空', 'EMPTY_MESSAGE');
      const entry = { id: randomUUID(), sessionId: session.id, userId: caller.user.id, content, attachments, clientContext };
      all.push(entry);
      store.save();
      return { message: toPending(entry) };
    },
    updatePendingMessage(call) {
      const entry = waitingEntry(call);
      const content = String(call.body.content ?? '').trim();
      if (!content && !entry.attachments?.length) throw new Refusal(422, '消息内容不能为空', 'EMPTY_MESSAGE');
      entry.content = content;
      store.save();
      return { message: toPending(entry) };
    },
    deletePendingMessage: call => remove(waitingEntry(call)),
    claimPendingMessage(call) {
      const { session, queue } = enter(call);
      // Without an id this picks the oldest unsent entry, even one that is claimed. The next line
      // then hands out nothing, so a later message can't overtake one that is being sent.
      const next = queue.find(entry => !entry.sent && (!call.body.id || entry.id === call.body.id));
      return { message: next && isWaiting(next) && !session.replyingId ? claim(next) : undefined };
    },
    guidePendingMessage(call) {
      const { session, entry } = enter(call);
      if (!entry || !isWaiting(entry)) return { guided: false };
      // Stopping first clears the session's running reply, because a new message is refused while
      // one is running. Guiding takes the given entry without regard to its place in the queue.
      replies.stop(session);
      return { guided: true, message: claim(entry) };
    },
    finishPendingMessage(call) {
      const { entry } = enter(call);
      if (!entry || entry.claimToken !== call.body.claimToken) return { finished: false };
      remove(entry);
      // A message that was stored after all can't be discarded.
      return { finished: !(call.body.discard && entry.sent) };
    },
  });

  return {
    /** Runs `send` for a claimed message, at most once. */
    deliver<Result>(sessionId: string, { id, claimToken }: NonNullable<StreamRequest['pendingDelivery']>, send: () => Result): Result {
      const entry = all.find(queued => queued.id === id && queued.sessionId === sessionId);
      // The age of the claim isn't checked: a late delivery still succeeds if nobody has claimed
      // the entry since.
      if (!entry?.claimToken || entry.claimToken !== claimToken || entry.sent)
        throw new Refusal(409, '这条消息已经发送或已被删除', 'NOT_PENDING');
      // The mark follows the call, so if `send` throws, the entry stays unsent and the same token
      // can be used again.
      const result = send();
      entry.sent = true;
      return result;
    },
  };
});
