/*
 * Asks for a completion summary and, on confirmation, stores it as an update and sets the task to
 * done. `useSave` runs the two requests in that order, while `useBlockEditor` holds the text and
 * attachments. Both the running save and the recorded flag lock the editor, so what is on screen
 * remains what was sent.
 */
import { useState } from 'react';
import { type CollaborationTask, collaborationApi, type NewTaskUpdate } from '../../../api';
import { Box, DialogButtons, OverlayFrame, useSave } from '../../../kit';
import { caption, row } from '../look';
import { AttachButton, BlockEditorBody } from './BlockEditorBody';
import { type BlockEditor, useBlockEditor } from './useBlockEditor';

/**
 * The limit concerns typed text: `draftOf` leaves the Markdown of attachments out of `textLength`,
 * so "abc", an image and "def" count as 6.
 */
const maxLength = 5000;

/** Records the summary and then marks the task done. When only the second step fails, another try repeats only that one. */
export function TaskCompletionDialog({ task, onCompleted, onClose }: { task: CollaborationTask; onCompleted(): void; onClose(): void }) {
  // Set between the two requests. If the update to done then fails, it stays true, which keeps the
  // text locked and shows the hint about submitting again.
  const [recorded, setRecorded] = useState(false);
  const complete = useSave(
    'collaboration-counts',
    async (summary: NewTaskUpdate, call) => {
      await call.once('summary', () => collaborationApi.createUpdate(task.id, summary, call.requestKey));
      setRecorded(true);
      await collaborationApi.update(task.id, { status: 'done' });
      onCompleted();
    },
    { failure: '任务完成失败，请重试' },
  );
  // A recorded summary cannot be changed, so nothing may be typed that would then be dropped.
  const locked = complete.busy || recorded;
  const editor = useBlockEditor({ locked, maxLength });
  const { content, attachments, hasText, textLength } = editor.draft;
  const busy = complete.busy || editor.uploading;

  // Attachments alone are not enough to confirm, as `hasText` needs a text block that isn't blank.
  // The upload label takes precedence over the one for submitting.
  const footer = (
    <DialogButtons
      busy={busy}
      disabled={!hasText}
      onConfirm={() => complete.run({ content, attachments, updateType: 'completion_summary' })}
    >
      {(editor.uploading && '附件上传中…') || (complete.busy ? '正在提交…' : '提交并完成任务')}
    </DialogButtons>
  );
  // Once the summary is recorded, closing loses nothing, so the text no longer counts as unsaved
  // even if the task is not yet done.
  return (
    <OverlayFrame title="填写完成总结" width={640} busy={busy} unsaved={!recorded && editor.changed} footer={footer} onClose={onClose}>
      <Box sx={{ mb: 1.5, color: 'text.secondary' }}>
        总结本次完成内容、交付结果或需要后续关注的事项。提交后将作为“完成总结”记录到任务动态。
      </Box>
      <CompletionSummaryEditor editor={editor} disabled={locked} />
      <Box sx={{ ...row, ...caption, mt: 0.5 }}>
        {recorded && !complete.busy && <span>完成总结已记录，再次提交只会完成任务。</span>}
        <Box sx={{ ml: 'auto' }}>{`${textLength}/${maxLength}`}</Box>
      </Box>
    </OverlayFrame>
  );
}

/**
 * Attachments can't be removed during an upload either, although typing is still possible then.
 */
function CompletionSummaryEditor({ editor, disabled }: { editor: BlockEditor; disabled: boolean }) {
  return (
    <BlockEditorBody
      editor={editor}
      label="完成总结正文"
      laterLabel="完成总结正文续写区域"
      placeholder="例如：已完成全部交付并验收，相关文件已同步到资料库。"
      minHeight={136}
      lineHeight={22}
      autoFocus
      disabled={disabled}
      canRemove={!disabled && !editor.uploading}
      takesDrags="files"
    >
      <AttachButton editor={editor} label="在完成总结光标位置插入附件，单个文件最大100MB" disabled={disabled} />
      <Box sx={caption}>支持点击、粘贴或拖入附件</Box>
    </BlockEditorBody>
  );
}
