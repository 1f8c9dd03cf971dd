import { type Range, useVirtualizer } from '@tanstack/react-virtual';
import { type RefObject, useCallback, useLayoutEffect } from 'react';
import { type LineLook, TableLine } from './TableLine';
import type { Line } from './treeRows';

interface BodyLines<Row> {
  lines: Line<Row>[];
  look: LineLook<Row>;
  /** Called after rows have been rendered. */
  onDrawn(): void;
}

export function TableBody<Row>({ lines, look, onDrawn }: BodyLines<Row>) {
  useLayoutEffect(onDrawn);
  return (
    <tbody>
      {lines.map(line => (
        <TableLine key={line.key} line={line} look={look} />
      ))}
    </tbody>
  );
}

const usualHeight = 48;
const blockLength = 8;

/** Whole blocks of lines around the visible ones, so that most scroll steps change nothing. */
function blocksAround({ startIndex, endIndex, count }: Range): number[] {
  const first = Math.max(0, Math.floor(startIndex / blockLength) - 1) * blockLength;
  const end = Math.min(count, (Math.floor(endIndex / blockLength) + 2) * blockLength);
  return Array.from({ length: Math.max(0, end - first) }, (_, index) => first + index);
}

/** Renders only the visible lines and their neighbours; scrolling re-renders nothing else in the table. */
export function VirtualTableBody<Row>({ lines, look, onDrawn, box }: BodyLines<Row> & { box: RefObject<HTMLElement | null> }) {
  // Keep this function stable: a new one makes the virtualizer measure every line again.
  const keyAt = useCallback((index: number) => lines[index].key, [lines]);
  const virtualizer = useVirtualizer({
    count: lines.length,
    getScrollElement: () => box.current,
    estimateSize: () => usualHeight,
    getItemKey: keyAt,
    rangeExtractor: blocksAround,
    // Use the sizes reported after layout; reading them earlier would force a synchronous layout.
    measureElement: (element, entry, instance) =>
      entry?.borderBoxSize[0].blockSize ?? instance.itemSizeCache.get(lines[Number(element.getAttribute('data-index'))].key) ?? usualHeight,
    useFlushSync: false,
  });
  // Measuring forces a synchronous layout of the table, which is too slow for every scroll step.
  const { isScrolling } = virtualizer;
  useLayoutEffect(() => {
    if (!isScrolling) onDrawn();
  });
  const items = virtualizer.getVirtualItems();
  const span = look.columns.length;
  return (
    <>
      <Gap height={items[0]?.start ?? 0} span={span} />
      {items.map(({ key, index }) => (
        <tbody key={key} data-index={index} ref={virtualizer.measureElement}>
          <TableLine line={lines[index]} look={look} position={index} />
        </tbody>
      ))}
      <Gap height={virtualizer.getTotalSize() - (items.at(-1)?.end ?? 0)} span={span} />
    </>
  );
}

/** A spacer for the rows that are not rendered. */
function Gap({ height, span }: { height: number; span: number }) {
  if (height <= 0) return null;
  return (
    <tbody aria-hidden>
      <tr>
        <td colSpan={span} style={{ height, padding: 0, border: 0 }} />
      </tr>
    </tbody>
  );
}
