// The one path by which a message leaves this page.

import { freshReply } from '../../../../../common/assistantReply';
import { isUnanswered, newRequestKey, RequestKey } from '../../../api';
import type {
  AssistantAttachment,
  AssistantClientContext,
  AssistantMessage,
  AssistantPendingMessage,
  AssistantStreamEvent,
  SkillRef,
  StreamRequest,
} from '../../../api/chat';
import { untilAnswered } from '../../../host/connection';
import { isMentioned, mentionStart } from '../../mentions';
import { isLocalMessage } from '../../thread/mergeServerMessages';
import { type Chat, changeMetadata, isBusy, waitingMessages } from './chatState';
import { buildClientContext } from './clientContext';
import { createDelivery } from './delivery';
import { newDraftKey } from './drafts';
import { fetchLatestPage, markUndelivered, takeLatestPage } from './messages';
import { asEnded, discardReply, finishReply, handOver, reloadMessages, settleBrokenReply, showLiveReply } from './replies';
import { dropSession, hasDefaultTitle, putSessions, refreshSessions, viewSession } from './sessions';

interface OutgoingMessage {
  text: string;
  attachments?: AssistantAttachment[];
  skills?: SkillRef[];
  /** Cards, and whatever else the hosting page tells the assistant with this message. */
  context?: AssistantClientContext;
  /** Without it, the viewed session; the empty id starts a new one. */
  sessionId?: string;
  /** The reply to continue. */
  continuation?: { messageId: string; traceId: string };
  /** The queued message that this send delivers. */
  claimed?: AssistantPendingMessage;
  /** The failed message that this send replaces. */
  localId?: string;
}

/** How the screen calls the assistant in groups, whatever its name. */
export const assistantAlias = 'AI';
/**
 * The lookahead rejects a longer Latin word: after the mention sign, `AIR` or `AI2` is no match,
 * but `AI你好` is, as Chinese text often follows without a space.
 */
const aliasMention = new RegExp(`${mentionStart}${assistantAlias}(?![A-Za-z0-9])`, 'i');

const stopPollMs = 100;
/**
 * With 100 ms between polls this gives about five seconds, a little more than the 4000 ms that
 * `stopReply` grants the server.
 */
const maxStopPolls = 50;
const titleLength = 24;

/** Resolves when the reply has ended, or when the message was queued, stored or refused. It reports its own failures. */
export async function sendChatMessage(chat: Chat, message: OutgoingMessage): Promise<void> {
  const { text, attachments = [], skills = [], continuation, claimed, localId } = message;
  // `??` rather than `||`, since the empty id is a request for a new session and must not fall
  // back to the viewed one.
  let sessionId = message.sessionId ?? chat.get().viewedId;
  const content = text.trim();
  // The text stays in the composer until it is accepted, so a second Enter would send it again, with whatever was added to it.
  const attempt = `${sessionId}:${text}`;
  // Compares by prefix: while `s1:hello` is being accepted, `s1:hello world` is refused too. A
  // claimed message is exempt below, as it comes from the queue and not from the composer.
  const isRepeated = [...chat.accepting].some(accepted => attempt.startsWith(accepted));
  if ((!content && attachments.length === 0) || (!claimed && isRepeated)) return;

  const clientContext = buildClientContext(chat.getPageContext?.() ?? {}, chat.get().messages[sessionId] ?? [], message.context, skills);
  // Only a plain message was typed in the composer. A retry, a continuation or a queued message
  // must leave the draft there untouched.
  const isPlain = !continuation && !claimed && !localId;
  const isMention = isMentioned(content, chat.get().assistant.name) || aliasMention.test(content);
  // Decides whether the assistant answers. Outside groups it always does, also in a session yet to
  // be created; in a group only a mention, a continuation or a claimed message calls it.
  const addressed = !chat.sessionOf(sessionId)?.isGroup || !!continuation || !!claimed || isMention;
  const clearComposer = () => isPlain && chat.drafts.clearSent(sessionId, { text, attachments }, skills);
  const request = {
    content,
    attachments,
    clientContext,
    continuationOf: continuation?.messageId,
    continuationOfTraceId: continuation?.traceId,
  };

  chat.accepting.add(attempt);
  if (isPlain) chat.drafts.startSending(text);
  try {
    // A claimed message doesn't wait: `guideQueuedMessage` delivers it while `stopping` is still
    // set.
    if (!claimed && chat.get().stopping[sessionId]) await waitForStop(chat, sessionId);
    // Messages already waiting go first, so a new one joins the queue even when the session is
    // idle. A continuation belongs to the last reply and may pass them.
    const isNext = continuation || waitingMessages(chat.get().queue[sessionId]).length === 0;
    if (!claimed && addressed && (isBusy(chat.get(), sessionId) || !isNext)) {
      // A continuation is never queued; in a busy session it simply ends here. If queueing fails,
      // the text stays in the composer.
      if (!continuation && (await enqueue(chat, sessionId, request, localId))) clearComposer();
      return;
    }
    // Inside the `try`, so that a second Enter during the creation is still refused instead of
    // creating another session.
    sessionId ||= await startSession(chat, message.sessionId === undefined);
  } finally {
    // Released before the reply streams, so the same text can be sent again while it runs. Nothing
    // is awaited between here and `clearComposer`, so no second Enter can slip in.
    chat.accepting.delete(attempt);
  }
  if (!sessionId || chat.closed) return;

  // The trace also chooses the route below: with one the reply is streamed, without one the text
  // is just posted to the group.
  const traceId = addressed ? chat.client.createAssistantTraceId() : undefined;
  const shownId = showUserMessage(chat, sessionId, request, traceId, localId);
  clearComposer();
  if (traceId) await streamReply(chat, { sessionId, traceId, localId: shownId, request, claimed });
  else await postToGroup(chat, sessionId, request, shownId);
}

