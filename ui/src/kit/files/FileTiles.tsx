/*
 * Shows a list of files as square tiles, rows or chips, which share one set of props and differ
 * only in layout. `FileTiles` decides what opening and removing mean and passes them down as
 * callbacks; a missing callback disables or hides that control. Files beyond `max` are collapsed
 * into a count whose tooltip names them.
 */
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Chip from '@mui/material/Chip';
import Typography from '@mui/material/Typography';
import { CloseIcon } from '../icons';
import { oneLine, radii, uiColors } from '../layout';
import { FileTypeIcon } from './FileTypeIcon';
import { useImagePreview } from './ImagePreviewProvider';
import { plainFileName } from './plainFileName';
import { RemoveButton } from './RemoveButton';
import { thumbnailUrl } from './thumbnailUrl';

interface ShownFile {
  name: string;
  /**
   * Without it the file is listed but can't be opened, and an image shows a type icon instead of a
   * thumbnail.
   */
  url?: string;
  isImage?: boolean;
  error?: string;
}

/** Files of a record. An image opens the preview over all images of the list, any other file opens in a new window. */
export function FileTiles({
  files,
  look = 'tiles',
  max = Infinity,
  onRemove,
  removeText = '删除',
  ...markers
}: {
  files: ShownFile[];
  look?: 'tiles' | 'rows' | 'chips';
  max?: number;
  /**
   * Receives the position in `files`. The shown part starts at the first file, so the index within
   * it is the same.
   */
  onRemove?(index: number): void;
  /** Precedes the file's name in the label of its remove button. */
  removeText?: string;
}) {
  const { openImagePreview } = useImagePreview();
  // Includes images hidden by `max`, so the preview can also reach those. The filter keeps the
  // original objects, which `open` relies on to find its position.
  const images = files.filter(file => file.isImage && file.url);
  // For 12 files and a `max` of 9 this is 3, shown as +3. With the default of Infinity it is
  // negative and nothing is shown.
  const rest = files.length - max;

  // Must be given the original entry, not the copy with the plain name that the tiles get:
  // `indexOf` compares by identity and would return -1 for a copy. For a PDF followed by two
  // images, the second image opens at index 1, since the PDF isn't counted. Other files open only
  // if the address starts with http, https, blob or a slash; otherwise the click does nothing.
  function open(file: ShownFile) {
    if (!file.url) return;
    if (file.isImage) openImagePreview({ images: images.map(({ name, url }) => ({ name, src: url })), initialIndex: images.indexOf(file) });
    else if (/^(https?:|blob:|\/)/i.test(file.url)) window.open(file.url, '_blank', 'noopener,noreferrer');
  }

  // Comes after the hook above, because hooks must run in every render, also for an empty list.
  if (!files.length) return null;
  const Tile = { tiles: SquareTile, rows: RowTile, chips: ChipTile }[look];
  return (
    <Box
      component="ul"
      {...markers}
      sx={{ display: 'flex', flexWrap: 'wrap', flexDirection: look === 'rows' ? 'column' : 'row', gap: 1, m: 0, p: 0, listStyle: 'none' }}
    >
      {files.slice(0, max).map((file, index) => (
        <Box component="li" key={`${index}:${file.name}`} sx={{ minWidth: 0, maxWidth: '100%' }}>
          <Tile
            file={{ ...file, name: plainFileName(file.name) }}
            removeText={removeText}
            onOpen={file.url ? () => open(file) : undefined}
            onRemove={onRemove && (() => onRemove(index))}
          />
        </Box>
      ))}
      {rest > 0 && (
        <Box
          component="li"
          sx={{ alignSelf: 'center', color: uiColors.subtle }}
          title={files
            .slice(max)
            .map(file => file.name)
            .join('、')}
        >
          +{rest}
        </Box>
      )}
    </Box>
  );
}

/**
 * What each look receives. The name in `file` has already been through `plainFileName`, so the
 * tiles use it as it is for text and labels.
 */
interface TileProps {
  file: ShownFile;
  removeText: string;
  onOpen?(): void;
  onRemove?(): void;
}

/**
 * Tiles and rows spread this into their `sx`; a chip marks an error through its own `color`
 * instead.
 */
const frame = (file: ShownFile) => ({ border: '1px solid', borderColor: file.error ? 'error.main' : 'divider' });

/**
 * The error takes the place of the name under the tile, while the button's label still names the
 * file. The thumbnail is requested at 176, twice the 88 pixels of the tile, and has an empty `alt`
 * because the button is already labelled.
 */
function SquareTile({ file, removeText, onOpen, onRemove }: TileProps) {
  return (
    <Box sx={{ position: 'relative', width: 88 }}>
      <ButtonBase
        disabled={!onOpen}
        onClick={onOpen}
        aria-label={`查看${file.name}`}
        sx={{
          width: 88,
          height: 88,
          overflow: 'hidden',
          ...frame(file),
          borderRadius: `${radii.panel}px`,
          backgroundColor: uiColors.canvas,
          color: uiColors.subtle,
        }}
      >
        {file.isImage && file.url ? (
          <Box component="img" src={thumbnailUrl(file.url, 176)} alt="" sx={{ width: '100%', height: '100%', objectFit: 'cover' }} />
        ) : (
          <FileTypeIcon name={file.name} isImage={file.isImage} sx={{ fontSize: 26 }} />
        )}
      </ButtonBase>
      <Typography
        variant="caption"
        component="div"
        title={file.error ?? file.name}
        color={file.error ? 'error' : 'textSecondary'}
        sx={oneLine}
      >
        {file.error ?? file.name}
      </Typography>
      {onRemove && <RemoveButton corner label={`${removeText}${file.name}`} onClick={onRemove} />}
    </Box>
  );
}

/**
 * Has room for both name and error: the name takes the free width, and the error is limited to
 * half the row so that a long message can't push the name out.
 */
function RowTile({ file, removeText, onOpen, onRemove }: TileProps) {
  return (
    <Box
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        px: 1.5,
        minHeight: 40,
        ...frame(file),
        borderRadius: `${radii.control}px`,
      }}
    >
      <FileTypeIcon name={file.name} isImage={file.isImage} sx={{ fontSize: 18 }} />
      <ButtonBase
        disabled={!onOpen}
        onClick={onOpen}
        title={file.name}
        sx={{ ...oneLine, display: 'block', flex: 1, textAlign: 'left', font: 'inherit', py: 0.75 }}
      >
        {file.name}
      </ButtonBase>
      {file.error && (
        <Typography variant="caption" color="error" title={file.error} sx={{ ...oneLine, maxWidth: '50%' }}>
          {file.error}
        </Typography>
      )}
      {onRemove && <RemoveButton label={`${removeText}${file.name}`} onClick={onRemove} />}
    </Box>
  );
}

/**
 * Shows an error only by colour and in the tooltip. The chip is clickable only with `onOpen`, and
 * the delete icon appears only with `onDelete`, so neither needs a condition here.
 */
function ChipTile({ file, removeText, onOpen, onRemove }: TileProps) {
  return (
    <Chip
      variant="outlined"
      color={file.error ? 'error' : 'default'}
      icon={<FileTypeIcon name={file.name} isImage={file.isImage} />}
      label={file.name}
      title={file.error ? `${file.name}：${file.error}` : file.name}
      onClick={onOpen}
      onDelete={onRemove}
      deleteIcon={<CloseIcon aria-label={`${removeText}${file.name}`} />}
      sx={{ maxWidth: 260, '& .MuiChip-icon, & .MuiChip-deleteIcon': { fontSize: 16 } }}
    />
  );
}
