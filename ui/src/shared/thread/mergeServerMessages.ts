import type { AssistantAttachment, AssistantMessage } from '../../../../common/api/chat';
import { normalizeReplyStatus } from '../../../../common/assistantReply';

export const isLocalMessage = (message: AssistantMessage) => message.id.startsWith('local-');
export const isPendingReply = ({ role, metadata }: AssistantMessage) =>
  role === 'assistant' && normalizeReplyStatus(metadata?.replyStatus) === 'running';

/** Signed addresses differ from one load to the next in their query. */
const withoutQueries = (text: string) => text.replace(/(https?:\/\/[^\s?#)]+)[?#][^\s)]*/g, '$1');
const attachmentKey = ({ type, objectKey, name, url }: AssistantAttachment) => `${type}:${objectKey || name || withoutQueries(url)}`;

/** The same for a local message and for the server's copy of it. */
function messageIdentity({ role, createdAt, content, attachments = [], metadata }: AssistantMessage): string {
  if (metadata?.traceId) return `${role}:trace:${metadata.traceId}`;
  return [role, createdAt, withoutQueries(content.trim()), attachments.map(attachmentKey).join('|')].join(':');
}

/** Identifies a message and whether it is finished; used to track what the user has seen. */
export function messageKey(message: AssistantMessage): string {
  const state = message.role === 'user' ? 'message' : isPendingReply(message) ? 'pending' : 'terminal';
  return `${messageIdentity(message)}:${state}`;
}

export const sortMessages = (messages: AssistantMessage[]) =>
  messages.toSorted((one, other) => Date.parse(one.createdAt) - Date.parse(other.createdAt) || 0);

const isSame = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other);
const withoutRepeats = (messages: AssistantMessage[]) => [...new Map(messages.map(message => [message.id, message])).values()];

/**
 * Merges a page from the server into the list on screen. An unchanged message stays the same object, so its row is not rendered again.
 * With `preserveAllMissing`, stored messages outside the page stay too.
 */
export function mergeServerMessages(serverMessages: AssistantMessage[], { preserveAllMissing = false } = {}) {
  return (shown: AssistantMessage[]): AssistantMessage[] => {
    // A reply that ended on this page takes precedence over the server's copy until that has ended too.
    const endedHere = new Set(shown.filter(message => isLocalMessage(message) && message.role === 'assistant').map(messageIdentity));
    const page = withoutRepeats(serverMessages).filter(message => !(isPendingReply(message) && endedHere.has(messageIdentity(message))));
    const shownById = new Map(shown.map(message => [message.id, message]));
    const pageIds = new Set(page.map(message => message.id));
    const pageIdentities = new Set(page.map(messageIdentity));
    // Only a message that is new to the list can be the stored copy of an unsent one, and it matches at most one.
    const arrivals = page.filter(message => !shownById.has(message.id));

    const kept = shown.filter(message => {
      if (pageIds.has(message.id) || pageIdentities.has(messageIdentity(message))) return false;
      if (!isLocalMessage(message)) return preserveAllMissing;
      if (message.role === 'assistant' || message.metadata?.localDeliveryStatus === 'failed') return true;
      const stored = arrivals.findLastIndex(arrival => isStoredFormOf(arrival, message));
      if (stored >= 0) arrivals.splice(stored, 1);
      return stored < 0;
    });
    return [...kept, ...page.map(message => joinCopies(message, shownById.get(message.id)))];
  };
}

function isStoredFormOf(stored: AssistantMessage, local: AssistantMessage): boolean {
  const continued = local.metadata?.continuationOf;
  const sameText = stored.role === local.role && stored.isOwnMessage !== false && stored.content === local.content;
  return sameText && (!continued || stored.metadata?.continuationOf === continued);
}

function joinCopies(stored: AssistantMessage, local: AssistantMessage | undefined): AssistantMessage {
  if (!local) return stored;
  const { processSteps, processDetailsDeferred } = local.metadata ?? {};
  const keepsLoadedSteps = processSteps && processDetailsDeferred === false && stored.metadata?.processDetailsDeferred;
  const joined = keepsLoadedSteps
    ? { ...local, ...stored, metadata: { ...local.metadata, ...stored.metadata, processSteps, processDetailsDeferred: false } }
    : stored;
  return isSame(joined, local) ? local : joined;
}
