/*
 * Runs browser skills in the real application against a local site and judges them by their traces
 * and by the requests that the site received. One application and one site serve all tests, so
 * requests and tabs accumulate; each test therefore filters for addresses of its own. The skills
 * are written by hand or compiled from a recorded demonstration, and are started through the
 * bridge of the main page.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import type { Recording } from '../common/recording';
import type { SkillRunResult } from '../common/skill/run';
import type { BrowserSkillStep } from '../common/skill/spec';
import { compileRecording } from '../standins/server/areas/browser/compileRecording';
import { launchApp, type RunningApp } from './support/app';
import { type Site, startSite } from './support/site';
import { withoutQuestions } from './support/withoutQuestions';

declare const qiwu: Qiwu;

/** A page that saves a contract after a confirmation; `look` imitates the changes of a new release of the page. */
const contract = (look: { before: string; css: string }) => `<title>合同</title><style>${look.css}</style>${look.before}
  <form onsubmit="return false"><label>合同名称 <input name="title" placeholder="请输入合同名称"></label>
  <label><input type="checkbox" name="urgent"> 加急</label><button type="button" onclick="setTimeout(() => ask.hidden = false, 200)">保存</button></form>
  <div id="ask" role="dialog" hidden style="position:fixed;left:100px;top:100px;width:300px;height:120px;background:#eee">确定保存？
  <button onclick="fetch('/save?' + new URLSearchParams(new FormData(document.forms[0]))).then(() => { ask.hidden = true; told.textContent = '保存成功'; })">确定</button></div>
  <p id="told"></p>`;

let site: Site;
let app: RunningApp;
beforeAll(async () => {
  site = await startSite({
    '/': '<title>主界面</title>',
    '/shop': `<title>商店</title><style>nav { width: 100px } nav:not(:hover) a { display: none }</style>
      <nav>更多<a href="/done" target="_blank">下单</a></nav><p>共 3 件</p>`,
    '/contract': contract({ before: '', css: '' }),
    '/later': contract({
      before: '<nav><button>首页</button><input placeholder="搜索"></nav>',
      css: 'form { margin: 60px; display: grid } button { padding: 9px }',
    }),
    '/save': 'ok',
    '/ask': `<title>询问</title><input id=n><button onclick="if (confirm('删除订单 ' + n.value + '？')) fetch('/deleted?' + n.value)">删除</button>`,
    '/deleted': 'ok',
    '/done': `<title>订单</title><p>下单成功</p><b></b><script>
      setTimeout(() => fetch('/order').then(answer => answer.text()).then(text => { document.querySelector('b').textContent = text; }), 400)</script>`,
    '/order': { body: '单号0001', delayMs: 5000 },
  });
  // The site stands in for both the user interface and the API, so its page `/` is the one whose
  // `qiwu` bridge the tests call.
  app = await launchApp({ env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin } });
});
// `app` is still unset if the launch failed, but the site has to be closed even then.
afterAll(async () => {
  await app?.close();
  await site.close();
});

