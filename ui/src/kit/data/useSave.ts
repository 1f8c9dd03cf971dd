import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useContext, useRef, useState } from 'react';
import type { RequestKey } from '../../api';
import { toast } from '../layout/toast';
import { saveErrorOf, sentenceOf } from './errorTexts';
import { isEqual } from './isEqual';
import { refresh, useOwner } from './names';
import { isAbort, isOutdated, isRefusal, isUnanswered, type Outcome } from './outcome';
import { reread } from './reread';
import { isNotRepeated, superviseSave, UnfinishedContext } from './unfinished';
import { useLatest } from './useLatest';
import { useLock } from './useLock';

/**
 * Helpers that make a save safe to retry. The steps of an unfinished save are remembered for the lifetime of its `useSave`, so one that
 * creates records belongs in the dialog for a single record.
 */
export interface SaveCall {
  /**
   * The idempotency key, for every operation that books, creates, sends, runs or charges. It stays the same when the user repeats a save
   * whose outcome is unknown; a request with it is never repeated without the user's knowledge, even from a new dialog.
   */
  requestKey: RequestKey;
  /** The last attempt got no response, so that what it creates may exist already. */
  isRepeat: boolean;
  /**
   * Runs a step only once across attempts: if a later step fails, the next attempt reuses this step's result, or updates it with `again`.
   */
  once<Made>(step: string, make: () => Promise<Made>, again?: (made: Made) => Promise<Made>): Promise<Made>;
  /**
   * Saves a whole record: updates a stored one, or else creates exactly one. After a lost response it repeats the request with the same
   * key, so that the server returns the record it may have created; `change` then applies any edits that the user made meanwhile.
   */
  store<Row>(stored: Row | undefined, make: (key: RequestKey) => Promise<Row>, change: (stored: Row) => Promise<Row>): Promise<Row>;
}

type ToastTone = 'success' | 'info' | 'error';

export interface SaveOptions<Input, Value> {
  success?: string | ((value: Value, input: Input) => string);
  /** `info` for a success that only starts something; a function for one that can be partly a failure. */
  successTone?: ToastTone | ((value: Value) => ToastTone);
  /** The error shown if the server gives no message. */
  failure?: string;
  /** `caller`: the caller shows the error in place, instead of a toast. */
  report?: 'toast' | 'caller';
  /** The caller puts the response in its place, so that nothing is reloaded after a success. */
  inPlace?: boolean;
  /** Identifies rows that may be saved concurrently. */
  idOf?(input: Input): string;
  /** Actions with the same lock exclude each other. */
  lock?: string;
}

export interface Save<Input, Value> {
  run(input: Input): Promise<Outcome<Value>>;
  busy: boolean;
  busyIds: ReadonlySet<string>;
  error?: string;
  /** What was last sent, as long as nobody knows whether it took effect. */
  unanswered?: Input;
}

interface Running<Input, Value> {
  input: Input;
  end: Promise<Outcome<Value>>;
}
interface Attempt<Input> {
  input: Input;
  requestKey: RequestKey;
  /** The first of the attempts whose outcome is unknown. */
  first?: Attempt<Input>;
}

/** What the attempts at one save have in common until it succeeds. */
interface Steps {
  results: Map<string, unknown>;
  requests: ReturnType<typeof superviseSave>;
}

/**
 * A change on the server. It never rejects and reports its own outcome; afterwards everything under the names in `refreshes` is reloaded,
 * also if the response was lost and the change may have been made. A second press joins the running save; a different input is queued.
 */
