/*
 * Shows the updates of one task as a timeline and lets people comment under them. The list and the
 * save functions come in through `updates`, made by `useTaskUpdates`, and `permissions` decides
 * which controls appear. `TaskUpdatesTab` owns the image preview and hands a card the callback
 * that opens it; a card renders its text, its comments and, where allowed, a comment field.
 * Comments and deletions go straight to the shared save functions, which change the list
 * themselves, so the cards keep no copy of it. Only unsent text is held locally, by the field it
 * was typed in.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { TaskPermissions, TaskUpdate, TaskUpdateFeedback } from '../../../api';
import {
  Box,
  Button,
  codeTable,
  DeleteIcon,
  EmptyState,
  IconButton,
  isComposing,
  LoadMoreSentinel,
  RegionalLoading,
  returnToField,
  TextField,
  ToneChip,
  useUnsavedEdits,
} from '../../../kit';
import { MediaPreviewDialog, type PreviewMedia } from '../../../shared/media/MediaPreviewDialog';
import { MarkdownMessage } from '../../../shared/thread';
import { caption, card, column, line, row } from '../look';
import { formatShortTaskTime } from '../taskTexts';
import { PersonBadge, useTeam } from '../team';
import { attachmentMarkdown } from '../updates/editorBlocks';
import { sentinelOf } from '../usePagedList';
import { Timeline, TimelineEntry } from './Timeline';
import type { TaskUpdates } from './useTaskUpdates';

const updateTypes = codeTable({ comment: ['评论'], completion_summary: ['完成总结', 'success'], progress: ['进展', 'attention'] }, '进展');

interface TabProps {
  updates: TaskUpdates;
  permissions: TaskPermissions;
}

export function TaskUpdatesTab(props: TabProps) {
  const { items, paging, replacing, loadMore } = props.updates;
  const [preview, setPreview] = useState<PreviewMedia>();
  // The empty dependency list keeps one function for the life of the tab, so the cards don't get a
  // new `onImageClick` with every render.
  const showImage = useCallback(
    (url: string, displayUrl: string) => setPreview({ type: 'image', url, displayUrl, name: '任务进展图片' }),
    [],
  );
  // Must stay below the hooks, because React needs them to run in the same order on every render.
  if (replacing) return <RegionalLoading />;
  return (
    <>
      <Timeline>
        {items.map(update => (
          <TaskUpdateCard key={update.id} {...props} update={update} onImageClick={showImage} />
        ))}
      </Timeline>
      {items.length === 0 && paging.loaded && <EmptyState title="暂无任务动态" description="提交第一条进展，让协作过程清晰可追踪。" />}
      <LoadMoreSentinel {...sentinelOf(paging)} label="继续加载任务进展" onLoad={loadMore} />
      <MediaPreviewDialog media={preview} onClose={() => setPreview(undefined)} />
    </>
  );
}

/** Attachments that the text doesn't link to are listed after it. */
function contentWithAttachments({ content, attachments }: TaskUpdate): string {
  // A file counts as linked when the text holds its URL or its exact Markdown. With two files of
  // which the text links one, only the other is appended, after a blank line so that it starts its
  // own paragraph.
  const unnamed = attachments.filter(file => !content.includes(file.url) && !content.includes(attachmentMarkdown(file)));
  return [content, ...unnamed.map(attachmentMarkdown)].join('\n\n');
}

