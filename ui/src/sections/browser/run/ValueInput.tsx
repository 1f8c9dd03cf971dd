import { type ClipboardEvent, useState } from 'react';
import type { RunParamField } from '../../../../../common/skill/parameters';
import { textOf } from '../../../../../common/skill/values';
import { ChoiceInput, TextInput } from '../editor/fields';
import { isPathField, pathsOf, shownFileName, shownValue } from './runRows';

/** As high as a field with one line. */
const twoLines = { rows: 2, sx: { '& .MuiInputBase-root': { py: 0.5 }, '& textarea': { fontSize: 12, lineHeight: 1.25 } } };

interface ValueInputProps {
  field: RunParamField;
  value: unknown;
  onChange(value: string): void;
  label: string;
  /** In a table cell the label is only for screen readers, and the input is low. */
  inCell?: boolean;
  helperText?: string;
  disabled?: boolean;
  onPaste?(event: ClipboardEvent): void;
}

/** The control for one value of a run. Paths are chosen by a button beside it. */
export function ValueInput({ field, value, onChange, label, inCell, ...rest }: ValueInputProps) {
  // A field with one line would lose the line breaks of its value. It stays as it is while they are deleted.
  const [hasLines, setHasLines] = useState(field.multiline === true);
  if (!hasLines && field.type === 'string' && textOf(value).includes('\n')) setHasLines(true);
  const shared = { ...rest, ...(!inCell && { label, required: field.required }), onValueChange: onChange };
  if (field.type === 'boolean') return <ChoiceInput {...shared} aria-label={label} value={value} options={{ true: '是', false: '否' }} />;
  // Of a long path, the field would show only the beginning.
  const shown = field.type === 'file' ? pathsOf(value).map(shownFileName) : value;
  const htmlInput = {
    title: isPathField(field) || (hasLines && inCell) ? shownValue(value) : undefined,
    readOnly: isPathField(field),
    ...(inCell && { 'aria-label': label }),
    ...(field.type === 'number' && { inputMode: 'decimal' as const }),
  };
  const cellLines = textOf(value).includes('\n') ? twoLines : { rows: 1 };
  return (
    <TextInput
      {...shared}
      {...(field.secret
        ? { type: 'password', autoComplete: 'new-password' }
        : (hasLines || (field.type === 'json' && !inCell)) && { multiline: true, ...(inCell ? cellLines : { minRows: 3, maxRows: 12 }) })}
      value={shownValue(shown)}
      slotProps={{ htmlInput }}
    />
  );
}
