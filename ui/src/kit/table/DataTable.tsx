/*
 * Draws rows as a table, or as cards on narrow windows, whether they are passed directly or come
 * from a ledger with paging, loading and failures. The outer component turns rows into keyed lines
 * and chooses the view; the inner grid scrolls the lines and renders long tables virtually. Folded
 * branches are kept by key in the outer component, so they outlast new rows. Lines receive columns
 * and callbacks through one memoized object, whose identity has to stay the same for unchanged
 * rows to skip rendering.
 */
import Box from '@mui/material/Box';
import type { Theme } from '@mui/material/styles';
import useMediaQuery from '@mui/material/useMediaQuery';
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { ownId } from '../data';
import { FilterBar } from '../layout';
import { useScrolling } from '../layout/useScrolling';
import type { Command } from '../overlay/commands';
import { type Column, type PlacedColumn, pinOf, placeColumns } from './columns';
import {
  type BodyProps,
  Empty,
  type EmptyTexts,
  FailureNotice,
  LedgerPager,
  ListTop,
  LoadingArea,
  LoadingVeil,
  NoRows,
} from './LedgerBody';
import { OverflowMenuButton } from './OverflowMenuButton';
import { RowCommands } from './RowCommands';
import { TableBody, VirtualTableBody } from './TableBody';
import { type LineLook, TableLine } from './TableLine';
import { tableFrame, tableLook } from './tableLook';
import { flatLines, type Line, treeLines } from './treeRows';
import { useActionWidth } from './useActionWidth';
import { useTableRoom } from './useTableRoom';

/**
 * Rows without a ledger: the caller holds them all, so there is no pager and no failure notice.
 */
interface PlainRows<Row> {
  rows: Row[];
  empty: EmptyTexts;
  loading?: boolean;
}

/**
 * The two forms are told apart by whether the property `ledger` exists, not by its value. With
 * plain rows it must be left out; passing undefined would count as a ledger and fail on reading
 * its rows.
 */
export type DataTableProps<Row> = (BodyProps<Row> | PlainRows<Row>) & {
  columns: Column<Row>[];
  /** Accessible name. */
  label?: string;
  /** The default alignment of columns. */
  align?: Column<Row>['align'];
  /** Tighter spacing at normal window sizes, so that many columns fit without scrolling. */
  dense?: boolean;
  /** A row's actions, in their own column at the right edge. */
  commands?(row: Row): Command[];
  commandsAs?: 'buttons' | 'menu';
  commandsMarker?: Column<Row>['marker'];
  /**
   * The key has to be unique among all lines, in a tree across its levels too, since React keys
   * and folded branches rely on it. Without `rowKey`, `ownId` supplies it.
   */
  rowKey?: (keyof Row & string) | ((row: Row) => string);
  toolbar?: ReactNode;
  onRowClick?(row: Row): void;
  /** Lines below a row, such as its parts. */
  underRow?(row: Row): ReactNode;
  /** The row on narrow windows. */
  card?(row: Row): ReactNode;
  dimmed?(row: Row): boolean;
  /** Total rows, which stay visible below the rows. */
  summaryRows?: Row[];
  /** Rows nest through their `children`. */
  treeData?: boolean;
  /** The columns ignore their declared widths and share the table's by their content; every cell stays on one line. */
  equalWidth?: boolean;
  /** The table's minimum width, and the maximum height of its scroll container; with `none` the page scrolls instead. */
  scroll?: { x?: number; y?: number | 'none' };
  hideHeaderWhenEmpty?: boolean;
  /** Renders only the visible rows; enabled automatically for long tables. */
  virtual?: boolean;
} & { [marker: `data-${string}`]: unknown };

/**
 * A table becomes virtual with more lines than this: 200 are still rendered at once, 201 are not.
 */
const longTable = 200;
/** A long table stays virtual until a filter leaves fewer rows than this: rendering 200 rows at once would delay the next letter. */
const shortAgain = 50;

