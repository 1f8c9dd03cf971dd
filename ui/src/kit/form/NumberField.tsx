import TextField from '@mui/material/TextField';
import { type ReactNode, useState } from 'react';
import { isComposing } from '../input/keys';
import { fieldAttributes } from './fieldAttributes';
import type { FieldProps } from './fields';
import { unsettledMark } from './unsettled';

interface Limits {
  min?: number;
  max?: number;
  decimals?: number;
}

const wholeNumberText = /^[+-]?(\d{1,3}(,\d{3})+|\d*)(\.\d*)?$/;
const notANumber = '请输入有效的数字';

/** Parses a number as people type and paste it: with spaces, a leading ¥, thousands separators, full-width digits and "。". */
export function readNumber(typed: string): number | undefined {
  const text = typed
    .normalize('NFKC')
    .replace(/\s/g, '')
    .replaceAll('。', '.')
    .replace(/^([+-]?)¥/, '$1');
  return wholeNumberText.test(text) && /\d/.test(text) ? Number(text.replaceAll(',', '')) : undefined;
}

function within(value: number, { min = -Infinity, max = Infinity, decimals }: Limits): number {
  const shift = 10 ** (decimals ?? 0);
  const rounded =
    decimals === undefined ? value : (Math.sign(value) * Math.round(Number((Math.abs(value) * shift).toPrecision(15)))) / shift;
  return Math.min(max, Math.max(min, rounded));
}

/**
 * A number field. Text is left as typed until blur or Enter, when it is parsed and clamped to the limits. Text that is not a number stays
 * in the field, is marked invalid and blocks saving; the value is empty meanwhile. `keepText` allows other texts, such as a placeholder in
 * place of the number.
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
  /** The value at the time when the user left invalid text in the field. */
  const [left, setLeft] = useState<{ value: typeof value }>();
  if (left && left.value !== value) {
    setLeft(undefined);
    setTyped(undefined);
  }
  const unreadable = !!typed?.trim() && readNumber(typed) === undefined && keepText?.(typed.trim()) === undefined;
  const marked = unreadable && left !== undefined;
  const limits = { min, max, decimals };
  const report = (next: number | string | null) => {
    if (next !== value) onChange(next as never);
  };

  function type(text: string) {
    setTyped(text);
    setLeft(undefined);
    const number = readNumber(text);
    // Totals next to the field update while typing, but only with numbers that are within the limits.
    if (number === undefined) report(keepText?.(text.trim()) ?? null);
    else if (within(number, limits) === number) report(number);
  }
  function settle() {
    if (typed === undefined) return;
    if (unreadable) return setLeft({ value });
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
      error={error || marked}
      helperText={marked ? notANumber : helperText}
      placeholder={placeholder}
      value={typed ?? value ?? ''}
      onChange={event => type(event.target.value)}
      onBlur={settle}
      onKeyDown={event => event.key === 'Enter' && !isComposing(event) && settle()}
      slotProps={{
        inputLabel: { shrink: true },
        htmlInput: {
          inputMode: 'decimal',
          autoComplete: 'off',
          'aria-label': ariaLabel,
          ...unsettledMark(unreadable && `${label ?? ariaLabel ?? '这里'}不是有效的数字`),
        },
      }}
    />
  );
}
