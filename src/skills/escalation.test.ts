/*
 * Lets steps fail on a small local site and checks what becomes of them once an agent is asked.
 * The agent is scripted: it keeps the tasks it is given and ends them as told, or changes the page
 * in place of a model. Each test then compares the run trace, the task texts or the page itself,
 * which shows when a step is handed over, when it is tried twice and whether the result follows
 * the page or the agent's word. The site is shared by the concurrent tests, so each opens its own
 * run through `setup.open`.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { WebAgentError } from '../../common/webAgent';
import { type Site, startSite } from '../../tests/support/site';
import { setUpRunner } from './testing/run';
import type { AgentEvent, WebAgent } from './webAgent';

let site: Site;
beforeAll(async () => {
  // Neither page has the text 存档 or the element #old, so the step `lost` finds nothing. Titles
  // start empty because the buttons append to them: what a test reads there comes from presses
  // alone.
  site = await startSite({
    '/list': `<ul id="list"></ul><script>document.title = ''</script>`,
    '/': `<button onclick="document.title += 1">新保存</button><input type="checkbox" id="agree"><input id="box"><script>document.title = ''</script>`,
  });
});
afterAll(() => site.close());
const setup = setUpRunner();

/**
 * Shaped as the audit reads it: `tool('click')` becomes the tool click with the target { index: 1
 * } and the evidence 已click.
 */
const tool = (name: string): AgentEvent => ({ stage: 'tool', text: `已${name}`, detail: { name, arguments: { index: 1 } } });
type Failure = ConstructorParameters<typeof WebAgentError>[0];
/** An agent that ends each task with the next of these failures, or with success where there is none. */
function scripted(...failures: (Failure | undefined)[]) {
  // A task is added before it ends, so the length also counts attempts that fail.
  const tasks: { text: string; maxActions?: number }[] = [];
  const agent: WebAgent = {
    async runTask(text, { onProgress, maxActions }) {
      tasks.push({ text, maxActions });
      // This event is no tool call, so the audit has to leave it out: `actionCount` stays 1.
      onProgress?.({ stage: 'execute', task: text });
      onProgress?.(tool('click'));
      // The first task takes failures[0], the second failures[1]; past the end the value is
      // undefined and the task succeeds.
      const failure = failures[tasks.length - 1];
      if (failure) throw new WebAgentError(failure);
    },
    stopTask: () => true,
    isMainWindowProgressVisible: () => false,
    migrateToWebContents() {},
  };
  return { agent, tasks };
}
/**
 * The rect puts the target at 100 of 400 px, which the prompt gives as 25%, and 40.4 is rounded to
 * 40.
 */
const lost: BrowserSkillStep = {
  id: 'save',
  action: 'input',
  locator: { text: '存档', css: '#old', rect: { x: 100, y: 40.4, w: 10, h: 10, vw: 400 } },
  value: '{{pin}}',
  failurePolicy: 'ai',
  waitForMs: 1000,
};
const plain = { params: { pin: 'geheim' }, notes: '先登录' };
/**
 * The same value as in `plain`, but declared secret; only this declaration keeps the step from the
 * agent.
 */
const secret = { params: { pin: 'geheim' }, meta: { paramDefinitions: { pin: { secret: true } } }, notes: '先登录' };

test.concurrent('a step that finds nothing is done by the agent, which is told what was recorded', async () => {
  const { agent, tasks } = scripted();
  const { run } = await setup.open(site.origin, { createAgent: () => agent });
  const result = await run([lost], {}, plain);
  expect(result.runTrace).toMatchObject([
    {
      path: 'escalated',
      ok: true,
      reason: 'miss',
      escalate: '已由AI接管完成',
      recovery: { intervention: true, audit: { actionCount: 1, actions: [{ tool: 'click', target: { index: 1 }, evidence: '已click' }] } },
    },
  ]);
  // One task was enough, and it carried the limit of three actions that `escalate` sets.
  expect(tasks).toMatchObject([{ maxActions: 3 }]);
  for (const line of [
    '需要填写的值：geheim',
    '线索：\n- 按钮/元素当时的文字是「存档」\n- CSS 选择器（可能已失效，仅作参考）：#old',
    '距页面左边约 100px、距顶部约 40px（当时窗口宽约 400px，即水平方向约 25% 处）',
    '背景说明：先登录\n自动定位没有找到唯一目标，说明页面和示范时不一样。\n常见定位变化和对策：',
  ])
    expect(tasks[0].text).toContain(line);
});

