import TextField from '@mui/material/TextField';
import { type ReactNode, useState } from 'react';
import { fieldAttributes } from './fieldAttributes';
import type { FieldProps } from './fields';

interface Limits {
  min?: number;
  max?: number;
  decimals?: number;
}

/** Digits as people type them, also full-width and with thousands commas. */
function readNumber(typed: string): number | undefined {
  const text = typed.normalize('NFKC').replaceAll('。', '.').replaceAll(',', '').trim();
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined;
}

function within(value: number, { min = -Infinity, max = Infinity, decimals }: Limits): number {
  const shift = 10 ** (decimals ?? 0);
  const rounded =
    decimals === undefined ? value : (Math.sign(value) * Math.round(Number((Math.abs(value) * shift).toPrecision(15)))) / shift;
  return Math.min(max, Math.max(min, rounded));
}

/**
 * A number. What is typed stays as it is typed; on leaving and on Enter it is converted and brought within the limits.
 * `keepText` lets other texts through, such as a placeholder in place of the number.
 */
export function NumberField(props: FieldProps<number | null> & Limits): ReactNode;
export function NumberField<Text extends string>(
  props: FieldProps<number | Text | null> & Limits & { keepText(typed: string): Text | undefined },
): ReactNode;
export function NumberField({
  value,
  onChange,
  min,
  max,
  decimals,
  keepText,
  name,
  label,
  required,
  disabled,
  error,
  helperText,
  placeholder,
  ...rest
}: Omit<FieldProps<never>, 'value'> & Limits & { value: number | string | null; keepText?(typed: string): string | undefined }) {
  const [typed, setTyped] = useState<string>();
  const limits = { min, max, decimals };
  const report = (next: number | string | null) => {
    if (next !== value) onChange(next as never);
  };

  function type(text: string) {
    setTyped(text);
    const number = readNumber(text);
    // Sums beside the field follow while typing, but only with numbers that will stand.
    if (!text.trim()) report(null);
    else if (number !== undefined && within(number, limits) === number) report(number);
  }
  function settle() {
    if (typed === undefined) return;
    const number = readNumber(typed);
    const kept = keepText?.(typed.trim());
    setTyped(undefined);
    if (!typed.trim()) report(null);
    else if (kept !== undefined) report(kept);
    else if (number !== undefined) report(within(number, limits));
  }

  const { outer, ariaLabel } = fieldAttributes(rest);
  return (
    <TextField
      {...outer}
      fullWidth
      name={name}
      label={label}
      required={required}
      disabled={disabled}
      error={error}
      helperText={helperText}
      placeholder={placeholder}
      value={typed ?? value ?? ''}
      onChange={event => type(event.target.value)}
      onBlur={settle}
      onKeyDown={event => event.key === 'Enter' && !event.nativeEvent.isComposing && settle()}
      slotProps={{ inputLabel: { shrink: true }, htmlInput: { inputMode: 'decimal', autoComplete: 'off', 'aria-label': ariaLabel } }}
    />
  );
}
