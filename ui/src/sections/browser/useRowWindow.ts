/*
 * Turns a box's scroll position and height into the range of rows to render, measured again on
 * scroll and resize. The caller must attach `scroller` to the scrolling element.
 */
import { useLayoutEffect, useRef, useState } from 'react';

const spareRows = 4;

/** The visible range of a long list of equally high rows, so that only those are rendered. */
export function useRowWindow(count: number, rowHeight: number) {
  const scroller = useRef<HTMLDivElement>(null);
  const [[top, bottom], setSeen] = useState<number[]>([0, 0]);

  useLayoutEffect(() => {
    const box = scroller.current;
    if (!box) return;
    const look = () => {
      const next = [Math.floor(box.scrollTop / rowHeight), Math.ceil((box.scrollTop + box.clientHeight) / rowHeight)];
      // Returning the old array avoids a render while the same rows stay in view.
      setSeen(seen => (seen[0] === next[0] && seen[1] === next[1] ? seen : next));
    };
    const observer = new ResizeObserver(look);
    observer.observe(box);
    box.addEventListener('scroll', look, { passive: true });
    look();
    return () => {
      observer.disconnect();
      box.removeEventListener('scroll', look);
    };
  }, [rowHeight]);

  const end = Math.min(count, bottom + spareRows);
  // With 100 rows and 10 to 15 in view, rows 6 to 19 are rendered. If the list shrinks to 12,
  // `start` becomes 3 instead of passing the end.
  return { scroller, start: Math.max(0, Math.min(top, count - (bottom - top)) - spareRows), end };
}
