/*
 * Connects the interface with the assistant service: sessions and messages by JSON requests,
 * replies by event streams, and uploads for attachments. The reply to a sent message arrives on
 * the response of that same request, whereas attachAssistantStream and subscribeAssistantSession
 * share followEvents, which reconnects until it is stopped. Listed sessions, message pages and
 * reply events have the embedded context block removed before callers get them. JSON requests and
 * sends are repeated after an expired sign-in was renewed; the followed streams pick up the
 * current token with each new connection.
 */
import {
  type AssistantAttachment,
  type AssistantMessage,
  type AssistantSession,
  type AssistantSessionEvent,
  type AssistantStreamEvent,
  assistantStreams,
  assistantTable,
  type MessagePage,
  type MessagesQuery,
  type SessionsQuery,
  type StreamRequest,
  traceIdHeader,
} from '../../../common/api/chat';
import { fillPath } from '../../../common/api/contract';
import { type ImageGenerationTask, imageTable, type SiblingTaskQuery } from '../../../common/api/creation';
import { isTerminalEvent } from '../../../common/assistantReply';
import { createClient, requestPath } from './client';
import { standard } from './clients';
import { reportUiError } from './diagnostics';
import {
  type ApiRequestOptions,
  apiRequest,
  failureText,
  hasExpiredAndIsRenewed,
  readJson,
  serverOrigin,
  withOwn,
  withToken,
} from './request';
import { readSseEvents } from './streams';
import { uploadAssistantFile, uploadImageByCredential } from './uploads';

export * from '../../../common/api/chat';

/** An error response from the assistant service. `requestRejected`: a streamed send was not accepted, so nothing was stored. */
export class AssistantError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly requestRejected = false,
  ) {
    super(message);
  }
}

function log(line: string) {
  try {
    // Where there is no global `qiwu`, the line is dropped.
    (globalThis as { qiwu?: { log(line: string): void } }).qiwu?.log(line);
  } catch {
    // the caller still gets the original error
  }
}

/** Failures of the assistant service never sign the user out. */
async function assistantRequest(path: string, request: ApiRequestOptions = {}): Promise<unknown> {
  const { body, ...options } = request;
  const headers = withOwn(withToken({ 'Content-Type': 'application/json' }), options.headers);
  // A string body is sent as it is. Without a body `JSON.stringify(undefined)` gives undefined, so
  // a GET request stays without one.
  const response = await fetch(serverOrigin + path, { ...options, headers, body: typeof body === 'string' ? body : JSON.stringify(body) });
  // A 204 response has no content, so there is nothing to parse.
  if (response.status === 204) return undefined;
  if (response.ok) return readJson(response);
  // The original `request` is passed again, not the stripped options, so the body isn't lost; the
  // headers are built anew with the current token.
  if (response.status === 401 && (await hasExpiredAndIsRenewed())) return assistantRequest(path, request);
  // The log takes its excerpt from a clone, because a body can be read only once and the error
  // message below needs it.
  const record = {
    contentType: response.headers.get('content-type') ?? '',
    contentLength: response.headers.get('content-length') ?? '',
    requestId: response.headers.get('x-qiwu-request-id') ?? '',
    body: (await response.clone().text()).slice(0, 500) || '<empty>',
  };
  log(`[assistant-api ${response.status}] ${options.method ?? 'GET'} ${path} -> ${JSON.stringify(record)}`);
  throw new AssistantError(failureText(await readJson(response), response.status), response.status);
}

/** Removes the machine-readable block that the server may embed in a message or a title. */
const stripMessageContext = (text?: string | null) =>
  (text ?? '')
    .replace(/<<<QIWU_CTX>>>[\s\S]*?<<<END_QIWU_CTX>>>\s*/g, '')
    .replace(/<<<(?:QIWU_CTX|\/?END_QIWU_CTX)>>>/g, '')
    .trimStart();

/**
 * A title that holds nothing but the block would end up empty and gets the default name; a session
 * without a title stays without one.
 */
const toShownSession = (session: AssistantSession) =>
  session.title ? { ...session, title: stripMessageContext(session.title) || '新的对话' } : session;
const toShownMessage = (message: AssistantMessage) => ({ ...message, content: stripMessageContext(message.content) });
/**
 * Only an event that carries a finished message is copied; all others are passed on as the same
 * object.
 */
const withShownMessage = (event: AssistantStreamEvent) =>
  'assistantMessage' in event && event.assistantMessage ? { ...event, assistantMessage: toShownMessage(event.assistantMessage) } : event;

/**
 * Replacing `json` sends the table's JSON calls through assistantRequest, so they share its error
 * type and its handling of a 401.
 */
