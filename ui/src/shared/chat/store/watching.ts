// The workspace's background work: start-up, opening the viewed session, and watching for outside changes.

import type { AssistantMessage, AssistantSessionEvent } from '../../../api/chat';
import { isMentioned } from '../../mentions';
import { isLocalMessage, isPendingReply } from '../../thread/mergeServerMessages';
import { type Chat, isBusyOnServer } from './chatState';
import { refreshPendingQueue } from './delivery';
import { fetchLatestPage, hasOlderMessages, markUndelivered, takeLatestPage } from './messages';
import { claimNextMessage, mayClaim } from './queue';
import { announceReply, handOver, reloadMessages } from './replies';
import { dropSession, loadSessions, refreshSessions, viewSession } from './sessions';

/**
 * The claim condition must hold this long without a break; a shorter gap between replies clears
 * the timer and the next one starts from zero.
 */
const idleBeforeClaimMs = 1000;
const pollMs = 3000;
const refreshMs = 20_000;

/** Starts the workspace; the returned function ends everything that it does. */
export function runChat(chat: Chat): () => void {
  // This controller lasts for the whole run, while `chat.visit` is replaced each time another
  // session is viewed. Stopping therefore has to abort both.
  const closing = new AbortController();
  const { signal } = closing;
  // The same chat can be started again after it was stopped, so the closed flag and the aborted
  // visit controller are renewed before any work begins.
  chat.closed = false;
  chat.visit = new AbortController();
  void startUp(chat, signal);
  repeat(refreshMs, signal, () => refreshSessions(chat));

  const whileViewing = (holds: (sessionId: string) => unknown, begin: Watcher) => watchViewedSession(chat, signal, holds, begin);
  const isGroup = (sessionId: string) => chat.sessionOf(sessionId)?.isGroup;
  // Nothing is opened before `startUp` sets `ready`, so the first visit goes to the session that
  // start-up settled on.
  whileViewing(() => chat.get().ready, visitSession);
  whileViewing(isGroup, loadMembers);
  whileViewing(() => mayClaim(chat.get()), claimWhenIdle);
  // Group sessions are left out here; their messages arrive through the session events and the
  // periodic refresh of `visitSession`.
  whileViewing(sessionId => !isGroup(sessionId) && isBusyOnServer(chat.get(), sessionId), pollServerReply);

  return () => {
    // Set before anything is aborted: a `loadSessions` call still in flight checks this flag and
    // then leaves the state alone.
    chat.closed = true;
    closing.abort();
    chat.visit.abort();
    // The replies continue on the server; only their streams end.
    chat.set({ live: {} });
    for (const send of chat.sends.values()) send.abort();
  };
}

/**
 * `ended` is the only notice a watcher gets that its time is over, so timers and subscriptions
 * must be tied to it.
 */
type Watcher = (chat: Chat, sessionId: string, ended: AbortSignal) => unknown;

/** Calls `begin` whenever a condition becomes true for the viewed session; its signal is aborted when the condition ends. */
function watchViewedSession(chat: Chat, closing: AbortSignal, holds: (sessionId: string) => unknown, begin: Watcher) {
  // The empty id stands for both "no session" and "condition not met", so `begin` never runs for a
  // new conversation.
  let watchedId = '';
  let holding: AbortController | undefined;
  const unsubscribe = chat.subscribe(() => {
    const { viewedId } = chat.get();
    const nextId = holds(viewedId) ? viewedId : '';
    if (nextId === watchedId) return;
    // Stored before `begin` runs, so a state change made inside `begin` finds the same id here and
    // doesn't start the work twice.
    watchedId = nextId;
    holding?.abort();
    holding = new AbortController();
    if (nextId) begin(chat, nextId, holding.signal);
  });
  // Unsubscribing comes first, so that no later state change can begin new work after the current
  // work is aborted.
  closing.addEventListener('abort', () => {
    unsubscribe();
    holding?.abort();
  });
}

