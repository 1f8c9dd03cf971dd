/*
 * Shows one listing as a single virtual list, folders first and then the items. Folders open on a
 * click, while items act as checkboxes whose state and toggling come from the caller, so the list
 * keeps no state of its own. The message for an empty place lives here too, as it shares the icons
 * by media type.
 */
import type { KnowledgeFolder, KnowledgeSource } from '../../api/library';
import {
  activateOnEnterOrSpace,
  Box,
  brandColor,
  FileIcon,
  fontSizes,
  ImageIcon,
  listEntry,
  oneLine,
  RadioIcon,
  thumbnailUrl,
  uiColors,
  VirtualRows,
} from '../../kit';
import { ArticleIcon, ChosenIcon, VideoIcon } from './icons';
import { mediaNouns, type PickerListing, type PickerMediaType } from './pickerItems';
import { choiceLook, FolderRow, RowPicture } from './places';

/**
 * Stands in for the picture in a row and heads the empty message.
 */
const mediaIcons = { image: ImageIcon, video: VideoIcon, file: FileIcon, content: ArticleIcon };

interface PickerListProps extends PickerListing {
  mediaType: PickerMediaType;
  isChosen(item: KnowledgeSource): boolean;
  onToggle(item: KnowledgeSource): void;
  onOpen(folder: KnowledgeFolder): void;
}

export function PickerList({ folders, items, mediaType, isChosen, onToggle, onOpen }: PickerListProps) {
  // A folder and an item could have the same id, so the prefixes keep the row keys distinct. Which
  // of the two fields a row has decides how it is drawn.
  const rows = [...folders.map(folder => ({ id: `folder:${folder.id}`, folder })), ...items.map(item => ({ id: `item:${item.id}`, item }))];
  // Both kinds of row share one height, so a change to the look of either has to keep to it.
  return (
    <VirtualRows items={rows} keyOf={row => row.id} rowHeight={60} gap={8}>
      {(row, isFirst) =>
        'folder' in row ? (
          <FolderRow folder={row.folder} first={isFirst} onOpen={() => onOpen(row.folder)} />
        ) : (
          <ItemRow item={row.item} first={isFirst} mediaType={mediaType} chosen={isChosen(row.item)} onToggle={() => onToggle(row.item)} />
        )
      }
    </VirtualRows>
  );
}

/**
 * Draws one item as a checkbox that answers to clicks and keys. It shows the state it is given and
 * changes only when the caller passes a new one.
 */
function ItemRow({
  item,
  first,
  mediaType,
  chosen,
  onToggle,
}: {
  item: KnowledgeSource;
  first: boolean;
  mediaType: PickerMediaType;
  chosen: boolean;
  onToggle(): void;
}) {
  const Icon = mediaIcons[mediaType];
  const name = item.title || item.originalFileName;
  // Texts are told apart by their summary, or else by their content; media show the name of the
  // original file below the title.
  const note = mediaType === 'content' ? item.summary || item.content : item.originalFileName;
  // Without an address for the picture RowPicture draws its child, so videos, files and texts show
  // the icon of their type.
  return (
    <Box
      role="checkbox"
      aria-checked={chosen}
      {...listEntry(first)}
      onClick={onToggle}
      onKeyDown={activateOnEnterOrSpace}
      sx={choiceLook(chosen)}
    >
      <RowPicture src={mediaType === 'image' ? thumbnailUrl(item.url, 100) : undefined} alt={name || '资料库图片'} size={44}>
        <Icon />
      </RowPicture>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ ...oneLine, fontWeight: 500 }}>{name || `未命名${mediaNouns[mediaType]}`}</Box>
        {note && <Box sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted }}>{note}</Box>}
      </Box>
      {chosen ? <ChosenIcon sx={{ color: brandColor.main }} /> : <RadioIcon sx={{ color: uiColors.subtle }} />}
    </Box>
  );
}

/**
 * The height equals that of the picker's loading block, so the area keeps its size when loading
 * ends with nothing to show.
 */
export function MediaPickerEmptyState({ mediaType, text }: { mediaType: PickerMediaType; text: string }) {
  const Icon = mediaIcons[mediaType];
  return (
    <Box
      role="status"
      sx={{ display: 'grid', placeContent: 'center', justifyItems: 'center', gap: 1, height: 260, color: uiColors.subtle }}
    >
      <Icon sx={{ fontSize: 44, opacity: 0.6 }} />
      {text}
    </Box>
  );
}
