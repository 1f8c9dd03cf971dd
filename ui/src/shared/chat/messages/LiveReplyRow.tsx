/*
 * Draws the newest reply before it is a stored message. LiveReplyRow derives the process steps and
 * the text from the reply state on each render and places them in an AuthoredRow, followed by a
 * notice while the connection is down. ReplyPlaceholderRow stands in with a spinner and a label as
 * long as there is no reply state to draw.
 */
import { Box, designTokens, oneLine, Spinner } from '../../../kit';
import {
  type AssistantReplyState,
  MarkdownMessage,
  type PreviewRequest,
  ProcessHistory,
  ReplyStatusNotice,
  replyProcessSteps,
  replyStatusNotice,
} from '../../thread';
import { AssistantPicture, AuthoredRow } from './AuthoredRow';
import { useImageClick } from './MessageRow';

interface LiveReplyRowProps {
  reply: AssistantReplyState;
  assistantName: string;
  assistantAvatarUrl?: string;
  /** The connection to the reply is down. */
  recovering?: boolean;
  /** An interaction is open. */
  awaitsUser?: boolean;
  compact?: boolean;
  onPreview(media: PreviewRequest): void;
}

/**
 * Built once, as it doesn't depend on the reply. The assertion relies on this state yielding a
 * notice.
 */
const recoveringNotice = replyStatusNotice({ connectionState: 'recovering' })!;

/** The reply that is being written. */
export function LiveReplyRow({
  reply,
  assistantName,
  assistantAvatarUrl,
  recovering,
  awaitsUser,
  compact = false,
  onPreview,
}: LiveReplyRowProps) {
  const onImageClick = useImageClick(onPreview);
  const steps = replyProcessSteps(reply);
  // Without text the process history is drawn even if it has no steps, so that the row has
  // something below the name from the start.
  const hasText = reply.content !== '';
  return (
    <AuthoredRow compact={compact} avatar={<AssistantPicture url={assistantAvatarUrl} size={compact ? 24 : 32} />} author={assistantName}>
      {(steps.length > 0 || !hasText) && (
        <ProcessHistory steps={steps} running={reply.status === 'running'} awaitsUser={awaitsUser} hasFollowingContent={hasText} />
      )}
      {hasText && (
        <div data-assistant-output="">
          <MarkdownMessage streaming content={reply.content} onImageClick={onImageClick} />
        </div>
      )}
      {recovering && <ReplyStatusNotice contentAligned notice={recoveringNotice} />}
    </AuthoredRow>
  );
}

/** A placeholder for a reply that has not started yet. */
export function ReplyPlaceholderRow({ avatarUrl, label = '正在回复…' }: { avatarUrl?: string; label?: string }) {
  return (
    <Box role="status" aria-live="polite" sx={{ display: 'flex', gap: 1.5 }}>
      <AssistantPicture url={avatarUrl} />
      <Box sx={bubbleLook}>
        <Spinner size={14} aria-label="正在处理" />
        <Box sx={oneLine}>{label}</Box>
      </Box>
    </Box>
  );
}

/**
 * Read only while a row renders, by which time the module has been evaluated, so it can stand
 * below its use.
 */
const bubbleLook = {
  display: 'flex',
  alignItems: 'center',
  gap: 1,
  maxWidth: 'min(70%, 520px)',
  px: 1.5,
  py: 1,
  borderRadius: '4px 12px 12px 12px',
  backgroundColor: designTokens.gray[100],
} as const;
