import { type Column, useMediaQuery } from '../../kit';

/**
 * For a table whose minimum width exceeds a laptop window. There each column is only as wide as its content and the spare width goes
 * to the last one that scrolls, so that the part out of sight is mostly empty.
 */
export function usePackedColumns<Row>(columns: Column<Row>[]): Column<Row>[] {
  const hasRoom = useMediaQuery(theme => theme.breakpoints.up('xl'));
  // The table pins a final status column to its right edge.
  const last = columns.findLast(({ title }) => title !== '状态');
  return hasRoom ? columns : columns.map(column => (column === last ? column : { width: 1, ...column }));
}
