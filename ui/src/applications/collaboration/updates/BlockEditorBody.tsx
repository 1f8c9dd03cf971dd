/*
 * Draws an update as a column of text areas and attachment tiles, with the caller's controls below
 * the text or beside it. The state lives in the `editor` that is passed in: typing, caret moves,
 * pastes, drops and removals are reported to it, and its `blocks` and `focus` decide what is drawn
 * and where the caret goes. A place in the text is a block id with an offset, and the `data-block`
 * attribute ties that id to its text area in both directions.
 */
import { type DragEvent, type ReactNode, type SyntheticEvent, useEffect, useRef, useState } from 'react';
import type { TaskAttachment } from '../../../api';
import {
  Box,
  brandColor,
  CloseIcon,
  cleanTokens,
  FileIcon,
  filesFromTransfer,
  IconButton,
  isElsewhere,
  onDragAbove,
  oneLine,
  panelRadius,
  Spinner,
  Tooltip,
  uiColors,
} from '../../../kit';
import { AttachIcon } from '../icons';
import { caption, card, row } from '../look';
import type { CaretPosition, TextBlock } from './editorBlocks';
import type { BlockEditor } from './useBlockEditor';

interface BodyProps {
  editor: BlockEditor;
  label: string;
  /** The accessible name of every text area after the first. */
  laterLabel?: string;
  placeholder: string;
  minHeight: number;
  lineHeight: number;
  /** The controls stand beside the text while it is a single line. */
  compact?: boolean;
  autoFocus?: boolean;
  disabled?: boolean;
  /** Read-only while the update is being sent. */
  readOnly?: boolean;
  /**
   * When false, the remove buttons stay visible but are disabled.
   */
  canRemove: boolean;
  /** With `files`, only file drags are handled; the text areas handle the others. */
  takesDrags: 'all' | 'files';
  /** The controls below the text. */
  children: ReactNode;
}

/**
 * Reads the block id back from the `data-block` attribute that `drawText` sets; a text area
 * without it would yield an empty id.
 */
const caretIn = (area: HTMLTextAreaElement): CaretPosition => ({
  blockId: area.dataset.block ?? '',
  offset: area.selectionStart ?? area.value.length,
});

/**
 * `fieldSizing` lets each text area grow with its text, so it needs neither a scrollbar nor a
 * resize handle. The column around them does the scrolling.
 */
const areaLook = {
  display: 'block',
  width: '100%',
  p: 0,
  border: 0,
  outline: 0,
  resize: 'none',
  overflow: 'hidden',
  fieldSizing: 'content',
  font: 'inherit',
  color: 'inherit',
  background: 'none',
};
/**
 * The overlay must ignore the pointer. Otherwise it would become the target of the drop, and the
 * text area under it, whose caret decides where the files go, would not be found.
 */
const dropLook = {
  position: 'absolute',
  inset: 0,
  display: 'grid',
  placeItems: 'center',
  pointerEvents: 'none',
  border: `1px dashed ${brandColor.main}`,
  borderRadius: panelRadius,
  color: brandColor.main,
  backgroundColor: cleanTokens.color.brandSoft,
};

