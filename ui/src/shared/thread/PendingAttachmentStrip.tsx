/*
 * Draws the attachments still waiting in the composer as a wrapping row of tiles: an image as its
 * own thumbnail, another file as an extension badge beside its name. The component keeps no state.
 * A tile's remove button only passes the tile's position to `onRemove`, and the tile goes when the
 * caller renders a shorter list.
 */
import type { AssistantAttachment } from '../../../../common/api/chat';
import { Box, CloseIcon, fontSizes, IconButton, oneLine, panelRadius, plainFileName, uiColors } from '../../kit';
import { ExtensionBadge } from './markdown/FileAttachmentChip';

/** The attachments that wait to be sent, above the composer. */
export function PendingAttachmentStrip({ attachments, onRemove }: { attachments: AssistantAttachment[]; onRemove(index: number): void }) {
  // Without this, the padding below would leave an empty band above the composer.
  if (attachments.length === 0) return null;
  return (
    <Box data-pending-attachments="" sx={{ display: 'flex', flexWrap: 'wrap', gap: 1.25, pt: 0.75, pb: 1 }}>
      {attachments.map(({ type, name: givenName = '', url }, index) => {
        // The name is optional, so the label and the alternative text fall back to generic words
        // when nothing is left of it.
        const name = plainFileName(givenName);
        return (
          <Box key={`${url}:${index}`} sx={{ position: 'relative' }}>
            {type === 'image' ? (
              <Box component="img" src={url} alt={name || '待发送图片'} sx={{ ...tileLook, width: 52, objectFit: 'cover' }} />
            ) : (
              <Box sx={{ ...tileLook, alignItems: 'center', gap: 1, maxWidth: 200, px: 1 }}>
                <ExtensionBadge fileName={name} />
                <Box sx={{ ...oneLine, fontSize: fontSizes.caption }}>{name || '附件'}</Box>
              </Box>
            )}
            <IconButton aria-label={`移除附件 ${name || '附件'}`} onClick={() => onRemove(index)} sx={removeLook}>
              <CloseIcon sx={{ fontSize: 12 }} />
            </IconButton>
          </Box>
        );
      })}
    </Box>
  );
}

const tileLook = { display: 'flex', height: 52, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius } as const;
const removeLook = {
  position: 'absolute',
  top: -6,
  right: -6,
  p: '3px',
  borderRadius: '50%',
  color: uiColors.surface,
  '&, &:hover': { backgroundColor: uiColors.muted },
} as const;
