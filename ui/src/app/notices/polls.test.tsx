/*
 * Tests both notice pollers and the wording of relative times under a fake clock. Each poller
 * writes into a real notice store that sits on a fake bridge, so a test can compare what is listed
 * with what was announced to the system. Polls happen only when a test advances the clock, and the
 * function in stop ends the current poller.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeBridge } from '../../../../common/bridge/fake';
import type { ScheduledRun, ServerNotice } from '../../api';
import { createNoticeStore } from '../../host/notices/store';
import { followScheduledRuns, followTeamNotices } from './polls';
import { relativeNoticeTime } from './relativeNoticeTime';

const team = { userId: 'lin', enterpriseId: 'tea', enterpriseName: '青岚茶业' };
/**
 * 08:00 UTC is 16:00 in China. The last row of the time table at the end expects that hour, so
 * these tests need a machine set to UTC+8.
 */
const now = new Date('2026-03-02T08:00:00Z');
const clock = { toFake: ['setTimeout', 'clearTimeout', 'Date'] as const };
let stop: () => void;
beforeEach(() => {
  // The spread turns the readonly tuple into the mutable array that the option's type asks for.
  vi.useFakeTimers({ toFake: [...clock.toFake], now });
});
afterEach(() => {
  // The first test also stops its poller itself, so the function may run twice.
  stop?.();
  vi.useRealTimers();
});

/**
 * announced() takes the title from the argument of each recorded bridge call, so a notice that was
 * only listed doesn't show up in it.
 */
function open() {
  const { qiwu, calls } = fakeBridge({ systemNotify: () => undefined });
  const store = createNoticeStore({ bridge: qiwu });
  store.setNoticeOwner(team);
  return { store, announced: () => calls.map(([, notice]) => (notice as { title: string }).title) };
}
/**
 * The async variant also lets promises settle between timers, which the awaits inside a poll need.
 */
const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);

const notice = (id: string, extra: Partial<ServerNotice> = {}): ServerNotice => ({
  id,
  type: 'task_assigned',
  title: id,
  body: '',
  createdAt: now.toISOString(),
  isRead: false,
  desktopNotification: true,
  enterpriseId: '',
  targetId: 'task-7',
  targetAppKey: '',
  targetUrl: '',
  ...extra,
});

test('the first response fills the list silently, later notices are announced, and a failure changes nothing', async () => {
  const { store, announced } = open();
  // One answer for each poll, at 0, 15, 30 and 45 seconds. The second one fails, and polling goes
  // on regardless.
  const answers = [
    async () => ({ notifications: [notice('old')], deletedIds: [] }),
    async () => Promise.reject(new TypeError('Failed to fetch')),
    async () => ({ notifications: [notice('quiet', { desktopNotification: false }), notice('new'), notice('old')], deletedIds: [] }),
    async () => ({
      notifications: [notice('app', { type: 'application_message', targetAppKey: 'finance', targetUrl: 'https://a.example' })],
      deletedIds: ['old'],
    }),
  ];
  const notifications = vi.fn((_limit?: number, _known?: string[]) => answers.shift()!());
  stop = followTeamNotices(team, store, { notifications } as never);
  // Advancing by nothing still flushes the promises of the first poll, which starts at once.
  await vi.advanceTimersByTimeAsync(0);
  expect([store.listDesktopNotices().map(({ id }) => id), announced()]).toEqual([['enterprise-task-old'], []]);
  await vi.advanceTimersByTimeAsync(30_000);
  // Of the three notices in this answer, "quiet" doesn't want a system notification and "old" was
  // already seen, which leaves "new".
  expect(announced()).toEqual(['new']);
  await vi.advanceTimersByTimeAsync(15_000);
  // The poller sends back the server's own ids, without the "enterprise-task-" prefix that the
  // store's ids carry.
  expect(notifications.mock.lastCall).toEqual([50, ['quiet', 'new', 'old']]);
  const place = { section: 'apps', enterpriseId: 'tea', enterpriseName: '青岚茶业' };
  expect(store.listDesktopNotices().map(({ id, type, target }) => [id, type, target])).toEqual([
    ['enterprise-notification-app', 'message', { ...place, appKey: 'finance', applicationUrl: 'https://a.example' }],
    ['enterprise-task-quiet', 'task', { ...place, appKey: 'task-collaboration', taskId: 'task-7' }],
    ['enterprise-task-new', 'task', { ...place, appKey: 'task-collaboration', taskId: 'task-7' }],
  ]);
  // Four answers were used up, so a poll after stopping would show as a fifth call.
  stop();
  await minutes(1);
  expect(notifications).toHaveBeenCalledTimes(4);
});

test('a run that is still running is reported once it has ended', async () => {
  const { store } = open();
  const at = (minute: number) => new Date(+now + minute * 60_000).toISOString();
  const run = (id: string, status: ScheduledRun['status'], start: number, end?: number): ScheduledRun => ({
    id,
    taskTitle: id,
    status,
    createdAt: at(start),
    finishedAt: end ? at(end) : '',
  });
  const runs = [run('周报', 'running', 1), run('备份', 'success', 2, 3), run('同步', 'skipped', 2, 4)];
  const api = {
    // Returns runs created strictly after the given time, as the poller's cursor assumes when it
    // stops one millisecond before a running run.
    listRunsSince: async (since: string) => ({ runs: runs.filter(({ createdAt }) => createdAt > since) }),
  };
  stop = followScheduledRuns(store, api);
  await vi.advanceTimersByTimeAsync(0);
  const listed = () => store.listDesktopNotices().map(({ title, body }) => `${title}：${body}`);
  expect(listed()).toEqual(['定时任务未完成：同步 · 本次已跳过', '定时任务已完成：备份 · 执行成功']);
  // The first poll left the cursor just before minute 1, held back by this run although others
  // ended at minutes 3 and 4. The next poll therefore returns all three runs, and the list still
  // ends up with three notices, not five.
  runs[0] = run('周报', 'failed', 1, 5);
  await minutes(1);
  expect(listed()[0]).toBe('定时任务未完成：周报 · 执行失败');
  expect(listed()).toHaveLength(3);
});

// The values sit on the borders: 3,599,999 ms is still 59 whole minutes, and exactly one day
// already switches to the date.
test.each([
  [59_999, '刚刚'],
  [60_000, '1 分钟前'],
  [3_599_999, '59 分钟前'],
  [7_200_000, '2 小时前'],
  [86_400_000, '3/1 16:00'],
])('%i ms ago reads %s', (past, text) => expect(relativeNoticeTime(+now - past, +now)).toBe(text));
