import { type ComponentProps, useRef, useState } from 'react';
import { textOf } from '../../../../../common/skill/values';
import {
  DeleteIcon,
  FormControlLabel,
  IconButton,
  InputAdornment,
  isComposing,
  Menu,
  MenuItem,
  Switch,
  TextField,
  Tooltip,
} from '../../../kit';
import { VariableIcon } from '../icons';
import { coerceNumberOrTemplate } from './dynamicValues';
import { variableLabel, type WorkflowVariable } from './stepContext';

type TextFieldProps = Omit<ComponentProps<typeof TextField>, 'value' | 'onChange' | 'variant'>;
interface TextInputProps extends TextFieldProps {
  /** Values other than strings are shown as JSON. */
  value: unknown;
  onValueChange?(text: string): void;
}

export function TextInput({ value, onValueChange, slotProps, ...field }: TextInputProps) {
  return (
    <TextField
      fullWidth
      autoComplete="off"
      {...field}
      value={textOf(value)}
      onChange={event => onValueChange?.(event.target.value)}
      slotProps={{ inputLabel: { shrink: true }, ...slotProps }}
    />
  );
}

/**
 * For fields whose stored value differs from what was typed: they show the typed text for as long as they have the focus. `onType` is
 * called on each change, `onLeave` with the final text.
 */
export function useTypedText(value: unknown, { onType, onLeave }: { onType?(text: string): void; onLeave?(text: string): void }) {
  const [typed, setTyped] = useState<string>();
  const leave = () => {
    if (typed !== undefined) onLeave?.(typed);
    setTyped(undefined);
  };
  return {
    value: typed ?? textOf(value),
    onValueChange(text: string) {
      setTyped(text);
      onType?.(text);
    },
    onBlur: leave,
    onKeyDown: (event: React.KeyboardEvent) => {
      if (event.key === 'Enter' && event.target instanceof HTMLInputElement && !isComposing(event)) leave();
    },
  };
}

/** Placeholder names are limited to Latin letters, digits, underscores and dots. */
const isInsertable = ({ name }: WorkflowVariable) => /^[\w.]+$/.test(name);

interface VariableTextFieldProps extends TextInputProps {
  variables: WorkflowVariable[];
  /** A chosen variable replaces the whole text. */
  replacesText?: boolean;
}

/** A text into which variables can be inserted. */
export function VariableTextField({ variables, replacesText, ...field }: VariableTextFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  /** Until the field has had the focus, its caret is before the text. */
  const hasCaret = useRef(false);
  const [menuAt, setMenuAt] = useState<HTMLElement>();
  const offered = variables.filter(isInsertable);

  function insert(name: string) {
    const text = replacesText ? '' : textOf(field.value);
    const caret = hasCaret.current ? input.current : null;
    const start = Math.min(text.length, caret?.selectionStart ?? text.length);
    const placeholder = `{{${name}}}`;
    field.onValueChange?.(text.slice(0, start) + placeholder + text.slice(caret?.selectionEnd ?? text.length));
    setMenuAt(undefined);
    requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.setSelectionRange(start + placeholder.length, start + placeholder.length);
    });
  }

  const endAdornment = (
    <InputAdornment position="end">
      <IconButton
        size="small"
        edge="end"
        title="插入动态值"
        aria-label="插入动态值"
        aria-haspopup="menu"
        disabled={offered.length === 0}
        onMouseDown={event => event.preventDefault()}
        onClick={event => setMenuAt(event.currentTarget)}
      >
        <VariableIcon fontSize="small" />
      </IconButton>
    </InputAdornment>
  );
  return (
    <>
      <TextInput
        {...field}
        inputRef={input}
        onFocus={() => {
          hasCaret.current = true;
        }}
        slotProps={{ ...field.slotProps, input: { endAdornment } }}
      />
      {menuAt && (
        <Menu open anchorEl={menuAt} onClose={() => setMenuAt(undefined)} slotProps={{ paper: { sx: { width: 300, maxHeight: 360 } } }}>
          {offered.map(variable => (
            <MenuItem key={variable.name} onClick={() => insert(variable.name)} sx={{ justifyContent: 'flex-start' }}>
              {variableLabel(variable)}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  );
}

interface NumberInputProps extends TextFieldProps {
  value: unknown;
  onValueChange(value: number | string): void;
  /** Stored when the text is not a number. */
  fallback?: number;
  min?: number;
  max?: number;
  whole?: boolean;
  /** When given, a placeholder may be used instead of a number. */
  variables?: WorkflowVariable[];
}

/** A number, or a placeholder for one. What is typed stays as it is until the field is left, and is then brought within the limits. */
export function NumberInput({ value, onValueChange, min = 0, max, fallback = min, whole, variables, ...field }: NumberInputProps) {
  function read(text: string) {
    const coerced = coerceNumberOrTemplate(text, fallback, min, max);
    if (typeof coerced === 'string') return variables ? coerced : fallback;
    return whole ? Math.trunc(coerced) : coerced;
  }
  const typing = useTypedText(value, {
    onType: text => String(read(text)) === text && onValueChange(read(text)),
    onLeave: text => onValueChange(read(text)),
  });
  const props = { ...field, ...typing, slotProps: { htmlInput: { inputMode: 'decimal' as const } } };
  return variables ? <VariableTextField {...props} variables={variables} replacesText /> : <TextInput {...props} />;
}

type Option<Value extends string> = { value: Value; label: string; disabled?: boolean };
interface ChoiceInputProps<Value extends string> extends TextFieldProps {
  value: unknown;
  /** Labels by value, or a list. */
  options: Record<Value, string> | Option<Value>[];
  onValueChange(value: Value): void;
}

/** A select. A stored value that it doesn't offer is shown as it is, and stays until another is chosen. */
export function ChoiceInput<Value extends string>({ value, options, onValueChange, ...field }: ChoiceInputProps<Value>) {
  const chosen = textOf(value);
  const offered: Option<string>[] = Array.isArray(options)
    ? options
    : Object.entries<string>(options).map(([value, label]) => ({ value, label }));
  const unknown = offered.some(option => option.value === chosen) ? [] : [{ value: chosen, label: chosen || '请选择', disabled: true }];
  return (
    <TextInput
      {...field}
      select
      value={chosen}
      onValueChange={next => onValueChange(next as Value)}
      slotProps={{ select: { displayEmpty: true } }}
    >
      {[...unknown, ...offered].map(option => (
        <MenuItem key={option.value} value={option.value} disabled={option.disabled} sx={{ justifyContent: 'flex-start' }}>
          {option.label}
        </MenuItem>
      ))}
    </TextInput>
  );
}

export const variableOptions = (variables: WorkflowVariable[]) =>
  variables.map(variable => ({ value: variable.name, label: variableLabel(variable) }));

export function Toggle({ label, checked, onValueChange }: { label: string; checked: boolean; onValueChange(checked: boolean): void }) {
  return (
    <FormControlLabel
      label={label}
      control={<Switch size="small" checked={checked} onChange={event => onValueChange(event.target.checked)} />}
      sx={{ m: 0, gap: 0.5, minHeight: 37, flexShrink: 0 }}
    />
  );
}

export function DeleteButton({ label, hint = label, ...button }: { label: string; hint?: string; disabled?: boolean; onClick(): void }) {
  return (
    <Tooltip title={hint}>
      <span aria-label={undefined}>
        <IconButton size="small" aria-label={label} {...button}>
          <DeleteIcon fontSize="small" />
        </IconButton>
      </span>
    </Tooltip>
  );
}
