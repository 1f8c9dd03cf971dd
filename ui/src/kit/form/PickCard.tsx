/*
 * Makes a whole box act as one button, checkbox or radio: it takes the focus, calls `onPick` on a
 * click and draws its look from `chosen` and `disabled`. It holds no state, so a pick shows only
 * after the parent passes a new `chosen`.
 */
import Box from '@mui/material/Box';
import type { ReactNode } from 'react';
import { activateOnEnterOrSpace } from '../input/activateOnEnterOrSpace';
import { cleanTokens, radii, uiColors } from '../layout';

/** A card that is chosen as a whole. */
export function PickCard({
  chosen,
  onPick,
  role = 'button',
  disabled = false,
  sx,
  children,
  ...rest
}: {
  chosen: boolean;
  /**
   * Also called for a card that is already chosen; whether that clears it is up to the parent.
   */
  onPick(): void;
  /**
   * `button` announces `chosen` as `aria-pressed`, the other two as `aria-checked`.
   */
  role?: 'button' | 'checkbox' | 'radio';
  disabled?: boolean;
  /** Extra styles, applied after the card's own. */
  sx?: object;
  children: ReactNode;
}) {
  return (
    <Box
      {...rest}
      role={role}
      {...(role === 'button' ? { 'aria-pressed': chosen } : { 'aria-checked': chosen })}
      aria-disabled={disabled}
      tabIndex={disabled ? -1 : 0}
      onClick={() => !disabled && onPick()}
      onKeyDown={activateOnEnterOrSpace}
      sx={{
        p: 1.5,
        border: `1px solid ${chosen ? 'var(--qwui-action)' : uiColors.border}`,
        borderRadius: `${radii.panel}px`,
        backgroundColor: chosen ? cleanTokens.color.brandSoft : cleanTokens.color.surface,
        cursor: disabled ? 'not-allowed' : 'pointer',
        opacity: disabled ? 0.6 : 1,
        transition: 'border-color 120ms',
        '&:hover': { borderColor: disabled || chosen ? undefined : cleanTokens.color.borderStrong },
        ...sx,
      }}
    >
      {children}
    </Box>
  );
}
