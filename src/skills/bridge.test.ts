/*
 * Drives the skills through the bridge as a page would, with real test browsers but windows that
 * merely record what they are told. `connect` builds a fresh set for each test and hands out `ask`
 * for requests and `windowCalls` for the record. The tests then compare the replies with the order
 * and content of the window calls: which address a window opens, how a run is reported as
 * finished, and that a refused run opens none. Each test calls `dispose` at its end to release the
 * scheduler and both browsers.
 */
import { safeStorage } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import { createTestIpc } from '../../tests/support/ipc';
import { type Site, startSite } from '../../tests/support/site';
import { unconfirmedAccess } from './access/trusted';
import type { RunWindows } from './bridge';
import { createSkills } from './index';
import { openTestBrowser, setUpRunner, testDeps } from './testing/run';

let site: Site;
beforeAll(async () => {
  site = await startSite({ '/': '<button>保存</button>' });
});
afterAll(() => site.close());
const setup = setUpRunner();

const signIn = { enterpriseId: 'e', userId: 'u' };

/** The bridge as a page sees it, with fake windows that only record their calls. */
async function connect() {
  const browser = await openTestBrowser(site.origin);
  // A second browser plays the task's window: `openForTask` returns its facade, while `browser` is
  // the one the skills are created with.
  const own = await openTestBrowser(site.origin);
  const windowCalls: [what: string, ...rest: unknown[]][] = [];
  const windows: RunWindows = {
    async openForTask(options) {
      windowCalls.push(['open', options]);
      return { browserViewFacade: own.facade };
    },
    // Progress is reported at many stages, and only the start is recorded, so that the list stays
    // short enough to compare by position.
    updateProgress: ({ stage, taskId }) => void (stage === 'start' && windowCalls.push(['start', taskId])),
    finishTask: ({ taskId, status, message }) => windowCalls.push(['finish', taskId, status, message]),
    openInspection: async () => windowCalls.push(['inspect']),
    closeInspection: () => windowCalls.push(['close']),
  };
  const { ipc, ask } = createTestIpc();
  const { browserSkillScheduler } = createSkills({
    ...testDeps(setup.folder),
    userDataDir: setup.folder,
    protection: safeStorage,
    account: () => signIn,
    onScheduleDue() {},
    onSchedulesMissed() {},
    onDataFailure() {},
    browser: browser.facade,
    ipc,
    windows,
  });
  return {
    windowCalls,
    ask,
    dispose() {
      browserSkillScheduler.dispose();
      for (const one of [browser, own]) one.dispose();
    },
  };
}

/**
 * The disabled first step is never carried out, so its unresolved `{{site}}` does no harm. It
 * still counts towards `total`, which is 3 for two waiting steps.
 */
const flow = {
  meta: { name: '归档' },
  params: { path: 'x' },
  steps: [
    { id: 'open', action: 'navigate', url: '{{site}}/{{path}}', enabled: false },
    { id: 'a', action: 'wait' },
    { id: 'b', action: 'wait' },
  ],
};

test('a library skill runs in its own window, which is informed who may manage the skill', async () => {
  const { ask, windowCalls, dispose } = await connect();
  const specJson = JSON.stringify({ ...flow, meta: { ...flow.meta, startUrl: 'https://a.cn/{{path}}' } });
  const run = (canManageSkill: boolean) => ask(browserBridge.runSkillInWindow, { specJson, skillId: 's1', canManageSkill });
  expect(await run(true)).toMatchObject({ ok: true, result: expect.stringContaining('"status":"success"') });
  // Relies on the order of the calls: open, start, finish. All three have to carry the same task
  // id.
  const [[, opened], [, started], [, ended, status]] = windowCalls as [
    [string, { taskId: string }],
    [string, string],
    [string, string, string],
  ];
  expect(opened).toMatchObject({ skillId: 's1', skillName: '归档', canManageSkill: true, initialUrl: 'https://a.cn/x', total: 3 });
  expect([started, ended, status]).toEqual([opened.taskId, opened.taskId, 'success']);

  // With severity `confirm`, a failed check leaves the row to be confirmed instead of failing it.
  // Row 1 has n = 1 and passes, row 2 has n = 2 and doesn't, so the batch is still `ok` but ends
  // as `needs_confirmation`.
  const check = { id: 'seen', action: 'verify', assertion: 'variableEquals', variable: 'n', expectedValue: '1', severity: 'confirm' };
  const rows = { params: { n: '' }, steps: [{ ...check, timeoutMs: 500 }], runtime: { batchRows: [{ n: '1' }, { n: '2' }] } };
  // Here the request is the flow's JSON itself and not a record with `specJson`; the bridge
  // accepts both forms.
  expect(await ask(browserBridge.runSkillInWindow, JSON.stringify(rows))).toMatchObject({ ok: true });
  const note = '1 条成功，1 条待确认；2：页面上没找到明确的成功提示，请人工确认是否达成';
  expect(windowCalls.at(-1)).toEqual(['finish', expect.any(String), 'needs_confirmation', `成果待确认：${note}`]);

  // Empties the array in place, since the fake windows hold on to this same array. The list must
  // stay empty below: invalid JSON and a flow without steps are refused before any window opens.
  windowCalls.length = 0;
  expect(await ask(browserBridge.runSkillInWindow, '{')).toMatchObject({ ok: false });
  expect(await ask(browserBridge.runSkillInWindow, { specJson: '{}' })).toEqual({
    ok: false,
    error: '技能内容无效（缺少 steps）',
  });
  expect(windowCalls).toEqual([]);
  expect(await ask(browserBridge.skillStop)).toEqual({ ok: false });
  dispose();
});

