/*
 * Runs the assistant's replies as background jobs and records how each one ended. `start` stores
 * the question and an empty reply, notes the reply's id on the session and leaves the writing to
 * `answer` without waiting for it. Completion, failure, a stop and a restart all go through `end`,
 * which copies the run's state into the stored message and emits the closing events. Clients
 * attach to the live run while there is one and get the closing events rebuilt from storage
 * afterwards. A session has at most one reply at a time, guarded by `replyingId`.
 */
import type { AssistantRun, AssistantRunStatus, AssistantStreamEvent, MessageCards, StreamRequest } from '../../../../common/api/chat';
import { closeOpenSteps } from '../../../../common/assistantReply';
import type { Caller } from '../../company';
import { Refusal } from '../../kit';
import { perServer } from '../../perServer';
import { answer } from './answerer';
import { Run } from './run';
import { chatStore, type StoredMessage, type StoredSession } from './store';
import { StepLimit } from './turn';

type Ending = Exclude<AssistantRunStatus, 'running'>;

const interrupted = '服务已重启，本次回复已中断';

/** The replies of a server. A reply is a job: it continues when the requesting page disconnects. */
export const assistantReplies = perServer(kit => {
  const store = chatStore(kit);
  const runs = new Map<string, Run>();
  // User messages carry no reply status, so this finds the newest reply, whether running or ended.
  const latestReply = (session: StoredSession) => store.messagesOf(session).findLast(message => message.metadata.replyStatus);

  function end(session: StoredSession, status: Ending, errorMessage?: string) {
    const message = store.messagesOf(session).findLast(({ id }) => id === session.replyingId);
    const run = runs.get(session.id);
    // Cleared before the message is checked, so that a session whose reply message is gone doesn't
    // refuse new messages. With no reply running, the search finds nothing and the call has no
    // further effect.
    session.replyingId = undefined;
    if (!message) return;
    const failed = status === 'failed' || status === 'loop_limit';
    message.endedAt = store.nextTime(session);
    // A failed reply loses the text written so far, while a stopped one keeps it.
    message.content = failed ? '' : (run?.state.content ?? '');
    Object.assign(message.metadata, { replyStatus: status, processSteps: closeOpenSteps(run?.state.processSteps ?? []) });
    if (failed) Object.assign(message.metadata, { errorMessage, failureContentKind: 'none' });
    // The stored message must be complete by now, since the events are built from it. The run
    // ignores whatever is emitted after a terminal event, so that one has to come last.
    for (const event of closingEvents(session, message)) run?.emit(event);
    runs.delete(session.id);
    store.announce(session, 'message_completed');
  }

  // Uses only the stored message and never the run, so that the same events can be produced long
  // after the reply has ended.
  function closingEvents(session: StoredSession, stored: StoredMessage): AssistantStreamEvent[] {
    // The viewer can stay empty because replies have no sender to compare with.
    const assistantMessage = store.toMessage(session, stored, '');
    const { replyStatus, errorMessage: message } = stored.metadata;
    if (replyStatus === 'stopped') return [{ type: 'aborted', assistantMessage }];
    if (replyStatus === 'failed') return [{ type: 'error', message, assistantMessage }];
    const last: AssistantStreamEvent =
      replyStatus === 'loop_limit' ? { type: 'loop_limit', message } : { type: 'done', text: stored.content };
    return [{ type: 'assistant_message', assistantMessage }, last];
  }

  const interruptAll = () => {
    for (const session of store.sessions) if (session.replyingId) end(session, 'failed', interrupted);
  };
  // At start-up there are no runs yet, so a session that still names a reply was cut off with the
  // previous process. The same function ends the live replies when the server closes.
  interruptAll();
  kit.onClose(interruptAll);

  /** Stores the user's message and starts the reply to it. */
  function start(caller: Caller, session: StoredSession, request: StreamRequest, traceId: string) {
    const { attachments = [], clientContext: context = {}, continuationOf, continuationOfTraceId } = request;
    const text = String(request.content ?? '').trim();
    if (!text && attachments.length === 0) throw new Refusal(422, '消息内容不能为空', 'EMPTY_MESSAGE');
    if (session.replyingId) throw new Refusal(409, '上一条回复还没有结束', 'REPLY_RUNNING');
    // Taken before the new message is added, so the question isn't part of its own context.
    const earlier = store.messagesOf(session).slice(-20);
    // The message id takes precedence over the trace id. The check for a given trace id keeps a
    // request without one from matching a reply that has none either. Only the last 20 messages
    // are searched.
    const continued =
      earlier.find(({ id }) => id === continuationOf) ??
      earlier.find(message => continuationOfTraceId && message.role === 'assistant' && message.metadata.traceId === continuationOfTraceId);
    if (continued) continued.metadata.continued = true;

    const { browserRecordingCard, browserSkillCards, browserRunCard } = context;
    const cards: MessageCards = { browserRecordingCard, browserSkillCards, browserRunCard };
    const metadata = { ...cards, traceId, continuationOf, continuationOfTraceId };
    const asked = store.addMessage(session, { role: 'user', senderId: caller.user.id, content: text, attachments, metadata });
    const reply = store.addMessage(session, { role: 'assistant', content: '', metadata: { traceId, replyStatus: 'running' } });
    const run = new Run(traceId);
    session.replyingId = reply.id;
    runs.set(session.id, run);
    run.emit({ type: 'message', message: store.toMessage(session, asked, caller.user.id) });

    // After a stop the session may already be writing its next reply. `end` works on the session's
    // current reply, so without the check on its own run, a late rejection of the old job would
    // end the new one.
    const endOwn = (status: Ending, errorMessage?: string) => run.signal.aborted || end(session, status, errorMessage);
    // The job gets the stored reply's own metadata object, so what a script sets there is kept
    // with the message.
    answer({ kit, caller, session, run, text, attachments, context, earlier, continued, metadata: reply.metadata }).then(
      () => endOwn('completed'),
      (error: Error) => endOwn(error instanceof StepLimit ? 'loop_limit' : 'failed', error.message),
    );
    return { run, asked, reply };
  }

  return {
    start,
    runningIn: (session: StoredSession) => runs.get(session.id),
    stop: (session: StoredSession) => end(session, 'stopped'),

    latestRun(session: StoredSession): AssistantRun | undefined {
      const message = latestReply(session);
      if (!message) return undefined;
      const { traceId = '', replyStatus, errorMessage } = message.metadata;
      const known = { id: message.id, traceId, sessionId: session.id, status: replyStatus as AssistantRunStatus };
      const run = runs.get(session.id);
      // Without a run the stored message is final. While one is active, the stored content is
      // still empty, so the draft comes from the run's state instead.
      if (!run) return { ...known, finalDraft: message.content, failureMessage: errorMessage };
      const { thinking, content } = run.state;
      return { ...known, lastEventSeq: run.events.length, streamSnapshot: run.snapshot(), processSummary: thinking, finalDraft: content };
    },

    /** Streams a running reply's snapshot and later events, a finished reply's closing events, or `disconnected` for an unknown one. */
    async *attach(session: StoredSession, traceId: string, signal: AbortSignal): AsyncGenerator<AssistantStreamEvent> {
      const run = runs.get(session.id);
      // The session may be running a different reply by now, so the trace id must match as well.
      if (run?.traceId === traceId) {
        const snapshot = run.snapshot();
        yield { type: 'stream_snapshot', snapshot };
        // Continues right after the snapshot: with 12 events in it, the next one is at index 12
        // and has number 13. Events emitted while the client reads the snapshot wait in the run's
        // list and aren't lost.
        return yield* run.follow(snapshot.events.length, signal);
      }
      const stored = store.messagesOf(session).findLast(({ role, metadata }) => role === 'assistant' && metadata.traceId === traceId);
      yield* stored ? closingEvents(session, stored) : [{ type: 'disconnected' } as const];
    },
  };
});
