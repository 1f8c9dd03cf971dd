import Box from '@mui/material/Box';
import { useState } from 'react';
import { useCachedUrls } from '../data';
import { radii, uiColors } from '../layout';

/** A square picture, from the local cache if possible; a plain placeholder while there is none to show. */
export function CachedImage({ src, alt, size }: { src?: string | null; alt: string; size: number }) {
  const urls = useCachedUrls([src]);
  const [broken, setBroken] = useState<string>();
  const url = src ? (urls[src] ?? src) : undefined;
  const look = { width: size, height: size, flexShrink: 0, borderRadius: `${radii.control}px`, backgroundColor: uiColors.canvas };
  if (!url || broken === url) return <Box component="span" role="img" aria-label={alt} sx={{ ...look, display: 'inline-block' }} />;
  return <Box component="img" src={url} alt={alt} draggable={false} onError={() => setBroken(url)} sx={{ ...look, objectFit: 'cover' }} />;
}
