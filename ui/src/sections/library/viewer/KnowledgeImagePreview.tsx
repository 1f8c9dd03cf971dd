/*
 * Shows one picture enlarged in a dialog for as long as an image is passed in. The parent holds
 * that state and clears it in onClose, which the dialog and the close button both call.
 */
import { Box, Dialog, uiColors } from '../../../kit';
import { ClosePreviewButton } from '../../../shared/media/MediaPreviewDialog';

export interface PreviewedImage {
  src: string;
  alt: string;
}

export function KnowledgeImagePreview({ image, onClose }: { image?: PreviewedImage; onClose(): void }) {
  if (!image) return null;
  return (
    <Dialog
      open
      fullWidth
      maxWidth="lg"
      onClose={onClose}
      slotProps={{ paper: { 'aria-label': '图片预览', sx: { p: 2, backgroundColor: uiColors.textStrong } } }}
    >
      <Box component="img" {...image} referrerPolicy="no-referrer" sx={{ width: '100%', maxHeight: '82vh', objectFit: 'contain' }} />
      <ClosePreviewButton onClick={onClose} />
    </Dialog>
  );
}
