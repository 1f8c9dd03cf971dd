import TextField from '@mui/material/TextField';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { isComposing } from '../input/keys';
import { useUnsavedEdits } from '../overlay/unsavedEdits';
import { fieldAttributes } from './fieldAttributes';
import type { FieldProps } from './fields';
import { selectOnEntry } from './selectOnEntry';
import { unsettledMark } from './unsettled';

interface NumberOptions {
  min?: number;
  max?: number;
  /** The number is rounded to this many decimals when the field is left. */
  decimals?: number;
  /** A number with more decimals is refused, not rounded: for amounts that are booked or paid. */
  maxDecimals?: number;
  autoFocus?: boolean;
}

const wholeNumberText = /^[+-]?(\d{1,3}(,\d{3})+|\d*)(\.\d*)?$/;
/**
 * Parses a number as people type and paste it: with spaces around it, invisible direction marks, a leading ¥, thousands separators,
 * full-width digits and "。". Several numbers, as from the cells of a sheet, aren't joined into one.
 */
export function readNumber(typed: string): number | undefined {
  const text = typed
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .replaceAll('。', '.');
  if (/[\d.]\s+[\d.]/.test(text)) return undefined;
  const plain = text.replace(/\s/g, '').replace(/^([+-]?)¥/, '$1');
  return wholeNumberText.test(plain) && /\d/.test(plain) ? Number(plain.replaceAll(',', '')) : undefined;
}

/** What is wrong with a typed text that is not empty, to follow the field's name in a sentence. */
function problemIn(typed: string, maxDecimals = Infinity): { atField: string; inMessage: string } | undefined {
  const number = readNumber(typed);
  if (number === undefined) return { atField: '请输入有效的数字', inMessage: '不是有效的数字' };
  if (maxDecimals === Infinity || Number(number.toFixed(maxDecimals)) === number) return undefined;
  const tooFine = maxDecimals ? `最多 ${maxDecimals} 位小数` : '只能是整数';
  return { atField: tooFine, inMessage: tooFine };
}

function within(value: number, { min = -Infinity, max = Infinity, decimals }: NumberOptions): number {
  const shift = 10 ** (decimals ?? 0);
  const rounded =
    decimals === undefined ? value : (Math.sign(value) * Math.round(Number((Math.abs(value) * shift).toPrecision(15)))) / shift;
  return Math.min(max, Math.max(min, rounded));
}

/**
 * A number field. Entering it selects its number. Text is left as typed until blur or Enter, when it is parsed and clamped to the limits.
 * Text that is not a number stays in the field, is marked invalid and blocks saving; the value is empty meanwhile. `keepText` allows other
 * texts, such as a placeholder in place of the number.
 */
export function NumberField(props: FieldProps<number | null> & NumberOptions): ReactNode;
export function NumberField<Text extends string>(
  props: FieldProps<number | Text | null> & NumberOptions & { keepText(typed: string): Text | undefined },
): ReactNode;
export function NumberField({
  value,
  onChange,
  min,
  max,
  decimals,
  maxDecimals,
  keepText,
  name,
  label,
  required,
  disabled,
  error,
  helperText,
  placeholder,
  autoFocus,
  ...rest
}: Omit<FieldProps<never>, 'value'> & NumberOptions & { value: number | string | null; keepText?(typed: string): string | undefined }) {
  const [typed, setTyped] = useState<string>();
  /** The value at the time when the user left invalid text in the field. */
  const [left, setLeft] = useState<{ value: typeof value }>();
  if (left && left.value !== value) {
    setLeft(undefined);
    setTyped(undefined);
  }
  const input = useRef<HTMLInputElement>(null);
  // A value that arrives in the entered field, such as an item's usual price, is replaced by what is typed next, not joined with it.
  useLayoutEffect(() => {
    if (typed === undefined && input.current === document.activeElement) input.current?.select();
  }, [value, typed]);
  const problem = typed?.trim() && keepText?.(typed.trim()) === undefined ? problemIn(typed, maxDecimals) : undefined;
  const marked = left && problem;
  // Such text is not in the form's values.
  useUnsavedEdits(!!problem);
  const limits = { min, max, decimals };
  const report = (next: number | string | null) => {
    if (next !== value) onChange(next as never);
  };

  function type(text: string) {
    setTyped(text);
    setLeft(undefined);
    const number = problemIn(text, maxDecimals) ? undefined : readNumber(text);
    // Totals next to the field update while typing, but only with numbers that are within the limits.
    if (number === undefined) report(keepText?.(text.trim()) ?? null);
    else if (within(number, limits) === number) report(number);
  }
  function settle() {
    if (typed === undefined) return;
    if (problem) return setLeft({ value });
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
      autoFocus={autoFocus}
      error={error || !!marked}
      helperText={marked?.atField ?? helperText}
      placeholder={placeholder}
      inputRef={input}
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
          ...selectOnEntry,
          ...unsettledMark(problem ? `${label ?? ariaLabel ?? '这里'}${problem.inMessage}` : false),
        },
      }}
    />
  );
}

/** A number field for a form that keeps its numbers as text. */
export function NumberTextField({ value, onChange, ...field }: FieldProps<string> & NumberOptions) {
  return (
    <NumberField
      {...field}
      value={value || null}
      keepText={nothing}
      onChange={(next: number | string | null) => {
        const text = String(next ?? '');
        if (text !== value) onChange(text);
      }}
    />
  );
}
const nothing = (): string | undefined => undefined;
