// An update while it is written: texts, with attachments between them. The list always begins and ends with a text.
import type { TaskAttachment } from '../../../../../common/api/collaboration';

export type TextBlock = { id: string; type: 'text'; value: string };
export type EditorBlock = TextBlock | { id: string; type: 'attachment'; attachment: TaskAttachment };

export interface CaretPosition {
  blockId: string;
  offset: number;
}

const textsOf = (blocks: EditorBlock[]) => blocks.filter(block => block.type === 'text');

/** Splits the caret's text, or the last one when that is gone, and puts the attachments between its halves. */
export function insertAttachmentsAtCaret(
  blocks: EditorBlock[],
  caret: CaretPosition,
  attachments: TaskAttachment[],
  newTextBlockId: string,
): EditorBlock[] {
  const texts = textsOf(blocks);
  const split = texts.find(block => block.id === caret.blockId) ?? texts[texts.length - 1];
  const offset = Math.max(0, caret.offset);
  const pieces: EditorBlock[] = [
    { ...split, value: split.value.slice(0, offset) },
    ...attachments.map((attachment, index) => ({ id: `${newTextBlockId}-file-${index}`, type: 'attachment' as const, attachment })),
    { id: newTextBlockId, type: 'text', value: split.value.slice(offset) },
  ];
  return blocks.flatMap(block => (block === split ? pieces : [block]));
}

/** Merges the two texts around a removed attachment. */
export function removeAttachment(blocks: EditorBlock[], id: string): EditorBlock[] {
  const joined: EditorBlock[] = [];
  for (const block of blocks.filter(other => other.id !== id)) {
    const before = joined.at(-1);
    if (block.type === 'text' && before?.type === 'text') joined[joined.length - 1] = { ...before, value: before.value + block.value };
    else joined.push(block);
  }
  return joined;
}

/** The edit is truncated so that all texts together stay within `maxLength`. */
export function changeText(blocks: EditorBlock[], id: string, value: string, maxLength = Infinity): EditorBlock[] {
  const room = Math.max(0, maxLength - draftOf(blocks.filter(block => block.id !== id)).textLength);
  return blocks.map(block => (block.id === id ? { id, type: 'text', value: value.slice(0, room) } : block));
}

export function attachmentMarkdown({ kind, name, url }: TaskAttachment): string {
  const text = (name || '附件').replace(/[\\[\]*_`<]/g, '\\$&');
  return `${kind === 'image' ? '!' : ''}[${text}](<${url.replace(/[<>\s]/g, encodeURIComponent)}>)`;
}

export function draftOf(blocks: EditorBlock[]) {
  const texts = textsOf(blocks).map(block => block.value);
  const pieces = blocks.map(block => (block.type === 'text' ? block.value : attachmentMarkdown(block.attachment)));
  return {
    content: pieces
      .filter(piece => piece.trim())
      .join('\n\n')
      .trim(),
    attachments: blocks.flatMap(block => (block.type === 'attachment' ? [block.attachment] : [])),
    textLength: texts.join('').length,
    hasText: texts.some(text => text.trim()),
  };
}
