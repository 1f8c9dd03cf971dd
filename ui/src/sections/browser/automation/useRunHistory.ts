import { useCallback, useEffect, useMemo, useState } from 'react';
import type { LocalRunRecord } from '../../../../../common/skill/run';
import { automationApi } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import { repeat } from '../../../host/repeat';
import { mergeRunHistory, type RunSources } from './runHistory';

const pageSize = 20;
const refreshMs = 2000;

/** Sources fail independently: the others are still shown. */
async function readPage(page: number) {
  const [localTasks, local, server] = await Promise.all([
    qiwu?.browser.executionTasks().catch(() => []),
    qiwu?.browser.localRunHistory({ limit: pageSize + 1, offset: (page - 1) * pageSize }).catch(() => undefined),
    automationApi.listBrowserSkillRuns({ page, pageSize }).catch(() => undefined),
  ]);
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

function merged<Row>(fresh: Row[], held: Row[], idOf: (row: Row) => string): Row[] {
  const ids = new Set(fresh.map(idOf));
  return [...fresh, ...held.filter(row => !ids.has(idOf(row)))];
}

/** The runs from the server, the local history and the execution windows, refreshed while `active`. */
export function useRunHistory(active: boolean) {
  const [sources, setSources] = useState<RunSources>();
  const [paging, setPaging] = useState({ page: 1, hasMore: false, loading: false, failed: false });
  const [error, setError] = useState('');

  const read = useCallback(async (page: number) => {
    const answer = await readPage(page);
    const fresh = answer.sources;
    setSources(held => ({
      ...fresh,
      localRuns: merged(fresh.localRuns, held?.localRuns ?? [], run => run.localRunId),
      serverRuns: merged(fresh.serverRuns, held?.serverRuns ?? [], run => run.id),
    }));
    return answer;
  }, []);
  const reload = useCallback(async () => {
    const { hasMore, allFailed } = await read(1);
    setError(allFailed ? '获取执行历史失败' : '');
    setPaging(old => (old.page === 1 && !old.failed ? { ...old, hasMore } : old));
  }, [read]);
  useEffect(() => (active ? repeat(refreshMs, reload) : undefined), [active, reload]);

  async function loadMore() {
    if (paging.loading) return;
    setPaging({ ...paging, loading: true, failed: false });
    const { hasMore, serverFailed } = await read(paging.page + 1);
    // Continuing without the server's page would leave a gap that is never filled.
    const isIncomplete = serverFailed && !!sources?.serverRuns.length;
    setPaging(
      isIncomplete ? { ...paging, loading: false, failed: true } : { page: paging.page + 1, hasMore, loading: false, failed: false },
    );
  }

  return { items: useMemo(() => sources && mergeRunHistory(sources), [sources]), error, paging, reload, loadMore };
}
