import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useRef, useState } from 'react';
import { toast } from '../layout/toast';
import { isEqual } from './isEqual';
import { refresh } from './names';
import { isOutdated, isRefusal, type Outcome, sentenceOf } from './outcome';
import { useLatest } from './useLatest';
import { useLock } from './useLock';

/**
 * What a save may use to be safe when it is tried again. An unfinished save is remembered as long as its `useSave` lives, so that
 * one which makes records belongs into the dialog for one record.
 */
export interface SaveCall {
  /** Names this request to the server; the same again when the user repeats a save whose end nobody knows. */
  requestKey: string;
  /**
   * Runs a step once in several attempts: when a later step fails, the next attempt takes what this one made, or brings it
   * up to date with `again`.
   */
  once<Made>(step: string, make: () => Promise<Made>, again?: (made: Made) => Promise<Made>): Promise<Made>;
  /**
   * Saves the whole of a record: a stored one is changed, else one is made, and only one. After a lost answer it asks with the
   * same key again, so that the server answers what it may have made then; `change` brings that up to date when the user has
   * changed something meanwhile.
   */
  store<Row>(stored: Row | undefined, make: (key: string) => Promise<Row>, change: (stored: Row) => Promise<Row>): Promise<Row>;
}

interface SaveOptions<Input, Value> {
  success?: string | ((value: Value, input: Input) => string);
  /** What a failure says when the server gives no sentence. */
  failure?: string;
  /** `caller`: the failure is shown in place by whoever called, not as a toast. */
  report?: 'toast' | 'caller';
  /** Rows that may be saved side by side. */
  idOf?(input: Input): string;
  /** Actions with the same lock exclude each other. */
  lock?: string;
}

export interface Save<Input, Value> {
  run(input: Input): Promise<Outcome<Value>>;
  busy: boolean;
  busyIds: ReadonlySet<string>;
  error?: string;
}

interface Running<Input, Value> {
  input: Input;
  end: Promise<Outcome<Value>>;
}
interface Attempt<Input> {
  input: Input;
  requestKey: string;
  /** The first of the attempts whose end nobody knows. */
  first?: Attempt<Input>;
}

/**
 * A change on the server. It never rejects and reports by itself; afterwards everything under the names in `refreshes`
 * is read again. A second press joins the running save; another input waits for its turn.
 */
export function useSave<Input, Value>(
  refreshes: string | string[],
  work: (input: Input, call: SaveCall) => Promise<Value>,
  options: SaveOptions<Input, Value> = {},
): Save<Input, Value> {
  const client = useQueryClient();
  const lock = useLock(options.lock);
  const latest = useLatest({ work, options, refreshes });
  const running = useRef(new Map<string, Running<Input, Value>[]>());
  const unsure = useRef(new Map<string, Attempt<Input>>());
  const steps = useRef(new Map<string, Map<string, unknown>>());
  const [busyIds, setBusyIds] = useState<ReadonlySet<string>>(new Set());
  const [error, setError] = useState<string>();

  const attempt = useCallback(
    async (id: string, input: Input): Promise<Outcome<Value>> => {
      const { work, options, refreshes } = latest.current;
      const earlier = unsure.current.get(id);
      const requestKey = earlier && isEqual(earlier.input, input) ? earlier.requestKey : newRequestKey();
      const first = earlier?.first ?? earlier ?? { input, requestKey };
      const made = steps.current.get(id) ?? new Map<string, unknown>();
      steps.current.set(id, made);
      setError(undefined);
      let value: Value;
      try {
        const once = onceIn(made);
        value = await work(input, { requestKey, once, store: storeWith(once, made, first, input) });
      } catch (cause) {
        if (isRefusal(cause)) unsure.current.delete(id);
        else unsure.current.set(id, { input, requestKey, first });
        const sentence = sentenceOf(cause, options.failure ?? '操作失败，请重试');
        const reported = options.report !== 'caller';
        if (reported) toast.error(sentence);
        setError(sentence);
        // Steps that succeeded have changed something already.
        if (made.size > 0 || isOutdated(cause)) refresh(client, refreshes);
        return { ok: false, error: sentence, reported, cause };
      }
      unsure.current.delete(id);
      steps.current.delete(id);
      refresh(client, refreshes);
      tellSuccess(options.success, value, input);
      return { ok: true, value };
    },
    [client, latest],
  );

  const run = useCallback(
    (input: Input): Promise<Outcome<Value>> => {
      const id = latest.current.options.idOf?.(input) ?? '';
      const queue = running.current.get(id) ?? [];
      const same = queue.find(entry => isEqual(entry.input, input));
      if (same) return same.end;
      if (queue.length === 0 && !lock.take()) return Promise.resolve(refused);

      const entry: Running<Input, Value> = {
        input,
        end: (queue.at(-1)?.end ?? Promise.resolve()).then(() => attempt(id, input)).finally(leave),
      };
      queue.push(entry);
      running.current.set(id, queue);
      const show = () => setBusyIds(new Set(running.current.keys()));
      show();
      return entry.end;

      function leave() {
        queue.splice(queue.indexOf(entry), 1);
        if (queue.length > 0) return;
        running.current.delete(id);
        lock.release();
        show();
      }
    },
    [attempt, latest, lock],
  );

  return { run, busy: busyIds.size > 0 || lock.taken, busyIds, error };
}

/** What is stored stays a success, even if its text can't be made from an unexpected answer. */
function tellSuccess<Input, Value>(success: SaveOptions<Input, Value>['success'], value: Value, input: Input): void {
  try {
    toast.success((typeof success === 'function' ? success(value, input) : success) ?? '');
  } catch (error) {
    console.error(error);
  }
}

const refused = { ok: false, error: '', reported: true, cause: undefined } as const;

const newRequestKey = () => `${Date.now()}-${Math.random().toString(36).slice(2, 12)}`;

function storeWith<Input>(
  once: SaveCall['once'],
  made: ReadonlyMap<string, unknown>,
  first: Attempt<Input>,
  input: Input,
): SaveCall['store'] {
  return async (stored, make, change) => {
    if (stored) return change(stored);
    const isNew = !made.has('store');
    const record = await once('store', () => make(first.requestKey));
    return isNew && isEqual(first.input, input) ? record : change(record);
  };
}

function onceIn(made: Map<string, unknown>): SaveCall['once'] {
  return async <Made>(step: string, make: () => Promise<Made>, again?: (made: Made) => Promise<Made>) => {
    const known = made.has(step);
    const result = known ? (made.get(step) as Made) : await make();
    made.set(step, known && again ? await again(result) : result);
    return made.get(step) as Made;
  };
}