export function useSave<Input, Value>(
  refreshes: string | string[],
  work: (input: Input, call: SaveCall) => Promise<Value>,
  options: SaveOptions<Input, Value> = {},
): Save<Input, Value> {
  const client = useQueryClient();
  const lock = useLock(options.lock);
  const unfinished = useContext(UnfinishedContext);
  const latest = useLatest({ work, options, refreshes, owner: useOwner() });
  const running = useRef(new Map<string, Running<Input, Value>[]>());
  const unresolved = useRef(new Map<string, Attempt<Input>>());
  const steps = useRef(new Map<string, Steps>());
  const [busyIds, setBusyIds] = useState<ReadonlySet<string>>(new Set());
  const [failure, setFailure] = useState<{ error: string; unanswered?: Input }>();

  const attempt = useCallback(
    async (id: string, input: Input): Promise<Outcome<Value>> => {
      const { work, options, refreshes, owner } = latest.current;
      const earlier = unresolved.current.get(id);
      const made = steps.current.get(id) ?? { results: new Map(), requests: superviseSave(unfinished) };
      steps.current.set(id, made);
      const requestKey = earlier && isEqual(earlier.input, input) ? earlier.requestKey : made.requests.newKey();
      const first = earlier?.first ?? earlier ?? { input, requestKey };
      const supervision = made.requests.start(owner);
      setFailure(undefined);
      let value: Value;
      try {
        const once = onceIn(made.results, supervision.endStep);
        value = await work(input, { requestKey, isRepeat: !!earlier, once, store: storeWith(once, made.results, first, input) });
      } catch (cause) {
        supervision.settle(cause);
        // Stopping an export or an upload leaves nothing to check.
        if (isNotRepeated(cause) || (refreshes.length === 0 && isAbort(cause))) return { ok: false, error: '', reported: true, cause };
        if (isRefusal(cause)) unresolved.current.delete(id);
        else unresolved.current.set(id, { input, requestKey, first });
        // An export or an upload changes nothing that could be checked.
        const mayHaveChanged = isUnanswered(cause) && (refreshes.length > 0 || supervision.hasSent());
        const sentence = (mayHaveChanged ? saveErrorOf : sentenceOf)(cause, options.failure ?? '操作失败，请重试');
        const reported = options.report !== 'caller';
        if (reported) toast.error(sentence);
        setFailure({ error: sentence, unanswered: mayHaveChanged ? input : undefined });
        if (mayHaveChanged) void reread(client, refreshes);
        // Steps that succeeded have changed something already, and a booking is refused when others have booked meanwhile.
        else if (made.results.size > 0 || isOutdated(cause) || supervision.hasSent()) void refresh(client, refreshes);
        return { ok: false, unknown: mayHaveChanged, error: sentence, reported, cause };
      }
      supervision.settle();
      unresolved.current.delete(id);
      steps.current.delete(id);
      if (!options.inPlace) void refresh(client, refreshes);
      // Of a record, one is what the user wants.
      if (supervision.repeats() && !made.results.has('store')) toast.warning(repeatedText);
      else reportSuccess(options, value, input);
      return { ok: true, value };
    },
    [client, latest, unfinished],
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

  return { run, busy: busyIds.size > 0 || lock.taken, busyIds, ...failure };
}

/** A stored change is still a success if its message can't be built from an unexpected response. */
function reportSuccess<Input, Value>({ success, successTone = 'success' }: SaveOptions<Input, Value>, value: Value, input: Input): void {
  try {
    toast[typeof successTone === 'function' ? successTone(value) : successTone](
      (typeof success === 'function' ? success(value, input) : success) ?? '',
    );
  } catch (error) {
    console.error(error);
  }
}

const repeatedText = '已提交。这次与上次没有收到答复的操作相同，可能只生效了一次，请核对；如需再来一次，请再点一次';

const refused = { ok: false, error: '', reported: true, cause: undefined } as const;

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

function onceIn(made: Map<string, unknown>, onMade: () => void): SaveCall['once'] {
  return async <Made>(step: string, make: () => Promise<Made>, again?: (made: Made) => Promise<Made>) => {
    const known = made.has(step);
    const result = known ? (made.get(step) as Made) : await make();
    if (!known) onMade();
    made.set(step, known && again ? await again(result) : result);
    return made.get(step) as Made;
  };
}
