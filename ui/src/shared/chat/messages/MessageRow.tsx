/*
 * Draws a stored message and chooses the layout by its author: replies and messages of other
 * members go into an AuthoredRow, own messages into a right-aligned column with the delivery state
 * beside it. ReplyContent and UserContent both take text, attachments and media tasks from
 * shownParts, so the same picture isn't drawn twice, and both leave the run card and the media
 * tasks to Cards. User actions go out through the callbacks in the props, while the run card comes
 * from a function in RunCardContext.
 */
import { createContext, memo, type ReactNode, useCallback, useContext } from 'react';
import type { BrowserRunCard } from '../../../../../common/api/browser';
import type { AssistantMessage, SkillRef } from '../../../api/chat';
import { Box, ErrorIcon, fontSizes, IconButton, Spinner, Tooltip, uiColors, ViewportDeferred } from '../../../kit';
import type { ChatMediaTask } from '../../media/chatMediaTasks';
import { ImageTaskCard } from '../../media/ImageTaskCard';
import { VideoTaskCard } from '../../media/VideoTaskCard';
import {
  cleanMessageMarkup,
  MarkdownMessage,
  MessageAttachments,
  MessageBubble,
  MessageFooter,
  OwnAddresses,
  type PreviewRequest,
  ProcessHistory,
  processStepsFromMessage,
  ReplyStatusNotice,
  replyStatusNotice,
} from '../../thread';
import { AssistantPicture, AuthoredRow, MemberPicture } from './AuthoredRow';
import { RecordingChatCard, SkillChatCard } from './automationCards';
import { shownParts } from './shownParts';

/**
 * MessageRow is memoized and compares these props shallowly. A callback that is created anew on
 * each render of the list would make its rows render again, so callbacks need a stable identity.
 */
interface MessageRowProps {
  message: AssistantMessage;
  assistantName: string;
  assistantAvatarUrl?: string;
  /** The newest reply of an idle session: only it can be continued. */
  isLatestAssistant: boolean;
  /**
   * Disables both the retry button of a failed own message and the action of a reply's status
   * notice.
   */
  statusActionDisabled: boolean;
  /**
   * Passed on to the markdown of replies, and pauses the video cards while it is true.
   */
  isUserScrolling: boolean;
  compact?: boolean;
  onContinue(message: AssistantMessage): void;
  onRetry(message: AssistantMessage): void;
  onRequestProcessDetails(message: AssistantMessage): Promise<void>;
  onPreview(media: PreviewRequest): void;
  /**
   * Without it the skill cards have no button to run them.
   */
  onBrowserSkillExecute?(skill: SkillRef): void;
}

export type RenderRunCard = (messageId: string, card: BrowserRunCard) => ReactNode;

/** The hosting page renders run cards. It is passed by context, so that a new function renders only the cards again. */
export const RunCardContext = createContext<RenderRunCard | undefined>(undefined);
/**
 * Reads the context here and not in MessageRow, because a context change renders its readers in
 * spite of memo. With no provider the result is undefined and nothing is drawn.
 */
const RunCard = ({ messageId, card }: { messageId: string; card: BrowserRunCard }) => useContext(RunCardContext)?.(messageId, card);