function TaskUpdateCard({
  update,
  updates,
  permissions,
  onImageClick,
}: TabProps & { update: TaskUpdate; onImageClick(url: string, displayUrl: string): void }) {
  const { currentUserId } = useTeam();
  // An update may come without `feedbacks`; the default spares the length check and the map below
  // a test.
  const { feedbacks = [] } = update;
  const head = (
    <>
      <PersonBadge bold userId={update.userId} fallback="成员" initial="成" />
      <ToneChip table={updateTypes} code={update.updateType} />
    </>
  );
  return (
    <TimelineEntry head={head} time={update.createdAt}>
      <Box sx={{ ...card, ...column, gap: 1, p: 1.5 }}>
        <MarkdownMessage
          content={contentWithAttachments(update)}
          fontSize={13.5}
          preserveSoftBreaks
          imageMaxWidth="min(240px, 100%)"
          imageMaxHeight={180}
          onImageClick={onImageClick}
        />
        {feedbacks.length > 0 && (
          <Box sx={{ ...column, gap: 1, pt: 1, borderTop: line }}>
            {feedbacks.map(feedback => (
              <Comment
                key={feedback.id}
                feedback={feedback}
                canDelete={feedback.userId === currentUserId || permissions.canViewHistory}
                onDelete={() => updates.deleteComment.run({ updateId: update.id, feedbackId: feedback.id })}
              />
            ))}
          </Box>
        )}
        {permissions.canComment && <CommentInput updateId={update.id} comment={updates.comment} />}
      </Box>
    </TimelineEntry>
  );
}

/**
 * Shows the comment as plain text, not Markdown: `pre-wrap` keeps its line breaks. The caller
 * decides who may delete, here the comment's author or whoever has `canViewHistory`.
 */
function Comment({ feedback, canDelete, onDelete }: { feedback: TaskUpdateFeedback; canDelete: boolean; onDelete(): void }) {
  return (
    <div>
      <Box sx={{ ...row, ...caption }}>
        <PersonBadge bold userId={feedback.userId} fallback="成员" initial="成" />
        {formatShortTaskTime(feedback.createdAt)}
        {canDelete && (
          <IconButton size="small" aria-label="删除评论" onClick={onDelete} sx={{ ml: 'auto', width: 24, height: 24 }}>
            <DeleteIcon sx={{ fontSize: 15 }} />
          </IconButton>
        )}
      </Box>
      <Box sx={{ pl: '30px', fontSize: 13, whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>{feedback.content}</Box>
    </div>
  );
}

/** One comment is sent at a time in the whole timeline. */
function CommentInput({ updateId, comment }: { updateId: string; comment: TaskUpdates['comment'] }) {
  const [text, setText] = useState('');
  const input = useRef<HTMLTextAreaElement>(null);
  // Tells the end of a send from the first render. Without it the comment fields would all ask for
  // focus as they mount.
  const hasSent = useRef(false);
  // True just for the update being commented on, since `comment` is tracked by update id.
  // `comment.busy` below covers the whole timeline, so other fields stay editable but can't send
  // meanwhile.
  const sending = comment.busyIds.has(updateId);
  // Text on its way to the server doesn't count as unsaved; after a failure it does again.
  useUnsavedEdits(text !== '' && !sending);
  // A disabled field loses focus, so it is given back once sending ends, whether or not it
  // succeeded. It takes an effect because the field is enabled again only after the render.
  useEffect(() => {
    if (sending || !hasSent.current) return;
    hasSent.current = false;
    returnToField(input.current);
  }, [sending]);
  const canSend = text.trim() !== '' && !comment.busy;
  async function send() {
    if (!canSend) return;
    // Set before the call, so the effect finds it when `sending` falls back to false.
    hasSent.current = true;
    // Text is cleared only on success; after a failure it stays for another try. The field is
    // disabled while sending, so nothing typed in between is lost.
    if ((await comment.run({ updateId, content: text.trim() })).ok) setText('');
  }
  return (
    <Box sx={row}>
      <TextField
        fullWidth
        multiline
        maxRows={4}
        placeholder="添加评论，Enter 发送"
        disabled={sending}
        inputRef={input}
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={event => {
          // Shift+Enter still breaks the line, and an Enter that confirms an input method's
          // candidate must not send a half-written comment.
          if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return;
          // Keeps Enter from also adding a line break to the multiline field.
          event.preventDefault();
          void send();
        }}
        slotProps={{
          htmlInput: { 'aria-label': '添加评论' },
          input: { sx: { '&&': { minHeight: 32, py: 0.5, borderRadius: '16px', fontSize: 13 } } },
        }}
      />
      <Button disabled={!canSend} onClick={send}>
        发送
      </Button>
    </Box>
  );
}
