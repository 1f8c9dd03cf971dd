import TextField, { type TextFieldProps } from '@mui/material/TextField';
import type { BeijingMode } from '../format/beijingTime';
import { BeijingDateTimePicker } from './BeijingDateTimePicker';
import { changeRecord, type FieldChange, SearchableSelectField, type SearchableSelectFieldProps } from './SearchableSelectField';

type FieldProps = Omit<TextFieldProps, 'onChange' | 'variant'> & { onChange?(change: FieldChange): void };

const modes: Record<string, BeijingMode> = { date: 'date', month: 'month', time: 'time', 'datetime-local': 'datetime' };

/** The ordinary text field, except that dates and times are picked in Beijing time. */
export function DateTimeTextField({ onChange, ...props }: FieldProps) {
  const mode = props.select ? undefined : modes[props.type ?? ''];
  if (!mode) return <TextField {...(props as TextFieldProps)} onChange={onChange as TextFieldProps['onChange']} />;
  const inner = (props.slotProps?.htmlInput ?? {}) as Record<string, unknown>;
  const bound = (value: unknown) => (value === undefined || value === null ? undefined : String(value));
  return (
    <BeijingDateTimePicker
      mode={mode}
      timePrecision="minute"
      value={String(props.value ?? '')}
      onChange={value => onChange?.(changeRecord(props.name, value))}
      label={typeof props.label === 'string' ? props.label : undefined}
      ariaLabel={(inner['aria-label'] as string | undefined) ?? props.name}
      helperText={typeof props.helperText === 'string' ? props.helperText : undefined}
      min={bound(inner.min)}
      max={bound(inner.max)}
      required={props.required}
      disabled={props.disabled}
      error={props.error}
      placeholder={props.placeholder}
      fullWidth={props.fullWidth}
      size={props.size}
      style={props.sx}
    />
  );
}

/** One field for every input of a form: dates are picked, selects are searched, everything else is typed. */
export function UnifiedTextField({
  onCreateOption,
  createOptionLabel,
  ...props
}: FieldProps & Pick<SearchableSelectFieldProps, 'onCreateOption' | 'createOptionLabel'>) {
  if (!props.select) return <DateTimeTextField {...props} />;
  return (
    <SearchableSelectField
      {...(props as SearchableSelectFieldProps)}
      onCreateOption={onCreateOption}
      createOptionLabel={createOptionLabel}
    />
  );
}
