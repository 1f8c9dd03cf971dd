import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { type FormEvent, type KeyboardEvent, type ReactNode, useCallback, useEffect, useId, useRef, useState } from 'react';
import type { Outcome } from '../data/outcome';
import type { Booking } from '../data/useBooking';
import { DefinedFields } from '../form/DefinedFields';
import type { FieldDefinition, FormStore, Problems } from '../form/fields';
import { goToNextField } from '../form/nextField';
import { stopAtUnsettled } from '../form/unsettled';
import { type FollowStart, useFollowedStart } from '../form/useFollowedStart';
import { type FormRules, problemsIn, useForm } from '../form/useForm';
import { isComposing, sendsForm } from '../input/keys';
import { Spinner, toast } from '../layout';
import { type Command, CommandButton } from './commands';
import { OverlayFrame, type OverlayProps } from './OverlayFrame';
import type { Question } from './questions';
import { type StoredRecord, textsOfFields } from './storedRecord';
import { tryAction } from './tryAction';
import { useStoredForm } from './useStoredForm';

/** The result for an `onSubmit` that leads to another step: the dialog stays open and nothing is reported. */
export const stayOpen: Outcome = { ok: false, error: '', reported: true, cause: undefined };

export type FormDialogProps<Form extends object> = OverlayProps & {
  start: Form;
  onSubmit: ((form: Form) => Promise<Outcome>) | Booking<Form>;
  /**
   * `start` holds figures of a record, such as what is still to be paid: new ones replace the old below what the user has typed. A function
   * also adapts what was typed, for example a quantity that is no longer open. A booking's dialog always does.
   */
  followsStart?: boolean | FollowStart<Form>;
  /** After a successful save the dialog stays open, with the saved values as its unchanged state. */
  openAfterSave?: boolean;
  /** A record that others may be editing too: a save then keeps their changes. */
  stored?: StoredRecord<Form>;
  fields?: FieldDefinition<Form>[];
  columns?: 1 | 2;
  children?(form: FormStore<Form>): ReactNode;
  problemsOf?(form: Form): Problems<Form>;
  /** Where problems are shown: the first one in an error toast, a warning toast or a line above the buttons, or each at its field. */
  problemsAs?: 'toast' | 'warning' | 'line' | 'field';
  /** The save button is enabled only while this returns true. */
  ready?(form: Form): boolean;
  /** Disables saving, for example until a choice is made. */
  blocked?: boolean;
  /** Something such as an upload is in progress: the dialog can't be saved or closed until it ends. */
  waiting?: boolean;
  submitText?: string | ((form: Form) => string);
  submitColor?: 'error' | 'warning';
  busyText?: string;
  leftCommands?: Command[];
  /** Rewords the question that is asked before changes are discarded; false if the caller keeps them for the next opening. */
  askBeforeDiscard?: Partial<Question> | false;
  /** Something that is not among the form's values was changed, such as a chosen file. */
  changed?: boolean;
  ctrlEnter?: boolean;
};

