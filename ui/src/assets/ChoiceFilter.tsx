/*
 * Draws a select field from a list of choices and reports the picked value to the caller, which
 * holds it.
 */
import { type Choice, MenuItem, TextField } from '../kit';

/** A choice above a list that takes effect at once. */
export function ChoiceFilter<Value extends string>({
  label,
  value,
  options,
  onChange,
  ...markers
}: {
  /**
   * Read by assistive technology only; no visible label is drawn.
   */
  label: string;
  value: Value;
  options: Choice[];
  onChange(value: Value): void;
  /**
   * Data attributes are passed on to the text field unchanged.
   */
  [marker: `data-${string}`]: string;
}) {
  return (
    <TextField
      {...markers}
      select
      value={value}
      onChange={event => onChange(event.target.value as Value)}
      slotProps={{ htmlInput: { 'aria-label': label } }}
    >
      {options.map(option => (
        <MenuItem key={option.value} value={option.value}>
          {option.label}
        </MenuItem>
      ))}
    </TextField>
  );
}