/** One stored message of a chat. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message, assistantName, assistantAvatarUrl, compact } = props;
  // Identify the row in the DOM. All three layouts spread them on their outer element, so code
  // that looks up a message by id finds it whoever wrote it.
  const markers = { 'data-message-row': '', 'data-message-id': message.id };
  if (message.role === 'assistant')
    return (
      <AuthoredRow
        {...markers}
        compact={compact}
        avatar={<AssistantPicture url={assistantAvatarUrl} size={compact ? 24 : 32} />}
        author={assistantName}
      >
        <ReplyContent {...props} />
      </AuthoredRow>
    );
  // Only an explicit false makes this the message of another member. If the flag is undefined, the
  // message falls through to the layout for own messages.
  if (message.isOwnMessage === false)
    return (
      <AuthoredRow
        {...markers}
        avatar={<MemberPicture name={message.senderName} url={message.senderAvatarUrl} />}
        author={<span data-peer-message-author="">{message.senderName}</span>}
      >
        <UserContent {...props} own={false} />
      </AuthoredRow>
    );
  return (
    <Box {...markers} sx={{ display: 'flex', justifyContent: 'flex-end', alignItems: 'flex-start', gap: 0.5 }}>
      <Delivery {...props} />
      <Box sx={{ display: 'flex', flexDirection: 'column', alignItems: 'flex-end', gap: 0.5, minWidth: 0, maxWidth: '70%' }}>
        <UserContent {...props} own />
      </Box>
    </Box>
  );
});

/** Beside an own message that the server isn't known to have. With a trace id, the reply shows that already. */
function Delivery(row: MessageRowProps) {
  const { id, metadata } = row.message;
  // Any other id means that there is nothing to tell about the delivery.
  if (!id.startsWith('local-user-')) return null;
  // Tested before the trace id, so a failed message that already has one still offers the retry.
  if (metadata?.localDeliveryStatus === 'failed') return <RetryButton {...row} />;
  if (metadata?.traceId) return null;
  return (
    <Box
      role="status"
      sx={{
        mt: 1.25, // level with the first line
        flexShrink: 0,
        fontSize: fontSizes.caption,
        color: uiColors.subtle,
        // It appears late, so that a quick response doesn't flicker.
        '@keyframes message-sending': { from: { opacity: 0 } },
        animation: 'message-sending 120ms 1s backwards',
      }}
    >
      正在发送…
    </Box>
  );
}

function RetryButton({ message, statusActionDisabled, onRetry }: MessageRowProps) {
  // The span between tooltip and button is needed: a disabled button fires no pointer events, and
  // without the span the tooltip couldn't explain why resending has to wait.
  return (
    <Tooltip title={statusActionDisabled ? '当前回复结束后可重发' : '发送失败，点击重发'} describeChild>
      <span>
        <IconButton color="error" aria-label="发送失败，点击重发" disabled={statusActionDisabled} onClick={() => onRetry(message)}>
          <ErrorIcon fontSize="small" />
        </IconButton>
      </span>
    </Tooltip>
  );
}

/**
 * Used for own messages and those of other members; own decides the side and what the footer gets.
 * An own text goes there as it is, another member's without its markup, or unchanged if nothing
 * would be left after cleaning.
 */
function UserContent({ own, ...row }: MessageRowProps & { own: boolean }) {
  const { message, onPreview, onBrowserSkillExecute } = row;
  const { browserRecordingCard, browserSkillCards = [], resourceDeviceId } = message.metadata ?? {};
  // The tokens of the skill cards above have been taken out of this text. A message made up of
  // nothing but such tokens therefore has an empty text and gets no bubble.
  const { text, attachments, mediaTasks } = shownParts(message);
  return (
    <>
      {browserRecordingCard && (
        <ViewportDeferred>
          <RecordingChatCard card={browserRecordingCard} />
        </ViewportDeferred>
      )}
      {browserSkillCards.map(card => (
        <ViewportDeferred key={`${card.skillId}:${card.skillName}`}>
          <SkillChatCard
            card={card}
            onExecute={onBrowserSkillExecute && (() => onBrowserSkillExecute({ id: card.skillId, name: card.skillName }))}
          />
        </ViewportDeferred>
      ))}
      <MessageAttachments attachments={attachments} alignRight={own} resourceDeviceId={resourceDeviceId} onPreview={onPreview} />
      {text && <MessageBubble text={text} own={own} />}
      <Cards {...row} tasks={mediaTasks} alignRight={own} />
      <MessageFooter time={message.createdAt} content={own ? text : cleanMessageMarkup(text) || text} alignRight={own} />
    </>
  );
}

/** The callback by which the images of a reply's text open the preview. */
export const useImageClick = (onPreview: MessageRowProps['onPreview']) =>
  useCallback((url: string, displayUrl: string) => onPreview({ type: 'image', url, displayUrl }), [onPreview]);