/**
 * Gives up quietly after the last poll; the caller then checks whether the session is busy and
 * queues the message if so.
 */
async function waitForStop(chat: Chat, sessionId: string) {
  chat.toast.info('正在停止上一条回复，稍后自动发送…');
  for (let poll = 0; poll < maxStopPolls && chat.get().stopping[sessionId]; poll++) await new Promise(done => setTimeout(done, stopPollMs));
}

async function enqueue(chat: Chat, sessionId: string, { content, attachments, clientContext }: StreamRequest, replacedId?: string) {
  // Remembers the ids before the request. If an earlier `ok` is already listed and the response
  // for a second `ok` gets lost, only an `ok` under a new id proves that it arrived.
  const isKnown = knownTexts(chat, sessionId);
  try {
    const { message } = await chat.api.createPendingMessage(sessionId, { content, attachments, clientContext }, newRequestKey());
    // The queue may have been read again during the request and contain the message already, so it
    // is taken out before it is appended.
    chat.put('queue', sessionId, [...(chat.get().queue[sessionId] ?? []).filter(({ id }) => id !== message.id), message]);
  } catch (error) {
    if (!isUnanswered(error) || !(await hasArrived(chat, sessionId, text => text.content === content && !isKnown(text)))) {
      chat.report(error, '发送失败');
      return false;
    }
  }
  // A retried message now waits in the queue, so its failed copy leaves the list.
  chat.changeMessages(sessionId, messages => messages.filter(({ id }) => id !== replacedId));
  return true;
}

type SentText = AssistantMessage | AssistantPendingMessage;
/**
 * Looks in both places, because a queued message may have been delivered and become a user message
 * by the time it is searched for.
 */
const textsOf = (chat: Chat, sessionId: string): SentText[] => [
  ...(chat.get().queue[sessionId] ?? []),
  ...(chat.get().messages[sessionId] ?? []).filter(({ role }) => role === 'user'),
];

function knownTexts(chat: Chat, sessionId: string): (text: SentText) => boolean {
  const ids = new Set(textsOf(chat, sessionId).map(({ id }) => id));
  return ({ id }) => ids.has(id);
}

/**
 * Whether a message whose response was lost is in the queue, or has been answered from it. Waits until the server can be reached: until
 * then the text stays in the composer, and sending it again could have it answered twice.
 */
async function hasArrived(chat: Chat, sessionId: string, isIt: (text: SentText) => boolean): Promise<boolean> {
  await readUntilAnswered(chat, sessionId);
  return textsOf(chat, sessionId).some(isIt);
}

/** Reads the session's queue and messages: only after that is it known whether something whose response was lost has arrived. */
async function readUntilAnswered(chat: Chat, sessionId: string): Promise<void> {
  chat.toast.info('没有收到服务器的答复，正在确认消息是否已发送…');
  const read = () => Promise.all([chat.api.listPendingMessages(sessionId), fetchLatestPage(chat, sessionId)]);
  // If the wait ends without an answer, both values stay undefined and nothing is changed.
  const [queue, page] = (await untilAnswered(read, () => chat.closed).catch(() => undefined)) ?? [];
  if (queue) chat.put('queue', sessionId, queue.messages);
  // The lost message may already be getting its answer, so a run that the page reports is
  // followed.
  if (page && takeLatestPage(chat, sessionId, page)) handOver(chat, sessionId, page.run);
}

