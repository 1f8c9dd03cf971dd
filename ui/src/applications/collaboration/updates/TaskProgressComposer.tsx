/*
 * Lets a user write a progress update with attachments and passes it to the caller's `onSubmit`.
 * `useBlockEditor` holds the draft, `BlockEditorBody` draws it in its compact form, and the caller
 * controls `sending`, which locks the editor until the outcome is known.
 */
import type { TaskAttachment } from '../../../api';
import { brandColor, IconButton, type Outcome, Spinner, Tooltip, uiColors, useUnsavedEdits } from '../../../kit';
import { SendIcon } from '../icons';
import { AttachButton, BlockEditorBody } from './BlockEditorBody';
import { useBlockEditor } from './useBlockEditor';

const sendLook = {
  borderRadius: '50%',
  color: uiColors.surface,
  backgroundColor: brandColor.main,
  '&:hover': { color: uiColors.surface, backgroundColor: brandColor.hover },
  '&:disabled': { backgroundColor: uiColors.border },
};

/** Posts progress. The text is read-only while it is being sent and is cleared only on success. */
export function TaskProgressComposer({
  disabled,
  sending,
  onSubmit,
}: {
  disabled: boolean;
  sending: boolean;
  onSubmit(update: { content: string; attachments: TaskAttachment[] }): Promise<Outcome>;
}) {
  // Both states lock the editor, but they look different: `disabled` greys the text area out,
  // while `sending` only makes it read-only, so it can keep the focus.
  const locked = disabled || sending;
  const editor = useBlockEditor({ locked });
  // A draft on its way doesn't count as unsaved. If sending fails, the text is still there and
  // counts again.
  useUnsavedEdits(editor.changed && !sending);
  const { content, attachments } = editor.draft;
  // The button checks `content`, which includes the Markdown of attachments, so an update without
  // any typed text can be sent.
  const send = async () => (await onSubmit({ content, attachments })).ok && editor.clear();
  return (
    <BlockEditorBody
      editor={editor}
      label="任务进展正文"
      placeholder={disabled ? '当前仅可查看任务进展' : '填写最新进展；附件会插入到当前光标位置'}
      minHeight={50}
      lineHeight={20}
      compact
      disabled={disabled}
      readOnly={sending}
      canRemove={!sending}
      takesDrags="all"
    >
      <AttachButton editor={editor} label="在正文光标位置插入附件，单个文件最大100MB" disabled={locked} />
      <Tooltip describeChild title="发送进展">
        <span style={{ marginLeft: 'auto' }}>
          <IconButton size="small" aria-label="发送进展" disabled={locked || editor.uploading || !content} onClick={send} sx={sendLook}>
            {sending ? <Spinner placement="inline" /> : <SendIcon fontSize="small" />}
          </IconButton>
        </span>
      </Tooltip>
    </BlockEditorBody>
  );
}
