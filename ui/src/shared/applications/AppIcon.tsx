/*
 * Shows an application as a tile with its picture or an icon. The tile sets the box, its
 * background and the size, and the inner component picks what to draw from the URL, the given icon
 * and the two keys. The tile is hidden from screen readers, so the application's name has to
 * appear in text beside it.
 */
import type { ComponentType } from 'react';
import { type AiApplication, codeAppPrefix } from '../../../../common/api/apps';
import { navIconForKey } from '../../host/menu/navIcons';
import { ApplicationsIcon, Box, brandColor, cleanTokens, radii, ScalesIcon } from '../../kit';
import { CodeApplicationIcon, FinanceIcon, StockIcon, StoreIcon, VideoIcon } from './icons';

export type IconComponent = ComponentType<{ sx?: object }>;
/**
 * `Icon` lets a caller supply an icon of its own; it outranks the icons found by key but not the
 * picture.
 */
type Pictured = Pick<AiApplication, 'appKey' | 'iconKey' | 'iconUrl'> & { Icon?: IconComponent };

const tileSize = 48;
/**
 * Looked up by `appKey`, not by `iconKey`. An unknown key gives undefined, which lets the choice
 * fall through to the general icon.
 */
const iconsByKey = new Map<string, IconComponent>([
  ['legal-compliance', ScalesIcon],
  ['finance', FinanceIcon],
  ['store-management', StoreIcon],
  ['video-generation', VideoIcon],
  ['supply-chain', StockIcon],
  ['asset-management', StockIcon],
]);

/** An application's picture, or else its own icon, or else the default icon for its key. */
function AppIcon({ application, size = 30 }: { application: Pictured; size?: number }) {
  const { appKey, iconKey, iconUrl } = application;
  if (iconUrl)
    return (
      <Box
        component="img"
        src={iconUrl}
        alt=""
        draggable={false}
        sx={{ width: size, height: size, objectFit: 'contain', borderRadius: '22%' }}
      />
    );
  // The prefix is tested first, so a code application gets the code icon even if its key were in
  // the map.
  const byKey = appKey.startsWith(codeAppPrefix) ? CodeApplicationIcon : iconsByKey.get(appKey);
  // The first one present wins: the caller's icon, the one for `iconKey`, the one for `appKey`,
  // then the general icon.
  const Icon = application.Icon ?? navIconForKey(iconKey) ?? byKey ?? ApplicationsIcon;
  return <Icon sx={{ fontSize: size - 4 }} />;
}

/**
 * A picture fills the tile, 48 or 20 pixels. An icon in the large tile is given 32 and drawn at 32
 * - 4 = 28, which leaves a margin of the soft background; in the compact tile it is given 20 and
 * drawn at 16.
 */
export function AppIconTile({ application, compact = false }: { application: Pictured; compact?: boolean }) {
  const size = compact ? 20 : tileSize;
  return (
    <Box
      component="span"
      aria-hidden
      data-application-icon-variant={application.iconUrl ? 'original' : 'fallback'}
      data-app-card-icon={compact ? undefined : ''}
      sx={{
        display: 'grid',
        placeItems: 'center',
        flexShrink: 0,
        width: size,
        height: size,
        overflow: 'hidden',
        borderRadius: compact ? '5px' : `${radii.overlay}px`,
        color: brandColor.main,
        backgroundColor: application.iconUrl ? undefined : cleanTokens.color.brandSoft,
      }}
    >
      <AppIcon application={application} size={compact || application.iconUrl ? size : 32} />
    </Box>
  );
}
