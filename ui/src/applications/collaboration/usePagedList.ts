import { useCallback, useEffect, useRef, useState } from 'react';
import type { CollaborationPage } from '../../api';
import { sentenceOf, toast, useLatest } from '../../kit';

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
}

/**
 * A list that grows page by page and is edited in place instead of being read again after each save. A failed load keeps
 * what was shown, and responses to an outdated key are ignored.
 */
export function usePagedList<Item extends { id: string }>(options: Options<Item>) {
  const { key } = options;
  const [items, setItems] = useState<Item[]>([]);
  const [paging, setPaging] = useState(emptyPaging);
  /** The key whose first page has loaded or failed. */
  const [answeredKey, setAnsweredKey] = useState<string>();
  const latest = useLatest({ ...options, paging });
  const request = useRef(0);

  const load = useCallback(
    async (page: number, replaces: boolean) => {
      const { key, fetchPage, failure, onReplaced } = latest.current;
      const own = ++request.current;
      setPaging(now => ({ ...(replaces ? emptyPaging : now), loading: true, failed: false }));
      try {
        const answer = await fetchPage(page);
        if (own !== request.current) return;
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
    remove(id: string) {
      setItems(now => now.filter(item => item.id !== id));
      // The server's later records shift up by one, so the last page must be loaded again.
      setPaging(now => (now.hasMore && now.page > 0 ? { ...now, page: now.page - 1 } : now));
    },
  };
}

/** Converts the paging state for `LoadMoreSentinel`. */
export const sentinelOf = ({ hasMore, loading, failed }: CollaborationPaging) => ({ hasMore, loading, failed });
