/*
 * Draws small chips in one neutral style. `StatusChip` keeps `color` from MUI's chip and uses it
 * for the icon alone; `Tag` translates colour names and passes its content on as the label.
 */
import Chip, { type ChipProps } from '@mui/material/Chip';
import type { ReactNode } from 'react';
import { chipTokens, radii, semanticTones, uiColors } from './tokens';

/** A neutral chip: only an error or warning icon is coloured. */
export function StatusChip({ color, sx, ...rest }: ChipProps) {
  const iconColor = color === 'error' || color === 'warning' ? semanticTones[color].main : uiColors.muted;
  // The caller's `sx` comes last, so it can override the neutral style.
  return (
    <Chip
      size="small"
      {...rest}
      sx={[
        {
          height: chipTokens.height,
          borderRadius: `${radii.control}px`,
          border: `1px solid ${uiColors.border}`,
          backgroundColor: uiColors.canvas,
          color: uiColors.muted,
          fontSize: chipTokens.fontSize,
          fontWeight: chipTokens.fontWeight,
          lineHeight: chipTokens.lineHeight,
          '& .MuiChip-icon': { color: iconColor },
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    />
  );
}

/**
 * The keys are also the type of `Tag`'s `color`, so a new entry here widens what callers may pass.
 */
const tagColors = { green: 'success', blue: 'info', orange: 'warning', red: 'error', default: 'default' } as const;

export function Tag({ color = 'default', children }: { color?: keyof typeof tagColors; children: ReactNode }) {
  return <StatusChip size="small" color={tagColors[color]} variant={color === 'default' ? 'outlined' : 'filled'} label={children} />;
}
