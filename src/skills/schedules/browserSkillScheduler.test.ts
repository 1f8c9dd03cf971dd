import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { missedNotice } from './awayNotices';
import { createBrowserSkillScheduler, type DueSchedule } from './browserSkillScheduler';
import { nextRunDate, type Plan } from './nextRunDate';

const local = (text: string) => new Date(text.replace(' ', 'T')); // in this computer's zone
test.each<[string, Plan, string, string]>([
  ['daily, after its time', { time: '09:30' }, '2026-08-27 10:15', '2026-08-28 09:30'],
  ['weekly', { cadence: 'weekly', daysOfWeek: [5], time: '11:20' }, '2026-08-27 10:15', '2026-08-28 11:20'],
  ['weekly, a week later', { cadence: 'weekly', daysOfWeek: [4], time: '10:00' }, '2026-08-27 10:15', '2026-09-03 10:00'],
  ['the 31st of a short month', { cadence: 'monthly', dayOfMonth: 31, time: '08:10' }, '2026-09-01 00:00', '2026-09-30 08:10'],
  ['the turn of the year', { cadence: 'monthly', dayOfMonth: 5, time: '08:10' }, '2026-12-06 00:00', '2027-01-05 08:10'],
  ['every 4 hours', { cadence: 'interval', intervalHours: 4 }, '2026-08-27 17:00', '2026-08-27 21:00'],
  [
    'every 4 hours of the working day',
    { cadence: 'interval', intervalHours: 4, limitToTimeRange: true, windowStart: '09:00', windowEnd: '18:00' },
    '2026-08-27 17:00',
    '2026-08-28 09:00',
  ],
])('next run: %s', (_what, plan, after, next) => expect(nextRunDate(plan, local(after))).toEqual(local(next)));

let userDataDir: string;
let clock: Date;
let due: DueSchedule[];
let missed: string[];
const logged: string[] = [];
const open: { dispose(): void }[] = [];
const start = () => {
  const scheduler = createBrowserSkillScheduler({
    userDataDir,
    onDue: one => due.push(one),
    onMissed: schedules => missed.push(missedNotice(schedules).body.split('到点')[0]),
    onDataFailure: text => logged.push(text),
    log: text => logged.push(text),
    now: () => clock,
  });
  open.push(scheduler);
  return scheduler;
};
const signIn = { enterpriseId: 'e', userId: 'u' };
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'schedules-'));
  clock = local('2026-08-27 08:59:40');
  due = [];
  missed = [];
});
afterEach(() => {
  for (const scheduler of open.splice(0)) scheduler.dispose();
  rmSync(userDataDir, { recursive: true, force: true });
});

test('a schedule is due once at its time, and not at all if the computer was asleep then', () => {
  const scheduler = start();
  expect(() => scheduler.upsert({ skillId: 'a' })).toThrow('请先登录后再设置定时执行');
  scheduler.setContext(signIn);
  scheduler.upsert({ skillId: 'a', time: '09:00', siteOrigin: 'https://a' });
  scheduler.upsert({ skillId: 'b', time: '09:00', concurrencyMode: 'parallel' });
  scheduler.upsert({ skillId: 'late', time: '09:01' });
  clock = local('2026-08-27 09:00:10');
  scheduler.tick();
  clock = local('2026-08-27 09:00:40');
  scheduler.tick();
  expect(due).toMatchObject([
    { skillId: 'a', siteOrigin: 'https://a', concurrencyMode: 'queue-site', lastStatus: 'dispatched' },
    { skillId: 'b', concurrencyMode: 'parallel', nextRunAt: local('2026-08-28 09:00').toISOString() },
  ]);
  expect(due[0].runId).not.toBe(due[1].runId);
  clock = local('2026-08-27 12:00');
  expect(scheduler.tick()).toEqual([]);
  expect(scheduler.get('late')).toMatchObject({ nextRunAt: local('2026-08-28 09:01').toISOString(), lastRunAt: '' });
  expect(missed).toEqual(['「自动化」（8月27日 09:01）']);
});

test('who was away is told once what did not run, and nobody else is', () => {
  const before = start();
  before.setContext(signIn);
  before.upsert({ skillId: 'a', skillName: '对账', time: '00:00' });
  before.upsert({ skillId: 'b', cadence: 'interval' });
  before.upsert({ skillId: 'c', time: '08:00' });
  clock = local('2026-08-28 07:00');
  const after = start();
  after.setContext({ ...signIn, userId: 'other' });
  expect(missed).toEqual([]);
  after.setContext(signIn);
  after.setContext(signIn);
  expect(missed).toEqual(['「对账」（8月28日 00:00）']);
  expect(after.list().map(({ missedAt }) => missedAt)).toEqual([undefined, undefined, undefined]);
});

