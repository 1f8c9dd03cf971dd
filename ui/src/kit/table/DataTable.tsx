import Box from '@mui/material/Box';
import type { Theme } from '@mui/material/styles';
import useMediaQuery from '@mui/material/useMediaQuery';
import { type MouseEvent, type ReactNode, useMemo, useRef, useState } from 'react';
import { ownId } from '../data';
import { activateOnEnterOrSpace, FilterBar, RowActions } from '../layout';
import { useScrolling } from '../layout/useScrolling';
import { type Command, CommandButton } from '../overlay/commands';
import { type Column, type PlacedColumn, placeColumns } from './columns';
import { type BodyProps, Empty, type EmptyTexts, FailureNotice, LedgerPager, LoadingArea, LoadingVeil, NoRows } from './LedgerBody';
import { OverflowMenuButton } from './OverflowMenuButton';
import { TableCells, TreeToggle } from './TableCells';
import { tableLook } from './tableLook';
import { flatLines, type Line, treeLines } from './treeRows';
import { useActionWidth } from './useActionWidth';
import { useVirtualLines } from './useVirtualLines';

interface PlainRows<Row> {
  rows: Row[];
  empty: EmptyTexts;
  loading?: boolean;
}

export type DataTableProps<Row> = (BodyProps<Row> | PlainRows<Row>) & {
  columns: Column<Row>[];
  /** What can be done with a row, in a column of its own at the right edge. */
  commands?(row: Row): Command[];
  commandsAs?: 'buttons' | 'menu';
  rowKey?: (keyof Row & string) | ((row: Row) => string);
  toolbar?: ReactNode;
  onRowClick?(row: Row): void;
  /** Lines below a row, such as its parts. */
  underRow?(row: Row): ReactNode;
  /** The row on narrow windows. */
  card?(row: Row): ReactNode;
  dimmed?(row: Row): boolean;
  /** Rows nest through their `children`. */
  treeData?: boolean;
  /** All columns as wide as each other, on one line each. */
  equalWidth?: boolean;
  /** Least width of the table, greatest height of the box that it scrolls in. */
  scroll?: { x?: number; y?: number };
  hideHeaderWhenEmpty?: boolean;
  /** Draws only the rows in sight; on by itself for long tables. */
  virtual?: boolean;
} & { [marker: `data-${string}`]: unknown };

const longTable = 200;

export function DataTable<Row>(props: DataTableProps<Row>) {
  const { columns, commands, commandsAs = 'buttons', rowKey, toolbar, onRowClick, underRow, card, dimmed } = props;
  const { treeData = false, equalWidth = false, scroll, hideHeaderWhenEmpty = false } = props;
  const ledger = 'ledger' in props ? props.ledger : undefined;
  const rows = 'ledger' in props ? props.ledger.rows : props.rows;
  const loading = 'ledger' in props ? props.ledger.loading : (props.loading ?? false);
  const replaced = 'ledger' in props && props.whileLoading === 'replace' && loading;

  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const lines = useMemo(() => {
    const keyOf = (row: Row, index: number) => keyOfRow(row, rowKey) || String(index);
    return treeData ? treeLines(rows, keyOf, collapsed) : flatLines(rows, keyOf);
  }, [rows, treeData, collapsed, typeof rowKey === 'string' ? rowKey : '']);

  const narrow = useMediaQuery((theme: Theme) => theme.breakpoints.down('md'));
  const asCards = card !== undefined && narrow;
  const box = useRef<HTMLDivElement>(null);
  const virtual = (props.virtual ?? lines.length > longTable) && !asCards;
  const inSight = useVirtualLines(lines, virtual, box);
  const { sideways, needsFocus } = useScrolling(box);

  const placed = placeColumns(commands ? [...columns, commandColumn(commands, commandsAs, columns)] : columns, treeData);
  const fixedLayout = equalWidth || virtual;
  const actionWidth = useActionWidth(box, fixedLayout);
  const spare = !fixedLayout && placed.length > 1 && placed[placed.length - 1].isAction;
  const isEmpty = lines.length === 0 || replaced;
  const span = placed.length + (spare ? 1 : 0);
  const toggle = (key: string) =>
    setCollapsed(now => {
      const next = new Set(now);
      if (!next.delete(key)) next.add(key);
      return next;
    });

  const drawLine = (line: Line<Row>, position: number) => {
    const { row, key } = line;
    const under = underRow?.(row);
    return [
      <tr
        key={key}
        data-row={key}
        data-dimmed={dimmed?.(row) ? '' : undefined}
        aria-rowindex={virtual ? position + 2 : undefined}
        {...(onRowClick && {
          'data-clickable': '',
          tabIndex: 0,
          onClick: (event: MouseEvent<HTMLElement>) => isOwnClick(event) && onRowClick(row),
          onKeyDown: activateOnEnterOrSpace,
        })}
      >
        <TableCells
          columns={placed}
          line={line}
          spare={spare}
          equalWidth={equalWidth}
          lead={treeData ? <TreeToggle line={line} open={!collapsed.has(key)} onToggle={() => toggle(key)} /> : undefined}
        />
      </tr>,
      under && (
        <tr key={`${key} under`} data-under="">
          <td colSpan={span}>{under}</td>
        </tr>
      ),
    ];
  };

  const markers = Object.fromEntries(Object.entries(props).filter(([name]) => name.startsWith('data-')));
  return (
    <Box {...markers} sx={{ minWidth: 0 }}>
      {toolbar && <FilterBar>{toolbar}</FilterBar>}
      {ledger && <FailureNotice ledger={ledger} />}
      <Box sx={{ position: 'relative' }}>
        {asCards && !isEmpty ? (
          <Box component="ul" sx={{ display: 'grid', gap: 1.5, m: 0, p: 0, listStyle: 'none' }}>
            {lines.map(({ row, key }) => (
              <li key={key}>{card(row)}</li>
            ))}
          </Box>
        ) : (
          <Box
            ref={box}
            data-table-box=""
            data-sideways={sideways ? '' : undefined}
            {...(needsFocus && { tabIndex: 0, role: 'group', 'aria-label': '表格' })}
            sx={[
              tableLook,
              { maxHeight: scroll?.y ?? (virtual ? 'max(320px, calc(100vh - 220px))' : undefined), minHeight: isEmpty ? 220 : 0 },
            ]}
          >
            <table
              data-nested={treeData ? '' : undefined}
              aria-busy={loading}
              aria-rowcount={virtual ? lines.length + 1 : undefined}
              style={{
                tableLayout: fixedLayout ? 'fixed' : undefined,
                minWidth: isEmpty ? undefined : (scroll?.x ?? (fixedLayout ? leastWidth(placed, actionWidth) : undefined)),
              }}
            >
              {!(hideHeaderWhenEmpty && isEmpty && !loading) && <TableHead columns={placed} spare={spare} actionWidth={actionWidth} />}
              {!isEmpty &&
                (virtual ? (
                  <>
                    {inSight.before > 0 && <Gap height={inSight.before} span={span} />}
                    {inSight.items.map(({ index, measure }) => (
                      <tbody key={lines[index].key} data-index={index} ref={measure}>
                        {drawLine(lines[index], index)}
                      </tbody>
                    ))}
                    {inSight.after > 0 && <Gap height={inSight.after} span={span} />}
                  </>
                ) : (
                  <tbody>{lines.map(drawLine)}</tbody>
                ))}
            </table>
            {isEmpty && (
              <Box sx={{ position: 'sticky', left: 0 }}>
                {'ledger' in props ? (
                  <NoRows ledger={props.ledger} empty={props.empty} />
                ) : loading ? (
                  <LoadingArea />
                ) : (
                  <Empty texts={props.empty} />
                )}
              </Box>
            )}
          </Box>
        )}
        {loading && !isEmpty && <LoadingVeil />}
      </Box>
      {'ledger' in props && <LedgerPager ledger={props.ledger} pager={props.pager} />}
    </Box>
  );
}