test('the window of a run opens its first page without a password', async () => {
  const { ask, windowCalls, dispose } = await connect();
  // The opening address comes from the first step that navigates, although another step precedes
  // it. `who` is filled in, while the secret `pin` leaves an empty value after "p=".
  const steps = [
    { id: 'wait', action: 'verify', assertion: 'textContains' },
    { id: 'open', action: 'navigate', url: 'https://a.cn/?who={{who}}&p={{pin}}' },
  ];
  const spec = { meta: { paramDefinitions: { pin: { secret: true } } }, params: { who: 'u', pin: 'S3cret!Pass' }, steps };
  await ask(browserBridge.runSkillInWindow, { specJson: JSON.stringify(spec) });
  expect(windowCalls[0]).toEqual(['open', expect.objectContaining({ initialUrl: 'https://a.cn/?who=u&p=' })]);
  dispose();
});

test('what the user has confirmed still runs on this computer after their sign-in has expired', async () => {
  const { ask, dispose } = await connect();
  // The step is disabled, yet its fixed folder still has to be confirmed before the flow may run.
  const save = { id: 'save', action: 'download', enabled: false, destination: { mode: 'fixed', directory: '/reports' } };
  const specJson = JSON.stringify({ ...flow, steps: [...flow.steps, save] });
  await ask(browserBridge.scheduleSetContext, signIn);
  expect(await ask(browserBridge.runSkillInWindow, { specJson })).toMatchObject({ ok: false, error: unconfirmedAccess });
  await ask(browserBridge.confirmEdits, { specJson, storedJson: '[]' });
  // An empty context takes the place of the sign-in. The same flow now runs without being
  // confirmed again.
  await ask(browserBridge.scheduleSetContext, {});
  expect(await ask(browserBridge.runSkillInWindow, { specJson })).toMatchObject({ ok: true });
  dispose();
});

test('the window of a debug session is notified of its end once', async () => {
  const { ask, windowCalls, dispose } = await connect();
  expect(await ask(browserBridge.debugStart, { spec: flow, breakBeforeStepId: 'b' })).toMatchObject({
    ok: true,
    result: { stepId: 'b' },
  });
  // The session waits at its breakpoint before step `b` and counts as busy, so a request to
  // inspect elements is turned down.
  expect(await ask(browserBridge.probeWorkflow, flow)).toMatchObject({ error: '当前正在执行或调试技能，请结束后再检查元素' });
  expect(await ask(browserBridge.busyState)).toMatchObject({ skill: true, busy: true, progress: { stage: 'breakpoint' } });
  expect(await ask(browserBridge.debugContinue)).toMatchObject({ ok: true, result: { status: 'completed' } });
  // The busy state is cleared some time after the reply to `debugContinue`, so it is polled.
  // Stopping before that could end a live session and wouldn't test a stop that comes too late.
  await expect.poll(() => ask(browserBridge.busyState)).toMatchObject({ skill: false, progress: null });
  await ask(browserBridge.debugStop);
  // Comparing with a list of one entry also checks its length, so a second `finish` caused by the
  // late stop would fail the test.
  expect(windowCalls.filter(([what]) => what === 'finish')).toMatchObject([
    ['finish', expect.stringMatching(/^local-debug-/), 'success', ''],
  ]);
  dispose();
});
