/*
 * Draws the square pictures of spaces, folders and items: an image where there is one, otherwise
 * an icon or a letter. The exported components pick the image address, the colours and the
 * fallback, and Square lays them out and copes with images that fail to load.
 */
import { type ReactNode, useState } from 'react';
import type { KnowledgeFolder, KnowledgeSource, KnowledgeSpace } from '../../../api/library';
import { Box, brandColor, cleanTokens, FileIcon, FolderIcon, ImageIcon, LinkIcon, panelRadius, uiColors } from '../../../kit';
import { TextIcon } from '../icons';
import { isImageSource, knowledgeFileUrl, spacePicture } from '../knowledgeItems';

interface SquareProps {
  size: number;
  src?: string;
  tinted?: boolean;
  tint?: string;
  /** Shown when the picture fails to load; defaults to the children. */
  broken?: ReactNode;
  children: ReactNode;
}

function Square({ size, src, tinted, tint, broken, children }: SquareProps) {
  // Holds the address that failed instead of a flag, so a changed `src` is tried without any
  // reset: after a.png fails, b.png gives `failed` false and is loaded.
  const [failedSrc, setFailedSrc] = useState<string>();
  const failed = src !== undefined && src === failedSrc;
  return (
    <Box
      style={{
        width: size,
        height: size,
        fontSize: size / 2,
        backgroundColor: tint ?? (tinted ? cleanTokens.color.brandSoft : uiColors.canvas),
        color: tinted ? brandColor.main : uiColors.subtle,
      }}
      sx={squareLook}
    >
      {src && !failed ? (
        <img src={src} alt="" loading="lazy" draggable={false} onError={() => setFailedSrc(src)} />
      ) : (
        (failed && broken) || children
      )}
    </Box>
  );
}

/**
 * Icons inherit the font size that Square sets to half its edge, so a square of 48 holds an icon
 * of 24 pixels.
 */
const squareLook = {
  display: 'flex',
  alignItems: 'center',
  justifyContent: 'center',
  flexShrink: 0,
  overflow: 'hidden',
  borderRadius: panelRadius,
  '& img': { width: '100%', height: '100%', objectFit: 'contain' },
  '& svg': { fontSize: 'inherit' },
};

export function SourceTypeIcon({ source: { sourceType, mimeType } }: { source: KnowledgeSource }) {
  if (sourceType === 'url' || sourceType === 'link') return <LinkIcon />;
  // An uploaded file counts as an image by its MIME type; without a type it gets the plain file
  // icon.
  if (sourceType === 'image' || (sourceType === 'file' && mimeType?.startsWith('image/'))) return <ImageIcon />;
  return sourceType === 'file' ? <FileIcon /> : <TextIcon />;
}

export function KnowledgeSourceThumbnail({ source, size = 48, selected }: { source: KnowledgeSource; size?: number; selected?: boolean }) {
  return (
    <Square size={size} tinted={selected} src={isImageSource(source) ? knowledgeFileUrl(source) : undefined}>
      <SourceTypeIcon source={source} />
    </Square>
  );
}

export function FolderPicture({ folder, size }: { folder: KnowledgeFolder; size: number }) {
  return (
    <Square size={size} tinted src={folder.iconImage}>
      <FolderIcon />
    </Square>
  );
}

/**
 * The letter appears only after an image failed; a space without an image address shows the folder
 * icon. Spreading the name splits it by code point, so a leading emoji outside the basic plane
 * isn't cut into half a surrogate pair as `name[0]` would do.
 */
export function SpacePicture({ space, size }: { space: KnowledgeSpace; size: number }) {
  return (
    <Square size={size} tinted tint={space.coverColor} src={spacePicture(space)} broken={[...space.name][0] ?? '库'}>
      <FolderIcon />
    </Square>
  );
}
