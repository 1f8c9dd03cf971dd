import { type Range, useVirtualizer } from '@tanstack/react-virtual';
import { type RefObject, useCallback, useLayoutEffect, useMemo, useState } from 'react';
import { type LineLook, TableLine } from './TableLine';
import type { Line } from './treeRows';

interface BodyLines<Row> {
  lines: Line<Row>[];
  look: LineLook<Row>;
  /** Nothing follows these lines in the table. */
  last: boolean;
  /** Called after rows have been rendered. */
  onDrawn(): void;
}

export function TableBody<Row>({ lines, look, last, onDrawn }: BodyLines<Row>) {
  useLayoutEffect(onDrawn);
  return (
    <tbody data-last={last ? '' : undefined}>
      {lines.map(line => (
        <TableLine key={line.key} line={line} look={look} />
      ))}
    </tbody>
  );
}

const usualHeight = 48;
const blockLength = 8;

/**
 * Chooses whole blocks of lines around the visible ones, so that most scroll steps change nothing. Lines that are no longer needed stay until
 * others are added, because each change is a new layout of the table.
 */
function createLineRange(): (visible: Range) => number[] {
  let first = 0;
  let end = 0;
  return ({ startIndex, endIndex, count }) => {
    const neededFirst = Math.max(0, Math.floor(startIndex / blockLength) - 1) * blockLength;
    const neededEnd = Math.min(count, (Math.floor(endIndex / blockLength) + 2) * blockLength);
    if (neededFirst < first || neededEnd > end || end > count) [first, end] = [neededFirst, neededEnd];
    return Array.from({ length: Math.max(0, end - first) }, (_, index) => first + index);
  };
}

/** Renders only the visible lines and their neighbours; scrolling re-renders nothing else in the table. */
export function VirtualTableBody<Row>({ lines, look, last, onDrawn, box }: BodyLines<Row> & { box: RefObject<HTMLElement | null> }) {
  // Keep this function stable: a new one makes the virtualizer measure every line again.
  const keyAt = useCallback((index: number) => lines[index].key, [lines]);
  const [rangeExtractor] = useState(createLineRange);
  const virtualizer = useVirtualizer({
    count: lines.length,
    getScrollElement: () => box.current,
    estimateSize: () => usualHeight,
    getItemKey: keyAt,
    rangeExtractor,
    // Use the sizes reported after layout; reading them earlier would force a synchronous layout.
    measureElement: (element, entry, instance) =>
      entry?.borderBoxSize[0].blockSize ?? instance.itemSizeCache.get(lines[Number(element.getAttribute('data-index'))].key) ?? usualHeight,
    useFlushSync: false,
  });
  // Measuring forces a synchronous layout of the table, which is too slow for every scroll step.
  const { isScrolling, measureElement } = virtualizer;
  useLayoutEffect(() => {
    if (!isScrolling) onDrawn();
  });
  const items = virtualizer.getVirtualItems();
  const first = items[0]?.index ?? 0;
  const end = first + items.length;
  // Most scroll steps need the same lines, so React must not compare them again.
  const rendered = useMemo(
    () => (
      <>
        {lines.slice(first, end).map((line, place) => (
          <tbody
            key={line.key}
            data-index={first + place}
            data-last={last && first + place === lines.length - 1 ? '' : undefined}
            ref={measureElement}
          >
            <TableLine line={line} look={look} position={first + place} />
          </tbody>
        ))}
      </>
    ),
    [lines, look, last, first, end, measureElement],
  );
  const span = look.columns.length;
  return (
    <>
      <Gap height={items[0]?.start ?? 0} span={span} />
      {rendered}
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
