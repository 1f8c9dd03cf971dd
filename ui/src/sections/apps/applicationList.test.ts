/*
 * Checks how the application list is loaded, filtered and grouped, and how a deep link picks an
 * application and an address. The loader tests pass in a fake list function instead of the server,
 * so paging, failures and removals are played out in memory. The other tests call pure functions
 * with small applications built by one helper, and compare mostly keys, because order and
 * membership are what matters here.
 */
import { expect, test, vi } from 'vitest';
import type { AiApplication } from '../../../../common/api/apps';
import { createApplicationLoader, emptyList, groupApplicationsByCategory, visibleApplications } from './applicationList';
import { requestedAddress, wantedKey } from './deepLink';

/**
 * The cast lets a test give just the fields it needs. The name equals the key, so the sorting test
 * can read the order of names from the keys.
 */
const app = (appKey: string, fields: Partial<AiApplication> = {}) => ({ appKey, name: appKey, enabled: true, ...fields }) as AiApplication;
const keys = (applications: AiApplication[]) => applications.map(({ appKey }) => appKey);

test('pages are merged without repeats, equal requests are joined, and each scope has its own list', async () => {
  // Page 1 holds a and b, and any other page repeats b, as a page does when the list shifts
  // between two requests.
  const list = vi.fn(async ({ page, appKey }: { page: number; appKey?: string }) => ({
    ...emptyList,
    applications: page === 1 ? [app('a'), app('b')] : [app('b'), app('late')],
    requestedApplication: appKey ? app(appKey) : undefined,
  }));
  const load = createApplicationLoader(list);
  // Both calls start before an answer arrives, so the second has to join the first. "late" isn't
  // on page 1: it comes from requestedApplication and is placed before the page's items.
  const [first] = await Promise.all([load('one', 1, true, 'late'), load('one', 1, true, 'late')]);
  expect(keys(first.applications)).toEqual(['late', 'a', 'b']);
  // toBe compares identity: "a" is already in the stored list, so the same object comes back
  // without a request.
  expect(await load('one', 1, false, 'a')).toBe(first);
  expect(list).toHaveBeenCalledTimes(1);
  expect(keys((await load('one', 2, false)).applications)).toEqual(['late', 'a', 'b']);
  // A failed request must not stay registered as in flight, or the next load of "other" would get
  // the same rejection again.
  list.mockRejectedValueOnce(new Error('离线'));
  await expect(load('other', 1, false)).rejects.toThrow('离线');
  expect(keys((await load('other', 1, false)).applications)).toEqual(['a', 'b']);
});

test('no application is missing when others have been removed between two pages', async () => {
  let all = Array.from({ length: 120 }, (_, index) => app(`app-${index}`));
  const load = createApplicationLoader(async ({ page, pageSize }) => ({
    applications: all.slice((page - 1) * pageSize, page * pageSize),
    pagination: { ...emptyList.pagination, page, hasMore: page * pageSize < all.length },
  }));
  await load('one', 1, true);
  // With 48 to a page, page 2 of the shortened list starts at app-53, so app-48 to app-52 would be
  // skipped if the loader trusted the page number alone.
  const removed = all.slice(0, 5);
  all = all.slice(5);
  await load('one', 2, false);
  // The removed five are still expected, because they were read with page 1 and later pages add to
  // that list. Both sides are sorted since order isn't tested here.
  expect(keys((await load('one', 3, false)).applications).sort()).toEqual(keys([...removed, ...all]).sort());
});

test('a personal account has no staff applications, and nobody sees one that is switched off', () => {
  const all = [app('finance'), app('off', { enabled: false }), app('task-collaboration'), app('human-resources'), app('image-generation')];
  expect(keys(visibleApplications(all, true))).toEqual(['image-generation', 'human-resources', 'task-collaboration', 'finance']);
  expect(keys(visibleApplications(all, false))).toEqual(['image-generation', 'task-collaboration', 'finance']);
});

test('categories and their applications are sorted highest first, then in Chinese order', () => {
  const placed = (name: string, categoryName: string, categorySortOrder: number, sortOrder = 0) =>
    app(name, { categoryKey: categoryName, categoryName, categorySortOrder, sortOrder });
  // The group 经营 ranks by its highest category order, 9, and so comes before 办公 with 5. Inside it
  // that 9 doesn't count: 门店 leads with its own order 5, and 财务 and 资产 tie at 0 and follow by
  // name.
  const groups = groupApplicationsByCategory([
    placed('资产', '经营', 1),
    placed('财务', '经营', 9),
    placed('门店', '经营', 1, 5),
    placed('审批', '办公', 5),
  ]);
  expect(groups.map(({ name, applications }) => [name, keys(applications)])).toEqual([
    ['经营', ['门店', '财务', '资产']],
    ['办公', ['审批']],
  ]);
});

test.each([
  [{ directApplicationKey: 'direct', requestedAppKey: 'asked' }, '?app=address', 'direct'],
  [{ requestedAppKey: 'asked' }, '?app=address', 'address'],
  [{ requestedAppKey: 'asked', requestedTaskId: '7' }, '', 'asked'],
  [{}, '?taskId=7', 'task-collaboration'],
  [{}, '', ''],
])('the link %o at "%s" wants "%s"', (link, search, key) => expect(wantedKey(link, search)).toBe(key));

test.each([
  ['shop', 'https://shop.example/orders/7', true],
  ['shop', 'https://evil.example/orders/7', false],
  ['shop', 'orders/7', false],
  ['other', 'https://shop.example/orders/7', false],
])('a link for %s to %s is followed: %s', (requestedAppKey, url, followed) => {
  const link = { requestedAppKey, requestedApplicationUrl: url, taskRequestVersion: 1 };
  expect(requestedAddress(app('shop', { entryPage: 'https://shop.example/' }), link)).toBe(followed ? url : undefined);
});
