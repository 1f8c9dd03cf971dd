import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useId, useMemo, useRef, useState } from 'react';
import { toast } from '../layout/toast';
import { keptQuietly, useShownPlace } from './comingBack';
import { sentenceOf } from './errorTexts';
import { isEqual } from './isEqual';
import { keyOf, type Loaded, loadFailure, ownId, useOwner } from './names';
import type { Page } from './page';
import { isRereading } from './reread';
import { useLatest } from './useLatest';
import { useLedgerPlace } from './useLedgerPlace';

export interface Ledger<Row, Filters = object, Extra = unknown> extends Loaded {
  /** The rows of the page; after a failure, the last ones loaded. */
  rows: Row[];
  /** The total number of rows, or -1 if unknown. */
  total: number;
  page: number;
  pageSize: number;
  extra?: Extra;
  filters: Filters;
  /** Whether any filter differs from its initial value. */
  narrowed: boolean;
  /** Where a failed load is shown: as a single toast, or as a notice above the rows. */
  failure: 'notice' | 'toast';
  retryText?: string;
  /** Whether anything has been loaded under the current account. */
  read: boolean;
  filter(change: Partial<Filters>): void;
  /** For a search button or Enter: leads to page 1, and reads the list again if nothing has changed. */
  search(change: Partial<Filters>): void;
  clearFilters(): void;
  goTo(page: number, pageSize?: number): void;
  /** The newest version of a row, for a dialog that stays open while the list is read again. */
  current(row: Row): Row;
  /** Replaces one row with its changed version. */
  replace(row: Row): void;
}

interface LedgerOptions<Row, Filters> {
  pageSize?: number;
  idOf?(row: Row): string;
  /** Filters and pages on the client; `load` is then called once for all rows. */
  local?(row: Row, filters: Filters): boolean;
  failure?: 'notice' | 'toast';
  /** The error for a failed load, if the server gives no message. */
  failureText?: string;
  /** Text of the retry button; 重新加载 by default. */
  retryText?: string;
  /** While false, nothing is loaded and the page number is kept, as for the list in a hidden tab. */
  enabled?: boolean;
  /** Milliseconds until the rows are silently reloaded; `false` disables that. */
  reloadEvery?(rows: Row[]): number | false;
}

type Query<Filters> = Filters & { page: number; pageSize: number };
/**
 * A paged, filtered list. `filters` holds everything that the result depends on, including outside values such as a month or a company; any
 * change returns to page 1. The list is reloaded after every `useSave` on its name.
 */
