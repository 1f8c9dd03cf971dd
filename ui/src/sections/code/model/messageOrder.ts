import type { AssistantMessage } from '../../../../../common/api/chat';
import type { CodeSessionMessage } from '../../../../../common/api/code';
import { mergeServerMessages } from '../../../shared/thread/mergeServerMessages';

export const isLocal = ({ id }: CodeSessionMessage) => id.startsWith('local-');
export const answers = (executionId: unknown) => (message: CodeSessionMessage) =>
  message.role !== 'user' && message.metadata.sourceExecutionId === executionId;

const sortCodeMessages = (messages: CodeSessionMessage[]) =>
  messages.toSorted((one, other) => Date.parse(one.createdAt) - Date.parse(other.createdAt) || one.id.localeCompare(other.id));

/** Adds a message, replacing its older copy and the messages listed in `replaces`. */
export const withMessage =
  (message: CodeSessionMessage, replaces: (other: CodeSessionMessage) => boolean = () => false) =>
  (messages: CodeSessionMessage[]) =>
    sortCodeMessages([...messages.filter(other => other.id !== message.id && !replaces(other)), message]);

/** Merges stored messages into a list. Other messages stay, except the local copies of replies that are now stored. */
export const withStoredMessages = (stored: CodeSessionMessage[]) => (shown: CodeSessionMessage[]) => {
  const page = stored.map(message => ({ ...message, metadata: message.metadata ?? {} }));
  const isReplaced = (message: CodeSessionMessage) =>
    isLocal(message) && message.metadata.sourceExecutionId && page.some(answers(message.metadata.sourceExecutionId));
  const kept = shown.filter(message => !isReplaced(message));
  const merge = mergeServerMessages(page as AssistantMessage[], { preserveAllMissing: true });
  return sortCodeMessages(merge(kept as AssistantMessage[]) as CodeSessionMessage[]);
};

export const latestUserMessageId = (messages: CodeSessionMessage[]) => messages.findLast(({ role }) => role === 'user')?.id ?? '';

/** Whether the user has sent another message since the one that started this run. */
export function isOvertaken(messages: CodeSessionMessage[], executionId: string): boolean {
  const at = messages.findIndex(({ id }) => id === executionId);
  return at >= 0 && messages.slice(at + 1).some(({ role }) => role === 'user');
}

/** A run's reply, or its failure, comes before the user's next message, even if that message was stored first. */
export function orderCodeMessages(messages: CodeSessionMessage[]): CodeSessionMessage[] {
  const isSuperseded = (message: CodeSessionMessage) =>
    message.metadata.optimisticGuidanceStop &&
    messages.some(other => other !== message && answers(message.metadata.sourceExecutionId)(other));
  const ordered = messages.filter(message => !isSuperseded(message));
  for (const reply of [...ordered]) {
    const source = reply.metadata.sourceExecutionId;
    if (!source || reply.role === 'user') continue;
    // The message that started the run may be on an older page; then one that was queued or guided after it shows the place.
    const start = ordered.findIndex(({ id }) => id === source);
    const next = ordered.findIndex(
      ({ role, metadata }, at) =>
        (start >= 0 && at > start && role === 'user') || (metadata.guidedAfterExecutionId ?? metadata.queuedAfterExecutionId) === source,
    );
    if (next < 0 || ordered.indexOf(reply) < next) continue;
    ordered.splice(ordered.indexOf(reply), 1);
    ordered.splice(next, 0, reply);
  }
  return ordered;
}
