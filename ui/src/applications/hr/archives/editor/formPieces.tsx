/*
 * Provides the layout blocks of the archive form and connects a group's fields to the form state.
 * `ArchiveGroupFields` joins the pieces: it reads each value as text from the payload, shows it in
 * an `ArchiveField` inside the grid, and sends each change back as a `field` action. Nothing here
 * holds state, so an input shows a change only once the payload has it. Errors are looked up by
 * field key alone, without the group.
 */
import type { ReactNode } from 'react';
import { Box, cleanTokens, DateTimeTextField, MenuItem, PersonnelSectionHeader, panelRadius, uiColors } from '../../../../kit';
import { type ArchiveGroup, type HrArchiveFieldDefinition, textOf } from '../model/archiveFields';
import type { ArchiveForm } from './useArchiveForm';

/**
 * Lets callers add `data-` attributes, which the section and the grid spread onto their root
 * element.
 */
type Markers = { [marker: `data-${string}`]: string | undefined };

/** A titled block of the form: bordered, or with a grey background when `shaded`. */
export function ArchiveFormSection({
  title,
  description,
  actions,
  shaded = false,
  children,
  ...markers
}: Markers & { title: string; description?: string; actions?: ReactNode; shaded?: boolean; children: ReactNode }) {
  // The caller's markers are spread after the built-in one, so a marker of the same name wins.
  return (
    <Box
      component="section"
      aria-label={title}
      {...{ [shaded ? 'data-employee-archive-form-group' : 'data-employee-archive-form-section']: '' }}
      {...markers}
      sx={{
        display: 'grid',
        gridTemplateColumns: 'minmax(0, 1fr)',
        alignContent: 'start',
        gap: 2,
        p: 2,
        borderRadius: panelRadius,
        ...(shaded ? { backgroundColor: cleanTokens.color.surfaceSubtle } : { border: `1px solid ${uiColors.border}` }),
      }}
    >
      <PersonnelSectionHeader title={title} description={description} actions={actions} />
      {children}
    </Box>
  );
}

/**
 * A bare `1fr` column doesn't get narrower than its content; the minimum of 0 lets it shrink, so a
 * long value can't push the grid wider than its section.
 */
export const equalColumns = (count: number) => `repeat(${count}, minmax(0, 1fr))`;

/** One column in narrow windows, two from `md`, and `wideColumns` from `xl`. */
export function ArchiveFieldGrid({ wideColumns = 3, children, ...markers }: Markers & { wideColumns?: number; children: ReactNode }) {
  return (
    <Box
      data-employee-archive-field-grid=""
      {...markers}
      sx={{
        display: 'grid',
        alignItems: 'start',
        gap: 2,
        gridTemplateColumns: { xs: equalColumns(1), md: equalColumns(2), xl: equalColumns(wideColumns) },
      }}
    >
      {children}
    </Box>
  );
}

/**
 * A field whose definition has `options` becomes a select, even if that list is empty. With
 * options a and b, a stored c gives the choices a, b and c, while an empty value adds none.
 */
export function ArchiveField({
  field: { label, type, required, options, multiline },
  value,
  error,
  disabled,
  isAmount = false,
  onChange,
}: {
  field: HrArchiveFieldDefinition;
  value: string;
  /**
   * The message is also the error flag: undefined or an empty text leaves the field unmarked.
   */
  error?: string;
  disabled?: boolean;
  isAmount?: boolean;
  onChange(value: string): void;
}) {
  // A stored value that is not among the options is shown as it is.
  const choices = options && (!value || options.some(option => option.value === value) ? options : [...options, { value, label: value }]);
  return (
    <DateTimeTextField
      fullWidth
      label={label}
      type={type}
      value={value}
      required={required}
      disabled={disabled}
      error={!!error}
      helperText={error}
      select={!!choices}
      multiline={multiline}
      rows={multiline ? 2 : undefined}
      maxDecimals={isAmount ? 2 : undefined}
      onChange={change => onChange(String(change.target.value))}
    >
      {choices?.map(option => (
        <MenuItem key={option.value} value={option.value}>
          {option.label}
        </MenuItem>
      ))}
    </DateTimeTextField>
  );
}

/** The fields of one group of the archive. They stay editable while an upload or a reading runs. */
export function ArchiveGroupFields({
  form,
  group,
  fields,
  wideColumns,
}: {
  form: ArchiveForm;
  group: ArchiveGroup;
  fields: HrArchiveFieldDefinition[];
  wideColumns?: number;
}) {
  // An undefined `wideColumns` falls back to the grid's default of 3. In the compensation group
  // each field is treated as an amount, which limits it to two decimals.
  return (
    <ArchiveFieldGrid wideColumns={wideColumns}>
      {fields.map(field => (
        <ArchiveField
          key={field.key}
          field={field}
          value={textOf(form.payload[group], field.key)}
          error={form.errors[field.key]}
          isAmount={group === 'compensation'}
          onChange={value => form.dispatch({ type: 'field', group, key: field.key, value })}
        />
      ))}
    </ArchiveFieldGrid>
  );
}