export function useLedger<Row, Filters extends object, Extra = unknown>(
  name: string,
  load: (query: Query<Filters>, signal: AbortSignal) => Promise<Page<Row, Extra>>,
  filters: Filters,
  options: LedgerOptions<Row, Filters> = {},
): Ledger<Row, Filters, Extra> {
  const { local, idOf = ownId, failure = 'toast', failureText = loadFailure } = options;
  const client = useQueryClient();
  const owner = useOwner();
  const instance = useId();

  const firstPageSize = options.pageSize ?? 20;
  const { start, page, pageSize, filters: current, narrowed, moves } = useLedgerPlace(filters, firstPageSize);
  const question: Query<Filters> = local ? { ...start, page: 1, pageSize: firstPageSize } : { ...current, page, pageSize };

  const [asked, setAsked] = useState(false);
  const isManualReload = useRef(false);
  const reportedFailure = useRef<unknown>(undefined);
  const latest = useLatest(load);
  const queryKey = keyOf(name, owner, instance, question);
  const query = useQuery({
    queryKey,
    gcTime: 0,
    meta: useShownPlace(),
    enabled: options.enabled ?? true,
    queryFn: async ({ signal }): Promise<Page<Row, Extra>> => {
      try {
        const answer = await latest.current(question, signal);
        reportedFailure.current = undefined;
        return local ? answer : asOnePage(answer, page, pageSize);
      } catch (error) {
        const kept = keptQuietly<Page<Row, Extra>>(client, queryKey);
        if (kept) return kept;
        // An auto-reloading list reports a failure once, not every few seconds.
        const isNewFailure = isManualReload.current || !(isEqual(reportedFailure.current, question) || isRereading(client, name));
        if (!signal.aborted && failure === 'toast' && isNewFailure) toast.error(sentenceOf(error, failureText));
        if (!signal.aborted) reportedFailure.current = question;
        throw error;
      }
    },
    refetchInterval: ({ state }) => (state.data && options.reloadEvery ? options.reloadEvery(state.data.items) : false),
  });

  const { data, refetch } = query;
  const lastPage = !data || local ? undefined : lastPageOf(data, page, pageSize);
  const pastEnd = lastPage !== undefined && page > lastPage;
  useEffect(() => {
    if (pastEnd) moves.goTo(lastPage);
  }, [pastEnd, lastPage, moves]);

  // A new query starts empty, and a failed one stays empty, so the rows on screen are kept here.
  const held = useRef<{ owner: string; answer: Page<Row, Extra> }>(undefined);
  if (data && !pastEnd) held.current = { owner, answer: data };
  const answer = held.current?.owner === owner ? held.current.answer : undefined;

  const matching = useMemo(() => {
    if (!answer) return [];
    return local ? answer.items.filter(row => local(row, current)) : answer.items;
  }, [answer, current]);
  const shownPage = local ? Math.min(page, Math.max(1, Math.ceil(matching.length / pageSize))) : page;
  const rows = useMemo(
    () => (local ? matching.slice((shownPage - 1) * pageSize, shownPage * pageSize) : matching),
    [matching, shownPage, pageSize, local === undefined],
  );

  const reload = useCallback(async () => {
    setAsked(true);
    isManualReload.current = true;
    await refetch();
    isManualReload.current = false;
    setAsked(false);
  }, [refetch]);

  return {
    rows,
    total: local ? matching.length : answer ? totalOf(answer, page, pageSize) : 0,
    page: shownPage,
    pageSize,
    extra: answer?.extra,
    filters: current,
    narrowed,
    failure,
    retryText: options.retryText,
    read: answer !== undefined,
    loading: pastEnd || (query.isFetching && (!data || asked)),
    error: query.error ? sentenceOf(query.error, failureText) : undefined,
    reload,
    ...moves,
    search(change) {
      if (!isEqual({ ...current, ...change }, current)) return moves.filter(change);
      moves.goTo(1);
      if (page === 1 || local) void reload();
    },
    current: row => (idOf(row) && answer?.items.find(item => idOf(item) === idOf(row))) || row,
    replace(row) {
      const id = idOf(row);
      const reading = client.isFetching({ queryKey }) > 0;
      // A response in flight may still contain the old row.
      void client.cancelQueries({ queryKey }).then(() => {
        client.setQueryData<Page<Row, Extra>>(
          queryKey,
          old => old && { ...old, items: old.items.map(item => (idOf(item) === id ? row : item)) },
        );
        if (reading) void refetch();
      });
    },
  };
}

/** Pages on the client if the server returns all rows at once. */
function asOnePage<Answer extends Page<unknown>>(answer: Answer, page: number, pageSize: number): Answer {
  const { items, total = items.length, hasMore = false } = answer;
  if (items.length <= pageSize || total !== items.length || hasMore) return answer;
  return { ...answer, items: items.slice((page - 1) * pageSize, page * pageSize), total };
}

function lastPageOf({ items, total }: Page<unknown>, page: number, pageSize: number): number {
  if (total !== undefined) return Math.max(1, Math.ceil(total / pageSize));
  return items.length === 0 ? Math.max(1, page - 1) : page;
}

function totalOf({ items, total, hasMore }: Page<unknown>, page: number, pageSize: number): number {
  return total ?? (hasMore ? -1 : (page - 1) * pageSize + items.length);
}
