// The lifecycle of a reply on this page, from its first event to the message that it leaves in the list.

import {
  type AssistantReplyState,
  applyAssistantStreamEvent,
  freshReply,
  isTerminalEvent,
  replayStreamSnapshot,
  replyProcessSteps,
  replyToSnapshotEvents,
} from '../../../../../common/assistantReply';
import type { AssistantMessage, AssistantRun, AssistantStreamEvent, MessagePage } from '../../../api/chat';
import { isLocalMessage, isPendingReply, sortMessages } from '../../thread/mergeServerMessages';
import { type Chat, markUnseen } from './chatState';
import { fetchLatestPage, markUndelivered, takeLatestPage } from './messages';
import { refreshSessions } from './sessions';

const repaintMs = 60;
/**
 * The longest that `stopReply` waits for the server's answer to a stop, so that a hanging request
 * can't keep the session in the stopping state.
 */
const stopWaitMs = 4000;
/** The pauses before a disconnected reply is settled; the last one repeats. Settling attaches again while the reply still runs. */
const disconnectPausesMs = [0, 1000, 2000, 4000, 8000];

/** Shows a reply and applies its events; the screen is updated at most once every `repaintMs`. */
export function showLiveReply(chat: Chat, sessionId: string, traceId: string, start: AssistantReplyState) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  chat.put('live', sessionId, { traceId, reply: start });

  // Keeps the session's open question in step with the events: a required interaction is shown, a
  // resolved one is cleared, and other events, or none, leave it as it is.
  function noteInteraction(event: AssistantStreamEvent | undefined) {
    if (event?.type === 'interaction_required' && event.interaction) chat.put('interaction', sessionId, event.interaction);
    if (event?.type === 'interaction_resolved') chat.put('interaction', sessionId, undefined);
  }

  const live = {
    state: start,
    // A snapshot replaces the whole state, while any other event is applied on top of the current
    // one. The state changes at once; only the screen lags behind, so callers can read
    // `live.state` right after folding.
    fold(event: AssistantStreamEvent) {
      if (event.type === 'stream_snapshot') {
        live.state = replayStreamSnapshot(event.snapshot);
        // Only the last interaction event of a snapshot counts: one that was required and then
        // resolved must not be opened again.
        noteInteraction(event.snapshot.events.findLast(({ type }) => type.startsWith('interaction_')));
      } else {
        live.state = applyAssistantStreamEvent(live.state, event);
        noteInteraction(event);
      }
      // `takeLatestPage` refuses a page that still calls an ended trace running, since such a page
      // was read too early. A disconnect is left out because the reply may go on at the server.
      if (isTerminalEvent(event) && event.type !== 'disconnected') chat.endedTraces.add(traceId);
      // The first event starts the timer and later ones join it: events at 0, 20 and 50 ms lead to
      // one repaint at about 60 ms, showing all three.
      timer ??= setTimeout(live.repaint, repaintMs);
    },
    repaint() {
      clearTimeout(timer);
      timer = undefined;
      // The timer can fire after the reply was finished or replaced; without this check it would
      // put the old reply back on the screen.
      if (chat.isCurrent(sessionId, traceId)) chat.put('live', sessionId, { traceId, reply: live.state });
    },
  };
  return live;
}

/** A stream that ends while the reply still runs counts as done. */
export const asEnded = (state: AssistantReplyState): AssistantReplyState =>
  state.status === 'running' ? { ...state, status: 'done' } : state;

/** Forgets the session's live reply without leaving a message. */
export function discardReply(chat: Chat, sessionId: string): void {
  // The follower's callback detaches the stream and cancels a pending pause. The send's controller
  // is merely forgotten, so whoever wants the request to end must abort it before.
  chat.followers.get(sessionId)?.();
  chat.followers.delete(sessionId);
  chat.sends.delete(sessionId);
  chat.unconfirmed.delete(sessionId);
  chat.put('interaction', sessionId, undefined);
  chat.put('live', sessionId, undefined);
}

/** Turns the live reply into a message of the list, unless a newer reply has taken its place. */
export function finishReply(chat: Chat, sessionId: string, state: AssistantReplyState, traceId: string): void {
  // Also makes a second call harmless. When `guideQueuedMessage` has finished the reply, the
  // aborted send tries to finish it again, but by then `discardReply` has cleared the live entry.
  if (!chat.isCurrent(sessionId, traceId)) return;
  chat.changeMessages(sessionId, messages => withFinishedReply(messages, toFinishedMessage(sessionId, state, traceId)));
  chat.changeSession(sessionId, { replying: false });
  discardReply(chat, sessionId);
  markUnseen(chat, sessionId);
  // `loop_limit` counts as failed here, although the message in the list keeps it as a status of
  // its own.
  const status = state.status === 'done' ? 'completed' : state.status === 'aborted' ? 'stopped' : 'failed';
  announceReply(chat, sessionId, `${sessionId}:${Date.now()}`, { status, content: state.content, errorMessage: state.errorMessage });
  void refreshSessions(chat);
}

