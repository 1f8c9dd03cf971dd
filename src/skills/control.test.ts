/*
 * Checks pausing, stopping, parallel tasks and debug sessions against a local site and real pages.
 * The tests share one site, while each opens its own runner through `setup`. Flows are built from
 * `plus`, which records in `log` the steps that ran and their order, and from `pause`, which keeps
 * a run busy for a known time. Since runs go on in the background, the tests poll for a state
 * before they act on it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SkillRunResult } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { type Site, startSite } from '../../tests/support/site';
import { createDebugSessions, type DebugStart } from './debugger/session';
import { openTestBrowser, setUpRunner } from './testing/run';

let site: Site;
beforeAll(async () => {
  // The button appends to the title, so '首页' becomes '首页1' after one click. '/slow' holds its
  // answer for a minute, which keeps a request open while a test stops the run.
  site = await startSite({ '/': '<title>首页</title><button onclick="document.title += 1">加一</button>', '/slow': { delayMs: 60_000 } });
});
afterAll(() => site.close());
const setup = setUpRunner();

/**
 * The placeholder is filled in when the step runs: with `log` at 'a', `plus('b')` leaves 'ab'.
 */
const plus = (id: string): BrowserSkillStep => ({ id, action: 'assign', variable: 'log', value: `{{log}}${id}` });
const pause = (id: string, durationMs: number): BrowserSkillStep => ({ id, action: 'wait', durationMs });
/**
 * `spec` hands on this same object each time, so the tests rely on runs leaving it unchanged and
 * `log` starting empty.
 */
const params = { log: '', pin: 's3cret' };
const spec = (steps: BrowserSkillStep[]) => ({ steps, params, meta: { paramDefinitions: { pin: { secret: true } } } });

test('a pause lets the current step finish and holds the next one; a stop ends everything immediately', async () => {
  const { runner, events, stages } = await setup.open(site.origin);
  expect([runner.pause(), runner.resume(), runner.stop()]).toEqual([false, false, false]);
  const paused: boolean[] = [];
  const work = runner.run(spec([pause('short', 20), plus('a'), pause('long', 120_000)]), {
    onProgress({ stage, stepId }) {
      // Pausing from the callback hits the moment when `short` is still waiting. The second call
      // returns false because the run is already paused.
      if (stage === 'waiting' && stepId === 'short') paused.push(runner.pause(), runner.pause());
    },
  });
  await expect(runner.run(spec([]))).rejects.toThrow('已有技能在执行，请稍候');
  await expect.poll(() => stages()).toContain('paused');
  expect(paused).toEqual([true, false]);
  // One entry means that `short` was allowed to finish and `a` is being held.
  expect(events.filter(({ stage }) => stage === 'trace-entry')).toHaveLength(1);
  expect(runner.resume()).toBe(true);
  await expect.poll(() => events.at(-1)).toMatchObject({ stage: 'waiting', stepId: 'long' });

  expect(runner.stop()).toBe(true);
  const result: SkillRunResult = JSON.parse(await work); // the pause would last longer than this test may take
  expect(result).toMatchObject({ ok: false, aborted: true, status: 'stopped', error: '技能执行已停止' });
  // `long` is missing because a step cut off by the stop leaves no entry.
  expect(result.runTrace.map(({ stepId }) => stepId)).toEqual(['short', 'a']);
  expect(stages().filter(stage => ['done', 'stopped', 'error'].includes(stage))).toEqual(['stopped']);
  expect(runner.isBusy()).toBe(false);
});

test('a task that is stopped before its site has answered a submission says that it may have taken effect', async () => {
  const { runner, browser } = await setup.open(site.origin);
  await browser.see(`document.body.innerHTML = '<button onclick="fetch(\\'/slow\\', { method: \\'POST\\' })">提交</button>'; 0`);
  const work = runner.run(spec([{ id: 'send', action: 'click', locator: { tag: 'button', text: '提交' } }]));
  // The stop must come after the site has received the request and before it answers; otherwise
  // the usual message for a stop would be expected.
  await expect.poll(() => site.requests).toContain('POST /slow');
  await browser.page().debugger.sendCommand('Runtime.evaluate', { expression: '0' }); // what the page has sent is known by then
  runner.stop();
  const error = '停止时网站还没有答复最后一次提交，它可能已经生效，请核对后再执行';
  expect(JSON.parse(await work)).toMatchObject({ status: 'stopped', aborted: true, error });
});

test('tasks with browsers of their own run side by side, and one is stopped without the others', async () => {
  const { runner, stages } = await setup.open(site.origin);
  const browsers = await Promise.all([openTestBrowser(site.origin), openTestBrowser(site.origin)]);
  const click: BrowserSkillStep = { id: 'click', action: 'click', locator: { text: '加一' } };
  // The first task holds for an hour and can end here only by being stopped; the second ends by
  // itself after 100 ms.
  const [one, other] = browsers.map(({ facade }, place) =>
    runner.run(spec([click, pause('hold', place === 0 ? 3_600_000 : 100)]), {
      taskId: `task-${place}`,
      browserViewFacade: facade,
      broadcastProgressToMainWindow: false,
    }),
  );
  await expect(runner.run(spec([]), { taskId: 'task-0', browserViewFacade: browsers[0].facade })).rejects.toThrow('该浏览器任务已经在执行');
  expect(JSON.parse(await other)).toMatchObject({ ok: true });
  // Polled because the second task's end says nothing about whether the first has clicked yet.
  await expect.poll(() => browsers[0].see('document.title')).toBe('首页1');
  // The order matters: both busy states are read before the last element stops the first task.
  expect([runner.isBusy('task-0'), runner.isBusy('task-1'), runner.stop('task-0')]).toEqual([true, false, true]);
  expect(JSON.parse(await one)).toMatchObject({ status: 'stopped' });
  expect(await Promise.all(browsers.map(({ see }) => see('document.title')))).toEqual(['首页1', '首页1']);
  // Neither run reported to the main window, since both turned the broadcast off.
  expect(stages()).toEqual([]);
  for (const browser of browsers) browser.dispose();
});

