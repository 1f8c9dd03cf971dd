/*
 * Renders one row of a conversation, either a stored message or the reply that is still being
 * written. Stored messages enter through `CodeMessage`, which picks the user or the assistant form
 * by role. An assistant's message is first parsed into text, process steps and a status, and from
 * these the row decides whether a notice, partial text or nothing at all is shown. The live reply
 * takes its data from the stream's state instead and has no footer, notice or attachments.
 * Callbacks and scroll state come from the context that the rows share.
 */
import { memo } from 'react';
import type { CodeSessionMessage } from '../../../api';
import type { AssistantAttachment } from '../../../api/chat';
import { Box } from '../../../kit';
import {
  type AssistantReplyState,
  MarkdownMessage,
  MessageAttachments,
  MessageBubble,
  MessageFooter,
  type PreviewRequest,
  ProcessHistory,
  ReplyStatusNotice,
  replyProcessSteps,
  replyStatusNotice,
} from '../../../shared/thread';
import { column } from '../looks';
import { codeReplyMeta, parseCodeReply, readProcessSteps } from '../model/storedReplies';

/** What all rows of a conversation share. */
export interface RowContext {
  projectRoot: string;
  isUserScrolling: boolean;
  onPreview(media: PreviewRequest): void;
  onImageClick(url: string, displayUrl: string): void;
  onContinue(replyId: string): void;
  /** Absent when the project already continues automatically. */
  onEnableAutoContinue?(replyId: string): void;
  onRequestProcessDetails(message: CodeSessionMessage): Promise<void>;
}

/**
 * `continued` and `isOvertaken` depend on the other messages of the session, so the list works
 * them out and the row can't derive them from its own message.
 */
interface CodeMessageProps {
  message: CodeSessionMessage;
  context: RowContext;
  replying: boolean;
  isNewest: boolean;
  continued: boolean;
  /** A later message of the session exists and has not failed. */
  isOvertaken: boolean;
}

/**
 * Metadata has no checked shape, so anything but an array counts as no attachments. The elements
 * themselves are cast without a check.
 */
const attachmentsOf = ({ metadata }: CodeSessionMessage) =>
  Array.isArray(metadata.attachments) ? (metadata.attachments as AssistantAttachment[]) : [];
const deviceOf = ({ metadata }: CodeSessionMessage) =>
  typeof metadata.resourceDeviceId === 'string' ? metadata.resourceDeviceId : undefined;

/**
 * The memo compares props by identity, so it helps only while `context` stays the same object. A
 * context built anew on each render would render every row again.
 */
export const CodeMessage = memo(function CodeMessage(props: CodeMessageProps) {
  return props.message.role === 'user' ? <UserMessage {...props} /> : <Reply {...props} />;
});

function UserMessage({ message, context: { projectRoot, onPreview } }: CodeMessageProps) {
  return (
    <Box data-message-row="" sx={{ ...column, gap: 0.5, justifyItems: 'end', maxWidth: '70%', ml: 'auto' }}>
      <MessageAttachments
        alignRight
        attachments={attachmentsOf(message)}
        projectRoot={projectRoot}
        resourceDeviceId={deviceOf(message)}
        onPreview={onPreview}
      />
      {message.content && <MessageBubble text={message.content} />}
      <MessageFooter alignRight time={message.createdAt} content={message.content} copyLabel="复制用户消息" copiedText="消息已复制" />
    </Box>
  );
}

function Reply({ message, context, replying, isNewest, continued, isOvertaken }: CodeMessageProps) {
  const { projectRoot, isUserScrolling, onImageClick, onEnableAutoContinue } = context;
  // The continued flag enters the metadata here and again in `hidesNotice` below, so both must be
  // given the same value.
  const parsed = parseCodeReply(message);
  const meta = codeReplyMeta(message, parsed, continued);
  const { steps, partialContent } = readProcessSteps(message.metadata);
  const failed = meta.replyStatus === 'failed';
  // A failure stops mattering once a new reply is running, this one was continued, or a later
  // message did not fail. A failed reply followed by a completed one therefore loses its notice,
  // while a failed reply at the very end keeps it.
  const hidesNotice = failed && (replying || continued || isOvertaken);
  // While a reply is running, even the newest stored message doesn't count as the latest, because
  // the running one comes after it.
  const notice = hidesNotice ? undefined : replyStatusNotice(meta, { isLatest: isNewest && !replying, detail: parsed.content });
  // For a failed or stopped reply the parsed content goes to the notice as its detail, and the
  // text is only what had been written before the end. Showing the content here too would repeat
  // it.
  const text = failed || meta.replyStatus === 'stopped' ? partialContent : parsed.content;
  const attachments = attachmentsOf(message);
  // Without this, a hidden failure that left nothing behind would still take up a row with only a
  // footer in it.
  if (hidesNotice && !text && steps.length === 0 && attachments.length === 0) return null;

  // The session is part of the key, and the process history and the text share the same one.
  const key = `${message.sessionId}:${message.id}`;
  const place = { projectRoot, resourceDeviceId: deviceOf(message) };
  return (
    <Box data-message-row="" sx={{ ...column, gap: 0.5 }}>
      {steps.length > 0 && (
        <ProcessHistory
          steps={steps}
          running={false}
          cacheKey={key}
          hasFollowingContent={Boolean(text || notice)}
          detailsDeferred={message.metadata.processDetailsDeferred === true}
          onRequestDetails={() => context.onRequestProcessDetails(message)}
        />
      )}
      {text && (
        <Box data-code-assistant-output="">
          <MarkdownMessage
            completed
            content={text}
            messageKey={key}
            {...place}
            isUserScrolling={isUserScrolling}
            onImageClick={onImageClick}
          />
        </Box>
      )}
      <MessageAttachments attachments={attachments} {...place} onPreview={context.onPreview} />
      {notice && (
        <ReplyStatusNotice
          contentAligned
          notice={notice}
          disabled={replying}
          onAction={() => context.onContinue(message.id)}
          onEnableAutoContinue={onEnableAutoContinue && (() => onEnableAutoContinue(message.id))}
        />
      )}
      <MessageFooter time={message.createdAt} content={text} copyLabel="复制 AI 回复" copiedText="回复已复制" />
    </Box>
  );
}

/**
 * Unlike a stored reply, this one shows the process history even before the first step, so the row
 * isn't empty while the assistant has written nothing.
 */
export function LiveReply({
  reply,
  context: { projectRoot, isUserScrolling, onImageClick },
}: {
  reply: AssistantReplyState;
  context: RowContext;
}) {
  return (
    <Box role="status" aria-live="polite" sx={{ ...column, gap: 0.5 }}>
      <ProcessHistory running steps={replyProcessSteps(reply)} hasFollowingContent={Boolean(reply.content)} />
      {reply.content && (
        <Box data-code-assistant-output="">
          <MarkdownMessage
            streaming
            content={reply.content}
            projectRoot={projectRoot}
            isUserScrolling={isUserScrolling}
            onImageClick={onImageClick}
          />
        </Box>
      )}
    </Box>
  );
}