const client = createClient(assistantTable, { ...standard, json: assistantRequest });

/**
 * The two methods below must come after the spread, as they replace the client's own versions.
 */
export const assistantApi = {
  ...client,
  async listSessions(query?: SessionsQuery) {
    const answer = await client.listSessions(query);
    return { ...answer, sessions: (answer.sessions ?? []).map(toShownSession) };
  },
  // Builds the request from the table instead of calling the client, so that the caller's signal
  // reaches fetch and can cancel the loading.
  async listMessages(id: string, query?: MessagesQuery, { signal }: { signal?: AbortSignal } = {}): Promise<MessagePage> {
    const { listMessages } = assistantTable;
    const page = (await assistantRequest(requestPath(listMessages, listMessages.pack(id, query)), { signal })) as MessagePage;
    return { ...page, messages: (page.messages ?? []).map(toShownMessage), session: page.session && toShownSession(page.session) };
  },
};

/**
 * The slice drops the leading "0." and keeps up to eight characters: 0.4fzyo82mvyr gives 4fzyo82m.
 */
export const createAssistantTraceId = () => `as-${Date.now()}-${Math.random().toString(36).slice(2, 10)}`;

/**
 * With these the message counts as not stored. A 500 is left out on purpose of caution: the server
 * may have stored the message before it failed, and sending again could double it.
 */
const rejectingStatuses = [400, 401, 403, 404, 422];
/**
 * Anything but a string gives an empty text, which lets the callers' own message take over.
 */
const serverText = (answer: Record<string, unknown>) => (typeof answer.error === 'string' ? answer.error : '');

interface ReplyStream {
  traceId: string;
  signal?: AbortSignal;
  onEvent(event: AssistantStreamEvent): void;
}

/**
 * Sends one message and reads its reply until the stream ends, with or without a terminal event. It is repeated only after an expired sign-in
 * has been renewed.
 */
export async function streamAssistantMessage(sessionId: string, message: StreamRequest, stream: ReplyStream): Promise<void> {
  const { content, attachments = [], clientContext, pendingDelivery, continuationOf, continuationOfTraceId } = message;
  const { traceId, signal, onEvent } = stream;
  // Calls fetch directly, since assistantRequest would read the whole response before returning
  // and the reply has to be read as it arrives.
  const response = await fetch(serverOrigin + fillPath(assistantStreams.streamAssistantMessage.route, { id: sessionId }), {
    method: 'POST',
    headers: withToken({ 'Content-Type': 'application/json', Accept: 'text/event-stream', [traceIdHeader]: traceId }),
    body: JSON.stringify({ content, attachments, clientContext, pendingDelivery, continuationOf, continuationOfTraceId }),
    signal,
  });
  const { ok, body, status } = response;
  // The signal is checked after the renewal, because the user may have cancelled meanwhile. The
  // repeated send keeps the same trace id. If the renewal fails, the 401 is handled below as a
  // rejected send.
  if (status === 401 && (await hasExpiredAndIsRenewed()) && !signal?.aborted) return streamAssistantMessage(sessionId, message, stream);
  // A successful status without a body also ends here, but doesn't count as rejected.
  if (!ok || !body) {
    const answer = await readJson(response);
    log(`[assistant-stream ${status}] POST sessions/${sessionId}/messages/stream -> ${JSON.stringify(answer).slice(0, 500)}`);
    throw new AssistantError(serverText(answer) || `发送失败：${status}`, status, rejectingStatuses.includes(status));
  }
  const requestId = response.headers.get('X-Request-ID') ?? '';
  // Error and timeout events come inside a successful response. They are reported and passed on
  // like the others, and don't make this function reject, so callers must look at the events as
  // well.
  await readSseEvents<AssistantStreamEvent>(body, event => {
    if (event.type === 'error' || event.type === 'timeout')
      reportUiError(event.message, { kind: 'ai_stream', code: event.code ?? '', sessionId, traceId, requestId });
    onEvent(withShownMessage(event));
  });
}

