/*
 * Provides a form dialog whose fields need just a name and a label, because they reach the form's
 * values through a React context. While mounted, a field registers its label and whether it is
 * required; FormModal uses this to check for empty fields and to name values that others have
 * changed. Input flows from a field through setField into the FormStore of FormDialog and back as
 * values and errors on the next render. On submission the caller's onOk gets the values, and its
 * result is turned into an Outcome that decides whether the dialog closes.
 */
import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react';
import {
  BeijingDateTimePicker,
  type Booking,
  Box,
  type Choice,
  type Command,
  FormDialog,
  type FormStore,
  MenuItem,
  type Outcome,
  type Problems,
  SearchSelect,
  sentenceOf,
  TextField,
  toast,
  UnifiedTextField,
  uiColors,
} from '../../kit';
import { CreatableSelect, type CreatableSelectProps } from './CreatableSelect';

type Values = Record<string, unknown>;

/** The values of a form and what its fields need to show and check them. */
interface FormModalStore {
  values: Values;
  setField(name: string, value: unknown): void;
  /** Sets only the fields that are still empty. */
  patchEmptyFields(values: Values): void;
  errors: Record<string, string | undefined>;
  requiredFields: ReadonlySet<string>;
  registerField(name: string, label: string, required: boolean): void;
}
/**
 * Stays undefined outside a FormModal, so that useFormModalContext can tell a misplaced field from
 * an empty form.
 */
const Context = createContext<FormModalStore | undefined>(undefined);

function useFormModalContext(): FormModalStore {
  const store = useContext(Context);
  if (!store) throw new Error('FormInput must be used within FormModal');
  return store;
}

interface FormModalProps {
  title: string;
  open: boolean;
  onCancel(): void;
  /** If it throws, the error is shown and the dialog stays open. */
  onOk: ((values: Values) => Promise<Outcome | void>) | Booking<Values>;
  initialValues?: Values;
  /** What is wrong besides empty required fields. */
  problemsOf?(values: Values): Problems<Values>;
  /** Reads a stored record again, which others may have changed since the dialog was opened. */
  read?(): Promise<Values>;
  actions?: Command[];
  maxWidth?: number;
  children: ReactNode;
}

/** A form whose fields find their values by name. */
export function FormModal({
  title,
  open,
  onCancel,
  onOk,
  initialValues = {},
  problemsOf,
  read,
  actions,
  maxWidth,
  children,
}: FormModalProps) {
  // Both collections are changed in place by the fields and cause no render of their own. They are
  // held in state so that they last as long as FormModal does, also while the dialog is closed.
  const [requiredFields] = useState(() => new Set<string>());
  const [labels] = useState(() => new Map<string, string>());
  // Must come after the hooks above, since React needs the same hooks in the same order on each
  // render, open or closed.
  if (!open) return null;

  // A Booking brings its own run. Below, it is passed on with its other members intact and only
  // run replaced by submit, so both kinds of onOk end in the same error handling.
  const send = typeof onOk === 'function' ? onOk : onOk.run;
  // Never rejects on a failing onOk: a thrown error becomes a failed Outcome, so the dialog stays
  // open with its values.
  async function submit(values: Values): Promise<Outcome> {
    try {
      const outcome = await send(values);
      // A handler that returns nothing has succeeded; only an explicit failed Outcome or an
      // exception keeps the dialog open.
      if (!outcome || outcome.ok) return { ok: true, value: undefined };
      // An outcome that is already reported, such as a submission the user called off, gets no
      // toast. Those shown here are marked as reported, so that the same text need not be shown
      // again.
      if (!outcome.reported) toast.error(outcome.error);
      return { ...outcome, reported: true };
    } catch (cause) {
      const error = sentenceOf(cause, '操作失败');
      toast.error(error);
      return { ok: false, error, reported: true, cause };
    }
  }
  // Built anew whenever the form renders, so the fields see its current values and errors, while
  // the two registries remain the same objects.
  const storeOf = (form: FormStore<Values>): FormModalStore => ({
    values: form.values,
    setField: (name, value) => form.set({ [name]: value }),
    patchEmptyFields: form.fillEmpty,
    errors: Object.fromEntries([...requiredFields].map(name => [name, form.field(name).helperText])),
    requiredFields,
    // Registering again under the same name replaces the earlier entry, so a field can turn from
    // required to optional and back.
    registerField(name, label, required) {
      labels.set(name, label);
      if (required) requiredFields.add(name);
      else requiredFields.delete(name);
    },
  });
  // The required names are read when problemsOf runs, not when this renders, so fields that
  // registered later are included. Their problems come before those of the caller.
  return (
    <FormDialog
      title={title}
      start={initialValues}
      stored={read && { read, labelOf: ([name]) => labels.get(name) }}
      onSubmit={typeof onOk === 'function' ? submit : { ...onOk, run: submit }}
      onClose={onCancel}
      problemsOf={values => [
        ...[...requiredFields].map((name): Problems<Values>[number] => isEmpty(values[name]) && [name, '此字段为必填']),
        ...(problemsOf?.(values) ?? []),
      ]}
      problemsAs="field"
      submitText="确定"
      busyText="确定"
      leftCommands={actions}
      width={maxWidth}
    >
      {form => (
        <Context value={storeOf(form)}>
          <Box sx={{ display: 'flex', flexDirection: 'column', gap: 2 }}>{children}</Box>
        </Context>
      )}
    </FormDialog>
  );
}

