import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useId } from 'react';
import { toast } from '../layout/toast';
import { keptQuietly, useShownPlace } from './comingBack';
import { sentenceOf } from './errorTexts';
import { keyOf, type Loaded, loadFailure, useOwner } from './names';
import { isRereading } from './reread';
import { useLatest } from './useLatest';

interface RecordOptions {
  /** How long a loaded record is reused for later requests. */
  freshMs?: number;
  /** If set, every failed load shows a toast with the server's message, or else this text. */
  failureText?: string;
  /** The load makes something, such as a code, or takes long: it isn't repeated when the user comes back to the window. */
  once?: boolean;
}

/**
 * One record. A new `id` starts empty, so a record is never shown under the wrong id; it is reloaded after every `useSave` on its name. A
 * failure without a value is returned in `error`; one that leaves the old value on screen is shown as a toast.
 */
export function useRecord<Value>(
  name: string,
  id: string | undefined,
  load: (id: string, signal: AbortSignal) => Promise<Value>,
  /** A number is `freshMs`. */
  options: number | RecordOptions = {},
): Loaded & { value?: Value; set(value: Value): void; update(change: (value: Value) => Value): void } {
  const { freshMs = 0, failureText, once }: RecordOptions = typeof options === 'number' ? { freshMs: options } : options;
  const client = useQueryClient();
  const latest = useLatest(load);
  const instance = useId();
  const place = useShownPlace();
  const queryKey = keyOf(name, useOwner(), freshMs ? '' : instance, id ?? null);
  const query = useQuery({
    queryKey,
    gcTime: freshMs,
    staleTime: freshMs,
    meta: once ? undefined : place,
    enabled: id !== undefined,
    queryFn: async ({ signal }) => {
      try {
        return { value: await latest.current(id!, signal) };
      } catch (error) {
        const kept = keptQuietly<{ value: Value }>(client, queryKey);
        if (kept) return kept;
        const isAnnounced = signal.aborted || isRereading(client, name);
        if (!isAnnounced && (failureText || client.getQueryData(queryKey))) toast.error(sentenceOf(error, failureText ?? loadFailure));
        throw error;
      }
    },
  });
  const { refetch } = query;
  return {
    value: query.data?.value,
    loading: query.isFetching && !query.data,
    error: query.error ? sentenceOf(query.error, failureText ?? loadFailure) : undefined,
    reload: useCallback(async () => void (await refetch()), [refetch]),
    set(value) {
      // A response in flight has the older state.
      void client.cancelQueries({ queryKey });
      client.setQueryData(queryKey, { value });
    },
    // Starts from the stored value, not the rendered one, so changes that finish together don't overwrite each other.
    update: change => void client.setQueryData<{ value: Value }>(queryKey, old => old && { value: change(old.value) }),
  };
}