/** A form in a dialog or drawer: it closes when the save succeeds and keeps everything typed when it fails. */
export function FormDialog<Form extends object>(props: FormDialogProps<Form>) {
  const {
    start,
    onSubmit,
    followsStart,
    openAfterSave = false,
    stored,
    fields,
    columns,
    children,
    problemsOf,
    problemsAs = 'toast',
    ready,
    blocked = false,
    waiting = false,
    submitText = '保存',
    submitColor,
    busyText = '保存中…',
    leftCommands = [],
    askBeforeDiscard = {},
    changed = false,
    ctrlEnter,
    ...frame
  } = props;
  const rules = { fields, problemsOf, textElsewhere: problemsAs === 'line' };
  const form = useForm(start, rules);
  const isBooking = typeof onSubmit !== 'function';
  useFollowedStart(form, start, followsStart ?? isBooking);
  const latestValues = useStoredForm(form, stored && { ...textsOfFields(fields), ...stored });
  const send = isBooking ? onSubmit.run : onSubmit;
  const [busy, setBusy] = useState(false);
  const sending = useRef(false);
  const message = useMessage(form, rules);
  const { element, ref, keepFocus } = useFormFocus(busy);
  const formId = useId();
  const cannotSave = blocked || waiting || !(ready?.(form.values) ?? true);

  function findProblem(values = form.values): boolean {
    const [problem] = problemsIn(rules, values);
    if (!problem) return false;
    form.check(problemsAs === 'field' ? undefined : 'first');
    if (problemsAs === 'toast' || (problemsAs === 'field' && !problem[0])) toast.error(problem[1]);
    if (problemsAs === 'warning') toast.warning(problem[1]);
    if (problemsAs === 'line') message.showProblem(problem[1]);
    showPlace(element.current, problem);
    return true;
  }

  async function submit(event: FormEvent) {
    event.preventDefault();
    event.stopPropagation();
    // Submit events from forms in nested dialogs bubble here too.
    if (event.target !== element.current || sending.current || cannotSave) return;
    message.clear();
    // A file that is still uploading would be missing from the saved record.
    if (element.current.querySelector('[aria-busy="true"]')) return toast.warning('文件正在上传，请稍候');
    if (stopAtUnsettled(element.current) || findProblem()) return;
    keepFocus();
    sending.current = true;
    setBusy(true);
    const latest = await latestValues();
    const outcome = !latest.ok ? latest : findProblem(latest.value) ? stayOpen : await tryAction(() => send(latest.value));
    sending.current = false;
    setBusy(false);
    if (outcome.ok) return openAfterSave && latest.ok ? form.reset(latest.value) : frame.onClose();
    if (!outcome.reported) message.showFailure(outcome.error);
  }

  return (
    <OverlayFrame
      {...frame}
      busy={busy || waiting}
      unsaved={(form.changed || changed) && askBeforeDiscard}
      footer={close => (
        <>
          {message.text && (
            <Box role="alert" sx={{ flexBasis: '100%', color: 'error.main', overflowWrap: 'anywhere' }}>
              {message.text}
            </Box>
          )}
          {leftCommands.map(command => (
            <CommandButton key={command.label} command={command} disabled={busy} />
          ))}
          <Box sx={{ flex: 1 }} />
          <Button variant="text" color="inherit" disabled={busy || waiting} onClick={close}>
            取消
          </Button>
          <Button type="submit" form={formId} variant="contained" color={submitColor} disabled={busy || cannotSave}>
            {busy && <Spinner placement="inline" color="inherit" sx={{ mr: 1 }} />}
            {busy ? busyText : typeof submitText === 'function' ? submitText(form.values) : submitText}
          </Button>
        </>
      )}
    >
      <form
        ref={ref}
        id={formId}
        noValidate
        inert={busy}
        onSubmit={submit}
        onKeyDown={event => {
          if (event.key === 'Enter' && (isBooking || !endsForm(event))) goToNextField(event.nativeEvent, event.currentTarget);
          if (!ctrlEnter || !sendsForm(event) || isComposing(event)) return;
          event.preventDefault();
          // Deferred, because the field may commit its typed text on this same key press.
          setTimeout(() => element.current?.requestSubmit());
        }}
      >
        {children ? children(form) : <DefinedFields form={form} fields={fields ?? []} columns={columns} />}
      </form>
    </OverlayFrame>
  );
}

/** Whether nothing is left to fill in after this field. In a document with lines that can't be told, since most may be out of sight. */
const endsForm = ({ target, currentTarget: form }: KeyboardEvent<HTMLFormElement>) =>
  !form.querySelector('[data-viewport-deferred]') &&
  [...form.querySelectorAll('input, textarea, [aria-haspopup="dialog"]')].at(-1) === target;

/** Fields in which the user can type at once; a focused list would open. */
const typingField = 'textarea, input:not([readonly], [role="combobox"], [type="file"], [type="checkbox"])';

/** Focuses the field of a problem, or the line of a document that has one: what must still be filled in there, or else the first field. */
function showPlace(form: HTMLFormElement | null, [field, , lineName]: readonly [field: string, text: string, line?: string]) {
  const find = (attribute: string, value: string) => form?.querySelector<HTMLElement>(`[${attribute}="${CSS.escape(value)}"]`);
  if (lineName === undefined) return find('name', field)?.focus();
  const line = find('data-viewport-deferred', lineName);
  line?.scrollIntoView({ block: 'center' });
  const fields = [...(line?.querySelectorAll<HTMLElement>(typingField) ?? [])];
  (fields.find(input => input.matches(':invalid')) ?? fields[0])?.focus({ preventScroll: true });
}

/** The line above the buttons: a failed save until the user changes something, or a problem until it is solved. */
function useMessage<Form extends object>(form: FormStore<Form>, rules: FormRules<Form>) {
  const [failure, setFailure] = useState('');
  const [problem, setProblem] = useState('');
  const [last, setLast] = useState(form);
  if (last.values !== form.values) {
    setLast(form);
    // New values of the record, which come with a new `start`, leave the failure as it is.
    if (last.start === form.start) setFailure('');
  }
  const isUnsolved = problem && problemsIn(rules, form.values).some(([, text]) => text === problem);
  return {
    text: failure || (isUnsolved ? problem : ''),
    showFailure: setFailure,
    showProblem: setProblem,
    clear() {
      setFailure('');
      setProblem('');
    },
  };
}

/** Focuses the form's first control if it is a text field, and after a save the control that had the focus before `keepFocus`. */
function useFormFocus(busy: boolean) {
  const element = useRef<HTMLFormElement>(null);
  const focused = useRef<Element>(null);
  // The fields are disabled while saving, which removes their focus.
  useEffect(() => {
    if (!busy && focused.current instanceof HTMLElement) focused.current.focus();
  }, [busy]);
  const ref = useCallback((form: HTMLFormElement | null) => {
    element.current = form;
    const first = form?.querySelector<HTMLElement>('input, textarea, button, [tabindex]');
    if (first?.matches(typingField)) first.focus();
  }, []);
  return {
    element,
    ref,
    keepFocus() {
      focused.current = document.activeElement;
    },
  };
}
