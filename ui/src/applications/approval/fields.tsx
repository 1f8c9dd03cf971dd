// The small inputs that the designer, the flow settings and the leave editor share. `onChange` receives the value, not the event.
import { useState } from 'react';
import { Box, type Choice, FormControlLabel, isEqual, MenuItem, NumberField, NumberTextField, Switch, TextField } from '../../kit';

interface Common {
  /** The visible label. */
  label?: string;
  /** The accessible name of a field without a label. */
  name?: string;
  disabled?: boolean;
  helperText?: string;
  width?: number;
}

const sized = (width?: number) => (width ? { width, flexShrink: 0 } : { width: '100%' });

type TextInputProps = Common & {
  value: string;
  onChange(text: string): void;
  required?: boolean;
  autoFocus?: boolean;
  placeholder?: string;
  minRows?: number;
  /** Takes only a number. */
  decimal?: boolean;
};

export function TextInput({ name, width, decimal, onChange, ...field }: TextInputProps) {
  if (decimal)
    return (
      <Box sx={sized(width)}>
        <NumberTextField {...field} aria-label={name} onChange={onChange} />
      </Box>
    );
  return (
    <TextField
      {...field}
      multiline={field.minRows !== undefined}
      onChange={event => onChange(event.target.value)}
      slotProps={{ inputLabel: { shrink: true }, htmlInput: { 'aria-label': name } }}
      sx={sized(width)}
    />
  );
}

/** A list of texts in one field. The text stays as typed; the list holds its trimmed, non-empty entries. */
export function ListInput({
  value,
  onChange,
  separator,
  ...field
}: Omit<TextInputProps, 'value' | 'onChange'> & { value: string[]; onChange(list: string[]): void; separator: ',' | '\n' }) {
  const [typed, setTyped] = useState('');
  const entriesOf = (text: string) =>
    text
      .split(separator === ',' ? /[,，]/ : separator)
      .map(entry => entry.trim())
      .filter(Boolean);
  function type(text: string) {
    setTyped(text);
    onChange(entriesOf(text));
  }
  return <TextInput {...field} value={isEqual(entriesOf(typed), value) ? typed : value.join(separator)} onChange={type} />;
}

export function SelectInput<Value extends string>({
  name,
  width,
  options,
  onChange,
  ...field
}: Common & { value: Value; options: readonly Choice[]; onChange(value: Value): void }) {
  return (
    <TextField
      {...field}
      select
      onChange={event => onChange(event.target.value as Value)}
      slotProps={{ inputLabel: { shrink: true }, htmlInput: { 'aria-label': name } }}
      sx={sized(width)}
    >
      {options.map(option => (
        <MenuItem key={option.value} value={option.value} disabled={option.disabled}>
          {option.label}
        </MenuItem>
      ))}
    </TextField>
  );
}

/** A number from `min` up, whole unless `decimals` says otherwise. Smaller or invalid input becomes `min`. */
export function BoundedNumberInput({
  name,
  width,
  min = 1,
  decimals = 0,
  onChange,
  ...field
}: Common & { value: number; onChange(value: number): void; min?: number; max?: number; decimals?: number }) {
  return (
    <Box sx={sized(width)}>
      <NumberField
        {...field}
        aria-label={name}
        min={min}
        decimals={decimals}
        keepText={(typed: string) => (Number.isFinite(Number(typed.normalize('NFKC'))) ? undefined : 'no number')}
        onChange={next => onChange(typeof next === 'number' ? next : min)}
      />
    </Box>
  );
}

export function SwitchInput({ label, checked, onChange }: { label: string; checked: boolean; onChange(on: boolean): void }) {
  return (
    <FormControlLabel
      label={label}
      sx={{ m: 0, gap: 0.5 }}
      control={<Switch size="small" checked={checked} onChange={(_, on) => onChange(on)} />}
    />
  );
}
