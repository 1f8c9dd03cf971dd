/*
 * Tests the run controller against a fake browser and a fake API. `setUp` keeps each browser run
 * open until the test calls its `end`, so progress events, other runs and stop requests can be
 * placed exactly while it is going on. What the controller does is read from the collected cards,
 * reports, results and dialog requests. Card runs are waited for by polling, because their action
 * resolves before the run is over. The last table checks the wording of `endNoticeOf` alone.
 */
import { expect, test, vi } from 'vitest';
import type { BrowserRunCard, BrowserSkill, ReportedRunResult } from '../../../../../common/api/browser';
import { endNoticeOf } from './progress';
import { createRunController, type PendingRun, prepareRun } from './runController';

/**
 * A skill's spec is stored as JSON text. Keys in `more` replace the defaults, so passing `steps`
 * or `params` takes the place of the empty ones.
 */
const skillOf = (id: string, more = {}) =>
  ({ id, name: id, canManage: true, spec: JSON.stringify({ params: { name: '' }, steps: [], ...more }) }) as BrowserSkill;
const secret = { meta: { paramDefinitions: { word: { secret: true } } } };

/**
 * Each call builds its own controller and collections, so tests share no state through them.
 */
function setUp() {
  const cards: Record<string, BrowserRunCard> = {};
  const runs: { spec: { runtime?: { batchRows: unknown[] } }; end(result: object): void }[] = [];
  const reported: string[] = [];
  const results: ReportedRunResult[] = [];
  const asked: PendingRun[] = [];
  let isBusy = false;
  // Records the parsed spec and stays pending until `end`. The outer `ok` is true even for a
  // failed run; the outcome is in the JSON of `result`.
  const run = (text: string) =>
    new Promise<{ ok: boolean; result: string }>(done =>
      runs.push({ spec: JSON.parse(text), end: result => done({ ok: true, result: JSON.stringify(result) }) }),
    );
  const command = () => vi.fn(async () => ({ ok: true, stopped: true }));
  const browser = {
    async runSkill(text: string) {
      // As long as one run is open, a further `runSkill` is refused before it is recorded, so it
      // takes no place in `runs`. `runSkillInWindow` skips this check and can overlap.
      if (isBusy) return { ok: false, isBusy: true, error: '已有技能在执行，请稍候' };
      isBusy = true;
      return run(text).finally(() => (isBusy = false));
    },
    runSkillInWindow: vi.fn(run),
    ...{ skillPause: command(), skillResume: command(), skillStop: command(), stopAiTask: command() },
  };
  // Only the skill 'signIn' has a secret parameter.
  const load = async (id: string) => skillOf(id, id === 'signIn' ? secret : {});
  const api = {
    getBrowserSkill: load,
    getBrowserSkillByName: load,
    reportBrowserSkillRun: async () => ({ runId: 'stored', recoveryIds: [] }),
  };
  const controller = createRunController({
    browser,
    api,
    // Keeps just the latest card for each message id; earlier writes can't be checked afterwards.
    updateBrowserRunCard: async (_session, id, card) => (cards[id] = card),
    chatSessionId: () => 'session',
    askForValues: pending => asked.push(pending),
    noteRun: () => () => {},
    // Plays a user who refuses any skill that has steps, so runs that should get through use
    // skills with an empty step list.
    confirmAccess: async ({ steps }) => steps.length === 0,
    onRunStarted() {},
    showCard() {},
    // Notifications to the chat, refusals and completions go into one list, so that their order
    // can be checked too.
    onRunCardChanged: () => reported.push('card'),
    onRefused: message => reported.push(message),
    onRunCompleted({ id }, result) {
      reported.push(`${id} ${result.status}`);
      results.push(result);
    },
    onStoppedForAnalysis: ({ id }) => reported.push(`${id} analysed`),
  });
  const cardOf = (id: string): BrowserRunCard => ({ skillId: id, skillName: id, status: 'awaiting_confirmation' });
  const start = (id: string) => controller.handleRunCardAction(id, cardOf(id), 'start', { name: '龙井' });
  /** A run, once the browser has got it. */
  const begun = (place: number) => vi.waitUntil(() => runs[place], { timeout: 60_000 });
  return { controller, api, browser, cards, runs, begun, results, reported, asked, start, cardOf };
}

