import { useQuery } from '@tanstack/react-query';
import { useCallback, useId, useRef } from 'react';
import { toast } from '../layout/toast';
import { keyOf, type Loaded, loadFailure, useOwner } from './names';
import { sentenceOf } from './outcome';
import { useLatest } from './useLatest';

/** Follows tasks on the server while one of them is active, and tells each end that it has seen happen. */
export function useTaskPolling<Task extends { id: string }>(
  load: (signal: AbortSignal) => Promise<Task[]>,
  options: {
    /** Another one starts anew: another record, another list. */
    resetKey: string;
    everyMs: number;
    isActive(task: Task): boolean;
    onFinished?(task: Task): void;
    paused?: boolean;
    /** The toast of a failed reading when the server gives no sentence; `false`: no toast at all. */
    failureText?: string | false;
  },
): Loaded & { tasks: Task[] } {
  const latest = useLatest({ load, options });
  const seen = useRef<{ resetKey: string; active: Set<string>; told: boolean }>(undefined);
  const { resetKey } = options;
  const query = useQuery({
    queryKey: keyOf('tasks', useOwner(), useId(), resetKey),
    gcTime: 0,
    queryFn: async ({ signal }): Promise<Task[]> => {
      if (seen.current?.resetKey !== resetKey) seen.current = { resetKey, active: new Set(), told: false };
      const state = seen.current;
      try {
        const tasks = await latest.current.load(signal);
        if (signal.aborted) return tasks;
        const { isActive, onFinished } = latest.current.options;
        const finished = tasks.filter(task => state.active.has(task.id) && !isActive(task));
        state.active = new Set(tasks.filter(task => isActive(task)).map(task => task.id));
        state.told = false;
        // A fault in the screen must not count as a failed reading.
        for (const task of finished) queueMicrotask(() => onFinished?.(task));
        return tasks;
      } catch (error) {
        const { failureText = loadFailure } = latest.current.options;
        if (!signal.aborted && !state.told && failureText) toast.error(sentenceOf(error, failureText));
        if (!signal.aborted) state.told = true;
        throw error;
      }
    },
    refetchIntervalInBackground: true,
    refetchInterval({ state }) {
      // After a failed reading nobody knows whether there is something to follow.
      const follows = state.status === 'error' || state.data?.some(task => options.isActive(task));
      return follows && !options.paused ? options.everyMs : false;
    },
  });
  const { data, refetch } = query;
  // While the first answer is asked for again and again, the failure stays where it is shown.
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
