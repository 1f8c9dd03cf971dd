import { type Column, useMediaQuery } from '../../kit';

/** The width that a 1280 px window leaves for a table beside its pinned columns. */
const visibleWidth = 660;

/**
 * For a table whose minimum width exceeds a laptop window. In such a window the columns share the visible width and the last scrolling
 * column takes the rest, so that the hidden part is mostly empty.
 */
export function usePackedColumns<Row>(columns: Column<Row>[]): Column<Row>[] {
  const hasRoom = useMediaQuery(theme => theme.breakpoints.up('xl'));
  // The table pins a final status column to its right edge.
  const last = columns.findLast(({ title }) => title !== '状态');
  const width = Math.floor(visibleWidth / columns.length);
  return hasRoom ? columns : columns.map(column => (column === last ? column : { width, ...column }));
}
