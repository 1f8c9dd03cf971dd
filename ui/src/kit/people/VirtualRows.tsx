/*
 * Shows a long list in its own scrolling box while keeping only nearby rows in the page. The
 * virtualizer picks those rows from the scroll position, an inner box as tall as the whole list
 * keeps the scrollbar true, and each row is shifted to its offset. Home and End take two steps
 * when their target is not rendered: the key handler notes the key and scrolls, and a layout
 * effect moves the focus after the render that brings the row in.
 */
import Box, { type BoxProps } from '@mui/material/Box';
import { useVirtualizer, type Virtualizer } from '@tanstack/react-virtual';
import { type KeyboardEvent, type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react';
import { focusOutermost, listFocus } from '../input/listFocus';
import { merged } from '../layout/containers';

/** A scrolling list that renders only the visible rows. */
export function VirtualRows<Item>({
  items,
  keyOf,
  rowHeight,
  gap = 0,
  children,
  sx,
  ...box
}: Omit<BoxProps, 'children'> & {
  items: Item[];
  keyOf(item: Item): string;
  rowHeight: number;
  gap?: number;
  /**
   * `isFirst` marks the first rendered row, which is not item 0 once the list has scrolled further
   * than the overscan.
   */
  children(item: Item, isFirst: boolean): ReactNode;
}) {
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    // The gap is bottom padding inside the row, so a height of 40 with a gap of 8 is estimated as
    // 48 until the row is measured.
    estimateSize: () => rowHeight + gap,
    getItemKey: index => keyOf(items[index]),
    overscan: 10,
  });
  const onKeyDown = useOutermostKeys(scroller, rows, items.length);
  return (
    <Box ref={scroller} {...listFocus} onKeyDown={onKeyDown} {...box} sx={merged({ flex: 1, minHeight: 0, overflowY: 'auto' }, sx)}>
      <Box sx={{ position: 'relative', height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ key, index, start }, place) => (
          <Box
            key={key}
            data-index={index}
            ref={rows.measureElement}
            style={{ transform: `translateY(${start}px)` }}
            sx={{ position: 'absolute', top: 0, left: 0, right: 0, pb: `${gap}px` }}
          >
            {children(items[index], place === 0)}
          </Box>
        ))}
      </Box>
    </Box>
  );
}

/** Home and End lead to the first and last item of the whole list, which get the focus once they are rendered. */
function useOutermostKeys(scroller: RefObject<HTMLElement | null>, rows: Virtualizer<HTMLDivElement, Element>, count: number) {
  const pressed = useRef<'Home' | 'End'>(undefined);
  const indexOf = (key: 'Home' | 'End') => (key === 'Home' ? 0 : count - 1);
  const isRendered = (index: number) => rows.getVirtualItems().some(row => row.index === index);

  // It has no dependency list because scrolling renders rows without changing any value it could
  // name.
  useLayoutEffect(() => {
    if (!pressed.current || !scroller.current || !isRendered(indexOf(pressed.current))) return;
    focusOutermost(scroller.current, pressed.current);
    pressed.current = undefined;
  });
  return (event: KeyboardEvent<HTMLElement>) => {
    listFocus.onKeyDown(event);
    // A further key press drops a waiting jump, so the focus does not leap away later.
    pressed.current = undefined;
    if (event.key !== 'Home' && event.key !== 'End') return;
    if (!(event.target as HTMLElement).hasAttribute('data-list-entry')) return;
    if (isRendered(indexOf(event.key))) return;
    pressed.current = event.key;
    rows.scrollToIndex(indexOf(event.key));
  };
}
