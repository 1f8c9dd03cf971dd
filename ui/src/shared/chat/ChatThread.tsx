/*
 * Renders the viewed session: a loading state, a load failure, an empty state or the message list,
 * and below it the jump button, an open interaction, the queue and the composer. All of it is read
 * from the chat's state. useEntries turns stored messages and the live reply into list entries,
 * and useThreadScroll supplies the list's props. User actions go out through the store functions
 * or chat.api. Stored entries are memoized, so what they depend on must keep its identity between
 * renders.
 */
import { type RefObject, useMemo, useState } from 'react';
import type { AssistantMessage, InteractionAnswer, SkillRef } from '../../api/chat';
import { askText, Box, LoadFailure, RegionalLoading, stayOpen, useLatest } from '../../kit';
import { MediaPreviewDialog } from '../media/MediaPreviewDialog';
import {
  type ConversationEntry,
  ConversationHistoryStatus,
  ConversationList,
  InteractionCard,
  messageKey,
  PendingMessageQueue,
  type PreviewRequest,
  ScrollJumpButton,
  threadColumn,
  useThreadScroll,
} from '../thread';
import { ChatComposer, writeIntoComposer } from './composer/ChatComposer';
import { templateSelection } from './composer/textTriggers';
import { AssistantEmptyState, type StarterPrompt, withTemplate } from './messages/emptyStates';
import { LiveReplyRow, ReplyPlaceholderRow } from './messages/LiveReplyRow';
import { MessageRow } from './messages/MessageRow';
import { type Chat, isBusy } from './store/chatState';
import { loadOlderMessages, requestProcessDetails } from './store/messages';
import { changeQueue, guideQueuedMessage } from './store/queue';
import { continueReply, retryMessage, sendChatMessage } from './store/sending';
import { reopenSession } from './store/watching';
import { useChatState } from './useChat';

interface ChatThreadProps {
  chat: Chat;
  compact: boolean;
  shown: boolean;
  /** The user has no session at all. */
  firstUse: boolean;
  /** The composer's text box. */
  input: RefObject<HTMLTextAreaElement | null>;
  onBrowserSkillExecute?(skill: SkillRef): void;
}

/**
 * One shared array, since a new [] at each render would count as a changed dependency of the memo
 * in useEntries.
 */
const noMessages: AssistantMessage[] = [];

/** The viewed session's messages, with the interaction card, the queue and the composer below them. */
export function ChatThread(props: ChatThreadProps) {
  const { chat, compact, shown, firstUse, input } = props;
  const state = useChatState(chat, current => current);
  const { viewedId, assistant, loadingMessages, loadError, history, pinToken, messages, live, interaction } = state;
  const [preview, setPreview] = useState<PreviewRequest>();
  const newest = messages[viewedId]?.at(-1);
  const isGroup = chat.sessionOf(viewedId)?.isGroup === true;
  // The tail key holds the live reply's trace id beside the newest message, so it changes when a
  // reply begins, before that reply is stored. Text streaming into the same reply leaves it
  // unchanged.
  const scroll = useThreadScroll({
    conversationId: `wubao:${viewedId || 'new'}`,
    tailKey: `${newest && messageKey(newest)}:${live[viewedId]?.traceId}`,
    pinToken,
    shown,
    onNearTop: () => void loadOlderMessages(chat),
    onFollowingChange(following) {
      chat.followsBottom = following;
    },
  });
  const entries = useEntries(props, scroll.isUserScrolling, setPreview);

  function onPrompt(prompt: StarterPrompt) {
    if (prompt.action === 'send') return void sendChatMessage(chat, { text: prompt.message });
    const text = withTemplate(input.current?.value ?? '', prompt.template);
    // The template must end the joined text, as its selection is shifted by the length before it.
    // With 12 characters in all and the 8 of '为【茶】写【诗】', before is 4, and the selection [1, 4]
    // becomes [5, 8].
    const before = text.length - prompt.template.length;
    const [start, end] = templateSelection(prompt.template);
    writeIntoComposer(chat, input, text, [before + start, before + end]);
  }

  // A load error fills the area only if the state holds no messages of the session; otherwise they
  // stay on screen. The composer is hidden, not removed, while questions are open, so it stays
  // mounted and input keeps pointing at its box.
  return (
    <>
      {loadingMessages ? (
        <RegionalLoading label="正在加载聊天记录" data-wubao-message-loading="" minHeight={0} sx={{ flex: 1 }} />
      ) : loadError && !messages[viewedId] ? (
        <LoadFailure title={loadError} retryText="重试" onReload={() => reopenSession(chat)} sx={{ flex: 1 }} />
      ) : entries.length === 0 ? (
        <AssistantEmptyState assistantAvatarUrl={assistant.avatarUrl} compact={compact} firstUse={firstUse} onPrompt={onPrompt} />
      ) : (
        <ConversationList
          {...scroll.listProps}
          entries={entries}
          threadKind="assistant"
          gap={isGroup ? 32 : 16}
          topInset={history === 'loading' || history === 'reached' ? 64 : 0}
          topContent={
            history !== 'complete' && (
              <ConversationHistoryStatus kind="assistant" loading={history === 'loading'} complete={history === 'reached'} />
            )
          }
        />
      )}
      <Box
        sx={{
          ...threadColumn,
          ...(firstUse && { maxWidth: 760 }),
          position: 'relative',
          display: 'grid',
          gridTemplateColumns: 'minmax(0, 1fr)',
          gap: 1,
          pb: 2,
        }}
      >
        <ScrollJumpButton kind={scroll.jumpKind} onClick={scroll.jumpToBottom} />
        <OpenInteraction chat={chat} sessionId={viewedId} />
        <Queue chat={chat} sessionId={viewedId} />
        {/* In a group the questions are for one member, and the others go on talking. */}
        <div hidden={interaction[viewedId]?.kind === 'questions' && !isGroup}>
          <ChatComposer chat={chat} inputRef={input} hero={firstUse} short={entries.length === 0} />
        </div>
      </Box>
      <MediaPreviewDialog media={preview} onClose={() => setPreview(undefined)} />
    </>
  );
}