export function announceReply(
  chat: Chat,
  sessionId: string,
  key: string,
  end: { status: 'completed' | 'stopped' | 'failed'; content: string; errorMessage?: string },
): void {
  const { assistant, viewedId } = chat.get();
  const viewing = viewedId === sessionId && chat.isInView();
  chat.notices.notifyAssistantReply({
    key,
    sessionId,
    sessionTitle: chat.sessionOf(sessionId)?.title,
    assistantName: assistant.name,
    viewing,
    ...end,
  });
}

/**
 * Any status without an entry here is stored as `failed`.
 */
const storedStatuses = { done: 'completed', aborted: 'stopped', loop_limit: 'loop_limit' } as const;

function toFinishedMessage(sessionId: string, state: AssistantReplyState, traceId: string): AssistantMessage {
  const { status, serverMessage, errorMessage } = state;
  const processSteps = replyProcessSteps(state);
  // The order of the spreads matters: the server's metadata wins over the local trace, a local
  // stop wins over the server's `replyStatus`, and the steps gathered here replace the server's
  // only if there are any.
  if (serverMessage) {
    const metadata = { traceId, ...serverMessage.metadata, ...(status === 'aborted' && { replyStatus: 'stopped' as const }) };
    return { ...serverMessage, metadata: { ...metadata, ...(processSteps.length > 0 && { processSteps, processDetailsDeferred: false }) } };
  }
  const failed = status === 'error' || status === 'loop_limit';
  const replyStatus = storedStatuses[status as keyof typeof storedStatuses] ?? 'failed';
  // Without a server message a local one stands in, its id derived from the trace so that
  // finishing the same reply again finds it. A failed reply drops its partial text and keeps the
  // error and the steps.
  return {
    id: `local-${traceId}`,
    sessionId,
    role: 'assistant',
    content: failed ? '' : state.content,
    createdAt: new Date().toISOString(),
    metadata: { traceId, replyStatus, errorMessage, processSteps, ...(failed && { failureContentKind: 'none' }) },
  };
}

/**
 * Leaves one message per reply. A copy has the same id or is an assistant message with the same
 * trace; a local result gives way to a stored copy that is no longer pending, and otherwise
 * replaces it. The copy's `createdAt` is kept so that the message doesn't move in the list.
 */
function withFinishedReply(messages: AssistantMessage[], finished: AssistantMessage): AssistantMessage[] {
  const isCopy = ({ id, role, metadata }: AssistantMessage) =>
    id === finished.id || (role === 'assistant' && metadata?.traceId === finished.metadata?.traceId);
  const copy = messages.find(isCopy);
  if (!copy) return sortMessages([...messages, finished]);
  if (isLocalMessage(finished) && !isPendingReply(copy) && !isLocalMessage(copy)) return messages;
  return messages.map(message => (message === copy ? { ...finished, createdAt: copy.createdAt } : message));
}

/** Reloads the latest page, merges it and follows a reply that it reports. Returns undefined on failure. */
export async function reloadMessages(chat: Chat, sessionId: string): Promise<MessagePage | undefined> {
  const page = await fetchLatestPage(chat, sessionId).catch(() => undefined);
  if (!page || !takeLatestPage(chat, sessionId, page)) return undefined;
  // Runs after the merge, because a page that was refused must not start a follower either.
  handOver(chat, sessionId, page.run);
  return page;
}

/** Follows a run that the server reports, when its session is viewed and this page doesn't show a reply there already. */
export function handOver(chat: Chat, sessionId: string, run: AssistantRun | undefined): void {
  const { viewedId, live, stopping } = chat.get();
  if (run?.status === 'running' && viewedId === sessionId && !live[sessionId] && !stopping[sessionId]) follow(chat, sessionId, run);
}

/**
 * Shows a running reply and listens for the rest of it. With a snapshot the screen starts from the
 * text so far; without one it starts from the summary, and the open question has to be asked for
 * separately.
 */
