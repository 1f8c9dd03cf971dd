import { type MouseEvent, memo, type ReactNode } from 'react';
import { activateOnEnterOrSpace } from '../input/activateOnEnterOrSpace';
import type { PlacedColumn } from './columns';
import { TableCells, TreeToggle } from './TableCells';
import { isSameLine, type Line } from './treeRows';

/** What all lines of a table share. The object is stable during scrolling, so rendered lines are not re-rendered. */
export interface LineLook<Row> {
  columns: PlacedColumn<Row>[];
  equalWidth: boolean;
  /** The columns are sized by their content. */
  sizedByContent: boolean;
  tree?: { collapsed: ReadonlySet<string>; toggle(key: string): void };
  onRowClick?(row: Row): void;
  underRow?(row: Row): ReactNode;
  dimmed?(row: Row): boolean;
}

interface TableLineProps<Row> {
  line: Line<Row>;
  look: LineLook<Row>;
  /** Its index among all rows, when only some are rendered. */
  position?: number;
}

function Drawn<Row>({ line, look, position }: TableLineProps<Row>) {
  const { row, key } = line;
  const { tree, onRowClick, underRow, dimmed } = look;
  const under = underRow?.(row);
  return (
    <>
      <tr
        data-row={key}
        data-dimmed={dimmed?.(row) ? '' : undefined}
        aria-rowindex={position === undefined ? undefined : position + 2}
        {...(onRowClick && {
          'data-clickable': '',
          tabIndex: 0,
          onClick: (event: MouseEvent<HTMLElement>) => isOwnClick(event) && onRowClick(row),
          onKeyDown: activateOnEnterOrSpace,
        })}
      >
        <TableCells
          look={look}
          line={line}
          lead={tree && <TreeToggle line={line} open={!tree.collapsed.has(key)} onToggle={() => tree.toggle(key)} />}
        />
      </tr>
      {under && (
        <tr data-under="">
          <td colSpan={look.columns.length}>{under}</td>
        </tr>
      )}
    </>
  );
}

export const TableLine = memo(
  Drawn,
  (before, after) => before.look === after.look && before.position === after.position && isSameLine(before.line, after.line),
) as typeof Drawn;

/** A click on a control inside the row, or in a dialog opened by a cell, doesn't count as a row click. */
function isOwnClick({ target, currentTarget }: MouseEvent<HTMLElement>): boolean {
  if (!(target instanceof Element) || !currentTarget.contains(target)) return false;
  const control = target.closest(
    'button, a, input, select, textarea, label, [role=button], [role=switch], [role=menuitem], [data-keeps-clicks]',
  );
  return control === null || !currentTarget.contains(control);
}
