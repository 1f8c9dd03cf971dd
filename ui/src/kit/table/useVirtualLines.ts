import { useVirtualizer } from '@tanstack/react-virtual';
import type { RefObject } from 'react';
import type { Line } from './treeRows';

export interface VirtualLines {
  /** Height of the rows above and below those that are drawn. */
  before: number;
  after: number;
  items: { index: number; measure(element: Element | null): void }[];
}

/** The lines in sight of a scrolling box, with their neighbours. */
export function useVirtualLines<Row>(lines: Line<Row>[], enabled: boolean, box: RefObject<HTMLElement | null>): VirtualLines {
  const virtualizer = useVirtualizer({
    count: enabled ? lines.length : 0,
    enabled,
    getScrollElement: () => box.current,
    estimateSize: () => 49,
    getItemKey: index => lines[index].key,
    overscan: 8,
  });
  const items = virtualizer.getVirtualItems();
  return {
    before: items[0]?.start ?? 0,
    after: virtualizer.getTotalSize() - (items.at(-1)?.end ?? 0),
    items: items.map(({ index }) => ({ index, measure: virtualizer.measureElement })),
  };
}