/** One entry for each message and the live reply. The messages' entries stay the same while a reply streams. */
function useEntries(
  { chat, compact, onBrowserSkillExecute }: ChatThreadProps,
  isUserScrolling: boolean,
  onPreview: (media: PreviewRequest) => void,
) {
  const state = useChatState(chat, current => current);
  const { viewedId, assistant } = state;
  const messages = state.messages[viewedId] ?? noMessages;
  const live = state.live[viewedId];
  // Booleans and a string are compared by value: a live object replaced under the same trace id
  // leaves the memo of the stored entries valid.
  const [busy, liveTraceId, awaitsUser] = [isBusy(state, viewedId), live?.traceId, state.interaction[viewedId] !== undefined];
  // A ref to the newest callback, so a parent that passes a new function at each render does not
  // invalidate common. Only whether there is a callback is a dependency.
  const execute = useLatest(onBrowserSkillExecute);
  const canExecute = onBrowserSkillExecute !== undefined;

  const common = useMemo(
    () => ({
      compact,
      onPreview,
      assistantName: assistant.name,
      assistantAvatarUrl: assistant.avatarUrl,
      onContinue: (message: AssistantMessage) => void continueReply(chat, message),
      onRetry: (message: AssistantMessage) => void retryMessage(chat, message),
      onRequestProcessDetails: (message: AssistantMessage) => requestProcessDetails(chat, message),
      onBrowserSkillExecute: canExecute ? (skill: SkillRef) => execute.current?.(skill) : undefined,
    }),
    [chat, compact, assistant, onPreview, canExecute, execute],
  );

  const stored = useMemo(() => {
    // The server's copy of the live reply would show it twice.
    const isLive = ({ role, metadata }: AssistantMessage) => role === 'assistant' && liveTraceId && metadata?.traceId === liveTraceId;
    // Without a live reply liveTraceId is undefined and nothing is dropped; comparing the ids
    // alone would match every assistant message that has no trace id.
    return messages
      .filter(message => !isLive(message))
      .map((message): ConversationEntry => {
        const { id, role, content, metadata = {} } = message;
        // Only rows with an action depend on whether the session is busy; the others are not rendered again when that changes.
        const hasAction = metadata.localDeliveryStatus === 'failed' || metadata.replyStatus === 'loop_limit';
        // Without an action both flags are false, busy or not. With one, the action is disabled
        // while busy; otherwise the first flag is true only for the last of messages, whatever its
        // role.
        const status = { isLatestAssistant: hasAction && !busy && message === messages.at(-1), statusActionDisabled: hasAction && busy };
        // The version follows the text's length and the statuses: 1000 characters without any
        // status give '1000:::0'. Such a reply is estimated at 140 + 120 = 260 high; the cap of
        // 760 is reached near 5170 characters.
        return {
          key: `message:${id}`,
          version: [content.length, metadata.localDeliveryStatus, metadata.replyStatus, metadata.processDetailsDeferred ? 1 : 0].join(':'),
          estimateSize: role === 'user' ? 100 : Math.min(760, 140 + 0.12 * content.length),
          render: () => <MessageRow message={message} isUserScrolling={isUserScrolling} {...status} {...common} />,
        };
      });
  }, [messages, liveTraceId, busy, isUserScrolling, common]);

  if (live) {
    const { reply, recovering } = live;
    const version = [reply.content.length, reply.processSteps.length, reply.status].join(':');
    const render = () => <LiveReplyRow {...{ reply, recovering, awaitsUser }} {...common} />;
    // toSpliced copies, because stored is a memoized array. The place is found in messages yet
    // fits stored: the first message filtered out is the copy itself, at that very index, and
    // without a copy none is filtered out.
    return stored.toSpliced(livePlace(messages, live.traceId), 0, { key: 'live-reply', version, estimateSize: 220, render });
  }
  // Busy without a live reply, and a user's message is last: a placeholder fills the gap. Once
  // live is set the branch above returns first, so the two never show together.
  if (!busy || messages.at(-1)?.role !== 'user') return stored;
  return [
    ...stored,
    { key: 'pending-reply', version: 'pending', estimateSize: 88, render: () => <ReplyPlaceholderRow avatarUrl={assistant.avatarUrl} /> },
  ];
}

