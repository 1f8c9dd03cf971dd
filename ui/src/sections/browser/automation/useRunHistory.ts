/*
 * Collects browser skill runs from the desktop bridge and the server into one list that grows page
 * by page. `reload` reads the first page every two seconds while the hook is active, and
 * `loadMore` reads the page after the last one loaded. Both pass through `readPage` and merge by
 * id into the shared `sources` state. When a refresh no longer touches the held runs, the list
 * starts again at page 1.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import type { LocalRunRecord } from '../../../../../common/skill/run';
import { automationApi } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import { repeat } from '../../../host/repeat';
import { useLatest } from '../../../kit';
import { mergeRunHistory, type RunSources } from './runHistory';

const pageSize = 20;
const refreshMs = 2000;

/** Sources fail independently: the others are still shown. */
async function readPage(page: number) {
  // The local history is asked for one row more than a page, so 21 rows mean that another page
  // follows; page 3 starts at offset 40. The execution tasks aren't paged and are read again with
  // every page.
  const [localTasks, local, server] = await Promise.all([
    qiwu?.browser.executionTasks().catch(() => []),
    qiwu?.browser.localRunHistory({ limit: pageSize + 1, offset: (page - 1) * pageSize }).catch(() => undefined),
    automationApi.listBrowserSkillRuns({ page, pageSize }).catch(() => undefined),
  ]);
  // A failed read becomes an empty list here, while `local` stays undefined for the `allFailed`
  // check.
  const localRuns = (local ?? []) as LocalRunRecord[];
  return {
    sources: {
      localTasks: localTasks ?? [],
      localRuns: localRuns.slice(0, pageSize),
      serverRuns: server?.runs ?? [],
      serverTasks: server?.running ?? [],
    },
    hasMore: localRuns.length > pageSize || server?.hasMore === true,
    serverFailed: !server,
    allFailed: !server && !local,
  };
}

/**
 * Fresh rows win over held ones with the same id, so a changed status gets through: fresh [c, b]
 * and held [b, a] give [c, b, a]. An older page passed as `fresh` lands in front, so the result
 * isn't in time order.
 */
function merged<Row>(fresh: Row[], held: Row[], idOf: (row: Row) => string): Row[] {
  const ids = new Set(fresh.map(idOf));
  return [...fresh, ...held.filter(row => !ids.has(idOf(row)))];
}

const idsOf = {
  localRuns: ({ localRunId }: RunSources['localRuns'][number]) => localRunId,
  serverRuns: ({ id }: RunSources['serverRuns'][number]) => id,
};

/** Whether more runs than a page holds have been added since. */
function isGapBefore<Row>(held: Row[], fresh: Row[], idOf: (row: Row) => string): boolean {
  // A full page without a known id can't be joined to the held runs. Fewer than 20 rows are either
  // the whole source or a failed read, so neither counts as a gap. Exactly 20 new runs do count,
  // as nothing overlaps.
  const ids = new Set(held.map(idOf));
  return held.length > 0 && fresh.length >= pageSize && !fresh.some(row => ids.has(idOf(row)));
}

/** The runs from the server, the local history and the execution windows, refreshed while `active`. */
export function useRunHistory(active: boolean) {
  const [sources, setSources] = useState<RunSources>();
  const [paging, setPaging] = useState({ page: 1, hasMore: false, loading: false, failed: false });
  const [error, setError] = useState('');
  const latest = useLatest({ sources, paging });

  // The updater form lets a refresh and a `loadMore` that finish close together both keep their
  // rows. Tasks are replaced, not merged, so finished ones disappear.
  const add = useCallback((fresh: RunSources) => {
    setSources(held => ({
      ...fresh,
      localRuns: merged(fresh.localRuns, held?.localRuns ?? [], idsOf.localRuns),
      serverRuns: merged(fresh.serverRuns, held?.serverRuns ?? [], idsOf.serverRuns),
    }));
  }, []);
  const reload = useCallback(async () => {
    const { sources: fresh, hasMore, allFailed } = await readPage(1);
    // Read after the await, because `loadMore` may have changed the state in the meantime.
    const { sources: held, paging } = latest.current;
    setError(allFailed ? '获取执行历史失败' : '');
    const hasGap =
      held &&
      (isGapBefore(held.localRuns, fresh.localRuns, idsOf.localRuns) || isGapBefore(held.serverRuns, fresh.serverRuns, idsOf.serverRuns));
    // Page 1 tells whether more follows only as long as it is the last page loaded; later,
    // `loadMore` sets `hasMore`. If there is a gap while a page is loading, this refresh changes
    // no runs and leaves the reset to a later one.
    if (!hasGap) {
      add(fresh);
      setPaging(old => (old.page === 1 && !old.failed ? { ...old, hasMore } : old));
    } else if (!paging.loading) {
      // The earlier runs follow again, page by page. A source that couldn't be read keeps its runs.
      const { localRuns, serverRuns } = fresh;
      setSources({
        ...fresh,
        localRuns: localRuns.length > 0 ? localRuns : held.localRuns,
        serverRuns: serverRuns.length > 0 ? serverRuns : held.serverRuns,
      });
      setPaging({ page: 1, hasMore, loading: false, failed: false });
    }
  }, [add, latest]);
  useEffect(() => (active ? repeat(refreshMs, reload) : undefined), [active, reload]);

  async function loadMore() {
    if (paging.loading) return;
    setPaging({ ...paging, loading: true, failed: false });
    const { sources: earlier, hasMore, serverFailed } = await readPage(paging.page + 1);
    // Added even if the server failed, so that the local runs of this page show. A retry reads the
    // same page again, and merging by id drops the repeats.
    add(earlier);
    // Continuing without the server's page would leave a gap that is never filled.
    const isIncomplete = serverFailed && !!sources?.serverRuns.length;
    // If page 3 fails, `page` stays 2 and the next call asks for page 3 again. Without any held
    // server runs, the local history pages on alone.
    setPaging(
      isIncomplete ? { ...paging, loading: false, failed: true } : { page: paging.page + 1, hasMore, loading: false, failed: false },
    );
  }

  return { items: useMemo(() => sources && mergeRunHistory(sources), [sources]), error, paging, reload, loadMore };
}
