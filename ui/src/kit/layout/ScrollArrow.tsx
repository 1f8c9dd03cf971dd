/*
 * Tells whether a list goes on beyond its visible part and offers an arrow that scrolls it
 * further. The hook looks at both ends on scrolling and when `watchSizes` calls back; the arrow
 * only scrolls, and that scrolling in turn updates the hook's result. Showing the arrow and
 * placing it at the right end is up to the caller.
 */
import ButtonBase from '@mui/material/ButtonBase';
import type { SxProps, Theme } from '@mui/material/styles';
import { type RefObject, useEffect, useState } from 'react';
import { ExpandMoreIcon } from '../icons';
import { uiColors } from './tokens';
import { watchSizes } from './useScrolling';

export const scrollArrowHeight = 24;

/** Whether entries of a vertical list are hidden above or below. */
export function useHiddenEnds(list: RefObject<HTMLElement | null>): { above: boolean; below: boolean } {
  const [hides, setHides] = useState({ above: false, below: false });
  useEffect(() => {
    // The list must be mounted when the effect runs.
    const element = list.current!;
    const look = () => {
      // A pixel of tolerance, as `scrollTop` can be fractional while the heights are rounded.
      const above = element.scrollTop > 1;
      const below = element.scrollTop + element.clientHeight < element.scrollHeight - 1;
      // Keeping the old object lets React skip a render on scroll events that change neither end.
      setHides(now => (now.above === above && now.below === below ? now : { above, below }));
    };
    const stopWatching = watchSizes(element, look);
    element.addEventListener('scroll', look, { passive: true });
    return () => {
      stopWatching();
      element.removeEventListener('scroll', look);
    };
  }, [list]);
  return hides;
}

/**
 * Shows that a menu continues, since its scroll bar is hidden, and leads there. For the mouse only: the keyboard scrolls the entries by
 * focusing them.
 */
export function ScrollArrow({ list, end, sx }: { list: RefObject<HTMLElement | null>; end: 'above' | 'below'; sx?: SxProps<Theme> }) {
  // A click moves by half the visible height: 150 up or down for a list 300 high.
  const step = end === 'above' ? -1 : 1;
  return (
    <ButtonBase
      aria-hidden
      tabIndex={-1}
      data-more={end}
      onClick={() => list.current?.scrollBy({ top: (step * list.current.clientHeight) / 2 })}
      sx={[
        {
          position: 'absolute',
          left: 0,
          right: 0,
          zIndex: 1,
          height: scrollArrowHeight,
          color: uiColors.muted,
          backgroundColor: uiColors.surface,
          '&:hover': { backgroundColor: uiColors.canvas },
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    >
      <ExpandMoreIcon sx={{ fontSize: 20, transform: end === 'above' ? 'rotate(180deg)' : undefined }} />
    </ButtonBase>
  );
}