function visitSession(chat: Chat, sessionId: string, left: AbortSignal) {
  const unsubscribe = chat.client.subscribeAssistantSession(sessionId, event => onSessionEvent(chat, sessionId, event));
  left.addEventListener('abort', unsubscribe);
  repeat(refreshMs, left, () => refreshViewedSession(chat, sessionId));
  return openSession(chat, sessionId, left);
}

function claimWhenIdle(chat: Chat, sessionId: string, ended: AbortSignal) {
  const timer = setTimeout(() => claimNextMessage(chat, sessionId), idleBeforeClaimMs);
  ended.addEventListener('abort', () => clearTimeout(timer));
}

function repeat(everyMs: number, until: AbortSignal, work: () => unknown) {
  const timer = setInterval(work, everyMs);
  until.addEventListener('abort', () => clearInterval(timer));
}

async function startUp(chat: Chat, closing: AbortSignal) {
  // The two requests fail independently: without the feature the assistant stays as it was, and
  // without the list its pages are marked as failed, but the chat becomes ready either way.
  const [feature, sessions] = await Promise.allSettled([chat.api.getFeature({ scene: chat.scene }), loadSessions(chat)]);
  if (closing.aborted) return;
  if (feature.status === 'fulfilled' && feature.value.assistant) chat.set({ assistant: feature.value.assistant });
  if (sessions.status === 'rejected') chat.set({ sessionPages: 'failed' });
  // A session chosen while the list was loading is kept. A remembered empty id leaves the new
  // conversation open and doesn't fall back to the latest session.
  if (!chat.get().viewedId) viewSession(chat, chat.remembered ? chat.remembered.get() : latestSessionId(chat));
  chat.set({ ready: true });
}

/**
 * Pinned sessions lead the list, so its first entry need not be the latest. Times are compared as
 * strings, a missing one counts as the lowest, and an empty list gives the empty id.
 */
function latestSessionId(chat: Chat): string {
  const { sessions } = chat.get();
  const latestTime = sessions
    .map(({ updatedAt }) => updatedAt ?? '')
    .sort()
    .at(-1);
  return sessions.find(({ updatedAt }) => (updatedAt ?? '') === latestTime)?.id ?? '';
}

async function openSession(chat: Chat, sessionId: string, left: AbortSignal) {
  const shown = () => chat.get().messages[sessionId];
  // The mark is cleared by whichever session opens next, so it spares at most one visit the
  // loading.
  const isJustCreated = chat.justCreatedId === sessionId;
  chat.justCreatedId = '';
  if (isJustCreated) return;
  void refreshPendingQueue(chat, sessionId);
  // The cached copy only fills the wait. `shown()` is asked again after the read, because the
  // server's page may have arrived first and must not be overwritten.
  if (!shown())
    void chat.cache?.read(sessionId).then(cached => {
      if (!cached?.length || left.aborted || shown()) return;
      chat.set({ messages: { ...chat.get().messages, [sessionId]: cached }, loadingMessages: false });
    });
  try {
    // Collected before the page is taken in and marked only afterwards. While the session has a
    // live reply nothing is collected, since its local message may still be on the way.
    const page = await fetchLatestPage(chat, sessionId, left);
    // Unsent messages left over from a closed page or an earlier visit.
    const unsent = chat.get().live[sessionId] ? [] : (shown() ?? []).filter(message => message.role === 'user' && isLocalMessage(message));
    if (left.aborted) return;
    chat.set({ history: hasOlderMessages(page) ? 'more' : 'complete' });
    if (!takeLatestPage(chat, sessionId, page)) return;
    for (const { id } of unsent) markUndelivered(chat, sessionId, id);
    handOver(chat, sessionId, page.run);
  } catch (error) {
    if (left.aborted) return;
    if (chat.remembered && /不存在|无权|没有权限|not found|404/i.test(chat.sentenceOf(error, ''))) viewSession(chat, '');
    else if (!shown()) chat.set({ loadError: chat.sentenceOf(error, '加载消息失败') });
    // The signal is checked again because `viewSession` above may just have ended this visit; its
    // state now belongs to another conversation.
    if (!left.aborted) chat.set({ history: 'more' });
  } finally {
    if (!left.aborted) chat.set({ loadingMessages: false });
  }
}

