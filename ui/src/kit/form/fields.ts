import type { ReactNode } from 'react';

/** An entry of a select. `depth`, `hasChildren` and `parentValue` make a folding tree; parents come before their children. */
export interface Choice {
  value: string;
  label: string;
  searchText?: string;
  /** What identifies the option besides its label, such as the code that a scanner types. */
  names?: string[];
  depth?: number;
  hasChildren?: boolean;
  parentValue?: string;
  disabled?: boolean;
}

/** What some fields pass instead of the bare value, shaped like an input event. */
export interface ChangeRecord<Value> {
  target: { name: string; value: Value };
}

export interface FieldProps<Value> {
  value: Value;
  onChange(next: Value): void;
  name?: string;
  label?: string;
  required?: boolean;
  disabled?: boolean;
  error?: boolean;
  helperText?: string;
  placeholder?: string;
}

export type FieldType =
  'text' | 'long' | 'number' | 'date' | 'month' | 'time' | 'datetime' | 'select' | 'switch' | 'json' | 'file' | 'folder' | 'images';

/** One field of a form, as data. */
export type FieldDefinition<Form> = {
  [Key in keyof Form & string]: {
    key: Key;
    label: string;
    /** A string is the error shown when the field is empty; `true` only draws the required mark. */
    required?: boolean | string;
    hint?: string;
    placeholder?: string;
    /** For a number: a smaller one becomes this when the field is left. */
    min?: number;
    /** For a number: more decimals than this are refused. Amounts that are booked or paid have two. */
    maxDecimals?: number;
    /** How many characters a text may have. */
    maxLength?: number;
    /** Heading above the first field of each section. */
    section?: string;
    /** A few words beside that heading. */
    sectionHint?: string;
    /** Takes the whole row of a form in two columns. */
    wide?: boolean;
    /** Shown, but read-only. */
    disabled?: boolean;
    type?: FieldType;
    options?: Choice[];
    /** A select that is not required can be emptied, unless this is false. */
    clearable?: boolean;
    /** For images: where they are stored, and how many there may be. */
    category?: string;
    maxFiles?: number;
    shown?(form: Form): boolean;
    /** Other fields that change with this one. */
    also?(value: Form[Key], form: Form): Partial<Form>;
    control?(field: FieldProps<Form[Key]>): ReactNode;
  };
}[keyof Form & string];

/**
 * A form's problems, in the order in which they are reported; an empty field name means the whole form. In a document, `line` is the name
 * of the `ViewportDeferred` around the line.
 */
export type Problems<Form> = (false | readonly [field: (keyof Form & string) | '', text: string, line?: string])[];

export interface FormStore<Form> {
  /** The values without the user's changes. */
  start: Form;
  values: Form;
  changed: boolean;
  /** A function receives the current values, for use after an `await`. */
  set(change: Partial<Form> | ((now: Form) => Partial<Form>)): void;
  /** Sets values only for fields that are still empty. */
  fillEmpty(values: Partial<Form>): void;
  /** Starts again, with `values` as the user's changes. */
  reset(start?: Form, values?: Form): void;
  /** Returns true if the form is valid; otherwise marks the invalid fields, or with `first` only the first one. */
  check(only?: 'first'): boolean;
  field<Key extends keyof Form & string>(
    key: Key,
  ): Omit<FieldProps<Form[Key]>, 'onChange'> & { onChange(next: Form[Key] | ChangeRecord<Form[Key]>): void };
}

export const isEmptyValue = (value: unknown): boolean =>
  value === undefined || value === null || (typeof value === 'string' && !value.trim()) || (Array.isArray(value) && !value.length);
