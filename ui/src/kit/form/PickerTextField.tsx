/*
 * Renders a text field that can't be typed in and calls `onOpen` on a click or an opening key. The
 * caller owns both the popup and the `open` flag, which comes back in to set the ARIA state, tint
 * the icon and silence the keys while the popup is shown.
 */
import type { SxProps, Theme } from '@mui/material/styles';
import TextField from '@mui/material/TextField';
import type { ReactNode, Ref } from 'react';
import { isComposing, sendsForm } from '../input/keys';
import { fieldAttributes } from './fieldAttributes';

/** A read-only field that opens something to choose from: with a click, Enter, Space or the arrow down. */
export function PickerTextField({
  ref,
  text,
  inputName,
  open,
  shrink,
  icon,
  onOpen,
  label,
  name,
  placeholder,
  disabled,
  required,
  error,
  helperText,
  size,
  fullWidth = true,
  popup = 'dialog',
  sx,
  ...rest
}: {
  /**
   * Lands on the box around the input, not on the whole field, so it leaves out the helper text
   * below.
   */
  ref?: Ref<HTMLDivElement>;
  text: string;
  inputName: string;
  open: boolean;
  /**
   * Raises the label even while `text` is empty; with a text it is raised anyway.
   */
  shrink?: boolean;
  icon: ReactNode;
  onOpen(): void;
  label?: string;
  name?: string;
  placeholder?: string;
  disabled?: boolean;
  required?: boolean;
  error?: boolean;
  helperText?: ReactNode;
  size?: 'small' | 'medium';
  fullWidth?: boolean;
  popup?: 'dialog' | 'tree';
  sx?: SxProps<Theme>;
}) {
  return (
    <TextField
      {...fieldAttributes(rest).outer}
      name={name}
      label={label}
      value={text}
      placeholder={placeholder}
      disabled={disabled}
      required={required}
      error={error}
      helperText={helperText}
      size={size}
      fullWidth={fullWidth}
      onClick={() => !disabled && onOpen()}
      onKeyDown={event => {
        // An Enter that ends an input-method composition or sends the form must not open the popup
        // as well.
        if (disabled || open || isComposing(event) || sendsForm(event) || !['Enter', ' ', 'ArrowDown'].includes(event.key)) return;
        // Otherwise Enter could submit the surrounding form, and Space or the arrow could scroll
        // the page.
        event.preventDefault();
        onOpen();
      }}
      slotProps={{
        inputLabel: shrink || text ? { shrink: true } : undefined,
        htmlInput: {
          readOnly: true,
          'aria-label': inputName,
          'aria-haspopup': popup,
          'aria-expanded': open,
          role: 'combobox',
          title: text || undefined,
          sx: { textOverflow: 'ellipsis' },
        },
        input: { ref, endAdornment: icon, sx: { '& svg': { color: open ? 'primary.main' : 'text.secondary', flexShrink: 0 } } },
      }}
      sx={[{ '& .MuiInputBase-root, & input': { cursor: disabled ? 'default' : 'pointer' } }, ...(Array.isArray(sx) ? sx : [sx])]}
    />
  );
}