test('a skill runs in its own window, is debugged in one, and is inspected beforehand', async () => {
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('主界面');
  // The link is hidden until the pointer is over `nav`, and it opens a second tab. The `tab` step
  // has to move the run there, or the steps after it would look for their text in the shop.
  const steps: BrowserSkillStep[] = [
    { id: 'open', action: 'navigate', url: `${site.origin}/shop` },
    { id: 'order', action: 'click', locator: { text: '下单' } },
    { id: 'rest', action: 'wait', durationMs: 1000 },
    { id: 'tab', action: 'tab', into: 'tab' },
    { id: 'seen', action: 'verify', expectText: '下单成功' },
    { id: 'number', action: 'extract', locator: { css: 'b' }, into: 'number', outputMode: 'variable' },
  ];
  const spec = JSON.stringify({ meta: { name: '下单' }, steps });
  // The function is executed in the page and can't see the test's variables, so the skill is
  // handed over as an argument.
  const answer = await page.evaluate(text => qiwu.browser.runSkillInWindow(text, { skillId: 's1', canManageSkill: true }), spec);
  const result: SkillRunResult = JSON.parse(answer.result ?? '{}');
  // Compares id, outcome and error together, such as `['open', true, '']`, so a failure shows
  // which step went wrong and why.
  expect(result.runTrace.map(({ stepId, ok, error }) => [stepId, ok, error ?? ''])).toEqual(steps.map(({ id }) => [id, true, '']));
  // The page asks for the number after 400 ms and the answer is delayed by 5000 ms. The `rest`
  // step covers only 1000 ms, so `extract` must wait for the empty `<b>` to be filled.
  expect(result.runTrace.at(-1)).toMatchObject({ value: '单号0001' }); // the order's data arrives long after its page
  expect(site.requests.filter(request => request === 'GET /shop')).toHaveLength(1); // an address that does something must not do it twice
  expect(await page.evaluate(() => qiwu.browser.executionTasks())).toMatchObject([
    { skillName: '下单', skillId: 's1', status: 'success', running: false, tabs: [{ title: '商店' }, { title: '订单' }] },
  ]);

  // Only `open` is inspected. It has no locator to look for, hence the single `not-applicable`.
  const inspected = await page.evaluate(text => qiwu.browser.probeWorkflow(text), JSON.stringify({ steps: steps.slice(0, 1) }));
  expect(inspected).toMatchObject({ ok: true, result: { mode: 'live-step-by-step', summary: { 'not-applicable': 1 } } });
  await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/done`);
  // Here the skill is passed as an object, not as text. The pause comes after `open` and before
  // `order`, so the address must be the shop's although the tab opened last shows `/done`.
  const debugged = await page.evaluate((spec: unknown) => qiwu.browser.debugStart({ spec, breakBeforeStepId: 'order' }), {
    steps: steps.slice(0, 2),
  });
  expect(debugged).toMatchObject({ ok: true, result: { status: 'paused', stepId: 'order', url: `${site.origin}/shop` } });
  expect(await page.evaluate(() => qiwu.browser.busyState())).toMatchObject({ skill: true, agent: false });
  expect(await page.evaluate(() => qiwu.browser.debugStop())).toMatchObject({ result: { stopped: true } });
  // Unreadable text must give an answer with `ok: false`; a rejected call would make `evaluate`
  // throw here.
  const wrong = await page.evaluate(() => qiwu.browser.runSkillInWindow('no JSON'));
  expect(wrong.ok).toBe(false);
});

test('a demonstration is replayed, even after the page’s layout has changed', async () => {
  const { page } = await app.page('主界面');
  await page.evaluate(() => qiwu.browser.setBounds({ x: 0, y: 0, width: 1200, height: 800 }));
  await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/contract`);
  const { page: shown } = await app.page('合同');
  await page.evaluate(url => qiwu.browser.recordStart({ url, title: '合同', intent: '登记合同' }), `${site.origin}/contract`);
  await withoutQuestions(shown);
  await shown.getByPlaceholder('请输入合同名称').click();
  await shown.keyboard.type('采购合同');
  await shown.getByText('加急').click();
  await shown.getByRole('button', { name: '保存' }).click();
  // The confirmation appears 200 ms after the click on the save button; Playwright waits for it to
  // become visible.
  await shown.getByRole('button', { name: '确定' }).click();
  // This text appears only once `/save` has answered, so the recording isn't stopped in the middle
  // of the save.
  await shown.getByText('保存成功').waitFor();
  const { recording } = (await page.evaluate(() => qiwu.browser.recordStop())) as { recording: Recording };

  const text = JSON.stringify(compileRecording(recording));
  // The second round visits `/later`, where another button and input precede the form and the
  // spacing differs. Positions or element counts taken from the demonstration would no longer fit.
  for (const spec of [text, text.replaceAll('/contract', '/later')]) {
    const answer = await page.evaluate(skill => qiwu.browser.runSkillInWindow(skill), spec);
    const result: SkillRunResult = JSON.parse(answer.result ?? '{}');
    // Checked before `ok`, so that a failure prints the steps concerned.
    expect(result.runTrace?.filter(({ ok }) => !ok)).toEqual([]);
    expect(result.ok).toBe(true);
  }
  const saved = () => site.requests.filter(request => request.includes('/save?'));
  // One save comes from the demonstration and two from the replays. Equal addresses mean equal
  // form data: a replay that missed the tick would lack `urgent` in its query.
  await expect.poll(saved).toHaveLength(3);
  expect(new Set(saved()).size).toBe(1);
});

test('the user of a run answers the question of a site once; a scheduled run does the same', async () => {
  const { page } = await app.page('主界面');
  await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/ask`);
  const { page: asking } = await app.page('询问');
  // Without a listener Playwright would dismiss the question itself. Listening on the context also
  // covers pages opened in it later.
  for (const { context } of [page, asking].map(one => ({ context: one.context() }))) context.on('dialog', () => {}); // left to the application
  // Makes one batch row per name: `['1', '2']` gives `{ n: '1' }` and `{ n: '2' }`, and `{{n}}`
  // takes each value in turn.
  const spec = (names: string[]) =>
    JSON.stringify({
      meta: { skillId: 's-delete', name: '删除', paramDefinitions: { n: { required: true } } },
      runtime: { batchRows: names.map(n => ({ n })) },
      steps: [
        { id: 'open', action: 'navigate', url: `${site.origin}/ask` },
        { id: 'type', action: 'input', locator: { css: '#n' }, value: '{{n}}' },
        { id: 'delete', action: 'click', locator: { text: '删除' } },
      ],
    });
  // Not awaited yet, because the run stands still until the question is answered below.
  const started = page.evaluate(text => qiwu.browser.runSkillInWindow(text), spec(['1', '2']));
  const questions = async () => (await app.desktop.desk()).dialogs;
  await expect.poll(async () => (await questions()).map(({ message }) => message)).toEqual(['删除订单 1？']);
  await app.desktop.answerDialog((await questions())[0].id, { button: '确定' });
  // The first run must end before the scheduled one starts. Nobody answers a question for row 2 or
  // for order 3, so both depend on the one answer given for this `skillId`.
  const results = [await started, await page.evaluate(text => qiwu.browser.runSkillInWindow(text, { isScheduled: true }), spec(['3']))];
  expect(results.map(({ result }) => JSON.parse(result ?? '{}').status)).toEqual(['success', 'success']);
  const deleted = () => site.requests.filter(request => request.includes('/deleted'));
  await expect.poll(deleted).toEqual(['1', '2', '3'].map(n => `GET /deleted?${n}`));
});
