/*
 * Draws a radio button as a chip: a real but invisible input sits in a label, and the `span` right
 * after it is styled by the input's state. Inside a `RadioGroup` the name, the checked state and
 * the change handler come from the group; props given here take precedence for the first two. The
 * `span` must stay the input's next sibling, or the `+ span` styles no longer match.
 */
import Box from '@mui/material/Box';
import { useRadioGroup } from '@mui/material/RadioGroup';
import type { ChangeEvent, ReactNode } from 'react';
import { brandColor, fontSizes, radii, uiColors } from '../layout';

/**
 * Invisible but still rendered: `display: none` would take away the focus and the arrow keys.
 */
const hidden = { position: 'absolute', width: 1, height: 1, m: '-1px', overflow: 'hidden', opacity: 0 } as const;

/** A radio control whose whole body is a chip; alone, or inside a `RadioGroup`. */
export function RadioChip({
  value,
  label,
  checked,
  disabled,
  name,
  onChange,
}: {
  value: string;
  label: ReactNode;
  checked?: boolean;
  disabled?: boolean;
  name?: string;
  onChange?(event: ChangeEvent<HTMLInputElement>): void;
}) {
  // Null outside a `RadioGroup`; then a chip without `checked` stays unchecked. The group's value
  // is compared as text, so a group value of 1 matches the chip `'1'`.
  const group = useRadioGroup();
  return (
    <Box component="label" sx={{ position: 'relative', display: 'inline-flex' }}>
      <Box
        component="input"
        type="radio"
        name={name ?? group?.name}
        value={value}
        checked={checked ?? (group ? String(group.value) === value : false)}
        disabled={disabled}
        onChange={(event: ChangeEvent<HTMLInputElement>) => {
          // Both handlers run, the chip's own before the group's.
          onChange?.(event);
          group?.onChange?.(event, value);
        }}
        sx={{
          ...hidden,
          '& + span': {
            display: 'inline-flex',
            alignItems: 'center',
            justifyContent: 'center',
            minWidth: 88,
            minHeight: 40,
            px: '20px',
            border: `1px solid ${uiColors.border}`,
            borderRadius: `${radii.control}px`,
            backgroundColor: uiColors.surface,
            color: uiColors.text,
            fontSize: fontSizes.body,
            cursor: 'pointer',
          },
          '& + span:hover': { backgroundColor: uiColors.canvas },
          '&:checked + span': { color: uiColors.surface, borderColor: brandColor.main, backgroundColor: brandColor.main },
          '&:checked + span:hover': { borderColor: brandColor.hover, backgroundColor: brandColor.hover },
          '&:focus-visible + span': { outline: `2px solid ${brandColor.main}`, outlineOffset: '2px' },
          '&:disabled + span': {
            color: uiColors.subtle,
            backgroundColor: uiColors.canvas,
            borderColor: uiColors.border,
            opacity: 0.6,
            cursor: 'default',
          },
        }}
      />
      <span>{label}</span>
    </Box>
  );
}
