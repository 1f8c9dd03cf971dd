/*
 * Declares the requests of the assistant chat: plain ones in `assistantTable`, event streams in
 * `assistantStreams`. Where `operation` gets a function, that function sorts the arguments into
 * path, query and body; elsewhere `takes` only states the input type. A session comes first, since
 * its id is in nearly every path. Messages are then stored, streamed, or queued as pending ones,
 * which are claimed and afterwards finished with the claim token. `createSession` turns an empty
 * title or scene into undefined, so '' is never sent as a value.
 */
import type { BrowserRunCard } from '../browser';
import { operation } from '../contract';
import type {
  AssistantAttachment,
  AssistantClientContext,
  AssistantInteraction,
  AssistantMessage,
  AssistantPendingMessage,
  AssistantProfile,
  AssistantRun,
  AssistantSession,
  AssistantSessionEvent,
  AssistantStreamEvent,
  InteractionAnswer,
  ProcessStep,
  SessionMember,
} from './records';

/**
 * Both tables here build their paths from this prefix. The admin table writes the same prefix out
 * in each path, so a change has to be made there as well.
 */
const base = '/api/enterprise/ai-assistant';
/**
 * `as const` keeps the literal type, including `:id`; without it the constant would widen to
 * `string`. Builders that use this path must name their key `id`: `renameSession('s1', 'Plan')`
 * gives path `{ id: 's1' }` and body `{ title: 'Plan' }`.
 */
const session = `${base}/sessions/:id` as const;

/** Identifies the reply to a streamed send; the client generates the value. */
export const traceIdHeader = 'x-ai-assistant-trace-id';

/**
 * Pages through sessions by last update. Pass `beforeUpdatedAt` and `beforeId` together, because a
 * time alone cannot tell apart two sessions updated at the same moment. `updatedAt` is optional on
 * a session, so a caller that builds the cursor must handle its absence.
 */
export interface SessionsQuery {
  limit?: number;
  beforeUpdatedAt?: string;
  beforeId?: string;
  scene?: string;
}

/**
 * Pages through messages from newer to older. As a page lists the oldest first, the cursor for the
 * next page comes from its first message: after messages of 10:00, 10:05 and 10:09, pass the time
 * and id of the one from 10:00.
 */
export interface MessagesQuery {
  limit?: number;
  beforeCreatedAt?: string;
  beforeId?: string;
  scene?: string;
}

export interface MessagePage {
  /** Oldest first. */
  messages: AssistantMessage[];
  /**
   * Optional, so a plain truth test treats a missing value as the end of the list.
   */
  hasMore?: boolean;
  session?: AssistantSession;
  /**
   * Lets a client resume a reply after loading the page: `traceId` and `lastEventSeq` supply the
   * `traceId` and `afterSeq` of `attachAssistantStream`. With `lastEventSeq: 42` the client passes
   * `afterSeq: 42`. The first is optional and the second required, so a missing value needs a
   * number in its place.
   */
  run?: AssistantRun;
  /** The session no longer exists. */
  sessionStale?: boolean;
}

/**
 * Not every operation that accepts a draft sends all of it. `sendMessage` passes on the content
 * and the attachments, `[]` if there are none, and drops `clientContext`; `createPendingMessage`
 * takes the whole draft.
 */
export interface MessageDraft {
  content: string;
  attachments?: AssistantAttachment[];
  clientContext?: AssistantClientContext;
}

export interface StreamRequest extends MessageDraft {
  /**
   * Names the queued message that this send delivers, by the `id` and `claimToken` of an
   * `AssistantPendingMessage`. `finishPendingMessage` asks for the token again, so keep it until
   * then.
   */
  pendingDelivery?: { id: string; claimToken?: string };
  /**
   * This key and the next have counterparts of the same name in `AssistantMessageMetadata`.
   */
  continuationOf?: string;
  continuationOfTraceId?: string;
}

/**
 * The last three fields have the names and types they have in `AssistantAttachment`, so they can
 * be copied onto the attachment before it is sent. The type does not tie them to `relayed`, so
 * check each one even when that is true.
 */
export interface RelayedAttachment {
  relayed: boolean;
  velinFileUrl?: string;
  velinFileName?: string;
  velinParsedContent?: string;
}

