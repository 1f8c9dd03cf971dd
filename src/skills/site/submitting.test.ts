/*
 * Builds one small form site for each action that can submit something and hands them all, keyed
 * by action, to the shared site tests. The sites differ only in the control that calls `go()` and
 * in the step that uses it. Page, answers, rows and expected results are the same, so every action
 * has to cope with the same five outcomes.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { SubmittingAction } from '../../../common/skill/actions';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { type EverydaySite, open, testEverydaySites } from '../testing/everydaySites';
import { setUpRunner } from '../testing/run';

// Every kind of step that may submit something, against everything that can go wrong with a submission.

const setup = setUpRunner();
/**
 * Must stand above `controls`, which puts this path into the upload step as soon as the module
 * loads.
 */
const file = join(setup.folder, '图.png');
writeFileSync(file, 'x');

/** A control that submits the form by `go()`, and the step that uses it. */
const controls: Record<SubmittingAction, [html: string, step: Partial<BrowserSkillStep>]> = {
  click: ['<button onclick="go()">提交</button>', { locator: { tag: 'button', text: '提交' } }],
  check: ['<input id=c type=checkbox onchange="go()">', { locator: { css: '#c' } }],
  select: ['<select id=c onchange="go()"><option>草稿<option>提交</select>', { locator: { css: '#c' }, optionText: '提交' }],
  upload: ['<input id=c type=file onchange="go()">', { locator: { css: '#c' }, source: { mode: 'fixed', files: [file] } }],
  download: [`<button onclick="go().then(() => { location = '/file'; })">导出</button>`, { locator: { tag: 'button', text: '导出' } }],
  drag: [
    '<div id=c draggable=true>卡片</div><div id=d ondragover="event.preventDefault()" ondrop="go()">完成</div>',
    { from: { css: '#c' }, to: { css: '#d' } },
  ],
  visualClick: [
    '<canvas id=c width=50 height=50 onclick="go()"></canvas>',
    { locator: { css: '#c' }, point: { xRatio: 0.5, yRatio: 0.5 } },
  ],
  key: ['<input id=c onkeydown="go()">', { locator: { css: '#c' }, key: 'F2' }],
};

const json = { headers: { 'content-type': 'application/json' } };
/**
 * The row's value picks the outcome, since `go()` posts to `/do/` plus whatever the field holds at
 * that moment. For `299` the page swaps in `268` once, 100 ms after the input, yet `/do/299` is
 * what must arrive. `message` sends nothing and only shows an error, so `received` lacks it.
 * `slow` is answered after 17 seconds and then requests `/do/answered`. `received` names each
 * address once although the step has `retryCount: 2`: a repeated submission would save twice.
 */
const siteWith = (action: SubmittingAction): EverydaySite => {
  const [control, step] = controls[action];
  return {
    pages: {
      '/form': `<input id=n>${control}<script>
        let isChanged = false;
        n.oninput = () => setTimeout(() => { if (n.value === '299' && !isChanged) { isChanged = true; n.value = '268'; } }, 100);
        async function go() {
          if (n.value !== 'message') {
            await (await fetch('/do/' + n.value, { method: 'POST' })).text();
            return n.value === 'slow' && fetch('/do/answered');
          }
          document.body.insertAdjacentHTML('beforeend', '<div class="el-message el-message--error"><p class="el-message__content">库存不足</p></div>');
          throw new Error();
        }</script>`,
      '/file': { body: 'x', headers: { 'content-disposition': 'attachment; filename=a.txt' } },
      '/do/299': '',
      '/do/status': { status: 500 },
      '/do/json': { ...json, body: '{"code":500,"msg":"订单已存在"}' },
      '/do/answered': '',
      '/do/slow': { ...json, body: '{"code":0}', delayMs: 17_000 },
    },
    steps: [
      open('/form'),
      { id: 'n', action: 'input', locator: { css: '#n' }, value: '{{n}}' },
      { id: 'go', action, intent: '提交', retryCount: 2, ...step },
    ],
    rows: ['299', 'status', 'json', 'message', 'slow'].map(n => ({ n })),
    received: ['299', 'status', 'json', 'slow', 'answered'],
    told: /^部分任务已完成：2 条成功，1 条待确认，2 条失败/,
    // Same order as `rows`. An error hides a note, and `undefined` means the row has neither:
    // `299` and `slow` are the two successes, `status` is the one to confirm, `json` and `message`
    // are the two failures.
    also: ({ batch }) =>
      expect(batch?.items.map(({ error, note }) => error ?? note)).toEqual([
        undefined,
        '“提交”可能没有成功（网站返回了错误 500），请人工确认',
        '网站没有接受：订单已存在',
        '网站没有接受：库存不足',
        undefined,
      ]),
  };
};

testEverydaySites(setup, Object.fromEntries((Object.keys(controls) as SubmittingAction[]).map(action => [action, siteWith(action)])));
