import MenuItem from '@mui/material/MenuItem';
import TextField from '@mui/material/TextField';
import type { Choice } from '../form';

/** A filter above a list that takes effect immediately. */
export function ChoiceFilter<Value extends string>({
  label,
  labelled = false,
  value,
  options,
  onChange,
  width,
  ...markers
}: {
  label: string;
  /** Shows the label on the field; omit it if the options are self-explanatory. */
  labelled?: boolean;
  value: Value;
  options: readonly Choice[];
  onChange(value: Value): void;
  /** The minimum width; long names make it wider. */
  width?: number;
  [marker: `data-${string}`]: string;
}) {
  return (
    <TextField
      {...markers}
      select
      label={labelled ? label : undefined}
      value={value}
      onChange={event => onChange(event.target.value as Value)}
      slotProps={{
        inputLabel: { shrink: true },
        select: { displayEmpty: true },
        htmlInput: labelled ? undefined : { 'aria-label': label },
      }}
      sx={width ? { '&&.MuiFormControl-root': { width: 'auto', minWidth: width, maxWidth: 320 } } : undefined}
    >
      {options.map(option => (
        <MenuItem key={option.value} value={option.value}>
          {option.label}
        </MenuItem>
      ))}
    </TextField>
  );
}
