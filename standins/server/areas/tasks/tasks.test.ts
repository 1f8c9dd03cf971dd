/*
 * Checks the calculation of firing times directly, then the whole path through a server: creating
 * a task, running it by the clock or by request, and reading the result as its owner or as someone
 * else.
 */
import { expect, test, vi } from 'vitest';
import { assistantTable } from '../../../../common/api/chat';
import { type Schedule, scheduledTasksTable } from '../../../../common/api/tasks';
import { openServer } from '../../../../tests/support/server';
import { nextRunAt } from './schedule';

// Times are in Beijing. A schedule fires strictly after the given moment, so 07:00 leads to the
// next day's 07:00. Weekday 0 is Sunday, and 00:30 there is still Saturday in UTC, which proves
// that the Beijing day counts. Day 31 falls back to 28 February. In the last row 01:00 UTC equals
// 09:00 in Beijing, so nothing is left to fire.
test.each<[Schedule, after: string, next: string | undefined]>([
  [{ scheduleType: 'daily', timeOfDay: '07:00' }, '2025-03-05T06:59', '2025-03-05T07:00'],
  [{ scheduleType: 'daily', timeOfDay: '07:00' }, '2025-03-05T07:00', '2025-03-06T07:00'],
  [{ scheduleType: 'weekly', timeOfDay: '00:30', weekday: 0 }, '2025-03-05T12:00', '2025-03-09T00:30'],
  [{ scheduleType: 'monthly', timeOfDay: '09:00', dayOfMonth: 31 }, '2025-01-31T10:00', '2025-02-28T09:00'],
  [{ scheduleType: 'monthly', timeOfDay: '09:00', dayOfMonth: 1 }, '2025-03-01T09:00', '2025-04-01T09:00'],
  [{ scheduleType: 'once', runAt: '2025-03-05T01:00:00Z' }, '2025-03-05T09:00', undefined],
])('%j after %s in Beijing fires at %s', (schedule, after, next) => {
  const inBeijing = (time: string) => new Date(`${time}:00+08:00`);
  expect(nextRunAt(schedule, inBeijing(after).getTime())).toBe(next && inBeijing(next).toISOString());
});

test('a due task runs by itself in a chat session, once, and only its owner sees it', async () => {
  const server = await openServer();
  const owner = server.signedIn('陈思雨');
  const api = owner.client(scheduledTasksTable);
  const { task } = await api.create({
    title: '问候',
    prompt: '你好',
    scheduleType: 'once',
    runAt: new Date(Date.now() + 3_600_000).toISOString(),
  });
  // Moves the clock one second past the task's time, an hour ahead, while letting it tick on. This
  // has to follow `create`, which refuses a time in the past. The mock can't call `Date.now`
  // itself without recursing, hence `performance`.
  vi.spyOn(Date, 'now').mockImplementation(() => performance.timeOrigin + performance.now() + 3_601_000);

  const run = await vi.waitUntil(async () => (await api.listRunsSince('')).runs.find(({ status }) => status !== 'running'), {
    timeout: 60_000,
  });
  expect(run).toMatchObject({ status: 'success', taskTitle: '问候', triggerType: 'schedule' });
  const { messages } = await owner.client(assistantTable).listMessages(run.sessionId!);
  // Exactly one question and one answer: a second run in this session would add more messages. The
  // answer is short enough to be stored in `summary`.
  expect(messages.map(({ content }) => content)).toEqual(['你好', run.summary]);
  expect((await api.list(1, 10)).tasks[0]).toMatchObject({ status: 'completed', lastRunStatus: 'success', sessionId: run.sessionId });

  await expect(server.signedIn('周远').client(scheduledTasksTable).getRunContent(run.id)).rejects.toThrow('不存在');
  await api.remove(task.id);
  // Removing the task takes its runs with it.
  expect((await api.listAllRuns(1, 10)).total).toBe(0);
});

test('a task for the computer fails while the computer is offline', async () => {
  const server = await openServer();
  const api = server.signedIn('陈思雨').client(scheduledTasksTable);
  const { task } = await api.create({ title: '日报', prompt: '在电脑上写一个文件', scheduleType: 'daily', timeOfDay: '09:00' });
  // Returns before the outcome is known, so the list is polled. The expected array has one
  // element, which also proves that there is a single run.
  await api.runNow(task.id);
  await expect
    .poll(async () => (await api.listAllRuns(1, 10)).runs)
    .toMatchObject([{ status: 'failed', summary: expect.stringContaining('不在线') }]);
});
