/*
 * Holds an update as a list of text and attachment blocks and puts uploaded files in at the caret.
 * Typing and removal go through pure functions from `editorBlocks`, while an upload runs file by
 * file and changes the blocks once at its end. The caret lives in a ref, so the editor must report
 * each move through `rememberCaret`; `focus` is the opposite direction, a request to the editor to
 * place the caret.
 */
import { useRef, useState } from 'react';
import type { TaskAttachment } from '../../../api';
import { uploadAssistantAttachment } from '../../../api/chat';
import { chooseFiles, sentenceOf, toast, useLatest } from '../../../kit';
import { type CaretPosition, changeText, draftOf, type EditorBlock, insertAttachmentsAtCaret, removeAttachment } from './editorBlocks';

/**
 * The limit is inclusive: a file of exactly this size is accepted.
 */
const maxBytes = 100 * 1024 * 1024;
const firstText = 'text-0';
const emptyBlocks: EditorBlock[] = [{ id: firstText, type: 'text', value: '' }];

/** The state of an update that is being written. While `locked`, no file is taken. */
export function useBlockEditor({ locked, maxLength }: { locked: boolean; maxLength?: number }) {
  const [blocks, setBlocks] = useState(emptyBlocks);
  const [uploading, setUploading] = useState(false);
  /** Where the caret should go; a new object repeats the request. */
  const [focus, setFocus] = useState<CaretPosition>();
  const caret = useRef<CaretPosition>({ blockId: firstText, offset: 0 });
  // Numbers the text blocks created behind inserted files. `clear` doesn't reset it, so a later
  // `text-3` can't repeat an id used before.
  const textCount = useRef(0);
  const takesFiles = useLatest(!locked && !uploading);

  function moveCaret(position: CaretPosition) {
    caret.current = position;
    setFocus(position);
  }

  /** The files of one call are inserted together, or none of them is. */
  async function uploadAndInsertAttachments(files: File[], at = caret.current) {
    // Read through the ref because the file chooser may have been open while `locked` or
    // `uploading` changed.
    if (!takesFiles.current) return;
    const accepted = refuseTooLarge(files);
    if (accepted.length === 0) return;
    setUploading(true);
    try {
      const attachments: TaskAttachment[] = [];
      // One upload at a time keeps the attachments in the order of the files. A failure leaves the
      // loop before `setBlocks`, so the blocks stay as they were.
      for (const file of accepted) {
        const { type, name, url, size } = await uploadAssistantAttachment(file);
        attachments.push({ name: name ?? file.name, url, size: size ?? file.size, kind: type === 'image' ? 'image' : 'file' });
      }
      const blockId = `text-${++textCount.current}`;
      setBlocks(now => insertAttachmentsAtCaret(now, at, attachments, blockId));
      // What was typed during the upload is now behind the files, and goes on at its end.
      const typed = caret.current.blockId === at.blockId ? caret.current.offset - at.offset : 0;
      // With `at.offset` 5 and the caret now at 8, three characters were typed and the caret goes
      // to offset 3 of the new block. A caret moved backwards gives 0.
      moveCaret({ blockId, offset: Math.max(0, typed) });
    } catch (error) {
      toast.error(sentenceOf(error, '附件上传失败'));
    }
    setUploading(false);
  }

  return {
    blocks,
    draft: draftOf(blocks),
    changed: blocks.some(block => block.type !== 'text' || block.value !== ''),
    uploading,
    focus,
    uploadAndInsertAttachments,
    // The default `at` is evaluated after the chooser has closed, so the files go to the caret
    // position remembered last.
    chooseAttachments: async () => uploadAndInsertAttachments(await chooseFiles({ multiple: true })),
    rememberCaret(position: CaretPosition) {
      caret.current = position;
    },
    type: (id: string, value: string) => setBlocks(now => changeText(now, id, value, maxLength)),
    remove: (id: string) => setBlocks(now => removeAttachment(now, id)),
    clear() {
      setBlocks(emptyBlocks);
      moveCaret({ blockId: firstText, offset: 0 });
    },
  };
}
export type BlockEditor = ReturnType<typeof useBlockEditor>;

function refuseTooLarge(files: File[]): File[] {
  const names = files.filter(file => file.size > maxBytes).map(file => file.name);
  if (names.length > 0)
    toast.error(`${names.slice(0, 2).join('、')}${names.length > 2 ? ` 等 ${names.length} 个文件` : ''}超过 100MB，无法上传`);
  return files.filter(file => file.size <= maxBytes);
}
