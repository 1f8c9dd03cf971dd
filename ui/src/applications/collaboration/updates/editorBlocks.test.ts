/*
 * Follows one text through the block functions: split by two attachments, turned into a draft,
 * edited and joined again.
 */
import { expect, test } from 'vitest';
import { changeText, draftOf, type EditorBlock, insertAttachmentsAtCaret, removeAttachment } from './editorBlocks';

const image = { name: '图[1].png', url: 'https://files.example/a b.png', kind: 'image', size: 1 } as const;
const sheet = { name: '表.xlsx', url: 'https://files.example/b', kind: 'file', size: 1 } as const;
const start: EditorBlock[] = [{ id: 'a', type: 'text', value: 'abcdef' }];
/**
 * Gives four blocks: "abc" under the id "a", the image, the sheet, and "def" under the new id "b".
 */
const split = insertAttachmentsAtCaret(start, { blockId: 'a', offset: 3 }, [image, sheet], 'b');

test('attachments are inserted at the caret, and the text is joined again once they are removed', () => {
  expect(draftOf(split)).toEqual({
    content: 'abc\n\n![图\\[1\\].png](<https://files.example/a%20b.png>)\n\n[表.xlsx](<https://files.example/b>)\n\ndef',
    attachments: [image, sheet],
    textLength: 6,
    hasText: true,
  });
  // The texts meet only after the second removal, and the joined block keeps the id "a" of the
  // first half.
  expect(removeAttachment(removeAttachment(split, split[2].id), split[1].id)).toEqual(start);
});

test('a caret whose text block is gone splits the last block, at most at its end', () => {
  // Offset 9 lies beyond "def", so slicing leaves that text whole and the new block empty.
  const blocks = insertAttachmentsAtCaret(split, { blockId: 'gone', offset: 9 }, [sheet], 'c');
  expect(blocks.slice(3)).toMatchObject([{ value: 'def' }, { attachment: sheet }, { id: 'c', value: '' }]);
});

// "abc" takes 3 of the 8 characters, which leaves 5 for block "b".
test('an edit is truncated to the length that the other text blocks leave', () => {
  expect(changeText(split, 'b', '0123456789', 8).at(-1)).toMatchObject({ value: '01234' });
});