test.concurrent('a step with a secret value is not handed over, and no task names the secret', async () => {
  const { agent, tasks } = scripted();
  const { run, events } = await setup.open(site.origin, { createAgent: () => agent });
  // Its value is undefined, so it may be handed over, although its locator is filled with the
  // secret. That makes the masking of the task text matter.
  const click: BrowserSkillStep = { ...lost, id: 'go', action: 'click', locator: { text: '{{pin}}' }, value: undefined };
  const result = await run([{ ...lost, failurePolicy: 'ai' }, click], {}, secret);
  // The input step fails without the agent and ends the run, so the click has no entry here; it is
  // run alone next.
  expect(result.runTrace).toMatchObject([{ path: 'fast', ok: false, reason: 'miss' }]);
  await run([click], {}, secret);
  expect(tasks).toHaveLength(1);
  expect(JSON.stringify([events, result, tasks])).not.toContain('geheim');
});

// Each case gives the agent's failures, the number of tasks expected and the fields of the trace
// entry. Only `isMalformed` leads to a second task.
test.concurrent.each<[string, (Failure | undefined)[], number, object]>([
  ['an agent that gives up fails the step and the run', [{ text: '没有找到保存按钮' }], 1, { ok: false, error: '没有找到保存按钮' }],
  [
    'broken arguments get a second, shorter task',
    [{ text: '参数有误', isMalformed: true }, undefined],
    2,
    { ok: true, recovery: { retried: true } },
  ],
  ['a stopped task is not tried again', [{ text: '任务已停止' }], 1, { ok: false, error: '任务已停止' }],
])('%s', async (_behaviour, failures, count, entry) => {
  const { agent, tasks } = scripted(...failures);
  const { run } = await setup.open(site.origin, { createAgent: () => agent });
  const result = await run([lost], {}, plain);
  expect(result.runTrace).toMatchObject([{ path: 'escalated', ...entry }]);
  expect([tasks.length, result.ok]).toEqual([count, 'ok' in entry && entry.ok]);
});

test.concurrent('for a checkbox that the agent found but did not tick, the page’s state decides, and it is corrected once', async () => {
  const { agent } = scripted();
  const { run, browser } = await setup.open(site.origin, {
    createAgent: ({ getActiveWebContents }) => ({
      ...agent,
      // The agent only shows the box and reports success without ticking it.
      runTask: async () => getActiveWebContents()?.executeJavaScript('agree.hidden = false'),
    }),
  });
  // Hidden at first, so that the step misses and the agent is asked.
  await browser.see('agree.hidden = true');
  const result = await run([
    { id: 'agree', action: 'click', locator: { css: '#agree', toggle: true, wantChecked: true }, failurePolicy: 'ai', waitForMs: 1000 },
  ]);
  expect(result.runTrace).toMatchObject([{ path: 'escalated', ok: true, escalate: 'AI接管后已自动纠正状态' }]);
  expect(await browser.see('agree.checked')).toBe(true);
});

test.concurrent.each<[string, string, object]>([
  ['are processed', '<li>甲</li><li>乙</li>', { title: '甲乙', ok: true }],
  ['are missing after all', '', { title: '', ok: false }],
])('the items of an empty list for which the agent was asked %s', async (_behaviour, items, expected) => {
  const { agent } = scripted();
  // Each button appends the text node before it, so pressing both in order gives 甲乙. Without items
  // the string stays empty, and the agent's success must not count.
  const button = items.replaceAll('</li>', '<button onclick="document.title += this.parentNode.firstChild.data">通过</button></li>');
  const { run, browser } = await setup.open(`${site.origin}/list`, {
    createAgent: ({ getActiveWebContents }) => ({
      ...agent,
      runTask: async () => getActiveWebContents()?.executeJavaScript(`list.innerHTML = ${JSON.stringify(button)}`),
    }),
  });
  const { ok } = await run([
    { id: 'all', action: 'forEach', over: { css: '#list li' }, body: ['ok'], failurePolicy: 'ai', waitForMs: 1000 },
    { id: 'ok', action: 'click', locator: { tag: 'button', text: '通过', scope: 'loopItem' } },
  ]);
  expect({ title: await browser.see('document.title'), ok }).toEqual(expected);
});
