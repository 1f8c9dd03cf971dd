import { useCallback, useEffect, useRef, useState } from 'react';
import type { CollaborationPage } from '../../api';
import { readNextPage, readShownPages, sentenceOf, toast, useLatest, useReadOnReturn } from '../../kit';

export interface CollaborationPaging extends CollaborationPage {
  loading: boolean;
  loaded: boolean;
  /** The last page request failed. */
  failed: boolean;
}

export const emptyPaging: CollaborationPaging = { page: 0, hasMore: false, loading: false, loaded: false, failed: false };
export const pagingAfter = ({ page, hasMore }: CollaborationPage): CollaborationPaging => ({ ...emptyPaging, page, hasMore, loaded: true });
export const failedPaging = (before: CollaborationPaging): CollaborationPaging => ({
  ...before,
  hasMore: true,
  loading: false,
  failed: true,
});

/** Existing records keep their position and get the newer values; new records are appended. */
export const mergeById = <Item extends { id: string }>(items: Item[], more: Item[]) => [
  ...new Map([...items, ...more].map(item => [item.id, item])).values(),
];

interface Options<Item> {
  /** Identifies the query. A new key replaces the list; without a key nothing is loaded. */
  key: string | undefined;
  fetchPage(page: number): Promise<CollaborationPage & { items: Item[] }>;
  /** The error toast's fallback text; without it a failure shows only in `paging`. */
  failure?: string;
  onReplaced?(): void;
  /** Reads again what belongs to these records and is in the list too; it returns all of them. */
  withRelated?(items: Item[]): Promise<Item[]>;
}

/**
 * A list that grows page by page and is edited in place instead of being read again after each save. It is read again when the user comes
 * back to it. A failed load keeps what was shown, and responses to an outdated key are ignored.
 */
export function usePagedList<Item extends { id: string }>(options: Options<Item>) {
  const { key } = options;
  const [items, setItems] = useState<Item[]>([]);
  const [paging, setPaging] = useState(emptyPaging);
  /** The key whose first page has loaded or failed. */
  const [answeredKey, setAnsweredKey] = useState<string>();
  const latest = useLatest({ ...options, paging, items });
  const request = useRef(0);

  const load = useCallback(
    async function load(page: number, replaces: boolean): Promise<void> {
      const { key, items, fetchPage, failure, onReplaced } = latest.current;
      const own = ++request.current;
      setPaging(now => ({ ...(replaces ? emptyPaging : now), loading: true, failed: false }));
      try {
        const answer = replaces ? await fetchPage(page) : await readNextPage(fetchPage, page, items);
        if (own !== request.current) return;
        // The response may lack what the user has changed meanwhile.
        if (replaces && items !== latest.current.items) return load(page, true);
        setItems(now => (replaces ? answer.items : mergeById(now, answer.items)));
        setPaging(pagingAfter(answer));
        if (replaces) onReplaced?.();
      } catch (error) {
        if (own !== request.current) return;
        if (failure) toast.error(sentenceOf(error, failure));
        setPaging(failedPaging);
      }
      setAnsweredKey(key);
    },
    [latest],
  );

  useReadOnReturn(async function readAgain(): Promise<void> {
    const { key, paging, items, fetchPage, withRelated = rows => rows } = latest.current;
    if (key === undefined || !paging.loaded || paging.loading) return;
    const own = request.current;
    const answer = await readShownPages(fetchPage, paging.page);
    const rows = await withRelated(answer.items);
    if (own !== request.current) return;
    // The response may lack what the user has changed meanwhile.
    if (items !== latest.current.items) return readAgain();
    setItems(mergeById(rows, []));
    setPaging(pagingAfter(answer));
  });

  useEffect(() => {
    setAnsweredKey(undefined);
    if (key !== undefined) void load(1, true);
    return () => void request.current++;
  }, [key, load]);

  return {
    items,
    setItems,
    paging,
    /** `items` belongs to an earlier key, or has not been loaded yet. */
    replacing: answeredKey !== key,
    /** Reads the first page again while the old rows stay. */
    reload: useCallback(() => load(1, true), [load]),
    loadMore: useCallback(() => {
      const { page, hasMore, loading, loaded } = latest.current.paging;
      if (hasMore && !loading) void load(page + 1, !loaded);
    }, [latest, load]),
    remove: (id: string) => setItems(now => now.filter(item => item.id !== id)),
  };
}

/** Converts the paging state for `LoadMoreSentinel`. */
export const sentinelOf = ({ hasMore, loading, failed }: CollaborationPaging) => ({ hasMore, loading, failed });
