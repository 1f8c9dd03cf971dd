import { expect, test, vi } from 'vitest';
import type { BrowserRunCard, BrowserSkill } from '../../../../../common/api/browser';
import { endNoticeOf } from './progress';
import { createRunController, type PendingRun, prepareRun } from './runController';

const skillOf = (id: string, more = {}) =>
  ({ id, name: id, canManage: true, spec: JSON.stringify({ params: { name: '' }, steps: [], ...more }) }) as BrowserSkill;
const secret = { meta: { paramDefinitions: { word: { secret: true } } } };

function setUp() {
  const cards: Record<string, BrowserRunCard> = {};
  const runs: { spec: { runtime?: { batchRows: unknown[] } }; end(result: object): void }[] = [];
  const told: string[] = [];
  const asked: PendingRun[] = [];
  let isBusy = false;
  const run = (text: string) =>
    new Promise<{ ok: boolean; result: string }>(done =>
      runs.push({ spec: JSON.parse(text), end: result => done({ ok: true, result: JSON.stringify(result) }) }),
    );
  const command = () => vi.fn(async () => ({ ok: true, stopped: true }));
  const browser = {
    async runSkill(text: string) {
      if (isBusy) return { ok: false, error: '已有技能在执行，请稍候' };
      isBusy = true;
      return run(text).finally(() => (isBusy = false));
    },
    runSkillInWindow: vi.fn(run),
    ...{ skillPause: command(), skillResume: command(), skillStop: command(), stopAiTask: command() },
  };
  const load = async (id: string) => skillOf(id, id === 'signIn' ? secret : {});
  const controller = createRunController({
    browser,
    api: { getBrowserSkill: load, getBrowserSkillByName: load, reportBrowserSkillRun: async () => ({ runId: 'stored', recoveryIds: [] }) },
    updateBrowserRunCard: async (_session, id, card) => (cards[id] = card),
    chatSessionId: () => 'session',
    askForValues: pending => asked.push(pending),
    onRunStarted() {},
    onRunCardChanged: () => told.push('card'),
    onRunCompleted: ({ id }, { status }) => told.push(`${id} ${status}`),
    onStoppedForAnalysis: ({ id }) => told.push(`${id} analysed`),
  });
  const cardOf = (id: string): BrowserRunCard => ({ skillId: id, skillName: id, status: 'awaiting_confirmation' });
  const start = (id: string) => controller.handleRunCardAction(id, cardOf(id), 'start', { name: '龙井' });
  return { controller, browser, cards, runs, told, asked, start, cardOf };
}

test('runs beside the run of a card leave its card and its stop alone', async () => {
  const { controller, browser, cards, runs, told, start } = setUp();
  await start('first');
  controller.follow({ stage: 'step', runId: 'r1', index: 1, total: 2, intent: '填写名称' });

  await start('second');
  await vi.waitFor(() => expect(cards.second).toMatchObject({ status: 'failed', runError: '已有技能在执行，请稍候' }));
  await controller.handleRunCardAction('second', cards.second, 'stop');
  expect(browser.skillStop).not.toHaveBeenCalled();
  await controller.handleRunCardAction('first', cards.first, 'stop_and_analyze');

  const inWindow = controller.runPreparedSkill(prepareRun(skillOf('other'), true), { mode: 'single', rows: [] });
  expect(browser.runSkillInWindow).toHaveBeenCalledWith(expect.any(String), { skillId: 'other', canManageSkill: true });
  runs[1].end({ ok: true, status: 'success' });
  await inWindow;
  controller.follow({ stage: 'done', runId: 'somebody else' });
  expect(cards.first).toMatchObject({ status: 'running', currentStep: 1, outcomeNote: '停止完成后会把本次完整执行轨迹交给 AI 分析' });

  runs[0].end({ ok: false, aborted: true, runTrace: [{ stepId: 'a', snapshots: [{}] }] });
  await vi.waitFor(() => expect(told.filter(entry => entry !== 'card')).toEqual(['second failed', 'first analysed']));
  expect([cards.first.status, cards.first.runTrace, cards.first.currentIntent]).toEqual(['stopped', [{ stepId: 'a' }], undefined]);
});

test('a burst of progress is written whole, but the chat is told once, and again at the end', async () => {
  vi.spyOn(Date, 'now').mockReturnValue(1e12);
  const { controller, cards, runs, told, start } = setUp();
  await start('a');
  for (let index = 1; index <= 10; index++) controller.follow({ stage: 'step', runId: 'r', index, total: 10, intent: '点击' });
  await vi.waitFor(() => expect(cards.a.currentIntent).toBe('第 10/10 步 · 正在执行：点击'));
  runs[0].end({ ok: true, status: 'success' });
  await vi.waitFor(() => expect(told).toEqual(['card', 'card', 'a success']));
  vi.restoreAllMocks();
});

test('a password is asked for in the dialog, and never written to the card', async () => {
  const { controller, cards, runs, asked, cardOf } = setUp();
  await controller.handleRunCardAction('m', { ...cardOf('signIn'), parameters: [{ name: 'word', value: '旧密码' }] }, 'start', {
    name: '林',
  });
  await vi.waitFor(() => expect(cards.m.status).toBe('awaiting_parameters'));
  const running = controller.runPreparedSkill(asked[0], { mode: 'single', rows: [{ word: '新密码' }] });
  runs[0].end({ ok: true });
  await running;
  expect(cards.m).toMatchObject({ status: 'success', parameters: [{ name: 'word', value: '' }] });
});

test('a retry runs the failed rows, and a second one counts within the first', async () => {
  const { controller, runs } = setUp();
  const failed = (...indexes: number[]) => ({ batch: { items: indexes.map(index => ({ index, ok: false })) } }) as never;
  const finish = (running: Promise<unknown>) => {
    runs.at(-1)?.end({});
    return running;
  };
  await finish(controller.runPreparedSkill(prepareRun(skillOf('a')), { mode: 'batch', rows: [1, 2, 3, 4, 5].map(name => ({ name })) }));
  expect(await controller.retryFailedBatch('other', failed(2))).toBe(false);
  await finish(controller.retryFailedBatch('a', failed(2, 4, 9)));
  await finish(controller.retryFailedBatch('a', failed(2)));
  expect(runs.slice(1).map(({ spec }) => spec.runtime?.batchRows)).toEqual([[{ name: 2 }, { name: 4 }], [{ name: 4 }]]);
});

test.each([
  [{ stage: 'done' }, '执行成功 · 技能可在「自动化」查看'],
  [
    { stage: 'done', summary: { status: 'partial', fastSteps: 3, escalatedSteps: 0, failedSteps: 1 } },
    '执行部分完成（快路径 3 步，失败 1 步） · 技能可在「自动化」查看',
  ],
  [{ stage: 'error' }, '执行出错：失败'],
])('the end of a run is told in the bar (%#)', (event, text) => {
  expect(endNoticeOf(event).text).toBe(text);
});
