/*
 * Builds the cards through which a user adds reference material: a thumbnail on one side, the
 * title, count and source buttons on the other. The smaller pieces are exported too, so that other
 * cards can be put together from them. `ReferenceMaterialCard` combines them for a single item and
 * holds no state: the `url` it is given decides what it shows, and each action goes back to the
 * caller through a callback.
 */
import type { ReactNode } from 'react';
import { Box, Button, ButtonBase, brandColor, cleanTokens, ImageIcon, oneLine, RemoveButton, Spinner, thumbnailUrl } from '../../../kit';
import { centred, contained, LibraryIcon, mediaBox, note, overlay, panel, row } from '../../../shared/media/creation';
import { VideoIcon } from '../icons';
import { PlayMark, VideoStill } from '../VideoStill';

/**
 * The dashed border takes the brand colour once there is material. The same-style panel also uses
 * this look, with `false`, for its notice that a template has no slots.
 */
export const materialCard = (filled: boolean) =>
  ({ ...panel, ...row, height: 140, px: 1.5, border: `1px dashed ${filled ? brandColor.main : cleanTokens.color.borderStrong}` }) as const;

interface MaterialSourcesProps {
  title: string;
  count: number;
  max: number;
  uploading?: boolean;
  onUpload(): void;
  onLibrary(): void;
}

/** Shows how many materials of a kind there are, with buttons to upload one or pick one from the library. */
export function MaterialSources({ title, count, max, uploading, onUpload, onLibrary }: MaterialSourcesProps) {
  return (
    <Box sx={{ width: 144, flexShrink: 0 }}>
      <Box sx={{ ...oneLine, fontWeight: 600 }}>{title}</Box>
      <Box sx={note}>{count > 0 ? `已添加 ${count}/${max}` : `最多 ${max} 个`}</Box>
      <Box sx={{ ...row, gap: 0.5, mt: 1.5, '&& button': { minWidth: 0, px: 1, whiteSpace: 'nowrap' } }}>
        <Button size="small" variant="outlined" disabled={count >= max || uploading} onClick={onUpload}>
          上传
        </Button>
        <Button size="small" startIcon={<LibraryIcon />} disabled={count >= max || uploading} onClick={onLibrary}>
          资料库
        </Button>
      </Box>
    </Box>
  );
}

interface MaterialThumbnailProps {
  width?: number;
  /** When given, the thumbnail has a remove button. */
  remove?: { label: string; onClick(): void };
  children: ReactNode;
}

export function MaterialThumbnail({ width = 108, remove, children }: MaterialThumbnailProps) {
  return (
    <Box sx={{ position: 'relative', flexShrink: 0 }}>
      <Box sx={{ ...mediaBox, width, height: 114 }}>{children}</Box>
      {remove && <RemoveButton corner {...remove} />}
    </Box>
  );
}

/**
 * `count` and `max` are left out because the card derives them from `url`: an empty one gives 0 of
 * 1, any other 1 of 1, which disables both source buttons until the material is cleared.
 */
interface ReferenceMaterialCardProps extends Omit<MaterialSourcesProps, 'count' | 'max'> {
  /** Empty while there is no material. */
  url: string;
  /** The picture's alternative text; defaults to the title. */
  alt?: string;
  clearLabel?: string;
  onClear(): void;
  /** Makes it the card of a video. */
  onPreviewVideo?(url: string): void;
}

/** The card of one image or one video. */
export function ReferenceMaterialCard({ url, alt, clearLabel, onClear, onPreviewVideo, ...sources }: ReferenceMaterialCardProps) {
  const { title, uploading } = sources;

  function picture() {
    // The order matters: the spinner comes before the check for a url, so it also covers a picture
    // that is being replaced.
    if (uploading) return <Spinner />;
    if (!url) return onPreviewVideo ? <VideoIcon /> : <ImageIcon />;
    if (!onPreviewVideo) return <Box component="img" src={thumbnailUrl(url, 240)} alt={alt ?? title} sx={contained} />;
    return (
      <ButtonBase aria-label={`预览${title}`} onClick={() => onPreviewVideo(url)} sx={{ ...overlay, ...centred }}>
        <VideoStill url={url} />
        <PlayMark />
      </ButtonBase>
    );
  }

  // There is no remove button during an upload or on an empty card. An empty `url` is falsy, so
  // the result is undefined and not an empty string.
  const remove = url && !uploading ? { label: clearLabel ?? `清空${title}`, onClick: onClear } : undefined;
  return (
    <Box role="group" aria-label={title} sx={{ ...materialCard(Boolean(url)), width: 286 }}>
      <MaterialThumbnail remove={remove}>{picture()}</MaterialThumbnail>
      <MaterialSources {...sources} count={url ? 1 : 0} max={1} />
    </Box>
  );
}