/**
 * Zero and false count as filled in, so a required amount of 0 passes; a string of blanks passes
 * as well.
 */
const isEmpty = (value: unknown) => value === undefined || value === null || value === '';
/**
 * Gives controls a string in any case: 0 becomes '0', while null and undefined become '' and keep
 * the input controlled.
 */
const textOf = (value: unknown) => (isEmpty(value) ? '' : String(value));

interface FieldProps {
  label: string;
  name: string;
  required?: boolean;
  placeholder?: string;
}

/**
 * Gets setField along with the value, so that one choice can fill in other fields, such as the
 * currency after an account type.
 */
type OnValueChange = (value: string, setField: FormModalStore['setField']) => void;

/**
 * Connects one field to the form: it registers the field and returns its value, its setters and
 * the error props for the control.
 */
function useField({ name, label, required = false }: FieldProps, onValueChange?: OnValueChange) {
  const { values, errors, setField, registerField } = useFormModalContext();
  // Has no dependency list on purpose of correctness: it runs after each render, so a changed
  // name, label or required flag is registered at once. As a layout effect it is done before the
  // browser paints.
  useLayoutEffect(() => {
    registerField(name, label, required);
    // A field that disappears must no longer be required, or an input that the user cannot see
    // would block the form. Its label stays known.
    return () => registerField(name, label, false);
  });
  const set = (value: unknown) => setField(name, value);
  return {
    value: values[name],
    set,
    // Stores the field's own value first, so whatever onValueChange sets afterwards prevails.
    choose(value: string) {
      set(value);
      onValueChange?.(value, setField);
    },
    problem: { error: !!errors[name], helperText: errors[name] },
  };
}

/**
 * The row is a label element, so a click on the text reaches the control. The asterisk is part of
 * that text, which is why several controls carry an aria-label with the plain label.
 */
function FieldRow({ label, required, children }: Pick<FieldProps, 'label' | 'required'> & { children: ReactNode }) {
  return (
    <Box
      component="label"
      sx={{ display: 'grid', gridTemplateColumns: { xs: '1fr', sm: '128px minmax(0, 1fr)' }, gap: { xs: 0.5, sm: 2 } }}
    >
      <Box component="span" sx={{ pt: { sm: 1 }, textAlign: { sm: 'right' } }}>
        {required && (
          <Box component="span" sx={{ color: 'error.main' }}>
            {'* '}
          </Box>
        )}
        {label}
      </Box>
      <Box sx={{ minWidth: 0 }}>{children}</Box>
    </Box>
  );
}

