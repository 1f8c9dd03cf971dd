/*
 * Lets a form edit a list of lines, such as those of an order. Each line carries a client-side
 * key, and rendering, changes and removal all go by that key and not by position. `linesOf` writes
 * the changes into the form store, `FormLines` draws the rows from its values, and `withinOpen`
 * reconciles typed quantities with newly loaded ones.
 */
import type { ReactNode } from 'react';
import { type Decimal, exceeds } from '../../../../../common/decimal';
import { AddIcon, Box, Button, DeleteIcon, type FormStore, IconButton, Tooltip } from '../../../kit';
import { LinesInSight } from './LinesInSight';

export type Keyed<Line> = Line & { key: string };
/**
 * The key is written last, so a copied line gets a new one and can't clash with its source.
 */
export const keyed = <Line,>(line: Line): Keyed<Line> => ({ ...line, key: crypto.randomUUID() });

/** Changes the lines that a form keeps in its field `lines`. */
export function linesOf<Form extends { lines: Keyed<object>[] }>(form: FormStore<Form>) {
  type Line = Form['lines'][number];
  // Works on the lines the store holds at that moment, so successive changes build on each other.
  // Only `lines` is returned, leaving the other fields alone.
  const set = (next: (lines: Line[]) => Line[]) => form.set(({ lines }) => ({ lines: next(lines) }) as Partial<Form>);
  return {
    add: (line: Line) => set(lines => [...lines, line]),
    // Other lines keep their identity, and an unknown key changes nothing.
    change: (key: string, part: Partial<Line>) => set(lines => lines.map(line => (line.key === key ? { ...line, ...part } : line))),
    remove: (key: string) => set(lines => lines.filter(line => line.key !== key)),
  };
}

/**
 * For `followsStart` of a `FormDialog`: once a line's quantity is no longer open, because it was booked although the response was lost or
 * by a colleague, the newly proposed one takes its place.
 */
export const withinOpen =
  <Quantity extends string, Open extends string>(quantity: Quantity, open: Open) =>
  <Form extends { lines: Keyed<Record<Quantity, number | null> & Record<Open, Decimal>>[] }>(
    typed: Form,
    before: Form,
    start: Form,
  ): Form => {
    // Matched by key, because the three forms may hold different lines or another order.
    const lineIn = (form: Form, key: string) => form.lines.find(line => line.key === key);
    const lines = typed.lines.map(line => {
      const old = lineIn(before, line.key);
      // Only a quantity that fitted before and no longer fits is replaced. If 5 was typed with 5
      // open and now 2 are open, the new proposal is used. If 8 was typed with 5 open, it was
      // already too much and stays for the user to correct. A line without an earlier state stays
      // too.
      const isTaken = exceeds(line[quantity], line[open]) && old && !exceeds(old[quantity], old[open]);
      return isTaken ? { ...line, [quantity]: lineIn(start, line.key)?.[quantity] } : line;
    });
    return { ...typed, lines };
  };

/** The lines of an order, one row of fields each; the last one can't be deleted. */
export function FormLines<Form extends { lines: Keyed<object>[] }>({
  form,
  blank,
  columns,
  children,
}: {
  form: FormStore<Form>;
  blank(): Form['lines'][number];
  /** The widths of the fields, as grid columns. */
  columns: string;
  /**
   * Draws the inputs of one line. `change` takes only the altered fields, and `number` counts from
   * 1.
   */
  children(line: Form['lines'][number], change: (part: Partial<Form['lines'][number]>) => void, number: number): ReactNode;
}) {
  const { lines } = form.values;
  const { add, change, remove } = linesOf(form);
  return (
    <Box sx={{ display: 'grid', gap: 2, pt: 1 }}>
      <LinesInSight height={38}>
        {lines.map((line, index) => (
          <FormLine
            key={line.key}
            line={line}
            number={index + 1}
            columns={columns}
            draw={children}
            onChange={part => change(line.key, part)}
            onRemove={lines.length > 1 ? () => remove(line.key) : undefined}
          />
        ))}
      </LinesInSight>
      <Button variant="text" startIcon={<AddIcon />} onClick={() => add(blank())} sx={{ justifySelf: 'start' }}>
        添加明细
      </Button>
    </Box>
  );
}

/**
 * Knows nothing of the form: it gets its line and callbacks from `FormLines`. Small screens use
 * two equal columns and ignore `columns`; wider ones append a column for the delete button.
 */
function FormLine<Line>({
  line,
  number,
  columns,
  draw,
  onChange,
  onRemove,
}: {
  line: Line;
  number: number;
  columns: string;
  draw(line: Line, change: (part: Partial<Line>) => void, number: number): ReactNode;
  onChange(part: Partial<Line>): void;
  /**
   * Absent for the only line, which disables the button.
   */
  onRemove?(): void;
}) {
  // The span gives the tooltip an element to listen on, since a disabled button fires no pointer
  // events.
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: { xs: '1fr 1fr', sm: `${columns} auto` }, gap: 1, alignItems: 'end' }}>
      {draw(line, onChange, number)}
      <Tooltip title="删除明细">
        <span>
          <IconButton aria-label="删除明细" disabled={!onRemove} onClick={onRemove}>
            <DeleteIcon fontSize="small" />
          </IconButton>
        </span>
      </Tooltip>
    </Box>
  );
}
