/*
 * Chooses the control for a form input from its `select` and `type` props, and lets the different
 * controls report in one shape. `UnifiedTextField` sends selects to the searchable field and the
 * rest to `DateTimeTextField`, which picks a number field, a Beijing time picker or a plain text
 * field. The number field and the picker report a bare value, which `changeRecord` wraps with the
 * field's name, so a page can read `target.name` and `target.value` whichever control is shown.
 */
import TextField, { type TextFieldProps } from '@mui/material/TextField';
import type { BeijingMode } from '../format/beijingTime';
import { BeijingDateTimePicker } from './BeijingDateTimePicker';
import { NumberTextField } from './NumberField';
import { changeRecord, type FieldChange, SearchableSelectField, type SearchableSelectFieldProps } from './SearchableSelectField';

type FieldProps = Omit<TextFieldProps, 'onChange' | 'variant'> & {
  onChange?(change: FieldChange): void;
  /** For type `number`: more decimals than this are refused. */
  maxDecimals?: number;
};

/**
 * Maps input types to picker modes; a type that is not listed here gets no picker.
 */
const modes: Record<string, BeijingMode> = { date: 'date', month: 'month', time: 'time', 'datetime-local': 'datetime' };

/** The ordinary text field, except that dates and times are picked in Beijing time, and numbers have the kit's field. */
export function DateTimeTextField({ onChange, maxDecimals, ...props }: FieldProps) {
  // `select` outranks `type`, here and in the number check below.
  const mode = props.select ? undefined : modes[props.type ?? ''];
  const inner = (props.slotProps?.htmlInput ?? {}) as Record<string, unknown>;
  // Labels and helper texts may be any node, but the number field and the picker are given only
  // strings; other content is left out.
  const text = (content: unknown) => (typeof content === 'string' ? content : undefined);
  if (props.type === 'number' && !props.select)
    return (
      <NumberTextField
        value={String(props.value ?? '')}
        onChange={value => onChange?.(changeRecord(props.name, value))}
        maxDecimals={maxDecimals}
        name={props.name}
        label={text(props.label)}
        aria-label={text(inner['aria-label'])}
        helperText={text(props.helperText)}
        required={props.required}
        disabled={props.disabled}
        error={props.error}
        placeholder={props.placeholder}
      />
    );
  // Here the browser's own change event goes to `onChange`, as it has the same `target.name` and
  // `target.value`.
  if (!mode) return <TextField {...(props as TextFieldProps)} onChange={onChange as TextFieldProps['onChange']} />;
  // Numeric limits become text, while a missing limit stays undefined instead of turning into the
  // text `null`.
  const bound = (value: unknown) => (value === undefined || value === null ? undefined : String(value));
  return (
    <BeijingDateTimePicker
      mode={mode}
      timePrecision="minute"
      value={String(props.value ?? '')}
      onChange={value => onChange?.(changeRecord(props.name, value))}
      label={text(props.label)}
      ariaLabel={text(inner['aria-label']) ?? props.name}
      helperText={text(props.helperText)}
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
  // The two creation props were taken out above, so they do not reach a field that is no select.
  if (!props.select) return <DateTimeTextField {...props} />;
  return (
    <SearchableSelectField
      {...(props as SearchableSelectFieldProps)}
      onCreateOption={onCreateOption}
      createOptionLabel={createOptionLabel}
    />
  );
}