/**
 * Puts the process first, then text with attachments, cards, status notice, progress line and
 * footer. Each part depends on its own data, so a reply without text can still show its tasks or a
 * notice.
 */
function ReplyContent(row: MessageRowProps) {
  const { message, isLatestAssistant, statusActionDisabled, isUserScrolling, onContinue, onRequestProcessDetails, onPreview } = row;
  const { metadata = {} } = message;
  const { resourceDeviceId, processSummary } = metadata;
  // Combines session and message id, so the process history and the markdown get a key that
  // differs between sessions even if a message id recurs.
  const key = `${message.sessionId}:${message.id}`;
  // For a failed reply the text is empty unless it counts as the final answer. With no attachments
  // either, the whole output block is left out and the notice below has to explain the state.
  const { text, attachments, mediaTasks } = shownParts(message);
  // The notice gets an action only when the message has a trace id; without one it is shown as
  // plain information.
  const notice = replyStatusNotice(metadata, { isLatest: isLatestAssistant });
  const onImageClick = useImageClick(onPreview);
  return (
    <>
      <ProcessHistory
        steps={processStepsFromMessage(metadata)}
        running={false}
        cacheKey={key}
        hasFollowingContent={text !== ''}
        detailsDeferred={metadata.processDetailsDeferred === true}
        onRequestDetails={() => onRequestProcessDetails(message)}
      />
      {(text || attachments.length > 0) && (
        <div data-assistant-output="">
          <OwnAddresses value={JSON.stringify([message.attachments, metadata.generationTasks, metadata.velinMediaTasks])}>
            <MarkdownMessage completed content={text} messageKey={key} {...{ resourceDeviceId, isUserScrolling, onImageClick }} />
          </OwnAddresses>
          <MessageAttachments embedded attachments={attachments} resourceDeviceId={resourceDeviceId} onPreview={onPreview} />
        </div>
      )}
      <Cards {...row} tasks={mediaTasks} />
      {notice && (
        <ReplyStatusNotice
          contentAligned
          notice={notice}
          disabled={statusActionDisabled}
          onAction={metadata.traceId ? () => onContinue(message) : undefined}
        />
      )}
      {/* A run card shows its own progress. */}
      {metadata.replyStatus === 'running' && !metadata.browserRunCard && (
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, fontSize: 13, color: uiColors.subtle }}>
          <Spinner placement="inline" aria-hidden />
          {processSummary?.trim() || (text ? '回复中…' : '准备回复中…')}
        </Box>
      )}
      <MessageFooter time={message.createdAt} content={cleanMessageMarkup(text) || text} />
    </>
  );
}

function Cards({
  message,
  tasks,
  alignRight,
  isUserScrolling,
  onPreview,
}: MessageRowProps & { tasks: ChatMediaTask[]; alignRight?: boolean }) {
  // The run card stays outside ViewportDeferred and is rendered at once, while the media tasks
  // wait until they come near the viewport. The 120 pixels reserved for them keep the thread from
  // growing as much when they appear.
  const runCard = message.metadata?.browserRunCard;
  return (
    <>
      {runCard && <RunCard messageId={message.id} card={runCard} />}
      {tasks.length > 0 && (
        <ViewportDeferred minHeight={120}>
          <Box
            sx={{
              display: 'flex',
              flexWrap: 'wrap',
              alignItems: 'flex-start',
              gap: 1,
              justifyContent: alignRight ? 'flex-end' : 'flex-start',
            }}
          >
            {tasks.map(task =>
              task.mediaType === 'video' ? (
                <VideoTaskCard key={task.taskId} task={task} paused={isUserScrolling} onPreview={onPreview} />
              ) : (
                <ImageTaskCard
                  key={task.taskId}
                  task={task}
                  sessionId={message.sessionId}
                  priority={Date.parse(message.createdAt)}
                  onPreview={onPreview}
                />
              ),
            )}
          </Box>
        </ViewportDeferred>
      )}
    </>
  );
}