function follow(chat: Chat, sessionId: string, { traceId, streamSnapshot, processSummary, lastEventSeq }: AssistantRun): void {
  const live = showLiveReply(chat, sessionId, traceId, freshReply(processSummary || '正在准备回复'));
  const isCurrent = () => chat.isCurrent(sessionId, traceId);
  if (streamSnapshot) {
    live.fold({ type: 'stream_snapshot', snapshot: streamSnapshot });
    live.repaint();
  } else {
    const showOpen = ({ interaction }: Awaited<ReturnType<Chat['api']['getInteraction']>>) =>
      interaction && isCurrent() && chat.put('interaction', sessionId, interaction);
    chat.api.getInteraction(sessionId).then(showOpen, () => {}); // the stream's snapshot includes it too
  }

  let pause: ReturnType<typeof setTimeout> | undefined;
  function settleAfterPause() {
    // The count is kept in `chat` by trace, since every resume calls `follow` anew and a local
    // counter would restart. The first disconnect waits 0 ms, the second 1000, and the fifth and
    // all later ones 8000.
    const earlier = chat.disconnects.get(traceId) ?? 0;
    chat.disconnects.set(traceId, earlier + 1);
    const pauseMs = disconnectPausesMs[Math.min(earlier, disconnectPausesMs.length - 1)];
    pause = setTimeout(() => settleBrokenReply(chat, sessionId, traceId, live.state), pauseMs);
  }
  function stopFollowing() {
    clearTimeout(pause);
    detach();
  }

  // Continues after the last event that the snapshot contains; an earlier position would bring
  // events that are already folded into the state.
  const detach = chat.client.attachAssistantStream(sessionId, traceId, streamSnapshot?.lastEventSeq ?? lastEventSeq ?? 0, {
    onError: () => isCurrent() && chat.put('live', sessionId, { traceId, reply: live.state, recovering: true }),
    async onEvent(event) {
      if (!isCurrent()) return;
      live.fold(event);
      if (!isTerminalEvent(event)) return;
      // Paints the last state now, since what follows waits for a pause or for the server.
      live.repaint();
      if (event.type === 'disconnected') return settleAfterPause();
      // The reload comes first so that `finishReply` finds the stored message by its trace instead
      // of adding a local one. The live entry is still there meanwhile, which keeps `handOver`
      // from following the run again.
      await reloadMessages(chat, sessionId);
      finishReply(chat, sessionId, asEnded(live.state), traceId);
    },
  });
  chat.followers.set(sessionId, stopFollowing);
  // Leaving the session ends only the display; no message is added, as the reply itself hasn't
  // ended.
  chat.visit.signal.addEventListener('abort', () => {
    stopFollowing();
    if (isCurrent()) discardReply(chat, sessionId);
  });
}

/** After a broken stream, continues from the server's state; if the server is unreachable, resumes from what is on screen. */
export async function settleBrokenReply(chat: Chat, sessionId: string, traceId: string, state: AssistantReplyState, error?: unknown) {
  const page = await fetchLatestPage(chat, sessionId).catch(() => undefined);
  if (!chat.isCurrent(sessionId, traceId)) return;
  chat.sends.delete(sessionId);
  if (!page) {
    // Rebuilds a snapshot from the screen so that `follow` can start without the server. If
    // attaching fails with another disconnect, the next, longer pause leads back here.
    const streamSnapshot = { version: 1 as const, lastEventSeq: 0, events: replyToSnapshotEvents(state) };
    return resume(chat, sessionId, { id: '', traceId, sessionId, status: 'running', lastEventSeq: 0, streamSnapshot });
  }
  takeLatestPage(chat, sessionId, page);
  // Merging can drop a session that is gone, and with it the reply that was to be settled.
  if (!chat.isCurrent(sessionId, traceId)) return;
  // A run with another trace says nothing about this reply; it is handed over below, once the live
  // entry is cleared.
  const run = page.run?.traceId === traceId ? page.run : undefined;
  if (run?.status === 'running') return resume(chat, sessionId, run);

  // No run, and the user's message still under its local id: the server never took it, so it is
  // marked for resending and no failed reply is added.
  if (!run && markUndelivered(chat, sessionId, chat.unconfirmed.get(sessionId))) discardReply(chat, sessionId);
  else finishReply(chat, sessionId, endedByRun(state, run, chat.sentenceOf(error, '回复失败')), traceId);
  handOver(chat, sessionId, page.run);
}

function resume(chat: Chat, sessionId: string, run: AssistantRun) {
  if (chat.get().viewedId === sessionId) follow(chat, sessionId, run);
  else discardReply(chat, sessionId); // it is followed when the session is opened
}

function endedByRun(state: AssistantReplyState, run: AssistantRun | undefined, failure: string): AssistantReplyState {
  // The stream broke off, so the text on screen may be incomplete; the run's final draft is
  // preferred.
  if (run?.status === 'completed') return { ...state, status: 'done', content: run.finalDraft || state.content };
  if (run?.status === 'stopped') return { ...state, status: 'aborted' };
  if (run?.status === 'loop_limit') return { ...state, status: 'loop_limit', errorMessage: run.failureMessage };
  return { ...state, status: 'error', errorMessage: run?.failureMessage || failure };
}

/** Stops the viewed session's reply. It reports no errors: the reply ends through its aborted send or its events. */
export async function stopReply(chat: Chat): Promise<void> {
  const { viewedId: sessionId, stopping, live } = chat.get();
  if (!sessionId || stopping[sessionId]) return;
  const traceId = live[sessionId]?.traceId;
  // Read before the abort, because the aborted send ends in `discardReply`, which deletes this
  // entry.
  const localId = chat.unconfirmed.get(sessionId);
  // Set until the very end: meanwhile `handOver` follows no run, `mayClaim` refuses queued
  // messages, and a new message waits in `waitForStop`.
  chat.put('stopping', sessionId, true);
  chat.sends.get(sessionId)?.abort();
  if (traceId)
    await Promise.race([chat.api.stopStream(sessionId, traceId).catch(() => {}), new Promise(done => setTimeout(done, stopWaitMs))]);
  // The stop may have cut the send off before the server had the message.
  if (chat.get().viewedId === sessionId && (await reloadMessages(chat, sessionId))) markUndelivered(chat, sessionId, localId);
  chat.put('stopping', sessionId, undefined);
}
