import { type ReactNode, useRef } from 'react';
import { Box, ScrollArrow, scrollArrowHeight, useHiddenEnds } from '../../kit';

/** The scrolling part of the rail, with an arrow at each end that hides entries. */
export function RailScroller({ label, children }: { label: string; children: ReactNode }) {
  const list = useRef<HTMLElement>(null);
  const hides = useHiddenEnds(list);
  return (
    <Box sx={{ position: 'relative', display: 'flex', flex: 1, minHeight: 0 }}>
      <Box
        ref={list}
        component="nav"
        aria-label={label}
        sx={{
          display: 'grid',
          alignContent: 'start',
          gap: 1,
          flex: 1,
          minWidth: 0,
          px: 1,
          pt: 0.5,
          pb: 0.5,
          overflowY: 'auto',
          // An entry that gets the focus scrolls clear of the arrows.
          scrollPaddingBlock: `${scrollArrowHeight + 4}px`,
        }}
      >
        {children}
      </Box>
      {hides.above && <ScrollArrow list={list} end="above" sx={{ top: 0 }} />}
      {hides.below && <ScrollArrow list={list} end="below" sx={{ bottom: 0 }} />}
    </Box>
  );
}