export function DataTable<Row>(props: DataTableProps<Row>) {
  const { rowKey, toolbar, card, treeData = false } = props;
  const ledger = 'ledger' in props ? props.ledger : undefined;
  const rows = 'ledger' in props ? props.ledger.rows : props.rows;
  const loading = 'ledger' in props ? props.ledger.loading : (props.loading ?? false);
  // With `replace`, the old rows disappear while a ledger loads; otherwise they stay under a veil.
  const replaced = 'ledger' in props && props.whileLoading === 'replace' && loading;

  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  // A `rowKey` function is left out of the dependencies, because one written inline is new on each
  // render and would rebuild all lines. A new function alone therefore has no effect until the
  // rows or the folding change. A row whose key is empty gets its index instead.
  const lines = useMemo(() => {
    const keyOf = (row: Row, index: number) => keyOfRow(row, rowKey) || String(index);
    return treeData ? treeLines(rows, keyOf, collapsed) : flatLines(rows, keyOf);
  }, [rows, treeData, collapsed, typeof rowKey === 'string' ? rowKey : '']);
  const toggle = (key: string) =>
    setCollapsed(now => {
      // Copied, since React notices a new state by its identity. `delete` returns false for a
      // missing key, so the next line opens a folded branch and folds an open one.
      const next = new Set(now);
      if (!next.delete(key)) next.add(key);
      return next;
    });

  const isEmpty = lines.length === 0 || replaced;
  // Matters only together with `card`. A list without lines goes through the grid on narrow
  // windows too, because the empty and loading states are its children.
  const narrow = useMediaQuery((theme: Theme) => theme.breakpoints.down('md'));
  const markers = Object.fromEntries(Object.entries(props).filter(([name]) => name.startsWith('data-')));
  return (
    <Box {...markers} sx={{ minWidth: 0 }}>
      {toolbar && <FilterBar>{toolbar}</FilterBar>}
      {ledger && <ListTop ledger={ledger} />}
      {ledger && <FailureNotice ledger={ledger} />}
      <Box sx={tableFrame}>
        {card && narrow && !isEmpty ? (
          <Box component="ul" sx={{ display: 'grid', gap: 1.5, m: 0, p: 0, listStyle: 'none' }}>
            {lines.map(({ row, key }) => (
              <li key={key}>{card(row)}</li>
            ))}
          </Box>
        ) : (
          <Grid table={props} lines={isEmpty ? [] : lines} loading={loading} tree={treeData ? { collapsed, toggle } : undefined}>
            {'ledger' in props ? (
              <NoRows ledger={props.ledger} empty={props.empty} loadingText={props.loadingText} />
            ) : loading ? (
              <LoadingArea />
            ) : (
              <Empty texts={props.empty} />
            )}
          </Grid>
        )}
        {loading && !isEmpty && <LoadingVeil />}
      </Box>
      {'ledger' in props && <LedgerPager ledger={props.ledger} pager={props.pager} pagerLook={props.pagerLook} />}
    </Box>
  );
}

/** The table in its scroll container; `children` are shown when there are no rows. */
function Grid<Row>({
  table,
  lines,
  loading,
  tree,
  children,
}: {
  table: DataTableProps<Row>;
  lines: Line<Row>[];
  loading: boolean;
  tree: LineLook<Row>['tree'];
  children: ReactNode;
}) {
  const { columns, commands, commandsAs = 'buttons', equalWidth = false, scroll, hideHeaderWhenEmpty = false } = table;
  const box = useRef<HTMLDivElement>(null);
  const { sideways, needsFocus } = useScrolling(box);
  const isEmpty = lines.length === 0;
  // Remembers the previous answer so that the limit can depend on it: 120 lines stay virtual after
  // 10,000 but are rendered at once in a table that starts with them. This keeps a table from
  // switching back and forth while a filter is typed.
  const [wasLong, setWasLong] = useState(false);
  const isLong = lines.length > (wasLong ? shortAgain : longTable);
  // React allows a component to set its own state while rendering and renders it again before its
  // children. This settles after one repetition, as more than 200 lines are also more than 50, and
  // at most 50 also at most 200.
  if (isLong !== wasLong) setWasLong(isLong);
  // An explicit `virtual` wins in both directions, so `false` renders even a long table in full.
  const virtual = table.virtual ?? isLong;
  // The table bodies call `measureActions` once rows are drawn, and the measured width comes back
  // to the head and the least width of the table.
  const [actionWidth, measureActions] = useActionWidth(box, virtual);
  useTableRoom(box, `${lines.length} ${lines[0]?.key} ${columns.length}`, scroll?.y !== undefined);
  // Undefined for plain rows, which are therefore scrolled to the top only when the table mounts.
  const page = 'ledger' in table ? table.ledger.page : undefined;
  // A page change scrolls to the first row.
  useEffect(() => void box.current?.scrollTo({ top: 0 }), [page]);

  const { align, commandsMarker, onRowClick, underRow, dimmed } = table;
  // Memoized, so that unchanged rows don't re-render while the screen passes the same columns and functions.
  const look = useMemo((): LineLook<Row> => {
    // Columns of equal width keep no width of their own, apart from pinned ones.
    const sized = equalWidth ? columns.map(column => (column.fixed ? column : { ...column, width: undefined })) : columns;
    const placed = placeColumns(
      commands ? [...sized, { ...commandColumn(commands, commandsAs, columns), marker: commandsMarker }] : sized,
      tree !== undefined,
      align,
    );
    // `tree` is a new object on each render, so the memo depends on its `collapsed` set instead. A
    // `toggle` kept from an earlier render still works, because it starts from the current set and
    // not from the one it was created with.
    return { columns: placed, equalWidth, sizedByContent: !virtual, tree, onRowClick, underRow, dimmed };
  }, [columns, commands, commandsAs, commandsMarker, align, equalWidth, virtual, tree?.collapsed, onRowClick, underRow, dimmed]);
  const { columns: placed } = look;
  // A virtual table has a fixed layout, which does not widen columns for their content, so the
  // least width is summed from the columns unless the caller gives one.
  const leastWidth = scroll?.x ?? (virtual ? widthOf(placed, actionWidth) : undefined);
  // Virtual rendering needs a container of limited height, or all rows would count as visible; a
  // height from the caller takes precedence.
  const greatestHeight = scroll?.y ?? (virtual ? 'max(320px, calc(100vh - 220px))' : undefined);
  // A virtual table announces its full length, as the document holds only part of it: 10,000 lines
  // and the head make 10,001. With summary rows, the body's last row is not the table's last. The
  // empty state sticks to the left edge, so it stays in view when a wide head is scrolled
  // sideways.
  return (
    <Box
      ref={box}
      data-table-box=""
      data-dense={table.dense ? '' : undefined}
      data-sideways={sideways ? '' : undefined}
      {...(needsFocus && { tabIndex: 0, role: 'group', 'aria-label': '表格' })}
      sx={[tableLook, { maxHeight: greatestHeight, minHeight: isEmpty ? 220 : 0 }]}
    >
      <table
        aria-label={table.label}
        data-nested={tree ? '' : undefined}
        aria-busy={loading}
        aria-rowcount={virtual ? lines.length + 1 : undefined}
        style={{ tableLayout: virtual ? 'fixed' : undefined, minWidth: isEmpty ? undefined : leastWidth }}
      >
        {!(hideHeaderWhenEmpty && isEmpty && !loading) && <TableHead columns={placed} actionWidth={actionWidth} />}
        {!isEmpty &&
          (virtual ? (
            <VirtualTableBody lines={lines} look={look} last={!table.summaryRows} onDrawn={measureActions} box={box} />
          ) : (
            <TableBody lines={lines} look={look} last={!table.summaryRows} onDrawn={measureActions} />
          ))}
        {!isEmpty && table.summaryRows && (
          <tbody data-summary="" data-last="">
            {flatLines(table.summaryRows, (_, index) => `summary ${index}`).map(line => (
              <TableLine key={line.key} line={line} look={look} />
            ))}
          </tbody>
        )}
      </table>
      {isEmpty && <Box sx={{ position: 'sticky', left: 0 }}>{children}</Box>}
    </Box>
  );
}