/** Follows a running reply from the event after `afterSeq` until its terminal event; returns the function that stops following. */
export function attachAssistantStream(
  sessionId: string,
  traceId: string,
  afterSeq: number,
  { onEvent, onError }: { onEvent(event: AssistantStreamEvent): void; onError?(error: Error): void },
): () => void {
  // A position of 5.7 becomes 5; NaN and negative numbers become 0, which asks for the reply from
  // its start.
  let cursor = Math.max(0, Math.floor(afterSeq) || 0);
  // The callbacks can use `stop` although it is assigned here, because events arrive only after
  // followEvents has waited for a response.
  const stop = followEvents<AssistantStreamEvent>({
    // Evaluated for each connection, so a reconnect asks only for what comes after the last event
    // seen.
    path: () => requestPath(assistantStreams.attachAssistantStream, { path: { id: sessionId }, query: { traceId, afterSeq: cursor } }),
    failure: '恢复流失败',
    // Every failed attempt is reported and following continues; a caller that wants to give up has
    // to call the returned function.
    onError: error => onError?.(error instanceof Error ? error : new Error('恢复流连接失败')),
    onEvent(event) {
      // A snapshot is always passed on and can only move the position forward. Events it already
      // covers are then skipped by the comparison below.
      if (event.type === 'stream_snapshot') cursor = Math.max(cursor, event.snapshot.lastEventSeq || event.seq || 0);
      else if (typeof event.seq === 'number') {
        if (event.seq <= cursor) return;
        cursor = event.seq;
      }
      // Stopping comes before the callback, so a terminal event leads to no reconnect even if the
      // callback throws. The event itself is still delivered, later ones in the same response are
      // not.
      if (isTerminalEvent(event)) stop();
      onEvent(withShownMessage(event));
    },
  });
  return stop;
}

/**
 * Follows a session's changes without reporting errors; gives up only if the user may not see the session. Returns the function that stops
 * it.
 */
export function subscribeAssistantSession(sessionId: string, onEvent: (event: AssistantSessionEvent) => void): () => void {
  const stop = followEvents({
    path: () => fillPath(assistantStreams.subscribeAssistantSession.route, { id: sessionId }),
    failure: '订阅失败',
    onEvent,
    onError(error) {
      // These statuses mean that another attempt would be refused too. Server faults and lost
      // connections are left to the reconnect.
      if (error instanceof AssistantError && [401, 403, 404].includes(error.status)) stop();
    },
  });
  return stop;
}

interface Follower<Event> {
  /**
   * Called anew for each connection, so the address may depend on what was received so far.
   */
  path(): string;
  /** The error message for a response that has none. */
  failure: string;
  onEvent(event: Event): void;
  /**
   * Called once for each failed attempt, but not for the abort caused by stopping.
   */
  onError(error: unknown): void;
}

/** Reads an event stream and reconnects after 1, 2, 4 and then 8 seconds, until the returned function is called. */
function followEvents<Event>({ path, failure, onEvent, onError }: Follower<Event>): () => void {
  // One signal both cancels a running request and marks the follower as stopped for the checks
  // below.
  const stopped = new AbortController();
  const { signal } = stopped;
  let attempts = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function connect() {
    try {
      const response = await fetch(serverOrigin + path(), { headers: withToken({ Accept: 'text/event-stream' }), signal });
      if (!response.ok || !response.body)
        throw new AssistantError(serverText(await readJson(response)) || `${failure}：${response.status}`, response.status);
      await readSseEvents<Event>(response.body, event => {
        // Reset by an event, not by a mere connection, so a server that accepts and closes at once
        // still meets growing waits.
        attempts = 0;
        // One chunk can hold several events; those after the one that led to stopping are dropped
        // here.
        if (!signal.aborted) onEvent(event);
      });
    } catch (error) {
      // Stopping makes the pending request reject, which is no failure to report.
      if (!signal.aborted) onError(error);
    }
    // Reached after a failure and also after a stream that simply ended. The exponent stops at 3,
    // which keeps the wait at 8 seconds from the fourth attempt on.
    if (!signal.aborted) timer = setTimeout(connect, 1000 * 2 ** Math.min(attempts++, 3));
  }
  void connect();
  // Both steps are needed: the follower is either waiting for its timer or busy with a request.
  return () => {
    clearTimeout(timer);
    stopped.abort();
  };
}

/**
 * Images and other files take different upload routes, chosen by the MIME type; a file without a
 * type is uploaded as an ordinary one. The described fields are spread last, so name, type and
 * size come from the chosen file even if the upload returns its own.
 */
export async function uploadAssistantAttachment(file: File): Promise<AssistantAttachment> {
  const described = { name: file.name, mimeType: file.type, size: file.size };
  if (file.type.startsWith('image/')) return { type: 'image', url: await uploadImageByCredential(file, 'assistant-images'), ...described };
  return { type: 'file', ...(await uploadAssistantFile(file)), ...described };
}

/** Reads the image task behind a card of the chat; the card's time limit aborts it. */
export const readImageTask = (taskId: string, query: SiblingTaskQuery, signal: AbortSignal) =>
  apiRequest<{ task: ImageGenerationTask }>(requestPath(imageTable.getTask, imageTable.getTask.pack(taskId, query)), { signal });
