import Box from '@mui/material/Box';
import Chip from '@mui/material/Chip';
import Typography from '@mui/material/Typography';
import type { Picked } from './picked';

const maxChips = 50;

/** The chosen people as chips. Of a larger choice only the first are drawn, since thousands of chips would block every keystroke. */
export function PickedChips({ picked, disabled, onRemove }: { picked: Picked[]; disabled?: boolean; onRemove(id: string): void }) {
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
      {picked.slice(0, maxChips).map(({ id, name }) => (
        <Chip key={id} label={name} onDelete={disabled ? undefined : () => onRemove(id)} />
      ))}
      {picked.length > maxChips && (
        <Typography variant="caption" color="textSecondary">
          等 {picked.length} 人
        </Typography>
      )}
    </Box>
  );
}
