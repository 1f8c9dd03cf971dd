/*
 * Shows one picture or video in a large dialog, with buttons to download it and to add it to the
 * library. The dialog is mounted only while there is `media`, so its state starts afresh at each
 * opening. Two addresses travel through it: the displayed one may be a cached copy, while
 * downloading and saving use the original `url`. The library dialog is rendered beside the
 * preview, which stays open beneath it.
 */
import { useState } from 'react';
import { Box, Button, CloseIcon, Dialog, DialogActions, DownloadIcon, downloadFile, IconButton, uiColors } from '../../kit';
import { AddToLibraryDialog } from './AddToLibraryDialog';

export interface PreviewMedia {
  type: 'image' | 'video';
  /** What is downloaded and saved. */
  url: string;
  /** What is shown, where that differs: a cached copy. */
  displayUrl?: string;
  name?: string;
}

/** One image or video at full size; open while there is `media`. */
export function MediaPreviewDialog({ media, onClose }: { media: PreviewMedia | null | undefined; onClose(): void }) {
  // Unmounting `Preview` resets `saving`, so a library dialog left open doesn't reappear with the
  // next media.
  return media ? <Preview media={media} onClose={onClose} /> : null;
}

/**
 * `contain` fits the whole picture inside the area and leaves bars instead of cropping.
 */
const whole = { width: '100%', height: '100%', objectFit: 'contain', display: 'block' } as const;
/**
 * The size is 920 by 760, but the margin of 2 on each side must fit too, hence the 32px taken off
 * the window's width and height.
 */
const paper = { width: 920, height: 760, maxWidth: 'calc(100vw - 32px)', maxHeight: 'calc(100vh - 32px)', m: 2, overflow: 'hidden' };

function Preview({ media: { type, url, displayUrl, name }, onClose }: { media: PreviewMedia; onClose(): void }) {
  const [saving, setSaving] = useState(false);
  // `||` rather than `??`, so an empty `displayUrl` also falls back to the original.
  const shown = displayUrl || url;
  return (
    <>
      <Dialog open onClose={onClose} maxWidth={false} slotProps={{ paper: { sx: paper, 'aria-label': name || '预览' } }}>
        <Box sx={{ flex: 1, minHeight: 0, backgroundColor: type === 'video' ? 'common.black' : uiColors.canvas }}>
          {type === 'video' ? (
            <Box component="video" src={shown} controls autoPlay sx={whole} />
          ) : (
            <Box component="img" src={shown} alt={name ?? ''} sx={whole} />
          )}
        </Box>
        <ClosePreviewButton onClick={onClose} />
        <DialogActions>
          <Button variant="outlined" startIcon={<DownloadIcon />} onClick={() => downloadFile(url, name)}>
            下载
          </Button>
          <Button variant="contained" onClick={() => setSaving(true)}>
            加入资料库
          </Button>
        </DialogActions>
      </Dialog>
      {saving && (
        <AddToLibraryDialog {...(type === 'video' ? { video: { url, name } } : { imageUrls: [url] })} onClose={() => setSaving(false)} />
      )}
    </>
  );
}

/** The round button in the upper right corner of a preview. */
export function ClosePreviewButton({ onClick }: { onClick(): void }) {
  return (
    <IconButton
      aria-label="关闭预览"
      onClick={onClick}
      sx={{
        position: 'absolute',
        top: 12,
        right: 12,
        width: 36,
        height: 36,
        borderRadius: '50%',
        color: 'common.white',
        backgroundColor: 'rgba(15, 23, 42, 0.55)',
        '&:hover': { backgroundColor: 'rgba(15, 23, 42, 0.75)' },
      }}
    >
      <CloseIcon fontSize="small" />
    </IconButton>
  );
}
