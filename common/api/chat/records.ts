import type { BrowserRunCard } from '../browser';

export interface AssistantProfile {
  name: string;
  avatarUrl: string;
}

export interface AssistantSession {
  id: string;
  title?: string;
  isPinned?: boolean;
  pinnedAt?: string | null;
  isGroup?: boolean;
  memberCount?: number;
  /** The pictures of a group's members. */
  memberAvatars?: string[];
  /** The signed-in user's role in a group. */
  viewerRole?: string;
  /** Messages that others wrote since the user last loaded the session. */
  unreadCount?: number;
  /** The server is running a reply. */
  replying?: boolean;
  scene?: string;
  /** `dudarez` for sessions of the sibling assistant service. */
  source?: string;
  createdAt: string;
  updatedAt?: string;
}

export interface AssistantAttachment {
  type: 'image' | 'file';
  name?: string;
  url: string;
  objectKey?: string;
  mimeType?: string;
  size?: number;
  /** The computer that holds a local file. */
  deviceId?: string;
  velinFileUrl?: string;
  velinFileName?: string;
  velinParsedContent?: string;
}

/** One line of a reply's execution process. */
export interface ProcessStep {
  id: string;
  kind: 'thinking' | 'tool';
  runText: string;
  doneText: string;
  detail?: string;
  /** `stream`: chunks are appended as they come; `line`: each addition is a line of its own. */
  detailMode?: 'stream' | 'line';
  status: 'running' | 'done';
  toolCallId?: string;
  toolStatus?: 'running' | 'completed' | 'failed' | 'cancelled';
}

/** Summary of a web recording that a message hands to the assistant. */
export interface BrowserRecordingCard {
  siteName?: string;
  siteOrigin?: string;
  stepCount?: number;
  actionCounts?: Record<string, number>;
  summary?: string;
  durationMs?: number;
}

export interface BrowserSkillCard {
  kind: 'browser-skill';
  skillId: string;
  skillName: string;
}

/** The cards sent with a user message: in its client context, and afterwards in its metadata. */
export interface MessageCards {
  browserRecordingCard?: BrowserRecordingCard;
  browserSkillCards?: BrowserSkillCard[];
  browserRunCard?: BrowserRunCard;
}

export type AssistantRunStatus = 'running' | 'completed' | 'stopped' | 'loop_limit' | 'failed';

export interface AssistantMessageMetadata extends MessageCards {
  traceId?: string;
  replyStatus?: AssistantRunStatus | 'pending';
  errorMessage?: string;
  /** `final`: the content is the final answer although the reply failed. */
  failureContentKind?: 'final' | 'none';
  processSteps?: ProcessStep[];
  processSummary?: string;
  /** The server omits the step details until they are requested. */
  processDetailsDeferred?: boolean;
  continuationOf?: string;
  continuationOfTraceId?: string;
  continued?: boolean;
  /** Set by the page on a message that the server did not accept. */
  localDeliveryStatus?: 'failed';
  /** The computer that holds the files which the message names. */
  resourceDeviceId?: string;
  /** Older messages and other services add keys of their own. */
  [key: string]: unknown;
}

export interface AssistantMessage {
  id: string;
  sessionId: string;
  role: 'user' | 'assistant';
  content: string;
  createdAt: string;
  attachments?: AssistantAttachment[];
  metadata?: AssistantMessageMetadata;
  /** False for another member's message in a group. */
  isOwnMessage?: boolean;
  senderName?: string;
  senderAvatarUrl?: string;
}

export interface SkillRef {
  id: string;
  name: string;
}

export interface AssistantClientContext extends MessageCards {
  scene?: string;
  skillRefs?: SkillRef[];
  browserRun?: { content: string };
  capabilities?: string[];
  /** The hosting page adds its own context, such as the active web page. */
  [key: string]: unknown;
}

export interface AssistantPendingMessage {
  id: string;
  content: string;
  attachments?: AssistantAttachment[];
  clientContext?: AssistantClientContext;
  status: 'pending' | 'claimed';
  claimToken?: string;
}

export interface InteractionQuestion {
  id: string;
  question: string;
  type?: string;
  /** Read only when `type` is absent. */
  multiSelect?: boolean;
  required?: boolean;
  options?: { label: string; description?: string }[];
}

/** A plan to approve or questions to answer; the reply waits for it. */
export interface AssistantInteraction {
  requestId: string;
  kind: 'plan' | 'questions';
  title?: string;
  /** The plan, as Markdown. */
  content?: string;
  questions?: InteractionQuestion[];
}

export type QuestionAnswer =
  | { questionId: string; decision: 'delegate'; instruction: string }
  | { questionId: string; skipped: true }
  | { questionId: string; selected: string[]; custom?: string };

export type InteractionAnswer =
  | { decision: 'approve' }
  | { decision: 'comment'; comment: string }
  | { decision: 'delegate'; reason: 'user' | 'timeout'; instruction: string }
  | { answers: QuestionAnswer[] };

/** One event of a reply. `seq` grows along the reply and is the cursor for re-attaching. */
export type AssistantStreamEvent = { seq?: number } & (
  | { type: 'thinking'; message?: string }
  | { type: 'reasoning' | 'delta' | 'done'; text?: string }
  | { type: 'tool_start' | 'tool_done'; id: string; name?: string; label?: string }
  | { type: 'message'; message: AssistantMessage }
  | { type: 'assistant_message'; assistantMessage: AssistantMessage }
  | { type: 'session_switched'; sessionId: string }
  | { type: 'interaction_required'; interaction?: AssistantInteraction }
  | { type: 'interaction_resolved' }
  | { type: 'stream_snapshot'; snapshot: AssistantStreamSnapshot }
  | { type: 'aborted'; assistantMessage?: AssistantMessage }
  | { type: 'loop_limit'; message?: string }
  | { type: 'timeout' | 'error'; message?: string; code?: string; assistantMessage?: AssistantMessage }
  | { type: 'disconnected' }
);

export interface AssistantStreamSnapshot {
  version: 1;
  lastEventSeq?: number;
  events: AssistantStreamEvent[];
}

/** The run of a session's latest reply. */
export interface AssistantRun {
  id: string;
  traceId: string;
  sessionId: string;
  status: AssistantRunStatus;
  lastEventSeq?: number;
  streamSnapshot?: AssistantStreamSnapshot;
  processSummary?: string;
  finalDraft?: string;
  failureMessage?: string;
}

export interface AssistantSessionEvent {
  type: 'connected' | 'message_created' | 'message_completed' | 'members_changed' | 'session_removed';
  sessionId?: string;
}

export interface SessionMember {
  userId: string;
  displayName: string;
  avatarUrl: string;
  role: string;
  isSelf: boolean;
}
