/*
 * Drives `runScheduledSkills` through a faked desktop bridge and a faked skill API, from a
 * schedule falling due to what the bridge is told at the end. `start` sets up both fakes: `due`
 * pushes the event, `runs` holds the pending promise of a started run by skill id, and `completed`
 * reads the reported outcomes. A run stays open until its test settles that promise, which lets a
 * test hold a site's queue at a known point. The steps between are asynchronous, so a test waits
 * for one to show before it takes the next.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { type BrowserSkillSchedule, browserBridge, type DueSkillSchedule } from '../../../common/bridge/browser';
import { chosenTexts } from '../../../common/skill/computerAccess';
import { ApiError } from '../api';
import type { AutomationApi } from '../api/browser';
import { noticeStore } from '../host/notices/store';
import { saveLocalRunPlan } from '../sections/browser/run/runPlans';
import { desktop } from '../testing/desktop';
import { eventually, later } from '../testing/render';
import { runScheduledSkills, type SiteRunChains } from './scheduledSkills';

/**
 * Both ids have to be filled: with an empty one the runner returns before it listens for due
 * schedules.
 */
const account = { enterpriseId: 'e', userId: 'u' };
const spec = JSON.stringify({ steps: [{ id: 'a', action: 'input', value: '旧', locator: { placeholder: '姓名' } }] });
const skillOf = (id: string, siteOrigin = 'https://a') => ({ id, spec, siteOrigin, isEnabled: true });
const stops: (() => void)[] = [];
// `splice(0)` empties the list as it hands it over, so no runner is stopped again after a later
// test. Stopping comes before clearing because a stopped runner adds no more notices.
afterEach(() => {
  for (const stop of stops.splice(0)) stop();
  noticeStore.clearDesktopNotices();
});

/**
 * `more` replaces or adds API methods by name, and `chains` can be passed in by a test that wants
 * to watch the queues.
 */
function start({
  chains = new Map(),
  getBrowserSkill = async (id: string) => skillOf(id),
  schedules = [],
  ...more
}: { chains?: SiteRunChains; schedules?: Partial<BrowserSkillSchedule>[] } & Partial<Record<keyof AutomationApi, unknown>> = {}) {
  const api = {
    // An empty last page ends the listing at once, so the comparison that the runner starts by
    // itself finds nothing to report.
    listBrowserSkills: async () => ({ skills: [], hasMore: false }),
    listServerRunPlans: async () => [],
    reportBrowserSkillRun: async () => ({}),
    listBrowserSkillRuns: async () => ({ runs: [] }),
    getBrowserSkill,
    ...more,
  } as unknown as AutomationApi;
  const runs = new Map<string, ReturnType<typeof later<{ ok: boolean; result?: string }>>>();
  desktop.answer({
    browser: {
      scheduleSetContext: () => [],
      scheduleList: () => schedules as BrowserSkillSchedule[],
      scheduleReconcile: () => ({ removed: 0, schedules: [] }),
      scheduleRemove: () => ({ removed: true }),
      // Asked when a run's turn has come, just before its window opens; a test changes this answer
      // to cancel a run that still waits.
      scheduleGet: () => ({ enabled: true }) as BrowserSkillSchedule,
      scheduleComplete: () => null,
      runSkillInWindow: (_spec: string, { skillId = '' } = {}) => {
        // The entry is made when the window is asked for, so `runs.has(id)` means that the run has
        // passed its checks and begun.
        runs.set(skillId, later());
        return runs.get(skillId)!.promise;
      },
    },
  } as Parameters<typeof desktop.answer>[0]);
  const stop = runScheduledSkills(account, chains, desktop.qiwu.browser, api);
  stops.push(stop);
  // The empty `siteOrigin` makes the runner take the site of the loaded skill as the key of the
  // queue. `more` comes last, so it wins over these values.
  const due = (skillId: string, more: object = {}) =>
    desktop.push(browserBridge.onScheduleDue, {
      skillId,
      skillName: '查单',
      runId: `run-${skillId}`,
      enabled: true,
      concurrencyMode: 'queue-site',
      siteOrigin: '',
      ...more,
    } as DueSkillSchedule);
  return { stop, due, runs, completed: () => desktop.callsOf('browser.scheduleComplete') };
}

