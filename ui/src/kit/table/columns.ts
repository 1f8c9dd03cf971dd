import type { ReactNode } from 'react';

export interface Column<Row> {
  title: ReactNode;
  /** The field that is shown; an absent value is "-". */
  dataIndex?: keyof Row & string;
  cell?(row: Row, index: number): ReactNode;
  key?: string;
  width?: number;
  /** Right-align amounts; they then get digits of equal width. */
  align?: 'left' | 'center' | 'right';
  /** Stays in place while the table scrolls sideways. */
  fixed?: 'left' | 'right';
  /** Stops beside the pinned right edge instead of scrolling under it. One column at most; by default the row's status. */
  keptInSight?: boolean;
  /** One line, cut with an ellipsis. */
  ellipsis?: boolean;
  /** A click in its cells doesn't count as a row click. */
  keepsClicks?: boolean;
  /** An attribute on its cells. */
  marker?: `data-${string}`;
}

/** A column with all its row-independent properties resolved. */
export interface PlacedColumn<Row> extends Column<Row> {
  id: string;
  isAction: boolean;
  align: 'left' | 'center' | 'right';
  /** The status column: it sticks next to the pinned right edge instead of scrolling under it. */
  isStatus: boolean;
  /** Distance from the edge it is pinned to. */
  offset?: number;
}

const actionKeys = new Set(['action', 'actions', 'operation']);

/** In a tree the first column is left-aligned, so that the indentation shows the levels. */
export function placeColumns<Row>(
  columns: readonly Column<Row>[],
  tree: boolean,
  align: Column<Row>['align'] = 'left',
): PlacedColumn<Row>[] {
  const loose = columns.filter(column => !column.fixed);
  const status =
    loose.find(({ keptInSight }) => keptInSight) ??
    loose.find(({ key }) => key === 'status') ??
    loose.findLast(({ title }) => typeof title === 'string' && title.endsWith('状态'));
  const placed = columns.map((column, index): PlacedColumn<Row> => {
    const isLast = index === columns.length - 1;
    const isAction = column.fixed === 'right' || actionKeys.has(column.key ?? '') || (isLast && column.title === '操作');
    return {
      ...column,
      id: column.key ?? column.dataIndex ?? String(index),
      isAction,
      isStatus: column === status,
      align: tree && index === 0 ? 'left' : (column.align ?? (isAction ? 'right' : align)),
    };
  });
  pin(placed, 'left');
  pin([...placed].reverse(), 'right');
  return placed;
}

/** Computes the offsets of the columns pinned to one edge. */
function pin<Row>(fromEdge: PlacedColumn<Row>[], edge: 'left' | 'right'): void {
  let offset = 0;
  for (const column of fromEdge) {
    if (column.fixed !== edge) continue;
    column.offset = offset;
    offset += column.width ?? 0;
  }
}

/** The value of `data-fixed` on the cells of a column. */
export const pinOf = <Row>(column: PlacedColumn<Row>) => column.fixed ?? (column.isStatus ? 'status' : undefined);

export function cellOf<Row>(column: Column<Row>, row: Row, index: number): ReactNode {
  const content = column.cell ? column.cell(row, index) : column.dataIndex && row[column.dataIndex];
  return content === null || content === undefined || content === '' ? '-' : (content as ReactNode);
}
