import { type InfiniteData, type QueryClient, type QueryKey, useInfiniteQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useId, useMemo, useRef, useState } from 'react';
import { toast } from '../layout/toast';
import { pageKeptQuietly, useShownPlace } from './comingBack';
import { sentenceOf } from './errorTexts';
import { keyOf, type Loaded, ownId, useOwner } from './names';
import { type Page, readNextPage } from './page';
import { isRereading } from './reread';
import { useLatest } from './useLatest';

interface InfiniteListOptions<Item, Extra> {
  name: string;
  /** Everything that the result depends on; a new key starts with an empty list. */
  resetKey: string;
  errorMessage: string;
  /** `caller`: the screen shows `error` itself, so a failed load is not also a toast. */
  report?: 'caller';
  enabled?: boolean;
  /** Put this after `fetchPage`, from which TypeScript infers the item type. */
  idOf?(item: Item): string;
  /** Interval in milliseconds for silently reloading the first page and prepending its new items. */
  refreshEvery?: number;
  fetchPage(page: number, next: string | undefined, signal: AbortSignal): Promise<Page<Item, Extra>>;
}

export type InfiniteList<Item, Extra> = Loaded & {
  items: Item[];
  extra?: Extra;
  /** Also true after the first page failed: an empty list has ended only when this is false. */
  hasMore: boolean;
  /** The last page failed to load; earlier items are kept. */
  failed: boolean;
  loadMore(): void;
  /** Updates items that are already in the list and prepends new ones. */
  put(items: Item[]): void;
};

interface Position {
  page: number;
  next?: string;
}
type Pages<Item, Extra> = InfiniteData<Page<Item, Extra>, Position>;

/** A list that grows at its end, one page at a time. */
export function useInfiniteList<Item, Extra = unknown>(options: InfiniteListOptions<Item, Extra>): InfiniteList<Item, Extra> {
  const { name, resetKey, errorMessage, enabled = true, idOf = ownId, refreshEvery } = options;
  const client = useQueryClient();
  const owner = useOwner();
  const instance = useId();
  const queryKey = useMemo(() => keyOf(name, owner, instance, resetKey), [name, owner, instance, resetKey]);
  const latest = useLatest({ ...options, idOf });
  const reportedFailure = useRef<string>(undefined);

  const query = useInfiniteQuery({
    queryKey,
    enabled,
    gcTime: 0,
    meta: useShownPlace(),
    initialPageParam: { page: 1 } as Position,
    queryFn: async ({ pageParam, signal }): Promise<Page<Item, Extra>> => {
      const { fetchPage, idOf } = latest.current;
      try {
        if (pageParam.next !== undefined || !isGrowing(client, queryKey)) return await fetchPage(pageParam.page, pageParam.next, signal);
        const loaded = client.getQueryData<Pages<Item, Extra>>(queryKey)?.pages.flatMap(({ items }) => items) ?? [];
        return await readNextPage(number => fetchPage(number, undefined, signal), pageParam.page, loaded, idOf);
      } catch (error) {
        const kept = pageKeptQuietly<Page<Item, Extra>, Position>(client, queryKey, pageParam);
        if (kept) return kept;
        const isAnnounced = signal.aborted || isRereading(client, name);
        if (!isAnnounced && latest.current.report !== 'caller') toast.error(sentenceOf(error, errorMessage));
        throw error;
      }
    },
    getNextPageParam: (last, pages, position) => nextPosition(last, pages, position),
  });

  const put = useCallback(
    (items: Item[]) => {
      const { idOf } = latest.current;
      client.setQueryData<Pages<Item, Extra>>(queryKey, old => {
        if (!old || old.pages.length === 0) return old;
        const updates = new Map(items.map(item => [idOf(item), item]));
        const pages = old.pages.map(page => ({
          ...page,
          items: page.items.map(item => {
            const id = idOf(item);
            const changed = updates.get(id);
            if (changed === undefined) return item;
            updates.delete(id);
            return changed;
          }),
        }));
        return { ...old, pages: [{ ...pages[0], items: [...updates.values(), ...pages[0].items] }, ...pages.slice(1)] };
      });
    },
    [client, queryKey, latest],
  );

  useEffect(() => {
    if (!enabled || !refreshEvery) return;
    const control = new AbortController();
    const timer = setInterval(async () => {
      // Skip the refresh if a load is already in progress.
      if (client.isFetching({ queryKey }) > 0) return;
      try {
        const page = await latest.current.fetchPage(1, undefined, control.signal);
        reportedFailure.current = undefined;
        if (!control.signal.aborted) put(page.items);
      } catch (error) {
        if (control.signal.aborted || reportedFailure.current === resetKey) return;
        reportedFailure.current = resetKey;
        toast.error(sentenceOf(error, latest.current.errorMessage));
      }
    }, refreshEvery);
    return () => {
      control.abort();
      clearInterval(timer);
    };
  }, [enabled, refreshEvery, client, queryKey, latest, put, resetKey]);

  const { data, isFetching, isFetchingNextPage, isError, hasNextPage, fetchNextPage, refetch } = query;
  // Set when the next page is requested during a reload, which it must wait for.
  const [waiting, setWaiting] = useState(false);
  useEffect(() => {
    if (!waiting || isFetching) return;
    setWaiting(false);
    void fetchNextPage();
  }, [waiting, isFetching, fetchNextPage]);
  const items = useMemo(() => {
    const merged = new Map<string, Item>();
    for (const page of data?.pages ?? []) for (const item of page.items) if (!merged.has(idOf(item))) merged.set(idOf(item), item);
    return [...merged.values()];
  }, [data]);

  return {
    items,
    extra: data?.pages.at(-1)?.extra,
    hasMore: data ? hasNextPage : isError,
    failed: isError && !isFetching,
    loading: isFetching && (!data || isFetchingNextPage || waiting),
    error: query.error ? sentenceOf(query.error, errorMessage) : undefined,
    reload: useCallback(async () => void (await refetch()), [refetch]),
    loadMore: useCallback(() => {
      if (client.isFetching({ queryKey }) > 0) setWaiting(!isGrowing(client, queryKey));
      else void (client.getQueryData(queryKey) ? fetchNextPage() : refetch());
    }, [client, queryKey, fetchNextPage, refetch]),
    put,
  };
}

/** Its next page is being loaded, rather than all of its pages. */
const isGrowing = (client: QueryClient, queryKey: QueryKey) => client.getQueryState(queryKey)?.fetchMeta?.fetchMore !== undefined;

/** Where the next page begins; undefined when the list has ended. */
function nextPosition(last: Page<unknown>, pages: Page<unknown>[], position: Position): Position | undefined {
  const read = pages.reduce((count, page) => count + page.items.length, 0);
  const more = last.hasMore ?? (last.next !== undefined || (last.total !== undefined && read < last.total));
  // A server that reports more but returns no rows and no new position would be polled forever.
  const moved = last.items.length > 0 || (last.next !== undefined && last.next !== position.next);
  return more && moved ? { page: position.page + 1, next: last.next } : undefined;
}
