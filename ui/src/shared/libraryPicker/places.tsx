// The controls for choosing a place in the library: spaces, the path and folders.
import { Fragment, type ReactNode } from 'react';
import type { KnowledgeFolder, KnowledgeSpace } from '../../api/library';
import {
  activateOnEnterOrSpace,
  Box,
  Button,
  brandColor,
  ChevronRightIcon,
  cleanTokens,
  FolderIcon,
  fontSizes,
  listEntry,
  oneLine,
  panelRadius,
  thumbnailUrl,
  uiColors,
} from '../../kit';
import { HomeIcon } from './icons';

/** The look of a row or chip that can be chosen. */
export const choiceLook = (chosen: boolean) => ({
  display: 'flex',
  alignItems: 'center',
  gap: 1.25,
  px: 1.25,
  py: 1,
  cursor: 'pointer',
  outlineOffset: -2,
  borderRadius: panelRadius,
  border: `1px solid ${chosen ? brandColor.main : uiColors.border}`,
  backgroundColor: chosen ? cleanTokens.color.brandSoft : uiColors.surface,
  '&:hover': { borderColor: brandColor.main },
});

/** A small square picture, or an icon on a tint where there is none. */
export function RowPicture({ src, alt = '', size, children }: { src?: string; alt?: string; size: number; children: ReactNode }) {
  // Shared by picture and icon, so the text beside them starts at the same place in every row of
  // one size.
  const square = { width: size, height: size, flexShrink: 0, borderRadius: '6px', backgroundColor: uiColors.canvas };
  // An empty address counts as no picture. Pictures of other proportions are cropped to the square
  // and not distorted.
  if (src) return <Box component="img" src={src} alt={alt} loading="lazy" sx={{ ...square, objectFit: 'cover' }} />;
  return <Box sx={{ ...square, display: 'grid', placeItems: 'center', color: uiColors.subtle }}>{children}</Box>;
}

/**
 * A row of spaces of which one can be pressed. The caller holds the choice, and with no chosenId
 * no chip is marked. Chips don't shrink but scroll sideways when they outgrow the row. Each chip
 * is a tab stop of its own, unlike folder rows, which share one. The picture is the first of
 * avatar, icon and logo that is set, or else a folder icon.
 */
export function SpaceChips({ spaces, chosenId, onChoose }: { spaces: KnowledgeSpace[]; chosenId?: string; onChoose(id: string): void }) {
  return (
    <Box sx={{ display: 'flex', gap: 1, flexShrink: 0, overflowX: 'auto' }}>
      {spaces.map(({ id, name, avatarUrl, iconUrl, logoUrl }) => (
        <Box
          key={id}
          role="button"
          tabIndex={0}
          aria-pressed={id === chosenId}
          onClick={() => onChoose(id)}
          onKeyDown={activateOnEnterOrSpace}
          sx={{ ...choiceLook(id === chosenId), py: 0.75, minWidth: 132, maxWidth: 220, flexShrink: 0 }}
        >
          <RowPicture src={thumbnailUrl(avatarUrl || iconUrl || logoUrl, 60)} size={26}>
            <FolderIcon fontSize="small" />
          </RowPicture>
          <Box sx={{ ...oneLine, fontWeight: 600 }}>{name}</Box>
        </Box>
      ))}
    </Box>
  );
}

/**
 * The path runs from the top folder to the open one; an empty path stands for the root.
 */
interface FolderPathProps {
  path: KnowledgeFolder[];
  /**
   * Blocks the root button alone. The picker passes an empty path along with it, so no folder
   * buttons remain to be pressed.
   */
  disabled?: boolean;
  /**
   * Gets the whole new path and not just the folder, so the caller can store it as it is.
   */
  onChange(path: KnowledgeFolder[]): void;
}

/**
 * Each button leads back to its own level by cutting the path after itself: in A, B, C a click on
 * B has index 1 and gives the first two, A and B. The root button gives an empty path. Going
 * deeper isn't possible here; the caller appends a folder when its row is opened.
 */
export function FolderPath({ path, disabled, onChange }: FolderPathProps) {
  return (
    <Box component="nav" aria-label="目录路径" sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', minWidth: 0 }}>
      <Button color="inherit" startIcon={<HomeIcon />} disabled={disabled} onClick={() => onChange([])}>
        根目录
      </Button>
      {path.map((folder, index) => (
        <Fragment key={folder.id}>
          <ChevronRightIcon aria-hidden sx={{ fontSize: 16, color: uiColors.subtle }} />
          <Button color="inherit" sx={{ minWidth: 0, maxWidth: 160 }} onClick={() => onChange(path.slice(0, index + 1))}>
            <Box component="span" sx={oneLine}>
              {folder.name}
            </Box>
          </Button>
        </Fragment>
      ))}
    </Box>
  );
}

/**
 * Shared by the picker's list and by the dialog that saves into the library.
 */
interface FolderRowProps {
  folder: KnowledgeFolder;
  /** The list's tab stop; the arrow keys lead to the other rows. */
  first: boolean;
  /**
   * A second line below the name, left out when it is missing or empty.
   */
  note?: string;
  onOpen(): void;
}

/**
 * A button and not a checkbox: a folder is opened and can't be chosen itself, so it has the
 * unchosen look throughout. The arrow at the end is hidden from screen readers, as the role
 * already says that the row can be pressed.
 */
export function FolderRow({ folder, first, note, onOpen }: FolderRowProps) {
  return (
    <Box role="button" {...listEntry(first)} onClick={onOpen} onKeyDown={activateOnEnterOrSpace} sx={choiceLook(false)}>
      <RowPicture src={thumbnailUrl(folder.iconImage, 80)} size={34}>
        <FolderIcon sx={{ color: brandColor.main }} />
      </RowPicture>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ ...oneLine, fontWeight: 600 }}>{folder.name}</Box>
        {note && <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{note}</Box>}
      </Box>
      <ChevronRightIcon aria-hidden sx={{ color: uiColors.subtle }} />
    </Box>
  );
}