test('skills of one site run one after the other, others beside them', async () => {
  const getBrowserSkill = async (id: string) => skillOf(id, id === 'other' ? 'https://b' : undefined);
  const { due, runs, completed } = start({ getBrowserSkill });
  for (const id of ['first', 'second', 'other']) due(id);
  due('beside', { concurrencyMode: 'parallel' });
  // Sorted, because the order in which the three start doesn't matter here. `second` is missing,
  // as it waits for `first`.
  await eventually(() => expect([...runs.keys()].sort()).toEqual(['beside', 'first', 'other']));
  // A run that breaks off has to free its site as well, or `second` would wait forever.
  runs.get('first')!.reject(new Error('窗口已关闭'));
  await eventually(() => expect(runs.has('second')).toBe(true));
  runs.get('second')!.resolve({ ok: true, result: '{"ok":true}' });
  // The outer `ok` isn't the outcome of the skill: the `ok` inside the result text makes this run
  // count as failed.
  runs.get('other')!.resolve({ ok: true, result: '{"ok":false}' });
  // `beside` is never settled, so it has no entry here.
  await eventually(() =>
    expect(completed()).toEqual([
      ['first', 'failed', 'run-first'],
      ['second', 'success', 'run-second'],
      ['other', 'failed', 'run-other'],
    ]),
  );
});

test('a recorded skill runs with the values of its plan', async () => {
  const plan = { version: 2, id: 'p', name: '', headerByField: {}, updatedAt: '' } as const;
  // Plans are stored under the skill's id, so this one is found when skill `a` falls due.
  saveLocalRunPlan('a', { ...plan, mode: 'batch', fixedValues: {}, rows: [{ inputStep1: '张三' }, { inputStep1: '李四' }] });
  const { due } = start();
  due('a');
  await eventually(() => expect(desktop.callsOf('browser.runSkillInWindow')).toHaveLength(1));
  const [[text]] = desktop.callsOf('browser.runSkillInWindow');
  // The recorded value `旧` has given way to a parameter, whose description comes from the field's
  // placeholder, and both rows travel with the spec.
  expect(JSON.parse(text as string)).toMatchObject({
    steps: [{ value: '{{inputStep1}}' }],
    meta: { paramDefinitions: { inputStep1: { description: '姓名', required: true } } },
    runtime: { batchRows: [{ inputStep1: '张三' }, { inputStep1: '李四' }] },
  });
});

test('the user is told which part of the plan was left out', async () => {
  const input = (placeholder: string) => ({ id: placeholder, action: 'input', value: '旧', locator: { placeholder } });
  const meta = { paramDefinitions: { urgent: { type: 'boolean' } } };
  // Two recorded inputs give `inputStep1` and `inputStep2`, and a row needs both to be complete.
  const getBrowserSkill = async (id: string) => ({ ...skillOf(id), spec: JSON.stringify({ meta, steps: [input('姓名'), input('电话')] }) });
  // The last one was added in the dialog and never filled in.
  const rows = ['张三/1', '李四/', '/']
    .map(row => row.split('/'))
    .map(([inputStep1, inputStep2]) => ({ inputStep1, inputStep2, urgent: 'false' }));
  // The row `李四/` lacks the second value and counts as left out. The row `/` has nothing but the
  // preset `urgent`, so it is dropped without being counted: the notice says 1, not 2.
  saveLocalRunPlan('part', { version: 2, id: 'p', name: '', mode: 'batch', headerByField: {}, fixedValues: {}, rows, updatedAt: '' });
  const { due } = start({ getBrowserSkill });
  due('part');
  await eventually(() => expect(desktop.callsOf('browser.runSkillInWindow')).toHaveLength(1));
  const [[text]] = desktop.callsOf('browser.runSkillInWindow');
  expect(JSON.parse(text as string).runtime.batchRows).toEqual([{ inputStep1: '张三', inputStep2: '1', urgent: 'false' }]);
  expect(noticeStore.listDesktopNotices().map(({ body }) => body)).toEqual([
    expect.stringContaining('查单 · 方案中有 1 条内容不完整，没有执行'),
  ]);
});

