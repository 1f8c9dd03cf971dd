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

/** A run's reply comes before a message that was queued or guided after it, even if that message was stored first. */
export function orderCodeMessages(messages: CodeSessionMessage[]): CodeSessionMessage[] {
  const isSuperseded = (message: CodeSessionMessage) =>
    message.metadata.optimisticGuidanceStop &&
    messages.some(other => other !== message && answers(message.metadata.sourceExecutionId)(other));
  const ordered = messages.filter(message => !isSuperseded(message));
  const placed = new Set<CodeSessionMessage>();
  for (const message of [...ordered]) {
    const after = message.metadata.guidedAfterExecutionId ?? message.metadata.queuedAfterExecutionId;
    const reply = after ? ordered.find(answers(after)) : undefined;
    // Several messages can wait for one run: its reply belongs before the first of them.
    if (!reply || placed.has(reply)) continue;
    placed.add(reply);
    if (ordered.indexOf(reply) < ordered.indexOf(message)) continue;
    ordered.splice(ordered.indexOf(reply), 1);
    ordered.splice(ordered.indexOf(message), 0, reply);
  }
  return ordered;
}