/** The texts and attachments of an update; pasted and dropped files go in where the caret is. */
export function BlockEditorBody(props: BodyProps) {
  const { editor, label, disabled = false, readOnly = false, lineHeight } = props;
  const { blocks, focus } = editor;
  // One text block without a line break, so "abc" is compact, while "abc" plus a newline or an
  // attachment is not. Only typed line breaks count: a long line that wraps is still compact.
  const isCompact = props.compact && blocks.length === 1 && blocks[0].type === 'text' && !blocks[0].value.includes('\n');
  const frame = useRef<HTMLDivElement>(null);
  // Passes `false` when the editor is disabled or read-only, so that nothing is taken while file
  // drags are still kept from the browser.
  const drops = useDrops(editor, !disabled && !readOnly && props.takesDrags);
  // Runs once for each new `focus` object, after the blocks have been drawn, so a text area
  // created by the same change can already be found. If the block has no text area, nothing
  // happens.
  useEffect(() => {
    if (!focus || !frame.current || isElsewhere(frame.current)) return; // an upload can end while a comment is being typed
    const area = frame.current.querySelector<HTMLTextAreaElement>(`[data-block="${focus.blockId}"]`);
    area?.focus();
    area?.setSelectionRange(focus.offset, focus.offset);
  }, [focus]);

  // A plain function instead of a nested component: a component type created anew on each render
  // would make React remount the text area, which would lose its focus and caret.
  function drawText({ id, value }: TextBlock, isFirst: boolean) {
    const remember = (event: SyntheticEvent<HTMLTextAreaElement>) => editor.rememberCaret(caretIn(event.currentTarget));
    return (
      <textarea
        key={id}
        data-block={id}
        aria-label={isFirst ? label : (props.laterLabel ?? label)}
        placeholder={isFirst && !editor.draft.content ? props.placeholder : undefined}
        // biome-ignore lint/a11y/noAutofocus: the dialog opens for writing this text
        autoFocus={isFirst && props.autoFocus}
        disabled={disabled}
        readOnly={readOnly}
        value={value}
        onChange={event => {
          // The edit is reported before the caret, so the remembered offset belongs to the text
          // that was just typed.
          editor.type(id, event.target.value);
          remember(event);
        }}
        onFocus={remember}
        onClick={remember}
        onKeyUp={remember}
        onSelect={remember}
        onPaste={event => {
          // A paste without files is left to the browser, which inserts the text as usual. With
          // files the default is prevented, so that text on the same clipboard is not inserted as
          // well.
          const files = filesFromTransfer(event.clipboardData);
          if (files.length === 0) return;
          event.preventDefault();
          void editor.uploadAndInsertAttachments(files, caretIn(event.currentTarget));
        }}
      />
    );
  }

  // The disabled background has to follow `card`, whose own background it replaces. Spreading
  // `false` adds nothing.
  const look = {
    ...card,
    position: 'relative',
    '&:focus-within': { borderColor: brandColor.main },
    ...(disabled && { backgroundColor: uiColors.canvas }),
  };
  // The compact values come last because they override the bottom padding of 0. The wide side
  // padding leaves room for the controls that then lie over both ends of the line.
  const bodyLook = {
    display: 'flex',
    flexDirection: 'column',
    gap: 0.75,
    minHeight: props.minHeight,
    maxHeight: '50vh',
    p: 1.5,
    pb: 0,
    overflowY: 'auto',
    ...(isCompact && { justifyContent: 'center', px: 5.5, pb: 1.5 }),
  };
  // In compact form the controls lie across the text line. The strip itself lets clicks through to
  // the text area, and only its children accept them again.
  const controlsLook = isCompact
    ? { position: 'absolute', inset: 'auto 0 0', py: 1.25, pointerEvents: 'none', '& > *': { pointerEvents: 'auto' } }
    : {};
  return (
    <Box ref={frame} {...drops.handlers} sx={look}>
      <Box
        role="group"
        aria-label={label}
        sx={{
          ...bodyLook,
          '& textarea': { ...areaLook, flexShrink: 0, lineHeight: `${lineHeight}px`, '&:last-child': { flexGrow: isCompact ? 0 : 1 } },
        }}
      >
        {blocks.map((block, index) =>
          block.type === 'text' ? (
            drawText(block, index === 0)
          ) : (
            <AttachmentBlock
              key={block.id}
              attachment={block.attachment}
              onRemove={props.canRemove ? () => editor.remove(block.id) : undefined}
            />
          ),
        )}
      </Box>
      <Box sx={{ ...row, p: 0.75, ...controlsLook }}>{props.children}</Box>
      {drops.dragging && <Box sx={dropLook}>松开后插入到当前正文位置</Box>}
    </Box>
  );
}

