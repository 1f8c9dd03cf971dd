/*
 * Shows a message's image, or just its title when there is no address to display, together with a
 * button for the resolved action. `resolveConversationAttachment` decides what kind of source it
 * is, whether it is available and what `activate` does. A `network` image gets a download icon
 * laid over it, and other kinds get a labelled button below.
 */
import type { MouseEvent } from 'react';
import { Box, Button, DownloadIcon, IconButton, panelRadius, pictureShade, plainFileName, Tooltip, uiColors } from '../../../kit';
import { resolveConversationAttachment } from './resolveConversationAttachment';

interface ConversationImageProps {
  url: string;
  name?: string;
  projectRoot?: string;
  deviceId?: string;
  onPreview?(remoteUrl: string, displayUrl: string): void;
  /** A small square instead of the natural size. */
  compact?: boolean;
}

/**
 * An image can stand inside a link, so a click must neither follow that link nor reach the
 * handlers around it.
 */
const withoutBubbling = (act: () => void) => (event: MouseEvent) => {
  event.preventDefault();
  event.stopPropagation();
  act();
};

/** An image of a message. It is made of inline elements, since Markdown puts it inside a paragraph. */
export function ConversationImage({ url, name, projectRoot, deviceId, onPreview, compact = false }: ConversationImageProps) {
  const title = plainFileName(name || '图片');
  const { kind, remoteUrl, displayUrl, available, label, activate } = resolveConversationAttachment(
    url,
    title,
    projectRoot,
    deviceId,
    true,
  );
  // The preview needs both a `network` source and a handler; otherwise a click does the same as
  // the button. `displayUrl!` holds because `open` is attached only to the picture, which is drawn
  // only when that address exists.
  const open = kind === 'network' && onPreview ? () => onPreview(remoteUrl, displayUrl!) : activate;
  const size = compact ? { width: 116, height: 116, objectFit: 'cover' as const } : { maxWidth: '100%' };
  return (
    <Box component="span" data-conversation-image="" sx={frameLook}>
      {displayUrl ? (
        <Box
          component="img"
          src={displayUrl}
          alt={title}
          loading="lazy"
          decoding="async"
          onClick={withoutBubbling(open)}
          sx={{ ...size, borderRadius: panelRadius, cursor: onPreview ? 'zoom-in' : 'pointer' }}
        />
      ) : (
        <Box component="span" sx={{ color: uiColors.subtle }}>
          {title}
        </Box>
      )}
      {kind === 'network' ? (
        <Tooltip title="下载图片">
          <IconButton size="small" aria-label="下载图片" disabled={!available} onClick={withoutBubbling(activate)} sx={downloadLook}>
            <DownloadIcon sx={{ fontSize: 16 }} />
          </IconButton>
        </Tooltip>
      ) : (
        <Button disabled={!available} onClick={withoutBubbling(activate)}>
          {label}
        </Button>
      )}
    </Box>
  );
}

/**
 * Its relative position anchors the download button, which the last rule reveals on hover or
 * keyboard focus.
 */
const frameLook = {
  position: 'relative',
  display: 'inline-flex',
  flexDirection: 'column',
  alignItems: 'flex-start',
  maxWidth: '100%',
  verticalAlign: 'top',
  '&:hover > button, &:focus-within > button': { opacity: 1 },
} as const;

/**
 * Devices that can't hover would never reveal the button, so the media query keeps it visible
 * there.
 */
const downloadLook = {
  position: 'absolute',
  right: 6,
  bottom: 6,
  opacity: 0,
  color: uiColors.surface,
  '&, &:hover': { backgroundColor: pictureShade },
  '@media (hover: none)': { opacity: 1 },
} as const;
