/*
 * Wraps the kit's text field so that callers get the new text instead of an event and turn on
 * several lines by giving a row count.
 */
import { TextField } from '../../../kit';

interface TextInputProps {
  label: string;
  value: string;
  onChange(value: string): void;
  /** When set, the field is multi-line. */
  minRows?: number;
  required?: boolean;
  disabled?: boolean;
  placeholder?: string;
}

export function TextInput({ onChange, minRows, ...field }: TextInputProps) {
  // The field grows by up to ten rows before it scrolls: 2 becomes at most 12.
  const lines = minRows ? { multiline: true, minRows, maxRows: minRows + 10 } : {};
  return <TextField {...field} {...lines} onChange={event => onChange(event.target.value)} slotProps={{ inputLabel: { shrink: true } }} />;
}
