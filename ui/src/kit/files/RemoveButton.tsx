/*
 * Draws a small round-the-clock-sized close button that reports a click to its owner and removes
 * nothing itself.
 */
import IconButton from '@mui/material/IconButton';
import { CloseIcon } from '../icons';
import { cleanTokens, uiColors } from '../layout';

/** Removes a file from a list. On a tile it sits over the upper right corner. */
export function RemoveButton({
  label,
  corner = false,
  disabled,
  onClick,
}: {
  /**
   * The button shows only an icon, so this is its whole name for screen readers.
   */
  label: string;
  corner?: boolean;
  disabled?: boolean;
  onClick(): void;
}) {
  return (
    <IconButton
      size="small"
      aria-label={label}
      disabled={disabled}
      onClick={onClick}
      sx={{ width: 24, height: 24, p: 0, flexShrink: 0, ...(corner && cornerStyle), '&:hover': { backgroundColor: uiColors.canvas } }}
    >
      <CloseIcon sx={{ fontSize: 14 }} />
    </IconButton>
  );
}

/**
 * The negative offsets push the button 8 of its 24 pixels beyond the tile, whose wrapper must be
 * positioned and must not clip it.
 */
const cornerStyle = {
  position: 'absolute',
  top: -8,
  right: -8,
  borderRadius: '50%',
  border: `1px solid ${cleanTokens.color.border}`,
  backgroundColor: uiColors.surface,
} as const;
