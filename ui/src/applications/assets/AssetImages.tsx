/*
 * Shows the pictures of assets as a row of thumbnails, as a cover and in a viewer. The strip holds
 * the index of the opened picture and passes it to the viewer, which is open until that index is
 * null again. Inside, the viewer counts steps from the picture it started with and wraps them into
 * the list. The cover works alone and falls back to an icon when there is no picture or it fails
 * to load. The style constants are shared with the photo field of the form.
 */
import { useState } from 'react';
import type { Asset, AssetImage } from '../../../../common/api/assets';
import {
  AssetIcon,
  Box,
  ButtonBase,
  ChevronLeftIcon,
  ChevronRightIcon,
  IconButton,
  OverlayFrame,
  panelRadius,
  statusTones,
  thumbnailUrl,
  uiColors,
} from '../../kit';

/** The picture at an index, wrapping around at both ends. */
const ringIndex = (index: number, count: number) => ((index % count) + count) % count;

/** Shows pictures one at a time; it is open while there is an index. */
export function AssetImageViewer({
  images = [],
  initialIndex,
  title = '图片预览',
  onClose,
}: {
  images?: AssetImage[];
  /**
   * Null means closed. Zero is the first picture, so callers and checks must not treat it as
   * absent.
   */
  initialIndex: number | null;
  title?: string;
  onClose(): void;
}) {
  // The check for an empty list also protects `Viewer`, which would otherwise take a remainder by
  // zero and read a picture that doesn't exist.
  if (initialIndex === null || images.length === 0) return null;
  // Brings an index from outside into the list: with three pictures, 9 becomes 2 and -1 becomes 0.
  const start = Math.min(images.length - 1, Math.max(0, initialIndex));
  // The key mounts a new `Viewer` when another index is opened, which sets its steps back to zero.
  return <Viewer key={initialIndex} images={images} start={start} title={title} onClose={onClose} />;
}

function Viewer({ images, start, title, onClose }: { images: AssetImage[]; start: number; title: string; onClose(): void }) {
  // Counted from `start` and free to go below zero or past the end; only `ringIndex` brings it
  // into range.
  const [steps, setSteps] = useState(0);
  // JavaScript's `%` keeps the sign, hence the second step in `ringIndex`. With three pictures,
  // start 2 and -3 steps, -1 % 3 is -1, and adding 3 gives index 2.
  const index = ringIndex(start + steps, images.length);
  const { fileUrl, fileName } = images[index];
  const many = images.length > 1;
  return (
    <OverlayFrame
      title={many ? `${title} · ${index + 1}/${images.length}` : title}
      closeLabel="关闭图片预览"
      width={860}
      height={680}
      flush
      onClose={onClose}
    >
      <Box sx={{ position: 'relative', display: 'flex', flex: 1, minWidth: 0, p: 2, backgroundColor: uiColors.canvas }}>
        <Box component="img" src={fileUrl} alt={fileName || title} sx={{ width: '100%', height: '100%', objectFit: 'contain' }} />
        {many && (
          <>
            <IconButton aria-label="上一张" onClick={() => setSteps(steps - 1)} sx={{ ...arrow, left: 16 }}>
              <ChevronLeftIcon />
            </IconButton>
            <IconButton aria-label="下一张" onClick={() => setSteps(steps + 1)} sx={{ ...arrow, right: 16 }}>
              <ChevronRightIcon />
            </IconButton>
          </>
        )}
      </Box>
    </OverlayFrame>
  );
}

/**
 * The 20 pixels in `top` are half the height; both change together.
 */
const arrow = {
  position: 'absolute',
  top: 'calc(50% - 20px)',
  width: 40,
  height: 40,
  border: `1px solid ${uiColors.border}`,
  backgroundColor: uiColors.surface,
  '&:hover': { backgroundColor: uiColors.canvas },
} as const;

/**
 * Others spread this and override parts of it. The width is tied to the 176 that thumbnails are
 * requested with.
 */
export const thumbStyle = {
  width: 88,
  height: 88,
  flexShrink: 0,
  overflow: 'hidden',
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  backgroundColor: uiColors.canvas,
} as const;
export const fillStyle = { width: '100%', height: '100%', objectFit: 'cover' } as const;

/** A row of thumbnails that open the viewer; nothing when there is no picture. */
export function AssetImageStrip({ images = [], title = '图片' }: { images?: AssetImage[]; title?: string }) {
  // One value says both whether the viewer is open and which picture it starts with.
  const [shown, show] = useState<number | null>(null);
  if (images.length === 0) return null;
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
      {images.map(({ fileUrl, fileName }, index) => {
        // The key joins index and address, so the same picture may occur twice in a row.
        const name = `${title}第 ${index + 1} 张`;
        return (
          <ButtonBase key={`${index}:${fileUrl}`} aria-label={`预览${name}`} onClick={() => show(index)} sx={thumbStyle}>
            <Box component="img" src={thumbnailUrl(fileUrl, 176)} alt={fileName || name} sx={fillStyle} />
          </ButtonBase>
        );
      })}
      <AssetImageViewer images={images} initialIndex={shown} title={title} onClose={() => show(null)} />
    </Box>
  );
}

/** The cover of an asset, or an icon in the colour of its type: also for a file that is no picture, or one that can't be shown here. */
export function AssetCoverThumb({
  asset: { name, assetType, images },
  size = 56,
}: {
  asset: Pick<Asset, 'name' | 'assetType' | 'images'>;
  size?: number;
}) {
  // Remembers the address that failed instead of a flag, so that a new cover is tried again
  // without a reset.
  const [broken, setBroken] = useState<string>();
  const first = images?.at(0)?.fileUrl;
  // Without pictures, both sides are undefined at first and the result is undefined too, which
  // leads to the icon.
  const cover = first === broken ? undefined : first;
  const tone = assetType === 'virtual' ? statusTones.accent : statusTones.neutral;
  return (
    <Box
      sx={{
        ...thumbStyle,
        display: 'grid',
        placeItems: 'center',
        width: size,
        height: size,
        ...(!cover && { color: tone.color, backgroundColor: tone.background, borderColor: 'transparent' }),
      }}
    >
      {cover ? (
        <Box component="img" src={thumbnailUrl(cover, size * 2)} alt={name} sx={fillStyle} onError={() => setBroken(cover)} />
      ) : (
        <AssetIcon sx={{ fontSize: size / 2 }} />
      )}
    </Box>
  );
}
