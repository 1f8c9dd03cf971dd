import { Box, CachedImage, uiColors } from '../../kit';
import { navIconForKey } from './navIcons';

interface NavIconProps {
  iconKey?: string;
  iconUrl?: string;
  name?: string;
  size?: number;
}

/** The icon of an entry that a team has added: from the table, a picture, or the first character of its name. */
export function NavIcon({ iconKey, iconUrl, name = '', size = 24 }: NavIconProps) {
  const Icon = navIconForKey(iconKey);
  if (Icon) return <Icon sx={{ fontSize: size }} />;
  if (iconUrl)
    return (
      <Box component="span" sx={{ display: 'flex', '& img': { objectFit: 'contain' } }}>
        <CachedImage src={iconUrl} alt={name} size={size} />
      </Box>
    );
  return (
    <Box
      component="span"
      sx={{
        display: 'grid',
        placeItems: 'center',
        width: size,
        height: size,
        borderRadius: '6px',
        backgroundColor: uiColors.canvas,
        fontSize: Math.round(size * 0.52),
        fontWeight: 800,
        lineHeight: 1,
      }}
    >
      {[...name.trim()][0] ?? '?'}
    </Box>
  );
}