test('a debug session pauses before a step, and continues step by step with changed values', async () => {
  const { runner } = await setup.open(site.origin);
  const debug = createDebugSessions({ main: runner.main, stop: () => runner.stop() });
  // No tab has the title that `fail` looks for, so it fails. Its policy lets the run go on, which
  // shows that `pauseOnFailure` pauses even then.
  const flow = spec([
    plus('a'),
    plus('b'),
    plus('c'),
    { id: 'fail', action: 'tab', command: 'switch', match: { mode: 'title', value: '没有' }, failurePolicy: 'continue' },
  ]);
  const options: DebugStart = { breakBeforeStepId: 'b', pauseOnFailure: true };
  expect(debug.inspectDebugSession()).toEqual({ active: false, status: 'none' });
  expect(await debug.startDebugSession(flow, options)).toMatchObject({ status: 'paused', stepId: 'b', url: `${site.origin}/` });
  await expect(debug.startDebugSession(flow, options)).rejects.toThrow('已有技能执行或调试会话，请先结束');
  expect(debug.inspectDebugSession()).toMatchObject({ active: true, status: 'paused', variables: { log: 'a', pin: '••••••' } });
  expect(() => debug.setDebugVariables({ log: 'x', none: 1 })).toThrow('变量不存在：none');
  // Passes `pin` alone and still expects `log` to be 'x': the refused call above had already set
  // it.
  expect(debug.setDebugVariables({ pin: 'other' })).toMatchObject({ variables: { log: 'x', pin: '••••••' } });
  // A mask that comes back means "unchanged", so the real `pin` stays 'other', as the next line
  // confirms.
  debug.setDebugVariables({ log: 'x', pin: '••••••' }); // as they were shown
  expect(runner.main.current()?.vars).toMatchObject({ log: 'x', pin: 'other' });

  expect(await debug.stepDebugSession()).toMatchObject({ phase: 'after-step', stepId: 'b', result: { valuePreview: '"xb"' } });
  expect(await debug.stepDebugSession()).toMatchObject({ phase: 'after-step', stepId: 'c' });
  // Not awaited, because this promise passes over the pause at the failure and settles when the
  // run ends. Awaiting it here would block the second continue.
  const end = debug.continueDebugSession();
  await expect.poll(() => debug.inspectDebugSession()).toMatchObject({ status: 'paused', phase: 'failure', stepId: 'fail' });
  void debug.continueDebugSession();
  expect(await end).toMatchObject({ status: 'completed' });
  expect(debug.inspectDebugSession()).toMatchObject({ active: false, status: 'completed' });
  await expect(debug.stepDebugSession()).rejects.toThrow('没有已暂停的调试会话');
});

test('a breakpoint can wait for an arrival and a condition; one that is never reached lets the run end', async () => {
  const { runner, browser } = await setup.open(site.origin);
  const debug = createDebugSessions({ main: runner.main, stop: () => runner.stop() });
  const flow = spec([
    { id: 'rounds', action: 'while', condition: { variable: 'log', operator: 'notEquals', value: 'aaaa' }, body: ['a'] },
    plus('a'),
  ]);
  // Arrivals at `a` find `log` at '', 'a', 'aa' and 'aaa'. The second satisfies the count but not
  // the condition, so the pause comes at the fourth.
  const when = { breakBeforeStepId: 'a', breakpointHitCount: 2, breakpointCondition: { variable: 'log', value: 'aaa' } };
  browser.dispose(); // a browser without a tab gets one
  expect(await debug.startDebugSession(flow, when)).toMatchObject({ status: 'paused', stepId: 'a' });
  expect(debug.inspectDebugSession()).toMatchObject({ variables: { log: 'aaa' } });
  expect(debug.stopDebugSession()).toMatchObject({ stopped: true, status: 'stopping' });
  await expect.poll(() => debug.inspectDebugSession()).toMatchObject({ active: false, status: 'stopped' });
  expect(await debug.startDebugSession(flow, { breakBeforeStepId: 'none' })).toMatchObject({ status: 'completed-before-breakpoint' });
  // An unknown starting step doesn't reject: the answer carries a failed run as JSON text.
  const lost = await debug.startDebugSession(flow, { breakBeforeStepId: 'a', startAtStepId: 'deleted' });
  expect(JSON.parse((lost as { result: string }).result)).toMatchObject({
    ok: false,
    error: '要从它开始执行的步骤已经不在流程里，请重新选择',
  });
});