test('other runs affect neither a card’s run nor its stop button', async () => {
  const { controller, browser, cards, begun, reported, start } = setUp();
  await start('first');
  await begun(0);
  // This event belongs to the card's own run, 'r1'. The `done` event further down has another run
  // id and must not end the card.
  controller.follow({ stage: 'step', runId: 'r1', index: 1, total: 2, intent: '填写名称' });

  await start('second');
  await expect.poll(() => cards.second).toMatchObject({ status: 'failed', runError: '已有技能在执行，请稍候' });
  expect(reported).toContain('已有技能在执行，请稍候');
  // The second card's run was refused, so its stop button has nothing to stop; reaching
  // `skillStop` would end the first card's run.
  await controller.handleRunCardAction('second', cards.second, 'stop');
  expect(browser.skillStop).not.toHaveBeenCalled();
  // Asking to stop doesn't finish the card: it stays 'running', with a note about the coming
  // analysis, until the run itself ends.
  await controller.handleRunCardAction('first', cards.first, 'stop_and_analyze');

  const inWindow = controller.runPreparedSkill(prepareRun(skillOf('other'), true), { mode: 'single', rows: [] });
  const other = await begun(1);
  expect(browser.runSkillInWindow).toHaveBeenCalledWith(expect.any(String), { skillId: 'other', canManageSkill: true });
  other.end({ ok: true, status: 'success' });
  await inWindow;
  controller.follow({ stage: 'done', runId: 'somebody else' });
  expect(cards.first).toMatchObject({ status: 'running', currentStep: 1, outcomeNote: '停止完成后会把本次完整执行轨迹交给 AI 分析' });

  // The aborted run is handed over for analysis and not reported as completed. The card's copy of
  // the trace loses its snapshots, and the note and the current activity are cleared.
  (await begun(0)).end({ ok: false, aborted: true, runTrace: [{ stepId: 'a', snapshots: [{}] }] });
  await expect.poll(() => reported.filter(entry => entry !== 'card')).toEqual(['已有技能在执行，请稍候', 'first analysed']);
  expect([cards.first.status, cards.first.runTrace, cards.first.currentIntent]).toEqual(['stopped', [{ stepId: 'a' }], undefined]);
  expect(cards.first.outcomeNote).toBeUndefined();
});

test('a card whose skill the user doesn’t trust is cancelled', async () => {
  const { controller, cards, runs, cardOf } = setUp();
  // Any step makes the fake `confirmAccess` refuse. The run must then never reach the browser, and
  // the card must end as stopped.
  const steps = [{ id: 's', action: 'script', code: 'import os' }];
  const card = { sessionId: 'session', messageId: 'm', card: cardOf('script') };
  await controller.runPreparedSkill({ ...prepareRun(skillOf('script', { steps })), card }, { mode: 'single', rows: [] });
  expect([runs.length, cards.m]).toMatchObject([0, { status: 'stopped', outcomeNote: '已取消本次执行' }]);
});

test('a burst of progress is written whole, but the chat is notified once, and again at the end', async () => {
  // With the clock frozen, no time passes between the ten events, so only the first may notify the
  // chat. The second notification in the expected list comes with the end of the run.
  vi.spyOn(Date, 'now').mockReturnValue(1e12);
  const { controller, cards, begun, reported, start } = setUp();
  await start('a');
  const run = await begun(0);
  for (let index = 1; index <= 10; index++) controller.follow({ stage: 'step', runId: 'r', index, total: 10, intent: '点击' });
  await expect.poll(() => cards.a.currentIntent).toBe('第 10/10 步 · 正在执行：点击');
  const files = { artifacts: [{ path: '/a.csv' }] };
  // No `done` event is sent, so the counts and files on the card can only come from the result's
  // summary.
  run.end({ ok: true, status: 'success', summary: { fastSteps: 10, ...files } }); // its last event hasn't arrived
  await expect.poll(() => reported).toEqual(['card', 'card', 'a success']);
  expect(cards.a).toMatchObject({ fastSteps: 10, ...files });
  vi.restoreAllMocks();
});

test('a password is asked for in the dialog, and never written to the card', async () => {
  const { controller, cards, begun, asked, cardOf } = setUp();
  // The card holds an old password, but only the name is passed in. The stored one must not be
  // used to start the run; the card waits for parameters instead.
  await controller.handleRunCardAction('m', { ...cardOf('signIn'), parameters: [{ name: 'word', value: '旧密码' }] }, 'start', {
    name: '林',
  });
  await expect.poll(() => cards.m.status).toBe('awaiting_parameters');
  const running = controller.runPreparedSkill(asked[0], { mode: 'single', rows: [{ word: '新密码' }] });
  (await begun(0)).end({ ok: true });
  await running;
  // The run got the new password, yet the card's parameter is emptied: neither the old nor the new
  // value may stay there.
  expect(cards.m).toMatchObject({ status: 'success', parameters: [{ name: 'word', value: '' }] });
});