function TableHead<Row>({ columns, actionWidth }: { columns: PlacedColumn<Row>[]; actionWidth: number }) {
  // A declared width comes first, then the measured one for the action column; other columns get
  // none. The side a column is pinned to becomes the style's name, so an offset of 140 on the left
  // gives `left: 140`.
  return (
    <thead>
      <tr>
        {columns.map(column => (
          <th
            key={column.id}
            scope="col"
            data-fixed={pinOf(column)}
            style={{
              textAlign: column.align,
              width: column.width ?? (column.isAction ? actionWidth : undefined),
              minWidth: column.width,
              ...(column.fixed && { [column.fixed]: column.offset }),
            }}
          >
            {column.title}
          </th>
        ))}
      </tr>
    </thead>
  );
}

function commandColumn<Row>(commandsOf: (row: Row) => Command[], as: 'buttons' | 'menu', columns: Column<Row>[]): Column<Row> {
  // The first column that shows a property names the row in the label of its menu button; columns
  // with only a `cell` are passed over.
  const named = columns.find(column => column.dataIndex)?.dataIndex;
  // Runs twice when a cell with commands is drawn, so the caller's function must have no side
  // effects. Hidden commands are removed first, so a row that has no others gets neither a menu
  // button nor an empty group.
  const offered = (row: Row) => commandsOf(row).filter(command => !command.hidden);
  return {
    key: 'action',
    title: '操作',
    fixed: 'right',
    cell: row =>
      offered(row).length === 0 ? (
        false
      ) : as === 'menu' ? (
        <OverflowMenuButton label={named ? String(row[named] ?? '') : ''} actions={offered(row)} />
      ) : (
        <RowCommands commands={offered(row)} />
      ),
  };
}

/**
 * A missing value gives '' and not the text 'undefined', so that the caller can fall back to the
 * row's index.
 */
function keyOfRow<Row>(row: Row, rowKey: (keyof Row & string) | ((row: Row) => string) | undefined): string {
  if (typeof rowKey === 'function') return rowKey(row);
  return rowKey ? String(row[rowKey] ?? '') : ownId(row);
}

/**
 * A column without a width counts as 140: one of 140, one without and an action column measured at
 * 90 make 370.
 */
const widthOf = <Row,>(columns: PlacedColumn<Row>[], actionWidth: number) =>
  columns.reduce((sum, column) => sum + (column.width ?? (column.isAction ? actionWidth : 140)), 0);
