/*
 * Lays out one history entry: version and the caller's chip on the left, the time pushed to the
 * right edge by an automatic margin, and the caller's content underneath. Long unbroken text wraps
 * inside the card.
 */
import type { ReactNode } from 'react';
import { Box, formatBeijingMinute } from '../../../kit';
import { caption, card, heading, row } from '../looks';

/** One version in the history of releases or of a template. */
export function HistoryCard({ version, chip, time, children }: { version: number; chip: ReactNode; time?: string; children: ReactNode }) {
  return (
    <Box component="article" aria-label={`v${version}`} sx={{ ...card, overflowWrap: 'anywhere' }}>
      <Box sx={row}>
        <Box sx={heading}>v{version}</Box>
        {chip}
        <Box sx={{ ...caption, ml: 'auto' }}>{formatBeijingMinute(time)}</Box>
      </Box>
      {children}
    </Box>
  );
}