test('a card starts no run without a required value, and opens the run dialog with what was typed on it', async () => {
  const { controller, api, cards, runs, asked, cardOf } = setUp();
  // The skill declares no parameters, so the required one, `inputStep1`, comes from the input
  // step, and its placeholder gives the name used in the error.
  const steps = [{ id: 'a', action: 'input', value: '龙井', locator: { placeholder: '请输入客户名称' } }];
  api.getBrowserSkill = async id => skillOf(id, { params: {}, steps });
  const card = { ...cardOf('m'), parameters: [{ name: 'inputStep1', value: '龙井' }] };
  // A value of just spaces counts as missing, even though the card still holds '龙井'. The call
  // rejects before any card is written or run started.
  await expect(controller.handleRunCardAction('m', card, 'start', { inputStep1: ' ' })).rejects.toThrow('缺少请输入客户名称');
  expect([cards.m, runs.length]).toEqual([undefined, 0]);

  // The final `true` asks for the dialog, which opens with the typed row. The next call has no
  // typed values, so it opens the dialog without rows.
  await controller.handleRunCardAction('m', card, 'start', { inputStep1: '白茶' }, true);
  await controller.handleRunCardAction('m', card, 'start');
  expect(asked.map(({ rows }) => rows)).toEqual([[{ inputStep1: '白茶' }], undefined]);
});

test('a retry runs the failed rows of its own batch, and a second one counts within the first', async () => {
  const { controller, runs, begun, results, asked } = setUp();
  const rowsOf = (...names: number[]) => ({ mode: 'batch' as const, rows: names.map(name => ({ name })) });
  // Ends the run at `place` with the given rows failed, counted from 1, and returns the result
  // that the controller reported for it.
  async function fail(place: number, running: Promise<unknown>, ...indexes: number[]) {
    (await begun(place)).end({ batch: { items: indexes.map(index => ({ index, ok: false })) } });
    await running;
    return results.at(-1)!;
  }
  /** Starts the rows with which the run dialog opens. */
  function retry(result: ReportedRunResult) {
    expect(controller.retryFailedBatch('a', result)).toBe(true);
    const { rows = [], ...pending } = asked.at(-1)!;
    return controller.runPreparedSkill(pending, { mode: 'batch', rows });
  }
  const running = controller.runPreparedSkill(prepareRun(skillOf('a')), rowsOf(1, 2, 3, 4, 5));
  // This batch is refused while the first is open. Its rows must not replace those remembered for
  // the first, or the retry would run the wrong ones.
  await controller.runPreparedSkill(prepareRun(skillOf('a')), rowsOf(6, 7, 8, 9)); // refused
  // The batch has five rows, so the reported row 9 doesn't exist and has to be left out of the
  // retry.
  const first = await fail(0, running, 2, 4, 9);
  expect(controller.retryFailedBatch('other', first)).toBe(false);
  // The retry ran the rows named 2 and 4, so its failed row 2 is the one named 4. Counting in the
  // first batch instead would pick the row named 2.
  const second = await fail(1, retry(first), 2);
  await fail(2, retry(second));
  expect(runs.slice(1).map(({ spec }) => spec.runtime?.batchRows)).toEqual([[{ name: 2 }, { name: 4 }], [{ name: 4 }]]);
});

test('the result of a continued batch lists all its rows', async () => {
  const { controller, begun, results } = setUp();
  const running = controller.runPreparedSkill(prepareRun(skillOf('a')), { mode: 'batch', rows: [1, 2, 3].map(name => ({ name })) });
  // Row 2 was run and failed, while row 3 was never begun. Only the latter is left for the
  // continued run.
  const stopped = [
    { index: 1, ok: true, label: '1' },
    { index: 2, ok: false, label: '2' },
    { index: 3, ok: false, notBegun: true },
  ];
  (await begun(0)).end({ status: 'stopped', batch: { items: stopped } });
  await running;
  const continuing = controller.continueBatch('a', results[0]);
  // The continued run counts its only row as 1, which has to become row 3 in the joined result. It
  // reports success itself, but the whole is 'partial' because row 2 failed earlier.
  (await begun(1)).end({ status: 'success', summary: { status: 'success' }, batch: { items: [{ index: 1, ok: true, label: '3' }] } });
  expect(await continuing).toBe(true);
  expect(results[1]).toMatchObject({
    status: 'partial',
    summary: { outcome: { note: '2 条成功，1 条失败' } },
    batch: { total: 3, failed: 1, items: [{ label: '1' }, { label: '2' }, { index: 3, label: '3' }] },
  });
});

// The cases cover a stop with a note, a `done` event without status or summary, a zero count that
// is left out, an error without a message, and an error whose status is 'partial'.
test.each([
  [{ stage: 'stopped', summary: { outcome: { note: '1 条成功，2 条没有执行', succeededItems: 1 } } }, '已停止：1 条成功，2 条没有执行'],
  [{ stage: 'done' }, '执行成功 · 技能可在「自动化」查看'],
  [
    { stage: 'done', summary: { status: 'partial', fastSteps: 3, escalatedSteps: 0, failedSteps: 1 } },
    '执行部分完成（快路径 3 步，失败 1 步） · 技能可在「自动化」查看',
  ],
  [{ stage: 'error' }, '执行出错：失败'],
  [{ stage: 'error', status: 'partial', message: '网站没有接受：订单已存在' }, '部分任务已完成：网站没有接受：订单已存在'],
])('the end of a run is shown in the bar (%#)', (event, text) => {
  expect(endNoticeOf(event).text).toBe(text);
});
