/*
 * Loads applications page by page into one merged list per scope, and derives from such a list
 * what the page displays. The loader keeps two maps in its closure: finished lists, and requests
 * under way, so repeated or simultaneous calls share their work. Page 1 starts a scope's list
 * afresh and later pages extend it, so pages have to be loaded in order. The remaining functions
 * are pure: they filter, order, group or search the list they are given and leave it unchanged.
 */
import { type AiApplication, codeAppPrefix } from '../../../../common/api/apps';
import type { Pagination } from '../../api';
import { readNextPage } from '../../kit';

export interface ApplicationList {
  applications: AiApplication[];
  pagination: Pagination;
}

type ListApplications = (query: {
  page: number;
  pageSize: number;
  appKey?: string;
}) => Promise<ApplicationList & { requestedApplication?: AiApplication }>;

const pageSize = 48;
/**
 * Page 0 means that nothing has been read yet, as real pages start at 1.
 */
export const emptyList: ApplicationList = { applications: [], pagination: { page: 0, pageSize, total: 0, totalPages: 0, hasMore: false } };

/** Loads pages of applications and keeps what it has read for each scope: one user in one team. */
export function createApplicationLoader(listApplications: ListApplications) {
  const lists = new Map<string, ApplicationList>();
  const inFlight = new Map<string, Promise<ApplicationList>>();

  async function read(scope: string, page: number, appKey: string) {
    // Page 1 drops what was stored, so a forced reload also removes applications that no longer
    // exist. Later pages need the earlier items for merging.
    const earlier = page === 1 ? [] : (lists.get(scope)?.applications ?? []);
    async function readItems(number: number) {
      const answer = await listApplications({ page: number, pageSize, appKey: appKey || undefined });
      return { ...answer, items: answer.applications };
    }
    // Later pages go through readNextPage, which gets the earlier items and their key, because
    // items may have moved to another page since the last request.
    const { items, requestedApplication, pagination } = await (page === 1
      ? readItems(1)
      : readNextPage(readItems, page, earlier, one => one.appKey));
    const merged = new Map<string, AiApplication>();
    // The first entry for a key wins, so an application already listed keeps its place and its
    // data. A newly requested one comes after the earlier items but before those of this page.
    for (const application of [...earlier, ...(requestedApplication ? [requestedApplication] : []), ...items])
      if (!merged.has(application.appKey))
        merged.set(application.appKey, { ...application, usageCount: Number(application.usageCount) || 0 });
    const list = { applications: [...merged.values()], pagination };
    lists.set(scope, list);
    return list;
  }

  return function loadApplicationsPage(scope: string, page: number, force: boolean, appKey = ''): Promise<ApplicationList> {
    const cached = lists.get(scope);
    // The stored list is returned with every page merged so far, not just the first. A wanted key
    // that isn't in it forces a request, which can bring that application along.
    if (!force && page === 1 && cached && (!appKey || cached.applications.some(application => application.appKey === appKey)))
      return Promise.resolve(cached);
    const key = [scope, page, appKey].join(':');
    // The entry is removed on success and on failure, so a failed request can be tried again. The
    // key leaves out `force`: a forced call joins an equal request that is already running.
    const request = inFlight.get(key) ?? read(scope, page, appKey).finally(() => inFlight.delete(key));
    inFlight.set(key, request);
    return request;
  };
}

/** Whether the application runs as a separate web page. */
export const isHosted = ({ source, appKey }: AiApplication): boolean =>
  source === 'custom' || source === 'saas' || appKey.startsWith(codeAppPrefix);

/**
 * Only an explicit false denies access; a missing value counts as accessible.
 */
export const isAccessible = ({ memberAccessible }: AiApplication): boolean => memberAccessible !== false;

const teamOnly = ['human-resources', 'approval-management'];
const clientDefined = ['approval-management', 'task-collaboration'];
/**
 * The order of this array is the display order of the applications that come first.
 */
const leading = ['image-generation', 'video-generation', 'human-resources', ...clientDefined];

/** The applications that the page shows. `inTeam` is false for a personal account, which has no staff to manage. */
export function visibleApplications(list: readonly AiApplication[], inTeam: boolean): AiApplication[] {
  // Applications outside `leading` share the place after its last index, 5, and the stable sort
  // keeps their given order.
  const place = ({ appKey }: AiApplication) => (leading.includes(appKey) ? leading.indexOf(appKey) : leading.length);
  return list
    .filter(({ enabled, appKey }) => enabled && appKey && (inTeam || !teamOnly.includes(appKey)))
    .map(application =>
      clientDefined.includes(application.appKey) ? { ...application, source: 'desktop' as const, entryPage: '' } : application,
    )
    .sort((one, other) => place(one) - place(other));
}

interface ApplicationGroup {
  key: string;
  name: string;
  sortOrder: number;
  applications: AiApplication[];
}

/**
 * Higher numbers come first, and equal ones are ordered by name under Chinese collation.
 */
const inDisplayOrder = (one: { sortOrder: number; name: string }, other: { sortOrder: number; name: string }) =>
  other.sortOrder - one.sortOrder || one.name.localeCompare(other.name, 'zh-CN');

export function groupApplicationsByCategory(applications: readonly AiApplication[]): ApplicationGroup[] {
  // Each key comes from the applications themselves, so no group is empty and members[0] exists.
  const groups = [...new Set(applications.map(({ categoryKey }) => categoryKey))].map(key => {
    const members = applications.filter(({ categoryKey }) => categoryKey === key);
    // Members may disagree about their category's order, so the highest counts: 1, 9 and 1 give 9.
    const sortOrder = Math.max(...members.map(({ categorySortOrder }) => categorySortOrder));
    return { key, name: members[0].categoryName, sortOrder, applications: members.toSorted(inDisplayOrder) };
  });
  return groups.sort(inDisplayOrder);
}

export function searchApplications(applications: readonly AiApplication[], search: string): AiApplication[] {
  // A blank search becomes an empty string, which every present name or description contains.
  const wanted = search.trim().toLowerCase();
  return applications.filter(({ name, description }) => [name, description].some(text => text?.toLowerCase().includes(wanted)));
}