function TableHead<Row>({ columns, spare, actionWidth }: { columns: PlacedColumn<Row>[]; spare: boolean; actionWidth: number }) {
  return (
    <thead>
      <tr>
        {columns.map((column, index) => [
          spare && index === columns.length - 1 && <th key="spare" data-spare="" aria-hidden />,
          <th
            key={column.id}
            scope="col"
            data-fixed={column.fixed}
            style={{
              textAlign: column.align,
              width: column.width ?? (column.isAction ? actionWidth : undefined),
              minWidth: column.width,
              ...(column.fixed && { [column.fixed]: column.offset }),
            }}
          >
            {column.title}
          </th>,
        ])}
      </tr>
    </thead>
  );
}

/** Stands for the rows that are out of sight. */
function Gap({ height, span }: { height: number; span: number }) {
  return (
    <tbody aria-hidden>
      <tr>
        <td colSpan={span} style={{ height, padding: 0, border: 0 }} />
      </tr>
    </tbody>
  );
}

function commandColumn<Row>(commandsOf: (row: Row) => Command[], as: 'buttons' | 'menu', columns: Column<Row>[]): Column<Row> {
  const named = columns.find(column => column.dataIndex)?.dataIndex;
  const offered = (row: Row) => commandsOf(row).filter(command => !command.hidden);
  return {
    key: 'action',
    title: '操作',
    fixed: 'right',
    cell: row =>
      offered(row).length === 0 ? (
        ''
      ) : as === 'menu' ? (
        <OverflowMenuButton label={named ? String(row[named] ?? '') : ''} actions={offered(row)} />
      ) : (
        <RowActions>
          {offered(row).map(command => (
            <CommandButton key={command.label} command={command} />
          ))}
        </RowActions>
      ),
  };
}

function keyOfRow<Row>(row: Row, rowKey: (keyof Row & string) | ((row: Row) => string) | undefined): string {
  if (typeof rowKey === 'function') return rowKey(row);
  return rowKey ? String(row[rowKey] ?? '') : ownId(row);
}

const leastWidth = <Row,>(columns: PlacedColumn<Row>[], actionWidth: number) =>
  columns.reduce((sum, column) => sum + (column.width ?? (column.isAction ? actionWidth : 140)), 0);

/** A click on a control inside the row, or in a dialog that a cell has opened, is not one on the row. */
function isOwnClick({ target, currentTarget }: MouseEvent<HTMLElement>): boolean {
  if (!(target instanceof Element) || !currentTarget.contains(target)) return false;
  const control = target.closest('button, a, input, select, textarea, label, [role=button], [role=switch], [role=menuitem]');
  return control === null || !currentTarget.contains(control);
}
