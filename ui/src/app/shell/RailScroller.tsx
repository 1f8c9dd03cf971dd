import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Box, ButtonBase, ExpandMoreIcon, uiColors } from '../../kit';

const arrowHeight = 24;

/** The scrolling part of the rail. Scroll bars are hidden, so an arrow at each end shows that the list continues, and leads there. */
export function RailScroller({ label, children }: { label: string; children: ReactNode }) {
  const list = useRef<HTMLElement>(null);
  const [hides, setHides] = useState({ above: false, below: false });
  useEffect(() => {
    const element = list.current!;
    const look = () => {
      const above = element.scrollTop > 1;
      const below = element.scrollTop + element.clientHeight < element.scrollHeight - 1;
      setHides(now => (now.above === above && now.below === below ? now : { above, below }));
    };
    const sizes = new ResizeObserver(look);
    const watchEntries = () => {
      sizes.disconnect();
      for (const item of [element, ...element.children]) sizes.observe(item);
    };
    watchEntries();
    const entries = new MutationObserver(watchEntries);
    entries.observe(element, { childList: true });
    element.addEventListener('scroll', look, { passive: true });
    return () => {
      sizes.disconnect();
      entries.disconnect();
      element.removeEventListener('scroll', look);
    };
  }, []);

  const arrow = (end: 'above' | 'below') => {
    const step = end === 'above' ? -1 : 1;
    return (
      // For the mouse only: the keyboard scrolls the entries by focusing them.
      <ButtonBase
        aria-hidden
        tabIndex={-1}
        data-more={end}
        onClick={() => list.current?.scrollBy({ top: (step * list.current.clientHeight) / 2, behavior: 'smooth' })}
        sx={{
          position: 'absolute',
          [end === 'above' ? 'top' : 'bottom']: 0,
          left: 0,
          right: 0,
          zIndex: 1,
          height: arrowHeight,
          color: uiColors.muted,
          backgroundColor: uiColors.surface,
          '&:hover': { backgroundColor: uiColors.canvas },
        }}
      >
        <ExpandMoreIcon sx={{ fontSize: 20, transform: end === 'above' ? 'rotate(180deg)' : undefined }} />
      </ButtonBase>
    );
  };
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
          scrollPaddingBlock: `${arrowHeight + 4}px`,
        }}
      >
        {children}
      </Box>
      {hides.above && arrow('above')}
      {hides.below && arrow('below')}
    </Box>
  );
}
