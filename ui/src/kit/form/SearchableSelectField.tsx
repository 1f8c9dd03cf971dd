import type { TextFieldProps } from '@mui/material/TextField';
import { Children, Fragment, isValidElement, type ReactNode, useRef } from 'react';
import type { ChangeRecord, Choice } from './fields';
import { SearchSelect } from './SearchSelect';

/** Any scalar; a stored number and the same text are the same choice. */
type SelectValue = string | number | boolean | null | undefined;
interface SelectOption {
  value: SelectValue;
  label: ReactNode;
  searchText: string;
  disabled: boolean;
}
export type FieldChange<Value = string> = ChangeRecord<Value> & { currentTarget: { name: string; value: Value } };

export const changeRecord = <Value,>(name: string | undefined, value: Value): FieldChange<Value> => {
  const target = { name: name ?? '', value };
  return { target, currentTarget: target };
};

export type SearchableSelectFieldProps = Omit<TextFieldProps, 'onChange' | 'value' | 'variant'> & {
  value?: SelectValue;
  // Declared as a method, so that a page may narrow the type of its options' values.
  onChange?(change: FieldChange): void;
  /** Creates a missing entry from its name and returns its value; it reports its own failures. */
  onCreateOption?(name: string): Promise<string | number | null | undefined>;
  createOptionLabel?(name: string): ReactNode;
};

const textOf = (value: SelectValue) => String(value ?? '');

/** A searchable select whose options are given as children, each with a `value`. */
export function SearchableSelectField({
  children,
  value,
  onChange,
  onCreateOption,
  createOptionLabel,
  name,
  label,
  required,
  disabled,
  error,
  helperText,
  placeholder,
  size,
  sx,
  ...rest
}: SearchableSelectFieldProps) {
  const options = collectSelectOptions(children);
  // A new entry is selected before the page lists it; this keeps its value's original type.
  const created = useRef<SelectValue>(undefined);
  const givenValue = (text: string) =>
    [...options.map(option => option.value), created.current].find(known => textOf(known) === text) ?? text;
  const choices: (Choice & { content: ReactNode })[] = options.map(option => ({
    value: textOf(option.value),
    label: option.searchText,
    disabled: option.disabled,
    content: option.label,
  }));
  const markers = Object.fromEntries(Object.entries(rest).filter(([key]) => key.startsWith('data-') || key === 'aria-label'));
  return (
    <SearchSelect
      {...markers}
      name={name}
      label={label as string}
      value={textOf(value)}
      options={choices}
      onChange={next => onChange?.(changeRecord(name, givenValue(next) as string))}
      onCreate={
        onCreateOption &&
        (async typed => {
          created.current = await onCreateOption(typed).catch(() => undefined);
          const made = textOf(created.current);
          return made ? { value: made, label: typed } : undefined;
        })
      }
      createOptionLabel={createOptionLabel}
      contentOf={option => (option as Partial<(typeof choices)[number]>).content ?? option.label}
      clearable={!options.length}
      required={required}
      disabled={disabled}
      error={error}
      helperText={helperText as string}
      placeholder={placeholder}
      size={size}
      sx={sx}
    />
  );
}

/** The options among some children, in document order, also inside fragments and other elements. */
export function collectSelectOptions(children: ReactNode): SelectOption[] {
  const found: SelectOption[] = [];
  Children.forEach(children, child => {
    if (!isValidElement<{ value?: SelectValue; disabled?: boolean; children?: ReactNode }>(child)) return;
    const { value, disabled, children: content } = child.props;
    if (child.type === Fragment || value === undefined) found.push(...collectSelectOptions(content));
    else found.push({ value, label: content, disabled: !!disabled, searchText: optionText(content).replace(/\s+/g, ' ').trim() });
  });
  return found;
}

function optionText(content: ReactNode): string {
  if (typeof content === 'string' || typeof content === 'number') return String(content);
  if (Array.isArray(content)) return content.map(optionText).join(' ');
  if (!isValidElement<{ children?: ReactNode; 'aria-hidden'?: boolean | 'true' | 'false' }>(content)) return '';
  const hidden = content.props['aria-hidden'];
  return hidden === true || hidden === 'true' ? '' : optionText(content.props.children);
}