/** Loads the viewed session once more after a failure. */
export function reopenSession(chat: Chat): Promise<void> {
  // There is no watcher signal at hand here, so the visit's own is used; `viewSession` aborts it
  // when the member moves on.
  chat.set({ loadingMessages: true, loadError: '' });
  return openSession(chat, chat.get().viewedId, chat.visit.signal);
}

function onSessionEvent(chat: Chat, sessionId: string, event: AssistantSessionEvent) {
  if (event.sessionId && event.sessionId !== sessionId) return;
  // Read before `dropSession` takes the session off the list, after which the group could no
  // longer be recognised.
  const isGroup = chat.sessionOf(sessionId)?.isGroup;
  if (event.type === 'session_removed') {
    if (isGroup) chat.toast.info('群聊已解散');
    return dropSession(chat, sessionId);
  }
  if (event.type === 'members_changed' && isGroup) void loadMembers(chat, sessionId);
  if (['connected', 'message_created', 'message_completed', 'members_changed'].includes(event.type))
    void refreshViewedSession(chat, sessionId);
}

async function refreshViewedSession(chat: Chat, sessionId: string) {
  // The list as it was before the reload is what makes a message news: with a and b known and a, b
  // and c in the page, only c is announced. Without an earlier list nothing is.
  const before = chat.get().messages[sessionId];
  const [page] = await Promise.all([reloadMessages(chat, sessionId), refreshPendingQueue(chat, sessionId)]);
  const session = chat.sessionOf(sessionId);
  if (!page || !before || !session?.isGroup) return;
  const { members, viewedId } = chat.get();
  const names = members.map(({ displayName }) => displayName);
  const ownName = members.find(({ isSelf }) => isSelf)?.displayName ?? '';
  // Compared strictly with false, so a message that doesn't say whose it is raises no notice.
  const isNews = (message: AssistantMessage) => message.isOwnMessage === false && !before.some(({ id }) => id === message.id);
  for (const { id, senderName, content } of page.messages.filter(isNews)) {
    const [mentioned, viewing] = [isMentioned(content, ownName, names), viewedId === sessionId && chat.isInView()];
    chat.notices.notifyGroupMessage({ key: id, sessionId, groupTitle: session.title, senderName, content, mentioned, viewing });
  }
}

async function loadMembers(chat: Chat, sessionId: string) {
  // Without them the mention list offers only the assistant.
  const answer = await chat.api.listSessionMembers(sessionId).catch(() => undefined);
  // An answer that arrives after the member has moved on is dropped, since `members` describes
  // only the viewed session.
  if (chat.get().viewedId !== sessionId) return;
  chat.set({ loadingMembers: false, ...(answer && { members: answer.members }) });
  if (!answer) return;
  chat.changeSession(sessionId, { viewerRole: answer.viewerRole ?? answer.members.find(({ isSelf }) => isSelf)?.role });
}

/** Watches a reply that the server runs without this page, and announces its end. */
function pollServerReply(chat: Chat, sessionId: string, ended: AbortSignal) {
  const newestReply = () => chat.get().messages[sessionId]?.findLast(({ role }) => role === 'assistant');
  // Only replies seen pending during this watch are announced, so one that had already ended when
  // the watch began stays silent.
  const seenRunning = new Set<string>();
  function look() {
    const reply = newestReply();
    const status = reply?.metadata?.replyStatus;
    if (!reply || !status) return;
    if (isPendingReply(reply)) seenRunning.add(reply.id);
    else if (seenRunning.has(reply.id)) {
      const end = status === 'completed' || status === 'stopped' ? status : 'failed';
      announceReply(chat, sessionId, reply.id, { status: end, content: reply.content, errorMessage: reply.metadata?.errorMessage });
    }
  }
  // Looks at once, so that a reply which ends before the first poll three seconds later is already
  // known as running.
  look();
  repeat(pollMs, ended, async () => {
    // Polls are skipped while the view doesn't follow the bottom, and a reload without a result is
    // not looked at.
    if (chat.followsBottom && (await reloadMessages(chat, sessionId))) look();
  });
}
