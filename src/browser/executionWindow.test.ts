/*
 * Checks how a task's result, progress and end become what its window shows, first with plain
 * function calls and then with real windows. The early tests pass literal states to the functions
 * and need no browser. The later ones share one site and one browser, open windows through
 * `browserExecutionWindow`, find them by title, and compare them with the answers that the bridge
 * gives to `ask`. Each of these tests ends or closes what it opened, or uses a task ID of its own.
 */
import { BrowserWindow } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import { type Site, startSite } from '../../tests/support/site';
import { callInPage } from '../callInPage';
import { browserExecutionErrorOutcome, browserExecutionOutcome } from './executionOutcome';
import { endChange, leftBehind, progressChange, type TaskState } from './executionState';
import { startTestBrowser, type TestBrowser } from './testing/browser';

// The second value is the raw result of a run: a sentence, a JSON string or an object. A status of
// 'partial' is reported as 'failed' here, and a refusal's own error replaces the standard message.
test.each([
  ['a sentence', '已完成', { success: true, status: 'success', message: '执行完成，结果页面已保留' }],
  ['a stopped run', '{"status":"stopped"}', { success: false, status: 'stopped', message: '执行已停止，当前页面已保留' }],
  ['a half run', { status: 'partial' }, { success: false, status: 'failed', message: '执行未完成，当前页面已保留' }],
  ['a refusal', { ok: false, error: '没有权限' }, { success: false, status: 'failed', message: '没有权限' }],
])('the outcome of %s', (_what, result, expected) => {
  expect(browserExecutionOutcome(result, false)).toEqual(expected);
  // With `true` as the second argument the status is 'stopped' for every row, even for the one
  // that reports success.
  expect(browserExecutionOutcome(result, true).status).toBe('stopped');
});

test('an error with a stop message counts as a stop', () => {
  // The first error can be recognized only by its message and the second only by its name, since
  // its message is just 'x'. The third has neither and stays a failure.
  const statuses = [new Error('技能执行已停止'), new DOMException('x', 'AbortError'), new Error('元素未找到')].map(
    error => browserExecutionErrorOutcome(error, false).status,
  );
  expect(statuses).toEqual(['stopped', 'stopped', 'failed']);
});

test('a quiet task never names page or intent', () => {
  // The cast allows a state with only the fields that matter here.
  const state = { sourceKind: 'application', privacyMode: 'status-only', status: 'running', index: 0, total: 5 } as TaskState;
  const secret = '打开 https://bank.example 查余额';
  // The secret is put into each field from which a step text could be taken, so a stage that reads
  // any of them without checking the privacy mode fails the test.
  const steps = ['start', 'step', 'paused', 'resumed', 'stopping', 'error', 'done'].map(stage =>
    progressChange(state, { stage, index: 2, intent: secret, message: secret, text: secret }),
  );
  // Serializing the changes searches all their fields at once, including the `result` that
  // `endChange` builds from the step text.
  expect(JSON.stringify([...steps, endChange(state, { taskId: 'T', success: false, message: secret })])).not.toMatch(/bank|余额/);
  // A stage without a case in the switch yields no change at all, so its message can't reach the
  // window either.
  expect(progressChange(state, { stage: 'breakpoint', message: secret })).toBeUndefined();
});

test('the window shows what the web agent is doing', () => {
  const state = { status: 'running', index: 0, total: 0 } as TaskState;
  // Without an index or a total there is no "第 … 步" prefix, and only the first line of `text` is
  // kept.
  expect(progressChange(state, { stage: 'step', text: '点击“红茶”\n\n从当前页面继续' })?.stepText).toBe('点击“红茶”');
});

