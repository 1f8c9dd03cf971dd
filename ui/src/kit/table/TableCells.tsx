/*
 * Builds the td elements of one table line and the toggle that opens or closes a tree row. What a
 * cell shows comes from cellOf, and how it is laid out is passed to the styles through data
 * attributes and a few inline properties. A lead, when given, shares the first cell with that
 * cell's content and is indented by the line's level.
 */
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import type { ReactNode } from 'react';
import { ChevronRightIcon } from '../icons';
import { cellOf, pinOf } from './columns';
import type { LineLook } from './TableLine';
import type { Line } from './treeRows';

/** The cells of one row; `lead` goes in the first one. */
export function TableCells<Row>({
  look: { columns, equalWidth, sizedByContent },
  line: { row, index, level },
  lead,
}: {
  look: Pick<LineLook<Row>, 'columns' | 'equalWidth' | 'sizedByContent'>;
  line: Line<Row>;
  /**
   * TableLine passes a toggle here only for trees. At level 2 it starts 32 pixels in.
   */
  lead?: ReactNode;
}) {
  return columns.map((column, position) => {
    const content = cellOf(column, row, index);
    // equalWidth cuts a column even without ellipsis. Action cells are exempt, or their buttons
    // could be clipped.
    const cut = !column.isAction && (column.ellipsis || equalWidth);
    // Such a cell is as wide as its text while there is room, and is shortened before the table has to scroll.
    const shrinks = cut && equalWidth && sizedByContent;
    // data-cut and data-shrinks exclude each other. The title shows the full text of a cut cell,
    // but only for strings, since other nodes can't become an attribute.
    return (
      <td
        key={column.id}
        {...(column.marker && { [column.marker]: '' })}
        data-fixed={pinOf(column)}
        data-keeps-clicks={column.keepsClicks ? '' : undefined}
        data-cut={cut && !shrinks ? '' : undefined}
        data-shrinks={shrinks ? '' : undefined}
        data-action={column.isAction ? '' : undefined}
        title={cut && typeof content === 'string' ? content : undefined}
        style={{
          textAlign: column.align,
          whiteSpace: column.isAction ? 'nowrap' : undefined,
          maxWidth: cut && !equalWidth ? 200 : undefined,
          ...(column.fixed && { [column.fixed]: column.offset }),
        }}
      >
        {lead && position === 0 ? (
          <div data-tree="" style={{ paddingLeft: level * 16 }}>
            {lead}
            <div data-content={sizedByContent ? '' : undefined}>{content}</div>
          </div>
        ) : shrinks || (sizedByContent && !cut && !column.isAction) ? (
          <div data-content="">{content}</div>
        ) : (
          content
        )}
      </td>
    );
  });
}

export function TreeToggle<Row>({ line, open, onToggle }: { line: Line<Row>; open: boolean; onToggle(): void }) {
  // A row without children gets an empty box as wide as the button, so its text lines up with
  // siblings that have one.
  if (!line.hasChildren) return <Box component="span" sx={{ width: 28, flexShrink: 0 }} />;
  return (
    <IconButton
      size="small"
      aria-label={open ? '收起' : '展开'}
      aria-expanded={open}
      onClick={onToggle}
      sx={{ width: 28, height: 28, flexShrink: 0 }}
    >
      <ChevronRightIcon sx={{ fontSize: 18, transform: open ? 'rotate(90deg)' : undefined }} />
    </IconButton>
  );
}
