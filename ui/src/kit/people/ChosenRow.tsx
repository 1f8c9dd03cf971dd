/*
 * Lays out a selected entry as avatar, name and optional second line; it holds no state, so after
 * `onRemove` the entry stays until the caller stops rendering it.
 */
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { CloseIcon } from '../icons';

/** One selected entry, with its remove button. */
export function ChosenRow({
  name,
  text,
  avatar,
  removeLabel = `移除${name}`,
  disabled,
  onRemove,
}: {
  name: string;
  text?: string;
  avatar: ReactNode;
  /**
   * Replaces the label built from `name`, for callers whose `name` is long: the department picker
   * shows a whole path but labels the button with the department's own name.
   */
  removeLabel?: string;
  disabled?: boolean;
  onRemove(): void;
}) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, py: 0.75 }}>
      {avatar}
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography noWrap title={name}>
          {name}
        </Typography>
        {text && (
          <Typography variant="caption" color="textSecondary" component="div" noWrap title={text}>
            {text}
          </Typography>
        )}
      </Box>
      <IconButton size="small" aria-label={removeLabel} disabled={disabled} onClick={onRemove}>
        <CloseIcon sx={{ fontSize: 16 }} />
      </IconButton>
    </Box>
  );
}