/** Creates a session, opens it without loading and returns its id; the empty id on failure. */
async function startSession(chat: Chat, takesDraft: boolean): Promise<string> {
  // Taken before the request, as `chat.visit` may belong to another session by the time it
  // returns.
  const { signal: leftMeanwhile } = chat.visit;
  try {
    // The key is renewed only after success, so a repeated attempt after a lost response names the
    // same creation.
    const { session } = await chat.api.createSession(undefined, { scene: chat.scene }, chat.newSessionKey);
    chat.newSessionKey = newRequestKey();
    if (chat.closed) return '';
    chat.put('messages', session.id, []);
    putSessions(chat, [session]);
    if (takesDraft) chat.drafts.move(newDraftKey, session.id);
    // The user has gone elsewhere: the session isn't opened, but its id is returned so that the
    // message is still sent to it.
    if (leftMeanwhile.aborted) return session.id;
    chat.justCreatedId = session.id;
    viewSession(chat, session.id);
    return session.id;
  } catch (error) {
    chat.report(error, '新建会话失败');
    return '';
  }
}

let lastLocalTime = 0;

function showUserMessage(chat: Chat, sessionId: string, request: StreamRequest, traceId?: string, givenId?: string): string {
  const { content, attachments, clientContext = {}, continuationOf, continuationOfTraceId } = request;
  const { browserRecordingCard, browserSkillCards, browserRunCard } = clientContext;
  const session = chat.sessionOf(sessionId);
  if (content && session && !session.isGroup && hasDefaultTitle(session))
    chat.changeSession(sessionId, { title: content.replace(/\s+/g, ' ').slice(0, titleLength) });

  // Keeps local ids distinct: if two messages are shown at millisecond 1000, the first takes 1000
  // and the second 1001.
  lastLocalTime = Math.max(Date.now(), lastLocalTime + 1);
  const id = givenId ?? `local-user-${lastLocalTime}`;
  const metadata = { traceId, browserRecordingCard, browserSkillCards, browserRunCard, continuationOf, continuationOfTraceId };
  const message: AssistantMessage = { id, sessionId, role: 'user', content, createdAt: new Date().toISOString(), attachments, metadata };
  // A retried message has its old id, so the failed copy is removed and the new one goes to the
  // end. Its fresh metadata no longer carries the failed mark.
  chat.changeMessages(sessionId, messages => [...messages.filter(known => known.id !== id), message]);
  if (chat.get().viewedId === sessionId) chat.set({ pinToken: chat.get().pinToken + 1 });
  return id;
}

/**
 * If a reload has already brought the stored message, the local one is dropped; otherwise it takes
 * over the stored id and time and keeps the rest.
 */
function replaceByStored(chat: Chat, sessionId: string, localId: string, stored: AssistantMessage) {
  chat.changeMessages(sessionId, messages =>
    messages.some(({ id }) => id === stored.id)
      ? messages.filter(({ id }) => id !== localId)
      : messages.map(message => (message.id === localId ? { ...message, id: stored.id, createdAt: stored.createdAt } : message)),
  );
}

async function postToGroup(chat: Chat, sessionId: string, request: StreamRequest, localId: string) {
  try {
    // The key comes from the local id, which a retry keeps, so both attempts carry the same key.
    const { message } = await chat.api.sendMessage(sessionId, request, new RequestKey(localId));
    if (message) replaceByStored(chat, sessionId, localId, message);
    void refreshSessions(chat);
  } catch (error) {
    if (isUnanswered(error)) await readUntilAnswered(chat, sessionId);
    // After a lost response, the reload above may have replaced the local message; then it did
    // arrive, and no failure is reported.
    if (!chat.closed && markUndelivered(chat, sessionId, localId)) chat.report(error, '发送失败');
  }
}

interface Send {
  sessionId: string;
  traceId: string;
  localId: string;
  request: StreamRequest;
  claimed?: AssistantPendingMessage;
}

