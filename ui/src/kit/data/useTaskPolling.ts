import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useId, useRef } from 'react';
import { toast } from '../layout/toast';
import { keptQuietly, useShownPlace } from './comingBack';
import { sentenceOf } from './errorTexts';
import { keyOf, type Loaded, loadFailure, useOwner } from './names';
import { useLatest } from './useLatest';

/** Polls tasks on the server while any of them is active, and reports each one that it sees finish. */
export function useTaskPolling<Task extends { id: string }>(
  load: (signal: AbortSignal) => Promise<Task[]>,
  options: {
    /** A new key, such as another record or list, restarts the polling. */
    resetKey: string;
    everyMs: number;
    isActive(task: Task): boolean;
    onFinished?(task: Task): void;
    paused?: boolean;
    /** The toast for a failed poll if the server gives no message; `false` disables the toast. */
    failureText?: string | false;
  },
): Loaded & { tasks: Task[] } {
  const latest = useLatest({ load, options });
  const seen = useRef<{ resetKey: string; active: Set<string>; failureReported: boolean }>(undefined);
  const { resetKey } = options;
  const client = useQueryClient();
  const queryKey = keyOf('tasks', useOwner(), useId(), resetKey);
  const query = useQuery({
    queryKey,
    gcTime: 0,
    meta: useShownPlace(),
    queryFn: async ({ signal }): Promise<Task[]> => {
      if (seen.current?.resetKey !== resetKey) seen.current = { resetKey, active: new Set(), failureReported: false };
      const state = seen.current;
      try {
        const tasks = await latest.current.load(signal);
        if (signal.aborted) return tasks;
        const { isActive, onFinished } = latest.current.options;
        const finished = tasks.filter(task => state.active.has(task.id) && !isActive(task));
        state.active = new Set(tasks.filter(task => isActive(task)).map(task => task.id));
        state.failureReported = false;
        // An error in the callback must not count as a failed poll.
        for (const task of finished) queueMicrotask(() => onFinished?.(task));
        return tasks;
      } catch (error) {
        const kept = keptQuietly<Task[]>(client, queryKey);
        if (kept) return kept;
        const { failureText = loadFailure } = latest.current.options;
        if (!signal.aborted && !state.failureReported && failureText) toast.error(sentenceOf(error, failureText));
        if (!signal.aborted) state.failureReported = true;
        throw error;
      }
    },
    refetchIntervalInBackground: true,
    refetchInterval({ state }) {
      // Keep polling after a failure, since active tasks may exist.
      const follows = state.status === 'error' || state.data?.some(task => options.isActive(task));
      return follows && !options.paused ? options.everyMs : false;
    },
  });
  const { data, refetch } = query;
  // Keeps the error on screen while the first load is being retried.
  const failed = useRef<unknown>(undefined);
  if (query.error) failed.current = query.error;
  const error = query.error ?? (!data && query.errorUpdateCount > 0 ? failed.current : undefined);
  return {
    tasks: data ?? [],
    loading: query.isFetching && !data && !error,
    error: error ? sentenceOf(error, loadFailure) : undefined,
    reload: useCallback(async () => void (await refetch()), [refetch]),
  };
}