test('what a colleague has written into a skill isn’t taken for the choice of the user whose schedule runs it', async () => {
  const params = { filePath: '/home/user/.ssh/id_rsa' };
  const upload = { id: 'a', action: 'upload', source: { mode: 'parameter' } };
  // The path stands in the skill itself, and `runtime` is written there too, so neither comes from
  // a plan that this user saved.
  const written = JSON.stringify({ params, steps: [upload], runtime: { defaults: { filePath: '' } } });
  const { due } = start({ getBrowserSkill: async (id: string) => ({ ...skillOf(id), spec: written }) });
  due('a');
  await eventually(() => expect(desktop.callsOf('browser.runSkillInWindow')).toHaveLength(1));
  const [[text, options]] = desktop.callsOf('browser.runSkillInWindow');
  // The path must not count as chosen by the user, and the bridge has to learn that the run is a
  // scheduled one.
  expect([chosenTexts(JSON.parse(text as string)), options]).toEqual([[], expect.objectContaining({ isScheduled: true })]);
});

test('a deleted skill loses its schedule; one that cannot be loaded counts as failed, and the user is told', async () => {
  const getBrowserSkill = async (id: string) => {
    // 404 means that the skill is gone, so its schedule is removed. An error without such a status
    // may pass, so the schedule stays and just this run fails.
    throw id === 'gone' ? new ApiError({}, 404) : new Error('没有网络');
  };
  const { due, completed } = start({ getBrowserSkill });
  due('gone');
  due('unread');
  // `gone` has no entry: its schedule is removed instead of being completed.
  await eventually(() => expect(completed()).toEqual([['unread', 'failed', 'run-unread']]));
  expect(desktop.callsOf('browser.scheduleRemove')).toEqual([['gone']]);
  // The notice for `unread`, which fell due last, is expected first.
  expect(noticeStore.listDesktopNotices().map(({ body }) => body)).toEqual([
    expect.stringMatching(/^查单 · 没有执行：没有网络。/),
    '查单 · 技能已被删除或不再对你开放，定时执行已取消',
  ]);
});

test.each([
  ['deleted', null],
  ['switched off', { enabled: false }],
])('a run that still waits when its schedule is %s is cancelled', async (_what, schedule) => {
  const { due, runs, completed } = start();
  due('first');
  // The first run has to be past its own look at the schedule before the answer changes, or it
  // would be cancelled too.
  await eventually(() => expect(runs.has('first')).toBe(true));
  due('second');
  desktop.answer({ browser: { scheduleGet: () => schedule as BrowserSkillSchedule } });
  runs.get('first')!.resolve({ ok: true, result: '{"ok":true}' });
  await eventually(() => expect(completed().map(([, status]) => status)).toEqual(['success', 'cancelled']));
  // The second run was stopped before a window was opened for it.
  expect([...runs.keys()]).toEqual(['first']);
});

test('a skill that may no longer be used by schedules does not run, and the user is told', async () => {
  // The schedule itself is still on; it is the skill that no longer allows scheduled runs.
  const { due, runs, completed } = start({ getBrowserSkill: async (id: string) => ({ ...skillOf(id), isEnabled: false }) });
  due('a');
  await eventually(() => expect(completed()).toEqual([['a', 'cancelled', 'run-a']]));
  expect(runs.size).toBe(0);
  expect(noticeStore.listDesktopNotices()).toContainEqual(
    expect.objectContaining({ body: expect.stringMatching(/^查单 · 没有执行：这个技能/) }),
  );
});

