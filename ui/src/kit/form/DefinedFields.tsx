/*
 * Renders a form from a list of definitions. Hidden fields are filtered out first, then the
 * remaining ones are laid out in a grid with a heading where a new section begins. For each field
 * the state held by the form store is merged with the definition, and the result goes to the
 * control that the definition's type selects. The values stay in the store; the controls report
 * changes through the `onChange` it supplies.
 */
import Box from '@mui/material/Box';
import FormControlLabel from '@mui/material/FormControlLabel';
import FormHelperText from '@mui/material/FormHelperText';
import Switch from '@mui/material/Switch';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { Fragment, type ReactNode } from 'react';
import { ImageUploadField } from '../files/ImageUploadField';
import { BeijingDateTimePicker } from './BeijingDateTimePicker';
import type { FieldDefinition, FieldProps, FieldType, FormStore } from './fields';
import { NumberField } from './NumberField';
import { PathField } from './PathField';
import { SearchSelect } from './SearchSelect';

/**
 * These types span the full row unless a definition sets `wide` itself. The element type admits
 * `undefined` so that `includes` accepts a definition without a type.
 */
const wideTypes: (FieldType | undefined)[] = ['long', 'json', 'images'];

/** The fields of a form as they are defined, in one or two columns. */
export function DefinedFields<Form>({
  form,
  fields,
  columns = 1,
}: {
  form: FormStore<Form>;
  fields: FieldDefinition<Form>[];
  /**
   * Applies from the `sm` breakpoint up; narrower screens get one column regardless.
   */
  columns?: 1 | 2;
}) {
  // A definition without `shown` counts as visible. Headings compare neighbours in this filtered
  // list, so hiding the first field of a section moves its heading to the next visible one.
  const shown = fields.filter(field => field.shown?.(form.values) ?? true);
  return (
    <Box
      sx={{
        display: 'grid',
        gridTemplateColumns: { xs: 'minmax(0, 1fr)', sm: `repeat(${columns}, minmax(0, 1fr))` },
        gap: 2.5,
        alignItems: 'start',
      }}
    >
      {shown.map((field, index) => (
        <Fragment key={field.key}>
          {field.section && field.section !== shown[index - 1]?.section && (
            <Typography component="h3" variant="body1" sx={{ gridColumn: '1 / -1', fontWeight: 600, mt: index ? 1 : 0, mb: -0.5 }}>
              {field.section}
              {field.sectionHint && (
                <Typography component="span" variant="caption" color="textSecondary" sx={{ ml: 1 }}>
                  {field.sectionHint}
                </Typography>
              )}
            </Typography>
          )}
          <Box sx={{ minWidth: 0, gridColumn: (field.wide ?? wideTypes.includes(field.type)) ? '1 / -1' : undefined }}>
            {controlFor(field, fieldOf(form, field))}
          </Box>
        </Fragment>
      ))}
    </Box>
  );
}

/** The form may have been created without these definitions, so apply their properties here. */
function fieldOf<Form>(form: FormStore<Form>, { key, label, placeholder, required, hint, disabled }: FieldDefinition<Form>) {
  const field = form.field(key);
  // The order matters: properties of the definition replace those from the store, even with
  // `undefined`. Helper text is the exception, where the store's own text wins and the hint fills
  // in when there is none.
  return { ...field, label, placeholder, disabled, required: !!required, helperText: field.helperText ?? hint };
}

function controlFor<Form>(field: FieldDefinition<Form>, props: ReturnType<FormStore<Form>['field']>): ReactNode {
  // A custom control takes precedence over the type and receives the merged props, including the
  // unconverted value.
  if (field.control) return (field.control as (field: unknown) => ReactNode)(props);
  const { value, ...rest } = props;
  // A definition's type determines the control, and with it the type of the field's value.
  const as = <Value,>() => ({ ...rest, value }) as unknown as FieldProps<Value>;
  // Null and undefined become an empty text, but 0 becomes `0`. The number, path, image and switch
  // controls use the raw value instead.
  const text = String(value ?? '');
  switch (field.type) {
    case 'number':
      return <NumberField {...as<number | null>()} min={field.min} maxDecimals={field.maxDecimals} />;
    case 'date':
    case 'month':
    case 'time':
    case 'datetime':
      return <BeijingDateTimePicker {...as<string>()} value={text} mode={field.type} timePrecision="minute" alwaysShrinkLabel />;
    case 'select':
      return <SearchSelect {...as<string>()} value={text} options={field.options ?? []} clearable={field.clearable} />;
    case 'file':
    case 'folder':
      return <PathField {...as<string>()} kind={field.type} />;
    case 'images':
      return <ImageUploadField {...as<string[]>()} label={field.label} category={field.category ?? 'images'} maxFiles={field.maxFiles} />;
    // The label sits beside the switch, so the helper text needs its own element below. A missing
    // value shows as off.
    case 'switch':
      return (
        <Box>
          <FormControlLabel
            disabled={props.disabled}
            label={props.label ?? ''}
            control={<Switch name={field.key} checked={!!value} onChange={(_, on) => as<boolean>().onChange(on)} />}
          />
          {props.helperText && <FormHelperText error={props.error}>{props.helperText}</FormHelperText>}
        </Box>
      );
    // Also takes definitions without a type. Long text and JSON grow from 3 to 12 rows and then
    // scroll.
    default: {
      const lines = field.type === 'long' || field.type === 'json';
      // `onChange` is separated because the text field emits an event while the form expects the
      // string. `look` still holds the raw value, which `value={text}` must follow in order to
      // override.
      const { onChange, ...look } = as<string>();
      return (
        <TextField
          {...look}
          fullWidth
          value={text}
          onChange={event => onChange(event.target.value)}
          multiline={lines}
          minRows={lines ? 3 : undefined}
          maxRows={lines ? 12 : undefined}
          slotProps={{
            inputLabel: { shrink: true },
            htmlInput: {
              maxLength: field.maxLength,
              ...(field.type === 'json' && { spellCheck: false, style: { fontFamily: 'monospace' } }),
            },
          }}
        />
      );
    }
  }
}
