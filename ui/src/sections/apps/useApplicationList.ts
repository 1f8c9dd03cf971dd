import { useEffect, useMemo, useState } from 'react';
import type { AiApplication } from '../../../../common/api/apps';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import { useRecoveries } from '../../host/connection';
import { isPersonalSession, sentenceOf, toast, useLatest, useReadOnReturn, useReread } from '../../kit';
import { type ApplicationList, createApplicationLoader, emptyList, visibleApplications } from './applicationList';
import type { DeepLink } from './deepLink';

const loadApplicationsPage = createApplicationLoader(query => enterpriseApi.listApplications(query));

export type Applications = ReturnType<typeof useApplicationList>;

/**
 * The member's applications. The first page is read again whenever the page is shown again, and for each link, which may name an
 * application that is not known yet.
 */
export function useApplicationList(session: EnterpriseSession, { shown, ...link }: DeepLink & { shown: boolean }) {
  const scope = `${session.enterpriseId}/${session.user.id}`;
  const askedKey = link.directApplicationKey || link.requestedAppKey || '';
  const request = askedKey ? `${askedKey}:${link.taskRequestVersion}` : '';
  const [list, setList] = useState(emptyList);
  const [answer, setAnswer] = useState<{ request: string; failed: boolean }>();
  const [more, setMore] = useState<'loading' | 'failed'>();
  const recoveries = useRecoveries();

  // Refetched when the server is reachable again.
  useEffect(() => {
    if (!shown) return;
    let left = false;
    loadApplicationsPage(scope, 1, true, askedKey).then(
      loaded => {
        if (left) return;
        setList(loaded);
        setAnswer({ request, failed: false });
      },
      error => {
        if (left) return;
        toast.error(sentenceOf(error, '加载应用失败'));
        setAnswer({ request, failed: true });
      },
    );
    return () => {
      left = true;
    };
  }, [scope, askedKey, request, shown, recoveries]);

  const patch = (appKey: string, change: Partial<AiApplication>) =>
    setList(now => ({ ...now, applications: now.applications.map(one => (one.appKey === appKey ? { ...one, ...change } : one)) }));

  async function loadMore() {
    if (more === 'loading' || !list.pagination.hasMore) return;
    setMore('loading');
    try {
      const loaded = await loadApplicationsPage(scope, list.pagination.page + 1, false);
      setList(now => withLaterPage(now, loaded));
      setMore(undefined);
    } catch (error) {
      toast.error(sentenceOf(error, '加载更多应用失败'));
      setMore('failed');
    }
  }

  /** Rejects when the list can't be read. */
  const reload = async () => setList(await loadApplicationsPage(scope, 1, true, askedKey));
  useReread('saas-applications', () => reload().catch(() => {})); // read again anyway once the server is reachable

  const latestScope = useLatest(scope);
  useReadOnReturn(async () => {
    let loaded = await loadApplicationsPage(scope, 1, true, askedKey);
    try {
      while (loaded.pagination.hasMore && loaded.pagination.page < list.pagination.page)
        loaded = await loadApplicationsPage(scope, loaded.pagination.page + 1, false);
    } finally {
      // A later page is added to what was read last.
      if (scope === latestScope.current) setList(loaded);
    }
  });

  const inTeam = !isPersonalSession(session);
  return {
    visible: useMemo(() => visibleApplications(list.applications, inTeam), [list.applications, inTeam]),
    firstLoad: answer === undefined,
    /** The list was loaded for the current link, so an application that is missing from it doesn't exist. */
    answered: answer?.request === request && !answer.failed,
    hasMore: list.pagination.hasMore,
    more,
    loadMore,
    patch,
    remove: (appKey: string) => setList(now => ({ ...now, applications: now.applications.filter(one => one.appKey !== appKey) })),
    reload,
    countUse({ appKey, usageCount = 0, source }: AiApplication) {
      patch(appKey, { usageCount: usageCount + 1 });
      if (source === 'desktop') return;
      enterpriseApi.recordApplicationUsage(appKey).then(
        ({ usage }) => patch(appKey, { usageCount: usage.useCount }),
        () => {}, // the optimistic count stays
      );
    },
  };
}

/** Keeps the local changes made to the records since they were loaded. */
function withLaterPage(now: ApplicationList, { applications, pagination }: ApplicationList): ApplicationList {
  const shown = new Map(now.applications.map(application => [application.appKey, application]));
  return { applications: applications.map(application => shown.get(application.appKey) ?? application), pagination };
}
