/*
 * Draws a bordered square that holds either the code image or an icon with a waiting text.
 */
import { Box, QrCodeIcon, radii, uiColors } from '../../kit';

/** The square with the mini-program code, or a placeholder while there is none. */
export function ScanCode({ image, alt, waiting }: { image?: string; alt: string; waiting: string }) {
  // The aspect ratio keeps the square the same size with and without an image, so the layout does
  // not jump when the code arrives. `contain` scales the image without cropping it, since a cut
  // code may not scan.
  return (
    <Box
      sx={{
        display: 'grid',
        placeItems: 'center',
        width: '100%',
        maxWidth: 218,
        aspectRatio: '1',
        mx: 'auto',
        p: 1,
        border: `1px solid ${uiColors.border}`,
        borderRadius: `${radii.panel}px`,
        backgroundColor: uiColors.surface,
      }}
    >
      {image ? (
        <Box component="img" src={image} alt={alt} sx={{ display: 'block', width: '100%', height: '100%', objectFit: 'contain' }} />
      ) : (
        <Box sx={{ display: 'grid', justifyItems: 'center', gap: 1, color: uiColors.subtle }}>
          <QrCodeIcon aria-hidden sx={{ fontSize: 48 }} />
          {waiting}
        </Box>
      )}
    </Box>
  );
}
