/*
 * Shows a store's picture, or an icon in the same frame when it has none.
 */
import { Box, radii, uiColors } from '../../kit';
import { StoreIcon } from './icons';

/**
 * Shared by both variants, so that the layout doesn't shift when a picture is added or removed.
 */
const frame = { flexShrink: 0, width: 46, height: 46, border: `1px solid ${uiColors.border}`, borderRadius: `${radii.overlay}px` };

export function StoreAvatar({ avatarUrl, storeName }: { avatarUrl: string; storeName: string }) {
  if (avatarUrl)
    return (
      <Box
        component="img"
        data-store-avatar=""
        src={avatarUrl}
        alt={`${storeName}店铺头像`}
        loading="lazy"
        draggable={false}
        sx={{ ...frame, objectFit: 'cover' }}
      />
    );
  // The role and label make the box read as an image, like the real picture.
  return (
    <Box
      data-store-avatar=""
      role="img"
      aria-label={`${storeName}暂无店铺头像`}
      sx={{ ...frame, display: 'grid', placeItems: 'center', color: uiColors.subtle, backgroundColor: uiColors.canvas }}
    >
      <StoreIcon sx={{ fontSize: 23 }} />
    </Box>
  );
}
