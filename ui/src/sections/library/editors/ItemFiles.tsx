/*
 * Shows the files of an item and takes new ones by button or by dropping. The list belongs to the
 * parent: additions and removals are reported through callbacks, and the new list comes back as a
 * prop. With a stored item the zone only displays its file.
 */
import { type ReactNode, useRef } from 'react';
import type { KnowledgeSource } from '../../../api/library';
import {
  AddIcon,
  Box,
  Button,
  brandColor,
  CloseIcon,
  chooseFiles,
  cleanTokens,
  FileIcon,
  fontSizes,
  IconButton,
  oneLine,
  panelRadius,
  plainFileName,
  UploadIcon,
  uiColors,
  useFileDrag,
} from '../../../kit';
import { maxFileBytes } from '../../../shared/knowledgeUpload';
import { formatChosenSize, knowledgeFileUrl } from '../knowledgeItems';

interface ItemFilesProps {
  /** The item being edited: its file is shown and can't be exchanged. */
  stored?: KnowledgeSource;
  files: File[];
  onAdd(files: File[]): void;
  /**
   * Gets the position in `files`, not the name, because two chosen files may have the same name.
   */
  onRemove(index: number): void;
}

/** The drop zone of the item dialog. */
export function ItemFiles({ stored, files, onAdd, onRemove }: ItemFilesProps) {
  const zone = useRef<HTMLDivElement>(null);
  // Adding by drop is switched off for a stored item, to match the disabled button below.
  const dragged = useFileDrag(zone, 'box', !stored, onAdd);
  const choose = async () => onAdd(await chooseFiles({ multiple: true }));

  function content() {
    // A stored item without a file address falls through to the branches below. With no chosen
    // files, it shows the button in its disabled state.
    if (stored && knowledgeFileUrl(stored)) {
      // A size that is missing or 0 is left out, so the note is just the type.
      const size = stored.fileSize ? ` / ${formatChosenSize(stored.fileSize)}` : '';
      return <FileLine name={stored.originalFileName || stored.title} note={`${stored.mimeType || '文件'}${size}`} />;
    }
    // The button fills the zone while it is empty, and its text changes as soon as a file is
    // dragged over.
    if (files.length === 0)
      return (
        <Button color="inherit" startIcon={<UploadIcon />} disabled={stored !== undefined} onClick={choose} sx={{ minHeight: 96 }}>
          {dragged ? '松开即可添加文件' : '选择或拖入文件（支持多选，单个最大50MB）'}
        </Button>
      );
    // Files over the limit stay in the list, in red and with a note, until the user removes them;
    // a file of exactly `maxFileBytes` still passes. The index serves as key since names can
    // repeat and the rows keep no state of their own.
    return (
      <>
        {files.map(({ name, size }, index) => (
          <FileLine
            key={index}
            name={name}
            note={`${formatChosenSize(size)}${size > maxFileBytes ? ' / 超过50MB限制' : ''}`}
            refused={size > maxFileBytes}
          >
            <IconButton size="small" aria-label={`移除：${name}`} onClick={() => onRemove(index)}>
              <CloseIcon fontSize="small" />
            </IconButton>
          </FileLine>
        ))}
        <Button startIcon={<AddIcon />} onClick={choose}>
          继续添加文件
        </Button>
      </>
    );
  }

  const border = `1px dashed ${dragged ? brandColor.main : cleanTokens.color.borderStrong}`;
  return (
    <Box
      ref={zone}
      sx={{
        display: 'grid',
        gridTemplateColumns: 'minmax(0, 1fr)',
        gap: 1,
        p: 1.5,
        border,
        borderRadius: panelRadius,
        backgroundColor: dragged ? cleanTokens.color.brandSoft : cleanTokens.color.surfaceSubtle,
      }}
    >
      {content()}
    </Box>
  );
}

/**
 * One row with icon, name and note; the children, such as a remove button or a status chip, go at
 * the end. For a refused file the note sets no colour of its own and so inherits the row's error
 * colour. `minWidth: 0` lets the text column shrink below the length of a long name.
 */
export function FileLine({ name, note, refused, children }: { name: string; note: string; refused?: boolean; children?: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.25, color: refused ? 'error.main' : undefined }}>
      <FileIcon color={refused ? 'error' : 'action'} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={oneLine}>{plainFileName(name)}</Box>
        <Box sx={{ fontSize: fontSizes.caption, color: refused ? undefined : uiColors.muted }}>{note}</Box>
      </Box>
      {children}
    </Box>
  );
}