async function streamReply(chat: Chat, { sessionId, traceId, localId, request, claimed }: Send) {
  const abort = new AbortController();
  const delivery = claimed && createDelivery(chat, sessionId, claimed);
  chat.sends.set(sessionId, abort);
  // Lets `settleBrokenReply` and `stopReply` find the user's message if the send breaks off before
  // the server has confirmed it.
  chat.unconfirmed.set(sessionId, localId);
  const live = showLiveReply(chat, sessionId, traceId, freshReply());
  // Once true, the server has the message, so a later failure concerns the reply and must not
  // offer the message for resending.
  let stored = false;
  let switchedTo = '';

  function onEvent(event: AssistantStreamEvent) {
    // Events that still arrive after the reply was stopped, left or replaced must not touch the
    // session.
    if (!chat.isCurrent(sessionId, traceId)) return;
    if (event.type === 'session_switched') switchedTo = event.sessionId;
    if (event.type === 'message') {
      stored = true;
      replaceByStored(chat, sessionId, localId, event.message);
      delivery?.noteStored(event.message.id);
    }
    live.fold(event);
  }

  try {
    const pendingDelivery = claimed && { id: claimed.id, claimToken: claimed.claimToken };
    await chat.client.streamAssistantMessage(sessionId, { ...request, pendingDelivery }, { traceId, signal: abort.signal, onEvent });
    finishReply(chat, sessionId, asEnded(live.state), traceId);
    await delivery?.confirm();
    // Comes last because it drops the old session, where the reply has just been finished and the
    // delivery confirmed.
    if (switchedTo) await switchSession(chat, sessionId, switchedTo);
  } catch (error) {
    // Runs before the check below: the claimed message must be settled even if its reply is no
    // longer shown.
    const takenBack = await delivery?.settleAfterFailure();
    if (!chat.isCurrent(sessionId, traceId)) return;
    // Not stored and refused or taken back: the message is marked failed and no reply remains.
    // Otherwise an abort finishes the reply as stopped, and any other error is settled with the
    // server's state.
    if (!stored && (takenBack || (error as { requestRejected?: boolean }).requestRejected)) {
      markUndelivered(chat, sessionId, localId);
      discardReply(chat, sessionId);
      if (!abort.signal.aborted) chat.report(error, '发送失败');
    } else if (abort.signal.aborted) finishReply(chat, sessionId, { ...live.state, status: 'aborted' }, traceId);
    else await settleBrokenReply(chat, sessionId, traceId, live.state, error);
  }
}

/**
 * The draft and the view move to the new session before the old one is dropped, so the viewed
 * session is never the one removed.
 */
function switchSession(chat: Chat, from: string, to: string) {
  chat.drafts.move(from, to);
  viewSession(chat, to);
  dropSession(chat, from);
  return refreshSessions(chat);
}

/** Asks the assistant to continue a reply that ended early. */
export async function continueReply(chat: Chat, { id, sessionId, role, metadata }: AssistantMessage): Promise<void> {
  if (role !== 'assistant' || !metadata?.traceId || chat.get().live[sessionId]) return;
  // Set before sending and taken back if the reload fails, since the outcome is then unknown.
  changeMetadata(chat, sessionId, id, { continued: true });
  await sendChatMessage(chat, { text: '继续', sessionId, continuation: { messageId: id, traceId: metadata.traceId } });
  if (!(await reloadMessages(chat, sessionId))) return changeMetadata(chat, sessionId, id, { continued: false });
  // If the flag is gone after the merge, the server doesn't count the reply as continued, and the
  // local request to continue is removed.
  if (chat.get().messages[sessionId]?.find(message => message.id === id)?.metadata?.continued) return;
  chat.changeMessages(sessionId, messages =>
    messages.filter(message => !(isLocalMessage(message) && message.metadata?.continuationOf === id)),
  );
}

/** Sends a message that the server did not accept once more, in its place. */
export function retryMessage(chat: Chat, { id, sessionId, content, attachments, metadata = {} }: AssistantMessage): Promise<void> {
  // The original request is rebuilt from what `showUserMessage` put into the metadata: the skills
  // from their cards, the other cards as context, and the continuation if there was one.
  const { browserRecordingCard, browserRunCard, browserSkillCards = [], continuationOf, continuationOfTraceId = '' } = metadata;
  return sendChatMessage(chat, {
    text: content,
    attachments,
    sessionId,
    localId: id,
    skills: browserSkillCards.map(({ skillId, skillName }) => ({ id: skillId, name: skillName })),
    context: { browserRecordingCard, browserRunCard },
    continuation: continuationOf ? { messageId: continuationOf, traceId: continuationOfTraceId } : undefined,
  });
}
