/*
 * Narrows the Beijing picker to a single date: it fixes the mode, passes the bounds on as `min`
 * and `max`, and hands the other props through unchanged.
 */
import { BeijingDateTimePicker } from './BeijingDateTimePicker';

/** One date (2025-03-05) between optional bounds, both included. */
export function DateField({
  minDate,
  maxDate,
  ...field
}: {
  label?: string;
  value: string;
  onChange(value: string): void;
  placeholder?: string;
  size?: 'small' | 'medium';
  fullWidth?: boolean;
  minDate?: string;
  maxDate?: string;
  disabled?: boolean;
  required?: boolean;
  error?: boolean;
  helperText?: string;
}) {
  return <BeijingDateTimePicker {...field} mode="date" min={minDate} max={maxDate} />;
}
