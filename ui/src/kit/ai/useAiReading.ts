/*
 * Moves one state object from choosing files through uploading and reading to review, and from
 * review to storing and back. State changes are written to a ref before they reach React, so code
 * that continues after an await works on the newest drafts. Two helpers outside the hook share
 * that ref or its update function: one takes files through upload and reading, the other checks
 * and stores drafts. The form is a view of the selected entry, not a second copy. Storing starts
 * only from review, and the list and the selection refuse changes from the user while work is
 * running.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import { sentenceOf } from '../data/errorTexts';
import type { Outcome } from '../data/outcome';
import { type SaveCall, useSave } from '../data/useSave';
import type { FileIntake } from '../files/useFileIntake';
import type { FieldDefinition, FormStore, Problems } from '../form/fields';
import { problemsIn, useFormStore } from '../form/useForm';

export interface AiReading<Draft> {
  /**
   * `files` and `review` wait for the user; the other three steps are work in progress and make
   * `busy` true.
   */
  step: 'files' | 'uploading' | 'reading' | 'review' | 'storing';
  busy: boolean;
  error?: string;
  warnings: string[];
  note: string;
  setNote(note: string): void;
  files: FileIntake<unknown>;
  start(): Promise<void>;
  /** Returns to the file step; the files are kept. */
  back(): void;
  drafts: { id: string; value: Draft; stored: boolean }[];
  current: number;
  select(index: number): void;
  /** The current draft. */
  form: FormStore<Draft>;
  /** Sets the fields shown for a draft; their rules are checked before anything is stored. */
  setFields(fields: FieldDefinition<Draft>[] | undefined): void;
  add(draft: Draft): void;
  drop(index: number): void;
  storeCurrent(): Promise<Outcome>;
  storeAll(): Promise<Outcome>;
}

export interface AiReadingOptions<Stored, Draft> {
  nothingFound: string;
  failure: string;
  /** The error for a draft that could not be stored, if the server gives no message. */
  storeFailure?: string;
  read(input: { files: Stored[]; note: string; signal: AbortSignal }): Promise<{ drafts: Draft[]; warnings?: string[] }>;
  store?(draft: Draft, call: SaveCall): Promise<unknown>;
  /** Alternative to `store`: the page takes over the drafts, and the reading is reset. */
  onRead?(drafts: Draft[]): void;
  /** Drafts to fill in by hand when the reading fails. */
  byHand?(files: Stored[]): Draft[];
  problemsOf?(draft: Draft, index: number): Problems<Draft>;
}

interface Entry<Draft> {
  id: string;
  /**
   * The baseline the form gets along with `value`; both begin as the same draft object.
   */
  start: Draft;
  value: Draft;
  stored: boolean;
}
interface State<Draft> {
  step: AiReading<Draft>['step'];
  error?: string;
  warnings: string[];
  note: string;
  entries: Entry<Draft>[];
  current: number;
}

/** Files and a note are read by the AI into drafts, which the user corrects; only then are they stored. */
export function useAiReading<Stored, Draft extends object>(
  refreshes: string,
  files: FileIntake<Stored>,
  options: AiReadingOptions<Stored, Draft>,
): AiReading<Draft> {
  const [state, setState] = useState<State<Draft>>({ step: 'files', warnings: [], note: '', entries: [], current: 0 });
  const latest = useRef(state);
  const [fields, setFields] = useState<FieldDefinition<Draft>[]>();
  const opening = useRef(new AbortController());

  // The ref is written first, so two updates in a row build on each other. A draft marked as
  // stored keeps its mark when the step changes right after it, without a render between them.
  const update = (change: Partial<State<Draft>>) => {
    latest.current = { ...latest.current, ...change };
    setState(latest.current);
  };
  // Without an argument this judges the newest state. Rendering passes its own snapshot, so `busy`
  // agrees with the `step` returned beside it.
  const isBusy = ({ step } = latest.current) => step !== 'files' && step !== 'review';

  // Ignore a response that arrives after the dialog has closed.
  useEffect(() => {
    // An aborted controller cannot be used again, and React's strict mode runs the cleanup and
    // then this effect a second time in development.
    opening.current = new AbortController();
    return () => opening.current.abort();
  }, []);

  const rulesFor = (index: number) => ({ fields, problemsOf: (draft: Draft) => options.problemsOf?.(draft, index) ?? [] });
  const currentOf = ({ entries, current }: State<Draft>) => ({
    start: entries[current]?.start ?? ({} as Draft),
    values: entries[current]?.value ?? ({} as Draft),
  });
  const form = useFormStore<Draft>(
    currentOf(state),
    () => currentOf(latest.current),
    next => {
      const { entries, current } = latest.current;
      update({
        entries: entries.map((entry, index) => (index === current ? { ...entry, start: next.start, value: next.values } : entry)),
        error: undefined,
      });
    },
    rulesFor(state.current),
  );

  const storing = useDraftStoring(refreshes, options, { latest, update, rulesFor });

  async function start(): Promise<void> {
    if (!isBusy()) await readDrafts(files, options, { note: latest.current.note.trim(), signal: opening.current.signal, update });
  }

  const select = (index: number) => {
    if (isBusy() || index === latest.current.current) return;
    update({ current: index, error: undefined });
  };

  return {
    step: state.step,
    busy: isBusy(state),
    error: state.error,
    warnings: state.warnings,
    note: state.note,
    setNote: note => update({ note }),
    files: files as FileIntake<unknown>,
    start,
    // The entries stay in the state until another reading replaces them; only the messages are
    // cleared.
    back: () => isBusy() || update({ step: 'files', error: undefined, warnings: [] }),
    drafts: state.entries,
    current: state.current,
    select,
    form,
    setFields,
    add: draft => {
      if (!isBusy())
        update({ entries: [...latest.current.entries, entryOf(draft)], current: latest.current.entries.length, error: undefined });
    },
    drop: index => {
      if (isBusy()) return;
      const selected = latest.current.current;
      const entries = latest.current.entries.filter((_, at) => at !== index);
      // Keeps the same draft selected if one before it goes: with three drafts and 2 selected,
      // dropping 0 gives 1. Dropping 2 itself also gives 1, the new last draft. An emptied list
      // gives 0.
      const current = Math.max(0, Math.min(index < selected ? selected - 1 : selected, entries.length - 1));
      update({ entries, current, error: undefined });
    },
    async storeCurrent() {
      const outcome = await storing([latest.current.current]);
      // Searches from the beginning, so after the last draft is stored the selection can return to
      // an earlier one that was passed over. If every draft is stored, -1 leaves the selection
      // alone.
      const next = latest.current.entries.findIndex(entry => !entry.stored);
      if (outcome.ok && next >= 0) update({ current: next });
      return outcome;
    },
    storeAll: () => storing(latest.current.entries.map((_, index) => index)),
  };
}

