/*
 * Draws the frame of a message written by somebody other than the user: a picture, a name and the
 * content, laid out as a grid. The picture components look their address up among the cached ones
 * and use the address itself when the cache has no entry, so a picture doesn't have to wait for
 * the cache.
 */
import type { ReactNode } from 'react';
import { Avatar, Box, fontSizes, MemberAvatar, uiColors, useCachedUrls } from '../../../kit';
import { assistantPicture } from '../../assistant/AssistantAvatar';

export function AssistantPicture({ url, size = 32, alt = '' }: { url?: string; size?: number; alt?: string }) {
  const cachedUrls = useCachedUrls([url]);
  return (
    <Avatar src={url ? (cachedUrls[url] ?? url) : assistantPicture} alt={alt} sx={{ width: size, height: size }}>
      AI
    </Avatar>
  );
}

export function MemberPicture({ name, url, size }: { name?: string; url?: string; size?: number }) {
  const cachedUrls = useCachedUrls([url]);
  return <MemberAvatar name={name || '员'} url={url && (cachedUrls[url] ?? url)} size={size} />;
}

interface AuthoredRowProps {
  avatar: ReactNode;
  author: ReactNode;
  /** Avatar and name share one line, and the content takes the full width below them. */
  compact?: boolean;
  children: ReactNode;
  /**
   * Lets a caller mark the row with data attributes. They are spread after the row's own marker,
   * so one of the same name would replace it.
   */
  [marker: `data-${string}`]: string | undefined;
}

/** The layout of what the assistant or another member has written. */
export function AuthoredRow({ avatar, author, compact, children, ...markers }: AuthoredRowProps) {
  return (
    <Box
      data-left-authored-message=""
      {...markers}
      sx={{ display: 'grid', gridTemplateColumns: 'auto minmax(0, 1fr)', gap: compact ? '6px 8px' : '2px 12px' }}
    >
      <Box sx={{ gridRow: compact ? undefined : 'span 2' }}>{avatar}</Box>
      <Box sx={{ alignSelf: 'center', fontSize: fontSizes.caption, color: uiColors.subtle }}>{author}</Box>
      <Box sx={{ gridColumn: compact ? '1 / -1' : 2, display: 'flex', flexDirection: 'column', gap: 0.75, minWidth: 0 }}>{children}</Box>
    </Box>
  );
}
