import Box, { type BoxProps } from '@mui/material/Box';
import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useRef } from 'react';
import { listFocus } from '../input/listFocus';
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
  children(item: Item, isFirst: boolean): ReactNode;
}) {
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => rowHeight + gap,
    getItemKey: index => keyOf(items[index]),
    overscan: 10,
  });
  return (
    <Box ref={scroller} {...listFocus} {...box} sx={merged({ flex: 1, minHeight: 0, overflowY: 'auto' }, sx)}>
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