/**
 * Input types that are listed here get a date picker; others, such as number, find no mode and
 * become a text field.
 */
const pickerModes = { date: 'date', month: 'month', 'datetime-local': 'datetime' } as const;

/**
 * The picker gets a blank in place of the T of a stored time: '2025-03-05T10:30' is passed as
 * '2025-03-05 10:30'.
 */
export function FormInput({ label, name, required, placeholder, type = 'text' }: FieldProps & { type?: string }) {
  const { value, set, problem } = useField({ name, label, required });
  const mode = pickerModes[type as keyof typeof pickerModes];
  // With the label 日期 a date field asks 请选择日期, and with the label 金额 a number field asks 请输入金额.
  const hint = placeholder ?? `${mode ? '请选择' : '请输入'}${label}`;
  return (
    <FieldRow label={label} required={required}>
      {mode ? (
        <BeijingDateTimePicker
          name={name}
          mode={mode}
          timePrecision="minute"
          value={textOf(value).replace('T', ' ')}
          onChange={set}
          placeholder={hint}
          ariaLabel={label}
          fullWidth
          {...problem}
        />
      ) : (
        <UnifiedTextField
          name={name}
          type={type}
          // Every number in the books is an amount.
          maxDecimals={2}
          slotProps={{ htmlInput: { 'aria-label': label } }}
          value={textOf(value)}
          onChange={change => set(change.target.value)}
          placeholder={hint}
          fullWidth
          {...problem}
        />
      )}
    </FieldRow>
  );
}

type SelectProps = FieldProps & { options: Choice[]; onValueChange?: OnValueChange };

/**
 * The first item has an empty value, so a choice can be taken back, and displayEmpty shows its
 * text while nothing is chosen, in a subtler colour. The aria-labelledby is cleared so that
 * aria-label alone names the control.
 */
export function FormSelect({ label, name, required, placeholder = '请选择', options, onValueChange }: SelectProps) {
  const { value, choose, problem } = useField({ name, label, required }, onValueChange);
  return (
    <FieldRow label={label} required={required}>
      <TextField
        select
        fullWidth
        name={name}
        value={textOf(value)}
        onChange={event => choose(event.target.value)}
        sx={textOf(value) ? undefined : { '& .MuiSelect-select': { color: uiColors.subtle } }}
        slotProps={{ select: { displayEmpty: true, SelectDisplayProps: { 'aria-label': label, 'aria-labelledby': undefined } } }}
        {...problem}
      >
        <MenuItem value="">{placeholder}</MenuItem>
        {options.map(option => (
          <MenuItem key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </MenuItem>
        ))}
      </TextField>
    </FieldRow>
  );
}

/**
 * With freeSolo the typed text may itself become the value, and the hint says so; otherwise the
 * value comes from the options.
 */
export function FormAutocomplete({ label, name, required, options, freeSolo = false, placeholder }: SelectProps & { freeSolo?: boolean }) {
  const { value, set, problem } = useField({ name, label, required });
  const hint = placeholder ?? `${freeSolo ? '请选择或输入' : '请选择'}${label}`;
  return (
    <FieldRow label={label} required={required}>
      <SearchSelect
        name={name}
        value={textOf(value)}
        onChange={set}
        options={options}
        freeText={freeSolo}
        placeholder={hint}
        {...problem}
      />
    </FieldRow>
  );
}

/**
 * The options and the two creation props pass through unchanged in the rest object; the form
 * supplies name, value and errors.
 */
export function FormCreatableSelect({
  label,
  name,
  required,
  placeholder,
  onValueChange,
  ...select
}: SelectProps & Pick<CreatableSelectProps, 'onCreate' | 'createOptionLabel'>) {
  const { value, choose, problem } = useField({ name, label, required }, onValueChange);
  return (
    <FieldRow label={label} required={required}>
      <CreatableSelect
        {...select}
        name={name}
        value={textOf(value)}
        onChange={choose}
        placeholder={placeholder ?? `请选择或输入${label}`}
        {...problem}
      />
    </FieldRow>
  );
}
