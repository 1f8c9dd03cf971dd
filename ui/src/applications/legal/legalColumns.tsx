/*
 * Builds a table column that shows a row's status as a chip above the menu for changing it. The
 * caller's cell function translates a row into label, tone and next statuses, so the column works
 * for any row type.
 */
import { Box, type Choice, type Column, type Tone, ToneChip } from '../../kit';
import { LegalStatusMenu } from './LegalStatusMenu';

/** A status as a chip with the menu that changes it. */
export function statusColumn<Row>(
  title: string,
  cell: (row: Row) => { value: string; label: string; tone: Tone; next: Choice[]; menuLabel: string },
  onChange: (row: Row, status: string) => Promise<void>,
): Column<Row> {
  return {
    key: 'status',
    title,
    align: 'center',
    // The menu knows only the status, so the row is added here before onChange is called.
    cell: row => {
      const { value, label, tone, next, menuLabel } = cell(row);
      return (
        <Box sx={{ display: 'flex', flexDirection: 'column', alignItems: 'center', gap: 0.25 }}>
          <ToneChip label={label || '-'} tone={tone} />
          <LegalStatusMenu value={value} options={next} label={menuLabel} onChange={status => onChange(row, status)} />
        </Box>
      );
    },
  };
}
