/*
 * Draws a file as a card with an extension badge, its name and a button whose label, availability
 * and action come from `resolveConversationAttachment`. `FileAttachmentChip` is the card with a
 * fixed caption, while `FileCard` leaves caption and width to its caller. The badge also serves
 * the tiles of pending attachments.
 */
import { Box, Button, brandColor, cleanTokens, DownloadIcon, fontSizes, oneLine, panelRadius, plainFileName, uiColors } from '../../../kit';
import { extensionBadge } from './messageLinks';
import { resolveConversationAttachment } from './resolveConversationAttachment';

interface FileProps {
  url: string;
  fileName: string;
  projectRoot?: string;
  deviceId?: string;
}

/** A file that a reply links to. */
export const FileAttachmentChip = (file: FileProps) => <FileCard {...file} caption="文件附件" />;

/** A file's type, name and one button. It is made of inline elements, since Markdown puts it inside a paragraph. */
export function FileCard({
  url,
  fileName: givenName,
  projectRoot,
  deviceId,
  caption,
  fullWidth,
}: FileProps & { caption?: string; fullWidth?: boolean }) {
  // The badge, the title and the resolver all get this one cleaned name, so they can't disagree
  // about the file.
  const fileName = plainFileName(givenName);
  const { kind, available, label, activate } = resolveConversationAttachment(url, fileName, projectRoot, deviceId);
  return (
    <Box component="span" data-conversation-file="" sx={{ ...cardLook, maxWidth: fullWidth ? 'none' : 420 }}>
      <ExtensionBadge fileName={fileName} />
      <Box component="span" sx={{ display: 'grid', minWidth: 0 }}>
        <Box component="span" title={fileName} sx={{ ...oneLine, fontSize: 13, fontWeight: 500 }}>
          {fileName}
        </Box>
        {caption && (
          <Box component="span" sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>
            {caption}
          </Box>
        )}
      </Box>
      <Button variant="outlined" disabled={!available} startIcon={kind === 'network' && <DownloadIcon />} onClick={activate}>
        {label}
      </Button>
    </Box>
  );
}

export function ExtensionBadge({ fileName }: { fileName: string }) {
  return (
    <Box component="span" sx={badgeLook}>
      {extensionBadge(fileName)}
    </Box>
  );
}

/**
 * `minmax(0, 1fr)` lets the middle column become narrower than its text; with a plain `1fr`, a
 * long name could push the button out of the card.
 */
const cardLook = {
  display: 'grid',
  gridTemplateColumns: 'auto minmax(0, 1fr) auto',
  alignItems: 'center',
  gap: 1.25,
  my: 0.5,
  p: 1,
  lineHeight: 1.5,
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  backgroundColor: uiColors.surface,
} as const;

/**
 * A minimum instead of a fixed width lets a longer label widen the badge, and without `flexShrink:
 * 0` a long name could squeeze it in a flex row.
 */
const badgeLook = {
  display: 'grid',
  placeItems: 'center',
  flexShrink: 0,
  minWidth: 36,
  height: 36,
  px: 0.5,
  fontSize: 10,
  fontWeight: 700,
  borderRadius: '6px',
  color: brandColor.hover,
  backgroundColor: cleanTokens.color.brandSoft,
} as const;
