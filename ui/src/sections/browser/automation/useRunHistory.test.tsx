/*
 * Checks that `useRunHistory` shows a list without holes when 30 runs arrive between two reloads
 * and its page holds 20. A mocked server slices `stored`, which the test swaps halfway.
 */
import { expect, test, vi } from 'vitest';
import { automationApi, type BrowserSkillRun } from '../../../api/browser';
import { renderHook } from '../../../testing/render';
import { useRunHistory } from './useRunHistory';

test('no run is missing after more runs than a page holds were added', async () => {
  // Newest first, one minute apart, with the start time as id, so a run has the same id in
  // `runs(60)` and `runs(90)`.
  const runs = (count: number) =>
    Array.from({ length: count }, (_, index) => {
      const startedAt = new Date(Date.UTC(2026, 0, 1, 0, count - index)).toISOString();
      return {
        id: startedAt,
        skillId: 'skill',
        skillName: '对账',
        status: 'success',
        startedAt,
        createdAt: startedAt,
        summary: {},
        trace: [],
      };
    }) as BrowserSkillRun[];
  let stored = runs(60);
  vi.spyOn(automationApi, 'listBrowserSkillRuns').mockImplementation(async ({ page = 1 } = {}) => ({
    runs: stored.slice(20 * (Number(page) - 1), 20 * Number(page)),
    running: [],
    hasMore: 20 * Number(page) < stored.length,
    page: Number(page),
  }));
  const history = await renderHook(() => useRunHistory(true));
  const shown = () => history.current.items?.length;
  // `loadMore` closes over the paging of its render, so wait for the new items before calling it
  // again.
  const loadNext = async (expected: number) => {
    await history.current.loadMore();
    await expect.poll(shown).toBe(expected);
  };
  await expect.poll(shown).toBe(20);
  await loadNext(40);
  stored = runs(90);
  await history.current.reload();
  await expect.poll(() => history.current.items?.[0].startedAt).toBe(stored[0].startedAt);
  // The new first page covers minutes 90 to 71 and the held runs start at 60, so paging restarts
  // from 20 items.
  for (const expected of [40, 60, 80, 90]) await loadNext(expected);
});
