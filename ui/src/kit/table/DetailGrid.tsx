/*
 * Renders a record as one `dl` grid, turning each tuple into a cell with its `dt` and `dd`. A
 * column is at least 220px wide, or the full width of a narrower container, so the grid doesn't
 * overflow there.
 */
import Box from '@mui/material/Box';
import type { ReactNode } from 'react';
import { fontSizes, uiColors } from '../layout';

/** Labels and values of a record, in as many columns as there is room for; `wide` values take a line of their own. */
export function DetailGrid({
  values,
  emptyMark = '-',
  ...rest
}: {
  /**
   * Cells are keyed by position, so two entries may share a label. A value of null, undefined, ''
   * or false shows `emptyMark`, while 0 is printed as it is.
   */
  values: [label: string, value: ReactNode, wide?: boolean][];
  emptyMark?: '-' | '—';
} & { [marker: `data-${string}`]: unknown }) {
  return (
    <Box
      component="dl"
      {...rest}
      sx={{
        display: 'grid',
        gridTemplateColumns: 'repeat(auto-fill, minmax(min(220px, 100%), 1fr))',
        columnGap: 3,
        rowGap: 1.75,
        m: 0,
      }}
    >
      {values.map(([label, value, wide], index) => (
        <Box key={index} sx={{ minWidth: 0, ...(wide && { gridColumn: '1 / -1' }) }}>
          <Box component="dt" sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>
            {label}
          </Box>
          <Box
            component="dd"
            sx={{ m: 0, mt: 0.25, fontSize: fontSizes.body, color: uiColors.text, overflowWrap: 'anywhere', whiteSpace: 'pre-wrap' }}
          >
            {value === null || value === undefined || value === '' || value === false ? emptyMark : value}
          </Box>
        </Box>
      ))}
    </Box>
  );
}