test('of the tasks that ended while nobody was there, only the newest keep their windows', () => {
  // Hour 5 has no end time and stands for a task that is still running, which must never be
  // closed. Hour 0 checks that an end time of zero still counts as ended.
  const sessions = Array.from({ length: 14 }, (_, hour) => ({ hour, endedAt: hour === 5 ? undefined : hour }));
  const closedAfter = (lastUsedAt: number) => leftBehind(sessions, lastUsedAt).map(({ hour }) => hour);
  // After -1, 13 tasks have ended; the newest 10 stay, so 0, 1 and 2 go. After 1, 11 are left and
  // only 2 goes. After 2 there are exactly 10, so none goes, and after 13 there are none to
  // consider.
  expect([closedAfter(-1), closedAfter(1), closedAfter(2), closedAfter(13)]).toEqual([[0, 1, 2], [2], [], []]);
});

let site: Site;
let browser: TestBrowser;
// The site must be up first, because the browser is started with its origin. The titles are what
// the tests recognize the pages by.
beforeAll(async () => {
  site = await startSite({ '/': '<title>主界面</title>', '/a': '<title>甲</title>', '/b': '<title>乙</title>' });
  browser = await startTestBrowser(`${site.origin}/`);
});
afterAll(async () => {
  browser.close();
  await site.close();
});
/**
 * Returns the first window whose title contains the text, or undefined, so a title must be
 * specific enough to match one window.
 */
const windowOf = (title: string) => BrowserWindow.getAllWindows().find(window => window.getTitle().includes(title));

test('a task continues after its window is closed, and the window is destroyed when it ends', async () => {
  const { browserExecutionWindow: windows, ask } = browser;
  const { browserViewFacade } = await windows.openForTask({ taskId: 'T1', skillName: '导出', initialUrl: `${site.origin}/a`, total: 3 });
  browserViewFacade.lockFitWidth(900);
  const window = windowOf('技能执行浏览器 · 导出')!;
  window.close();
  // Closing only hides the window while the task runs, so the page that the task works on
  // survives.
  expect([window.isDestroyed(), window.isVisible()]).toEqual([false, false]);
  // The event has no total; the 3 given to `openForTask` supplies it, which makes the text "第 2 /
  // 3 步".
  windows.updateProgress({ taskId: 'T1', stage: 'step', index: 2, intent: '点击导出' });
  await expect
    .poll(() => ask(browserBridge.executionTasks))
    .toMatchObject([
      { taskId: 'T1', running: true, visible: false, status: 'running', stepText: '第 2 / 3 步 · 点击导出', tabs: [{ title: '甲' }] },
    ]);
  expect(await ask(browserBridge.showExecutionWindow, 'T1')).toEqual({ shown: true });
  // The window is hidden once more, so that `finishTask` finds it closed by the user and destroys
  // it at once.
  window.close();
  expect(windows.finishTask({ taskId: 'T1', success: true })).toBe(true);
  expect(window.isDestroyed()).toBe(true);
  browserViewFacade.lockFitWidth(0); // the run may still be ending
  expect(await ask(browserBridge.executionTasks)).toEqual([]);
  // A task that has already ended is unknown, and finishing it again is reported as false.
  expect(windows.finishTask({ taskId: 'T1' })).toBe(false);
});

test('a browser task’s page is the browser’s active page until the user returns to the browser', async () => {
  const { browserExecutionWindow: windows, browserView, controls, ask } = browser;
  await ask(browserBridge.setBounds, { x: 0, y: 0, width: 800, height: 600 });
  await ask(browserBridge.setVisible, true);
  // Kept for the end of the test, where this page must be the active one again.
  const own = browserView.getActiveWebContents();
  const { webContents, browserViewFacade } = await windows.openForTask({
    taskId: 'T2',
    initialUrl: `${site.origin}/a`,
    actsThroughBrowser: true,
  });
  expect(browserView.getActiveWebContents()).toBe(webContents);
  // Runs in the window's own page and lists the buttons that aren't hidden: this task can be
  // stopped but not paused.
  const shownButtons = `[...document.querySelectorAll('#pause, #stop')].filter(button => !button.hidden).map(button => button.id)`;
  await expect.poll(() => callInPage(windowOf('浏览器技能')!.webContents, shownButtons)).toEqual(['stop']);
  const tab = await browserViewFacade.openAutomationTab(`${site.origin}/b`);
  await expect.poll(() => browserView.getActiveTabUrl()).toBe(`${site.origin}/b`);
  expect(controls.onTabActivated).toHaveBeenLastCalledWith(
    'T2',
    browserView.getActiveWebContents(),
    expect.objectContaining({ id: tab?.id, reason: 'switch' }),
  );

  // Ending the task doesn't give the browser its own page back: the task's tab stays active while
  // the browser is hidden, and showing the browser again is what restores `own`.
  await ask(browserBridge.setVisible, false);
  windows.finishTask({ taskId: 'T2', success: true });
  expect(browserView.getActiveTabUrl()).toBe(`${site.origin}/b`);
  await ask(browserBridge.setVisible, true);
  expect(browserView.getActiveWebContents()).toBe(own);
});

