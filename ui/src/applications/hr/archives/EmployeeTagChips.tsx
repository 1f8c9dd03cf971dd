/*
 * Draws the tags of an employee as wrapping chips at most 120 pixels wide, with the description or
 * else the name as the title, and a dash when there are none.
 */
import type { HrEmployeeArchive } from '../../../../../common/api/hr';
import { Box, ToneChip } from '../../../kit';

export function EmployeeTagChips({ tags }: { tags: HrEmployeeArchive['tags'] }) {
  if (tags.length === 0) return '—';
  return (
    <Box component="span" sx={{ display: 'inline-flex', flexWrap: 'wrap', gap: 0.5 }}>
      {tags.map(({ id, name, description }) => (
        <ToneChip
          key={id}
          data-employee-archive-tag={id}
          label={name}
          title={description || name}
          tone="attention"
          sx={{ maxWidth: 120 }}
        />
      ))}
    </Box>
  );
}