test('an interval goes on through a sleep that ends before it', () => {
  const scheduler = start();
  scheduler.setContext(signIn);
  scheduler.upsert({ skillId: 'a', cadence: 'interval', intervalHours: 4 });
  const ticksAt = (time: string) => {
    clock = local(`2026-08-27 ${time}`);
    return scheduler.tick().length;
  };
  expect(['10:00:00', '12:59:30', '13:00:00'].map(ticksAt)).toEqual([0, 0, 1]);
  expect(ticksAt('18:00:00')).toBe(0); // asleep when it was due
  expect(scheduler.get('a')).toMatchObject({ nextRunAt: local('2026-08-27 22:00').toISOString() });
});

test('what falls due while the page reloads starts when the page is back', () => {
  const scheduler = start();
  scheduler.setContext(signIn);
  scheduler.upsert({ skillId: 'a', time: '09:00' });
  scheduler.leave();
  clock = local('2026-08-27 09:00:10');
  expect(scheduler.tick()).toEqual([]);
  scheduler.setContext(signIn);
  clock = local('2026-08-27 09:00:40');
  expect(scheduler.tick()).toMatchObject([{ skillId: 'a' }]);
  expect(scheduler.tick()).toEqual([]);
});

test('a late report of an older run does not change the status of the newest', () => {
  const scheduler = start();
  scheduler.setContext(signIn);
  scheduler.upsert({ skillId: 'a', cadence: 'interval', intervalHours: 1 });
  for (let minute = 0; minute <= 121; minute++) {
    clock = new Date(local('2026-08-27 09:00').getTime() + minute * 60_000);
    scheduler.tick();
  }
  const [first, second] = due.map(({ runId }) => runId);
  expect(scheduler.complete('a', 'failed', first)).toMatchObject({ lastStatus: 'dispatched', activeRunIds: [second] });
  expect(scheduler.complete('a', 'success', second)).toMatchObject({ lastStatus: 'success', activeRunIds: [] });
});

test('schedules survive a restart, belong to their account, and are removed with their skill', () => {
  const before = start();
  before.setContext(signIn);
  before.upsert({ skillId: 'a', cadence: 'weekly', daysOfWeek: [1, 1, 9] });
  before.upsert({ skillId: 'b' });
  const after = start();
  expect(after.setContext({ ...signIn, userId: 'other' })).toEqual([]);
  expect(after.reconcile([])).toEqual({ removed: 0, schedules: [] });
  expect(after.setContext(signIn)).toMatchObject([{ skillId: 'a', cadence: 'weekly', daysOfWeek: [1] }, { skillId: 'b' }]);
  expect(after.upsert({ skillId: 'a' })).toMatchObject({ cadence: 'daily', daysOfWeek: [1] });
  expect(after.setEnabled('a', false)).toMatchObject({ enabled: false, nextRunAt: '' });
  expect(after.reconcile(['a'])).toMatchObject({ removed: 1, schedules: [{ skillId: 'a' }] });
  expect([after.remove('a'), after.remove('a'), after.get('a')]).toEqual([{ removed: true }, { removed: false }, null]);
});

test('a schedule that the disk doesn’t take is not called saved', () => {
  const scheduler = start();
  scheduler.setContext(signIn);
  const blocked = join(userDataDir, 'browser-skill-schedules.json.new');
  mkdirSync(blocked);
  expect(scheduler.upsert({ skillId: 'a' })).toMatchObject({ enabled: true, warning: expect.stringContaining('没能写入磁盘') });
  rmSync(blocked, { recursive: true });
  expect(scheduler.upsert({ skillId: 'a' })).not.toHaveProperty('warning');
});

test('a corrupt file is moved aside, not overwritten', () => {
  const torn = '{"version":1,"schedules":[{"skillId":"old"';
  writeFileSync(join(userDataDir, 'browser-skill-schedules.json'), torn);
  const scheduler = start();
  scheduler.setContext(signIn);
  scheduler.upsert({ skillId: 'new' });
  const texts = readdirSync(userDataDir).map(name => readFileSync(join(userDataDir, name), 'utf8'));
  expect(texts).toContain(torn);
  expect(start().setContext(signIn)).toMatchObject([{ skillId: 'new' }]);
  expect(logged.join()).toContain('网页任务的定时计划已重置');
});