test('an inspection navigates the browser to its page, and back when it closes', async () => {
  const { browserExecutionWindow: windows, browserView } = browser;
  await expect(windows.openInspection({ initialUrl: '' })).rejects.toThrow('该技能没有可用于元素检查的起始网页');
  const page = await windows.openInspection({ skillName: '查单', initialUrl: `${site.origin}/a` });
  // The inspected page is the window's own contents, not a view inside it, and is also the
  // browser's active page.
  expect([browserView.getActiveWebContents(), windowOf('元素检查 · 查单')?.webContents]).toEqual([page, page]);
  // The second call finds nothing to close and says so.
  expect([windows.closeInspection(), windows.closeInspection()]).toEqual([true, false]);
  expect(browserView.getActiveWebContents()).not.toBe(page);
});

test('a flow is run from its editor, in a window of its own', async () => {
  const { ask, askFrom, runSkill, pushed } = browser;
  const spec = JSON.stringify({ meta: { name: '查库存', startUrl: `${site.origin}/a` }, steps: [{ action: 'click' }] });
  // The same spec is accepted further down when it comes from the editor's window, so the refusal
  // depends on the caller and not on the spec.
  expect(await ask(browserBridge.runWorkflowEditorSpec, spec)).toEqual({ ok: false, error: '无效的调试流程' });
  expect(await ask(browserBridge.openWorkflowEditor, { skillId: ' ' })).toEqual({ ok: false, error: '缺少要编辑的技能 ID' });
  expect(await ask(browserBridge.openWorkflowEditor, { skillId: 'S/1', name: '查库存' })).toEqual({ ok: true });
  // A second request for the same skill reuses the open editor, even without a name.
  expect(await ask(browserBridge.openWorkflowEditor, { skillId: 'S/1' })).toEqual({ ok: true, reused: true });
  const editor = windowOf('查库存 · 流程编辑')!;

  // Takes the place of a real run and returns the address it sees, which shows that the run was
  // given a browser with the flow's start page.
  runSkill.mockImplementation(async (_spec, { taskId, browserViewFacade, onProgress }) => {
    onProgress({ stage: 'step', index: 1 });
    await expect.poll(() => browserViewFacade.getActiveTabUrl()).not.toBe('');
    return JSON.stringify({ ok: true, url: browserViewFacade.getActiveTabUrl(), taskId });
  });
  const answer = await askFrom(editor, browserBridge.runWorkflowEditorSpec, spec);
  expect(JSON.parse(answer.result!)).toMatchObject({
    url: `${site.origin}/a`,
    taskId: expect.stringMatching(/^local-workflow-editor-\d+$/),
  });
  // The save comes before the close, since the editor is the caller of both. Each must be pushed
  // exactly once with the skill's ID.
  await askFrom(editor, browserBridge.notifyWorkflowEditorSaved, { skill: { id: 'S/1' } });
  expect(await askFrom(editor, browserBridge.closeWorkflowEditor)).toEqual({ ok: true });
  expect([pushed(browserBridge.onWorkflowEditorSaved), pushed(browserBridge.onWorkflowEditorClosed)]).toEqual([
    [{ skillId: 'S/1', skill: { id: 'S/1' } }],
    [{ skillId: 'S/1' }],
  ]);
});