/**
 * Tracks whether a drag that would be accepted is over the frame, and passes dropped files to the
 * editor.
 */
function useDrops(editor: BlockEditor, takes: BodyProps['takesDrags'] | false) {
  const [dragging, setDragging] = useState(false);
  function isTaken(event: DragEvent): boolean {
    const hasFiles = event.dataTransfer.types.includes('Files');
    // With "files", a dragged piece of text gives false and its default is kept, so the text area
    // handles it natively. With `false`, a file is refused here, yet its default is still
    // prevented below.
    const taken = takes === 'all' || (takes === 'files' && hasFiles);
    // Also for a rejected file: the browser would otherwise navigate to it.
    if (taken || hasFiles) event.preventDefault();
    return taken;
  }
  return {
    dragging,
    handlers: {
      ...onDragAbove(event => setDragging(isTaken(event))),
      // The event also bubbles up when the pointer moves between elements inside the frame, and
      // then `relatedTarget` is still contained. On leaving the window it is null, which
      // `contains` answers with false, so the overlay goes away.
      onDragLeave: (event: DragEvent) => !event.currentTarget.contains(event.relatedTarget as Node | null) && setDragging(false),
      onDrop(event: DragEvent) {
        setDragging(false);
        // A drop on a text area uses that area's caret. Anywhere else in the frame no caret is
        // passed, and the place is left to the editor.
        const caret = event.target instanceof HTMLTextAreaElement ? caretIn(event.target) : undefined;
        if (isTaken(event)) void editor.uploadAndInsertAttachments(filesFromTransfer(event.dataTransfer), caret);
      },
    },
  };
}

/**
 * Shows an image as a preview and any other kind as a tile with its name. Without `onRemove` the
 * button is disabled.
 */
function AttachmentBlock({ attachment: { kind, name, url }, onRemove }: { attachment: TaskAttachment; onRemove?(): void }) {
  return (
    <Box sx={{ position: 'relative', alignSelf: 'flex-start', maxWidth: '100%' }}>
      {kind === 'image' ? (
        <Box
          component="img"
          src={url}
          alt={name}
          sx={{ ...card, display: 'block', minWidth: 40, minHeight: 40, maxWidth: 240, maxHeight: 180, objectFit: 'contain' }}
        />
      ) : (
        <Box title={name} sx={{ ...card, ...row, width: 280, maxWidth: '100%', p: 1 }}>
          <FileIcon color="action" />
          <Box sx={{ minWidth: 0 }}>
            <Box sx={oneLine}>{name || '附件'}</Box>
            <Box sx={caption}>文件附件</Box>
          </Box>
        </Box>
      )}
      <IconButton
        aria-label={`移除${name}`}
        disabled={!onRemove}
        onClick={onRemove}
        sx={{
          ...card,
          position: 'absolute',
          top: -6,
          right: -8,
          width: 20,
          height: 20,
          p: 0,
          borderRadius: '50%',
          '&:hover': { backgroundColor: uiColors.canvas },
        }}
      >
        <CloseIcon sx={{ fontSize: 13 }} />
      </IconButton>
    </Box>
  );
}

/**
 * The span is there for the tooltip: a disabled button fires no pointer events, so the tooltip
 * listens on an element around it. The button is also disabled during an upload, which prevents
 * choosing more files until that one ends.
 */
export function AttachButton({ editor, label, disabled }: { editor: BlockEditor; label: string; disabled: boolean }) {
  return (
    <Tooltip describeChild title="上传图片或文件并插入当前光标位置；单个文件最大 100MB">
      <span>
        <IconButton
          size="small"
          aria-label={label}
          disabled={disabled || editor.uploading}
          onClick={editor.chooseAttachments}
          sx={{ borderRadius: '50%' }}
        >
          {editor.uploading ? <Spinner placement="inline" /> : <AttachIcon fontSize="small" />}
        </IconButton>
      </span>
    </Tooltip>
  );
}