/** Sessions and messages of the chat with the assistant. */
export const assistantTable = {
  getFeature: operation(`GET ${base}/feature`).takes<{ scene?: string }>().returns<{ assistant?: AssistantProfile }>(),
  relayAttachment: operation(`POST ${base}/relay-attachment`)
    .takes<{ url: string; name?: string; mimeType?: string }>()
    .unkeyed()
    .returns<RelayedAttachment>(),

  /** The first page also holds every pinned session. */
  listSessions: operation(`GET ${base}/sessions`, ({ limit, beforeUpdatedAt, beforeId, scene }: SessionsQuery = {}) => ({
    query: { limit, beforeUpdatedAt, beforeId, scene },
  })).returns<{ sessions: AssistantSession[]; hasMore?: boolean }>(),
  createSession: operation(`POST ${base}/sessions`, (title?: string, place?: { scene?: string }) => ({
    body: { title: title || undefined, scene: place?.scene || undefined },
  }))
    .keyed()
    .returns<{ session: AssistantSession }>(),
  renameSession: operation(`PATCH ${session}`, (id: string, title: string) => ({ path: { id }, body: { title } })).returns<{
    session: AssistantSession;
  }>(),
  pinSession: operation(`PATCH ${session}/pin`, (id: string, isPinned: boolean) => ({ path: { id }, body: { isPinned } })).returns<{
    session: AssistantSession;
  }>(),
  deleteSession: operation(`DELETE ${session}`).takes<undefined>().returns<unknown>(),
  createSessionShare: operation(`POST ${session}/shares`).takes<object>().keyed().returns<{ shareCode: string }>(),

  listMessages: operation(`GET ${session}/messages`, (id: string, { limit, beforeCreatedAt, beforeId, scene }: MessagesQuery = {}) => ({
    path: { id },
    query: { limit, beforeCreatedAt, beforeId, scene },
  })).returns<MessagePage>(),
  getMessageProcessDetails: operation(`GET ${session}/messages/:messageId/process`)
    .takes<undefined>()
    .returns<{ processSteps: ProcessStep[] }>(),
  /** Stores a message without starting a reply. */
  sendMessage: operation(`POST ${session}/messages`, (id: string, { content, attachments = [] }: MessageDraft) => ({
    path: { id },
    body: { content, attachments },
  }))
    .keyed()
    .returns<{ message: AssistantMessage }>(),
  stopStream: operation(`POST ${session}/messages/stream/stop`, (id: string, traceId: string) => ({
    path: { id },
    body: { traceId },
  }))
    .unkeyed()
    .returns<unknown>(),

  getInteraction: operation(`GET ${session}/interaction`).takes<undefined>().returns<{ interaction?: AssistantInteraction }>(),
  resolveInteraction: operation(
    `POST ${session}/interactions/:interactionId/resolve`,
    (id: string, interactionId: string, answer: InteractionAnswer) => ({ path: { id, interactionId }, body: { answer } }),
  )
    .unkeyed()
    .returns<{ resolved: boolean }>(),

  listPendingMessages: operation(`GET ${session}/pending-messages`).takes<undefined>().returns<{ messages: AssistantPendingMessage[] }>(),
  createPendingMessage: operation(`POST ${session}/pending-messages`)
    .takes<MessageDraft>()
    .keyed()
    .returns<{ message: AssistantPendingMessage }>(),
  updatePendingMessage: operation(`PATCH ${session}/pending-messages/:pendingId`)
    .takes<{ content: string }>()
    .returns<{ message: AssistantPendingMessage }>(),
  deletePendingMessage: operation(`DELETE ${session}/pending-messages/:pendingId`).takes<undefined>().returns<unknown>(),
  /** Stops the running reply, then claims and returns the message. */
  guidePendingMessage: operation(`POST ${session}/pending-messages/:pendingId/guide`)
    .takes<undefined>()
    .keyed()
    .returns<{ guided: boolean; message?: AssistantPendingMessage }>(),
  /** Without `pendingId`, the first message that waits. */
  claimPendingMessage: operation(`POST ${session}/pending-messages/claim-next`, (id: string, pendingId?: string) => ({
    path: { id },
    body: { id: pendingId },
  }))
    .keyed()
    .returns<{ message?: AssistantPendingMessage }>(),
  finishPendingMessage: operation(`POST ${session}/pending-messages/:pendingId/finish`)
    .takes<{ claimToken: string | undefined; sentMessageId?: string; discard?: boolean }>()
    .unkeyed()
    .returns<{ finished: boolean }>(),

  createBrowserRunCard: operation(`POST ${session}/browser-run-cards`, (id: string, card: BrowserRunCard) => ({
    path: { id },
    body: { card },
  }))
    .keyed()
    .returns<{ message: AssistantMessage }>(),
  /** `cardId` is the id of the message that holds the card. */
  updateBrowserRunCard: operation(`PATCH ${session}/browser-run-cards/:cardId`, (id: string, cardId: string, card: BrowserRunCard) => ({
    path: { id, cardId },
    body: { card },
  })).returns<{ message: AssistantMessage }>(),

  createGroupSession: operation(`POST ${session}/group`, (id: string, userIds: string[]) => ({ path: { id }, body: { userIds } }))
    .keyed()
    .returns<{
      /**
       * A group is no type of its own: `isGroup`, `memberCount` and `viewerRole` on the session
       * describe it.
       */
      session: AssistantSession;
    }>(),
  listSessionMembers: operation(`GET ${session}/members`).takes<undefined>().returns<{ members: SessionMember[]; viewerRole?: string }>(),
  addSessionMembers: operation(`POST ${session}/members`, (id: string, userIds: string[]) => ({
    path: { id },
    body: { userIds },
  }))
    .keyed()
    .returns<{ session: AssistantSession }>(),
  /** With the caller's own id: leaves the group. */
  removeSessionMember: operation(`DELETE ${session}/members/:userId`).takes<undefined>().returns<unknown>(),
  transferSessionOwnership: operation(`POST ${session}/ownership`, (id: string, userId: string) => ({
    path: { id },
    body: { userId },
  }))
    .unkeyed()
    .returns<{ session: AssistantSession }>(),
  disbandGroupSession: operation(`POST ${session}/disband`).takes<undefined>().unkeyed().returns<unknown>(),
};

/** Event streams, which the assistant client reads with its own streaming functions. */
export const assistantStreams = {
  streamAssistantMessage: operation(`POST ${session}/messages/stream`).takes<StreamRequest>().unkeyed().streams<AssistantStreamEvent>(),
  attachAssistantStream: operation(`GET ${session}/messages/stream/attach`)
    .takes<{ traceId: string; afterSeq: number }>()
    .streams<AssistantStreamEvent>(),
  subscribeAssistantSession: operation(`GET ${session}/subscribe`).takes<undefined>().streams<AssistantSessionEvent>(),
};
