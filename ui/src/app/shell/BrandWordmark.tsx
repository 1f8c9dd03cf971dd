/*
 * Draws the two-tone product name on one unbroken line, at a size and weight the caller may set.
 */
import { Box, brandColor, uiColors } from '../../kit';

export function BrandWordmark({ size = 16, weight = 900 }: { size?: number; weight?: number }) {
  return (
    <Box
      component="span"
      sx={{ fontSize: size, fontWeight: weight, letterSpacing: '-0.2px', whiteSpace: 'nowrap', color: uiColors.textStrong }}
    >
      栖梧
      <Box component="span" sx={{ color: brandColor.main }}>
        AI
      </Box>
    </Box>
  );
}
