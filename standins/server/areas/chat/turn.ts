import type { AssistantAttachment, AssistantClientContext, AssistantMessageMetadata } from '../../../../common/api/chat';
import type { Caller } from '../../company';
import type { ServerKit } from '../../kit';
import type { Run } from './run';
import type { StoredMessage, StoredSession } from './store';

/** One message to the assistant, and the reply that is being written to it. */
export interface Turn {
  kit: ServerKit;
  caller: Caller;
  session: StoredSession;
  text: string;
  attachments: AssistantAttachment[];
  context: AssistantClientContext;
  /** The latest messages before this one. */
  earlier: StoredMessage[];
  /** The reply that reached its step limit and is being continued. */
  continued?: StoredMessage;
  run: Run;
  /** The stored reply's metadata; cards and tasks are added here. */
  metadata: AssistantMessageMetadata;
}

/** Thrown by a reply that has used up its steps. */
export class StepLimit extends Error {}