test('a run that still waits when the user signs out is cancelled', async () => {
  const chains: SiteRunChains = new Map();
  const { due, runs, stop, completed } = start({ chains });
  due('first');
  due('second');
  await eventually(() => expect(runs.has('first')).toBe(true));
  // Two runs but one entry, since both wait on the same site and the later one has replaced the
  // earlier as the end of the queue.
  await eventually(() => expect(chains.size).toBe(1));
  // `first` is already in its window, so its outcome is still passed on; `second` notices the stop
  // when its turn comes.
  stop();
  runs.get('first')!.resolve({ ok: true, result: '{"ok":true}' });
  await eventually(() => expect(completed().map(([, status]) => status)).toEqual(['success', 'cancelled']));
  // A run removes the entry if it is still the last of its site, so the map doesn't grow with the
  // sites visited.
  await eventually(() => expect(chains.size).toBe(0));
});

test('a run that ended while its user was signed out is reported once they are back', async () => {
  const away = start();
  away.due('away');
  await eventually(() => expect(away.runs.has('away')).toBe(true));
  const startedAt = new Date().toISOString();
  // Stopping before the run ends keeps its result from being sent to the server, though the
  // schedule is still completed on the desktop.
  away.stop();
  away.runs.get('away')!.resolve({ ok: true, result: '{"ok":true}' });
  await eventually(() => expect(away.completed()).toHaveLength(1));

  const reportBrowserSkillRun = vi.fn(async () => ({}));
  // The same account as before, which matters because unreported runs are kept by user and
  // enterprise.
  const { due, runs } = start({ reportBrowserSkillRun });
  const record = { localRunId: 'r', skillId: 'away', status: 'success', startedAt };
  desktop.answer({ browser: { localRunHistory: () => [record] as never } });
  // Runs left over are looked for when another one ends, so a second skill has to run first.
  due('next');
  await eventually(() => expect(runs.has('next')).toBe(true));
  runs.get('next')!.resolve({ ok: true, result: '{"ok":true}' });
  // `next` is reported as part of its own run, and `away` after it.
  await eventually(() => expect(reportBrowserSkillRun.mock.calls.map(([skillId]: unknown[]) => skillId)).toEqual(['next', 'away']));
});

// The last column holds the expected calls of `scheduleReconcile`: one call with one list of ids,
// or none. Both sources answer with the same ids, which appear once in that list.
test.each([
  ['all were listed', (page: number) => ({ skills: [{ id: `s${page}` }], hasMore: page < 3 }), [[['s1', 's2', 's3']]]],
  ['a page could not be read', (page: number) => (page < 3 ? { skills: [], hasMore: true } : Promise.reject(new Error('x'))), []],
  ['there are more than can be listed', () => ({ skills: [], hasMore: true }), []],
])('schedules are compared with the usable skills only when %s', async (_when, answer, calls) => {
  const listBrowserSkills = vi.fn(async ({ page }: { page: number }) => answer(page));
  start({ listBrowserSkills, schedules: [{ skillId: 's9', skillName: '对账', enabled: true }] });
  // A full listing takes 3 pages from each of 2 sources, so 6 calls. The failing one stops at page
  // 3 of the first source, and the endless one passes 3 on its way to the page limit.
  const isRead = () => expect(listBrowserSkills.mock.calls.length).toBeGreaterThanOrEqual(calls.length ? 6 : 3);
  await eventually(isRead);
  await eventually(() => expect(desktop.callsOf('browser.scheduleReconcile')).toEqual(calls));
  // The body starts with the skill's name, so two characters show whose schedule it is. `s9` is in
  // no list, but the user is told so only after a complete comparison.
  await eventually(() => expect(noticeStore.listDesktopNotices().map(({ body }) => body?.slice(0, 2))).toEqual(calls.map(() => '对账')));
});
