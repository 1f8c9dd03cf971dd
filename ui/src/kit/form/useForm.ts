import { useLayoutEffect, useRef, useState } from 'react';
import { isJson } from '../../../../common/looseValues';
import { isEqual } from '../data/isEqual';
import { type ChangeRecord, type FieldDefinition, type FormStore, isEmptyValue, type Problems } from './fields';

export interface FormRules<Form> {
  fields?: FieldDefinition<Form>[];
  problemsOf?(form: Form): Problems<Form>;
  /** The text of a problem is shown elsewhere: its field is only marked. */
  textElsewhere?: boolean;
}

/** All problems in reporting order: the fields' own rules first, then the form's. */
export function problemsIn<Form>(
  { fields = [], problemsOf }: FormRules<Form>,
  form: Form,
): (readonly [field: string, text: string, line?: string])[] {
  const own = fields
    .filter(field => field.shown?.(form) ?? true)
    .flatMap(field => {
      const empty = isEmptyValue(form[field.key]);
      if (typeof field.required === 'string' && empty) return [[field.key, field.required] as const];
      const broken = field.type === 'json' && !empty && !isJson(String(form[field.key]));
      return broken ? [[field.key, `${field.label}不是有效 JSON`] as const] : [];
    });
  return [...own, ...(problemsOf?.(form) ?? []).filter(problem => problem !== false)];
}

/** The values of a form with what its fields need: for dialogs and for forms on a page. */
export function useForm<Form extends object>(start: Form, rules: FormRules<Form> = {}): FormStore<Form> {
  const [state, setState] = useState({ start, values: start });
  // A key press can change a field and save before the next render.
  const latest = useRef(state);
  const write = (next: FormState<Form>) => {
    latest.current = next;
    setState(next);
  };
  return useFormStore(state, () => latest.current, write, rules);
}

/** A form over values that are kept elsewhere, such as a line of a document. */
export function useFormOver<Form extends object>(
  values: Form,
  onChange: (values: Form) => void,
  rules: FormRules<Form> = {},
): FormStore<Form> {
  const [start, setStart] = useState(values);
  const latest = useRef(values);
  useLayoutEffect(() => {
    latest.current = values;
  });
  const write = (next: FormState<Form>) => {
    latest.current = next.values;
    setStart(next.start);
    onChange(next.values);
  };
  return useFormStore({ start, values }, () => ({ start, values: latest.current }), write, rules);
}

interface FormState<Form> {
  start: Form;
  values: Form;
}

/** A form store over values that are kept elsewhere. `read` returns their current state. */
export function useFormStore<Form extends object>(
  state: FormState<Form>,
  read: () => FormState<Form>,
  write: (next: FormState<Form>) => void,
  rules: FormRules<Form>,
): FormStore<Form> {
  // Fields found invalid keep showing their error until they are valid.
  const [marked, setMarked] = useState<string[]>([]);
  const problems = marked.length ? problemsIn(rules, state.values) : [];
  const set: FormStore<Form>['set'] = change => {
    const { start, values } = read();
    write({ start, values: { ...values, ...(typeof change === 'function' ? change(values) : change) } });
  };

  return {
    start: state.start,
    values: state.values,
    changed: !isEqual(state.start, state.values),
    set,
    fillEmpty(values) {
      const current = read().values;
      const additions = Object.entries(values).filter(([key, value]) => isEmptyValue(current[key as keyof Form]) && !isEmptyValue(value));
      if (additions.length) set(Object.fromEntries(additions) as Partial<Form>);
    },
    reset(start = read().start, values = start) {
      setMarked([]);
      write({ start, values });
    },
    check(only) {
      const keys = problemsIn(rules, read().values).map(([key]) => key);
      setMarked(only ? keys.slice(0, 1) : keys);
      return !keys.length;
    },
    field(key) {
      const field = rules.fields?.find(definition => definition.key === key);
      const problem = marked.includes(key) ? problems.find(([place]) => place === key) : undefined;
      return {
        name: key,
        value: state.values[key],
        label: field?.label,
        placeholder: field?.placeholder,
        required: !!field?.required,
        error: !!problem,
        helperText: (!rules.textElsewhere && problem?.[1]) || field?.hint,
        onChange(next) {
          const value = (isChangeRecord(next) ? next.target.value : next) as Form[typeof key];
          const also = field?.also as ((value: Form[typeof key], form: Form) => Partial<Form>) | undefined;
          set({ [key]: value, ...also?.(value, { ...read().values, [key]: value }) } as Partial<Form>);
        },
      };
    },
  };
}

const isChangeRecord = (next: unknown): next is ChangeRecord<unknown> =>
  typeof next === 'object' &&
  next !== null &&
  'target' in next &&
  typeof next.target === 'object' &&
  next.target !== null &&
  'value' in next.target;