type Update<Draft> = (change: Partial<State<Draft>>) => void;

/** Uploads the files and has them read; ends in the review step, or in the file step with an error. */
async function readDrafts<Stored, Draft>(
  files: FileIntake<Stored>,
  options: AiReadingOptions<Stored, Draft>,
  { note, signal, update }: { note: string; signal: AbortSignal; update: Update<Draft> },
): Promise<void> {
  const review = (drafts: Draft[], warnings: string[]) => update({ step: 'review', entries: drafts.map(entryOf), current: 0, warnings });

  update({ step: 'uploading', error: undefined, warnings: [] });
  const stored = await files.uploadAll();
  if (signal.aborted) return;
  const warnings = files
    .now()
    .filter(file => file.state === 'failed')
    .map(file => `“${file.name}”上传失败：${file.error}`);
  // Reading goes on with what was uploaded: if one of three files fails, the other two are read
  // and the failure becomes a warning. With no files at all there are no warnings either, and the
  // note is read alone.
  if (warnings.length && !stored.length) return update({ step: 'files', error: warnings.join('；') });
  update({ step: 'reading' });
  try {
    const answer = await options.read({ files: stored, note, signal });
    if (signal.aborted) return;
    if (!answer.drafts.length) update({ step: 'files', error: options.nothingFound, warnings: [] });
    else if (options.onRead) {
      // The note and the files are reset before the drafts are handed over, because the page takes
      // charge from there.
      update({ step: 'files', note: '', warnings: answer.warnings ?? [] });
      files.clear();
      options.onRead(answer.drafts);
    } else review(answer.drafts, [...warnings, ...(answer.warnings ?? [])]);
  } catch (failure) {
    if (signal.aborted) return;
    // The empty fallback shows whether there is a message fit for the user; without one, the texts
    // below use `failure` alone.
    const sentence = sentenceOf(failure, '');
    const drafts = options.byHand?.(stored) ?? [];
    if (drafts.length) review(drafts, [...warnings, sentence ? `${options.failure}：${sentence}` : `${options.failure}，请手动填写`]);
    else update({ step: 'files', error: sentence || options.failure });
  }
}

interface DraftList<Draft extends object> {
  latest: RefObject<State<Draft>>;
  update: Update<Draft>;
  rulesFor(index: number): Parameters<typeof problemsIn<Draft>>[0];
}

/** Returns the function that stores drafts in order, up to the first that fails. */
function useDraftStoring<Stored, Draft extends object>(
  refreshes: string,
  options: AiReadingOptions<Stored, Draft>,
  { latest, update, rulesFor }: DraftList<Draft>,
) {
  const saving = useSave(refreshes, ({ value }: { id: string; value: Draft }, call) => options.store!(value, call), {
    report: 'caller',
    failure: options.storeFailure ?? '保存失败，请重试',
    idOf: ({ id }) => id,
  });

  /** Stores one draft; if it has a problem, selects it and shows the problem. */
  async function storeOne(index: number): Promise<Outcome> {
    const entry = latest.current.entries[index];
    // A stored draft counts as a success, so storing all of them again after a failure sends only
    // the rest.
    if (!entry || entry.stored) return { ok: true, value: undefined };
    const [problem] = problemsIn(rulesFor(index), entry.value);
    const outcome: Outcome = problem
      ? { ok: false, error: problem[1], reported: true, cause: undefined }
      : await saving.run({ id: entry.id, value: entry.value });
    // Finds the entry by its id in the list as it is after the request, not in the one read before
    // it.
    if (outcome.ok) update({ entries: latest.current.entries.map(other => (other.id === entry.id ? { ...other, stored: true } : other)) });
    else update({ current: index, error: outcome.error });
    // The error is already in the state and thus on view, so the caller is told not to report it
    // again.
    return outcome.ok ? outcome : { ...outcome, reported: true };
  }

  return async function storing(indexes: number[]): Promise<Outcome> {
    // Turns away a second press while storing runs. The empty, already reported error gives the
    // caller nothing to show.
    if (latest.current.step !== 'review') return { ok: false, error: '', reported: true, cause: undefined };
    update({ step: 'storing', error: undefined });
    let outcome: Outcome = { ok: true, value: undefined };
    for (const index of indexes) {
      outcome = await storeOne(index);
      if (!outcome.ok) break;
    }
    // Changes the step alone, so the selection and the error set by a failed draft survive.
    update({ step: 'review' });
    return outcome;
  };
}

const entryOf = <Draft>(draft: Draft): Entry<Draft> => ({ id: crypto.randomUUID(), start: draft, value: draft, stored: false });
