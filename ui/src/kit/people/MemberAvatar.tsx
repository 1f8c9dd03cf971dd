/*
 * Draws a decorative avatar hidden from assistive technology; an empty url becomes undefined, the
 * name is trimmed and split by code point so an emoji stays whole, and a blank name gives '?'.
 */
import Avatar from '@mui/material/Avatar';
import { brandColor, cleanTokens } from '../layout';

/** A person's picture, else the first character of the name. */
export function MemberAvatar({ name = '', url, size = 32 }: { name?: string; url?: string; size?: number }) {
  return (
    <Avatar
      aria-hidden
      src={url || undefined}
      alt=""
      sx={{
        width: size,
        height: size,
        flexShrink: 0,
        fontSize: size * 0.42,
        fontWeight: 600,
        color: brandColor.main,
        backgroundColor: cleanTokens.color.brandSoft,
      }}
    >
      {[...name.trim()][0] ?? '?'}
    </Avatar>
  );
}
