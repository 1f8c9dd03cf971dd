/*
 * Keeps a module-level list of open questions and turns each into a promise. Asking adds an entry
 * and `QuestionHost` draws it; the dialog's `end` removes the entry and settles the promise.
 * Confirmations and text questions share one dialog, which runs the action itself and closes only
 * when that succeeds or the user cancels.
 */
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { Fragment, type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { Outcome } from '../data/outcome';
import { isComposing } from '../input/keys';
import { ConfirmDialog } from '../layout';
import { tryAction } from './tryAction';

export interface Question {
  message: string;
  /** Additional information below the question. */
  note?: string;
  title?: string;
  danger?: boolean;
  confirmText?: string;
  cancelText?: string;
  busyText?: string;
  /** The calmer, wider look of notices. */
  notice?: boolean;
}
/** A question that asks for text; unless `required` is false, blank text can't be confirmed. */
type TextQuestion = Question & { label: string; required?: boolean; multiline?: boolean; start?: string };

interface QuestionDialogProps {
  /**
   * `label` decides the kind: without it the dialog is a plain confirmation and has no text field.
   */
  question: Question & Partial<TextQuestion>;
  run(text: string): Promise<Outcome | void>;
  /**
   * Undefined means cancelled. A confirmation ends with an empty string, so callers must compare
   * with undefined and not test for truth.
   */
  end(answer: string | undefined): void;
}

interface OpenQuestion {
  id: number;
  dialog: ReactNode;
  cancel(): void;
}

// Module-level state, so that questions can be asked from outside any component.
let open: readonly OpenQuestion[] = [];
let lastId = 0;
const listeners = new Set<() => void>();
/**
 * Needs a new array for each change: `useSyncExternalStore` compares by identity and would miss a
 * change made in place.
 */
const setOpen = (next: readonly OpenQuestion[]) => {
  open = next;
  for (const listener of listeners) listener();
};
const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => void listeners.delete(listener);
};

/** Shows a question with a dialog of its own, until that calls `end`; without an answer it was cancelled. */
export function askWith<Answer>(draw: (end: (answer?: Answer) => void) => ReactNode): Promise<Answer | undefined> {
  return new Promise(resolve => {
    const id = ++lastId;
    // Harmless when called twice: the entry is already gone, and a promise settles only once.
    const end = (answer?: Answer) => {
      setOpen(open.filter(entry => entry.id !== id));
      resolve(answer);
    };
    // `draw` is called once, here. The stored element doesn't follow later changes of the asker's
    // state, so a dialog that changes needs state of its own.
    setOpen([...open, { id, dialog: draw(end), cancel: () => end() }]);
  });
}

const ask = (question: QuestionDialogProps['question'], run: QuestionDialogProps['run'] = async () => {}) =>
  askWith<string>(end => <QuestionDialog question={question} run={run} end={end} />);

/** Asks for confirmation, then runs the action while the dialog shows as busy. Resolves to true if it was confirmed and succeeded. */
export async function confirm(question: string | Question, run?: () => Promise<Outcome | void>): Promise<boolean> {
  const asked = typeof question === 'string' ? { message: question } : question;
  // The wrapper drops the text argument. Without `run`, undefined is passed on and the default
  // action, which does nothing, applies.
  return (await ask(asked, run && (() => run()))) !== undefined;
}

/** Asks for text; resolves to it trimmed, or to undefined if the user cancels. */
export async function askText(question: TextQuestion, run?: (text: string) => Promise<Outcome | void>): Promise<string | undefined> {
  return ask(question, run);
}

/** Draws the questions that are open; mounted once, by `KitProviders`. */
export function QuestionHost() {
  const questions = useSyncExternalStore(subscribe, () => open);
  // When the host goes away, open questions count as cancelled; otherwise their callers would wait
  // forever. The loop keeps to the array it started with, since each `cancel` puts a new one in
  // `open`.
  useEffect(
    () => () => {
      for (const { cancel } of open) cancel();
    },
    [],
  );
  // Keyed by id, so that a question keeps its typed text when an earlier one closes.
  return questions.map(({ id, dialog }) => <Fragment key={id}>{dialog}</Fragment>);
}

/**
 * Defined outside the component to stay the same function: a new ref at each render would be
 * called again and select the text while the user types.
 */
const selectAll = (field: HTMLInputElement | null) => field?.select();

function QuestionDialog({ question, run, end }: QuestionDialogProps) {
  const [text, setText] = useState(question.start ?? '');
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  // A ref besides `busy`, because state changes only with the next render and a second Enter could
  // come before it.
  const running = useRef(false);
  const asksText = question.label !== undefined;
  // A missing `required` counts as true. Confirmations are never blocked.
  const blocked = asksText && question.required !== false && !text.trim();

  async function answer() {
    // Enter in the field gets here without the confirm button, so its disabled state is no
    // protection.
    if (running.current || blocked) return;
    running.current = true;
    setBusy(true);
    setError('');
    const outcome = await tryAction(() => run(text.trim()));
    running.current = false;
    setBusy(false);
    if (outcome.ok) end(text.trim());
    else if (!outcome.reported) setError(outcome.error);
  }

  return (
    <ConfirmDialog
      open
      title={question.title}
      danger={question.danger}
      confirmText={question.confirmText}
      cancelText={question.cancelText}
      loadingText={question.busyText}
      appearance={question.notice ? 'notice' : undefined}
      loading={busy}
      confirmDisabled={blocked}
      hasField={asksText}
      onConfirm={answer}
      onCancel={() => end(undefined)}
      message={
        <>
          {question.message}
          {question.note && (
            <Typography component="span" variant="caption" color="textSecondary" sx={{ display: 'block', mt: 1 }}>
              {question.note}
            </Typography>
          )}
          {asksText && (
            <TextField
              autoFocus
              inputRef={selectAll}
              fullWidth
              label={question.label}
              value={text}
              disabled={busy}
              required={question.required !== false}
              multiline={question.multiline}
              minRows={question.multiline ? 3 : undefined}
              maxRows={8}
              onChange={event => setText(event.target.value)}
              onKeyDown={event => {
                // In a multiline field Enter starts a new line, and while an input method is
                // composing it belongs to that.
                if (event.key !== 'Enter' || question.multiline || isComposing(event)) return;
                event.preventDefault();
                void answer();
              }}
              slotProps={{ inputLabel: { shrink: true } }}
              sx={{ mt: question.message ? 2.5 : 1 }}
            />
          )}
          {error && (
            <Typography role="alert" component="span" color="error" sx={{ display: 'block', mt: 1.5 }}>
              {error}
            </Typography>
          )}
        </>
      }
    />
  );
}