/** The live reply stands where its stored message will be: what members of a group write meanwhile follows it. */
function livePlace(messages: AssistantMessage[], traceId: string): number {
  // With a question of trace t1 at 0 and a member's message at 1, the live reply of t1 goes to 1,
  // before the member's message. A stored copy takes precedence; with neither, the reply goes to
  // the end.
  const copy = messages.findIndex(({ role, metadata }) => role === 'assistant' && metadata?.traceId === traceId);
  const question = messages.findLastIndex(({ role, metadata }) => role === 'user' && metadata?.traceId === traceId);
  return copy >= 0 ? copy : question >= 0 ? question + 1 : messages.length;
}

/**
 * Shows nothing while the session has no open interaction. Submitting hands the request's promise
 * to the card and changes no state here; the card goes when the entry leaves state.interaction.
 */
function OpenInteraction({ chat, sessionId }: { chat: Chat; sessionId: string }) {
  const interaction = useChatState(chat, state => state.interaction[sessionId]);
  if (!interaction) return null;
  const submit = (answer: InteractionAnswer) => chat.api.resolveInteraction(sessionId, interaction.requestId, answer);
  return <InteractionCard interaction={interaction} onSubmit={submit} />;
}

function Queue({ chat, sessionId }: { chat: Chat; sessionId: string }) {
  const queue = useChatState(chat, state => state.queue[sessionId]) ?? [];
  // Another window may be delivering a claimed message, or the response to the claim was lost.
  const items = queue
    .filter(({ status }) => status === 'pending' || status === 'claimed')
    .map(item => ({ ...item, sending: item.status === 'claimed' }));
  function edit(id: string) {
    const { content: start, attachments } = items.find(item => item.id === id)!;
    const question = {
      title: '编辑待发送消息',
      message: '',
      label: '消息内容',
      start,
      multiline: true,
      required: !attachments?.length,
      confirmText: '保存',
    };
    // Marked before the dialog opens and unmarked in finally, so the mark also goes after a
    // cancelled or failed edit.
    chat.set({ editedId: id });
    void askText(question, async content => {
      const saved = await changeQueue(chat, sessionId, chat.api.updatePendingMessage(sessionId, id, { content }), '编辑失败');
      return saved ? undefined : stayOpen;
    }).finally(() => chat.set({ editedId: '' }));
  }
  return (
    <PendingMessageQueue
      items={items}
      onGuide={id => void guideQueuedMessage(chat, id)}
      onEdit={edit}
      onDelete={id => void changeQueue(chat, sessionId, chat.api.deletePendingMessage(sessionId, id), '删除失败')}
    />
  );
}
