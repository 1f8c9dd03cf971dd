/*
 * Loads one level and shows its folders followed by its items, or a loading, failure or empty
 * notice. Entries are cut into rows, several per row in the grid and one otherwise, and the rows
 * go to a virtual list. The same code serves a narrow column and the full area, with a smaller
 * notice in columns.
 */
import { memo, useMemo } from 'react';
import { Box, FolderIcon, LoadFailure, LoadingBlock, uiColors, useElementSize, VirtualRows } from '../../../kit';
import { KnowledgeEmptyState } from '../KnowledgeEmptyState';
import type { Browser } from './browser';
import { EntryCard } from './libraryCards';
import { type Entry, keyOf, type Level } from './position';
import { useLevel } from './useBrowserState';

/**
 * Smallest width of a grid tile in pixels, also used for the grid of spaces so both line up alike.
 */
export const tileWidth = 132;
const gap = 8;

/** The folders and then the items of one level. Only visible rows are rendered. */
export function LevelContents({ browser, level }: { browser: Browser; level: Level }) {
  const { folders, sources, loading, reload } = useLevel(browser, level);
  // Tags each entry with its type, so folders and items can share one list while cards and keys
  // still tell them apart.
  const entries = useMemo(
    (): Entry[] => [
      ...(folders ?? []).map(folder => ({ type: 'folder' as const, folder })),
      ...(sources ?? []).map(source => ({ type: 'source' as const, source })),
    ],
    [folders, sources],
  );
  const inColumn = browser.mode === 'columns';
  if (loading) return <LoadingBlock height={inColumn ? 180 : 260} />;
  // One missing list is enough to count as a failure, so a partial level is not passed off as
  // complete. Two empty lists lead to the empty notice instead.
  if (!folders || !sources) return <LoadFailure compact onReload={reload} />;
  if (entries.length > 0) return <EntryRows browser={browser} level={level} entries={entries} />;
  if (inColumn) return <ColumnNote>暂无内容</ColumnNote>;
  return <KnowledgeEmptyState icon={<FolderIcon />} title="暂无内容" description="可以新建文件夹或资料。" minHeight="100%" />;
}

export function ColumnNote({ children }: { children: string }) {
  return <Box sx={{ py: 6, textAlign: 'center', color: uiColors.subtle }}>{children}</Box>;
}

interface RowsProps {
  browser: Browser;
  level: Level;
  entries: Entry[];
}

/**
 * A row is named after its first entry, which exists because rows are cut only from entries that
 * are there.
 */
const rowKey = (row: Entry[]) => keyOf(row[0]);

function EntryRows({ browser, level, entries }: RowsProps) {
  const [measure, { width }] = useElementSize();
  const { mode } = browser;
  // Adding one gap to the width offsets the missing gap after the last tile. At 560 px this gives
  // floor(568 / 140) = 4 tiles, which take 4 × 132 + 3 × 8 = 552 px. The minimum of one covers a
  // width of 0 and avoids dividing by zero below.
  const perRow = mode === 'grid' ? Math.max(1, Math.floor((width + gap) / (tileWidth + gap))) : 1;
  // Ten entries at four per row become rows of 4, 4 and 2. Memoizing keeps the row arrays
  // identical between renders, which Row's memo needs in order to skip work.
  const rows = useMemo(
    () => Array.from({ length: Math.ceil(entries.length / perRow) }, (_, row) => entries.slice(row * perRow, (row + 1) * perRow)),
    [entries, perRow],
  );
  // The key rebuilds the virtual list when the mode or the row length changes, since row heights
  // and row contents are then different.
  return (
    <Box ref={measure} sx={{ display: 'flex', flex: 1, minHeight: 0 }}>
      <VirtualRows
        key={`${mode}:${perRow}`}
        data-knowledge-level={level.title}
        items={rows}
        keyOf={rowKey}
        rowHeight={{ columns: 62, list: 56, grid: 156 }[mode]}
        gap={mode === 'columns' ? 2 : gap}
      >
        {row => <Row browser={browser} level={level} entries={row} perRow={perRow} />}
      </VirtualRows>
    </Box>
  );
}

/** Scrolling draws only the rows that come into sight. */
const Row = memo(function Row({ entries, perRow, ...place }: RowsProps & { perRow: number }) {
  return (
    <div style={{ display: 'grid', gap, gridTemplateColumns: `repeat(${perRow}, minmax(0, 1fr))` }}>
      {entries.map(entry => (
        <EntryCard key={keyOf(entry)} {...place} entry={entry} />
      ))}
    </div>
  );
});
