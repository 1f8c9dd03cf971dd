/*
 * Lays out an ordered list as a vertical line with a dot at the start of an entry. `Timeline`
 * holds the styles and reaches its entries by child selectors, so a `TimelineEntry` has to be its
 * direct child.
 */
import type { ReactNode } from 'react';
import { Box, brandColor } from '../../../kit';
import { caption, line, row } from '../look';
import { formatTaskTime } from '../taskTexts';

const look = {
  m: 0,
  p: 0,
  listStyle: 'none',
  '& > li': { position: 'relative', ml: 0.5, pl: 2, pb: 2, borderLeft: line },
  '& > li:last-child': { borderLeftColor: 'transparent' },
  '& > li::before': {
    content: '""',
    position: 'absolute',
    left: -4.5,
    top: 8,
    width: 8,
    height: 8,
    borderRadius: '50%',
    backgroundColor: brandColor.main,
  },
};

export function Timeline({ children }: { children: ReactNode }) {
  return (
    <Box component="ol" sx={look}>
      {children}
    </Box>
  );
}

/** `head` says who did what; the time is shown to its right. */
export function TimelineEntry({ head, time, children }: { head: ReactNode; time: string; children: ReactNode }) {
  return (
    <li>
      <Box sx={{ ...row, mb: 1 }}>
        {head}
        <Box sx={{ ...caption, ml: 'auto', flexShrink: 0 }}>{formatTaskTime(time)}</Box>
      </Box>
      {children}
    </li>
  );
}
