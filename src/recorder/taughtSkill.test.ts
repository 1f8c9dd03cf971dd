import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import type { RecordedStep, Recording } from '../../common/recording';
import { skillParamFields } from '../../common/skill/parameters';
import { compileRecording } from '../../standins/server/areas/browser/compileRecording';
import { newPage } from '../../tests/support/page';
import { record } from '../../tests/support/recordingPage';
import { type Site, startSite } from '../../tests/support/site';
import { startTestBrowser, type TestBrowser } from '../browser/testing/browser';
import { setUpRunner } from '../skills/testing/run';
import { buildRecording } from './assemble';
import { createBrowserRecorder } from './browserRecorder';
import { addEvent } from './eventsToSteps';
import { createHand } from './testing/hand';

const login = `<title>登录</title><form action="/shop"><input name="user" placeholder="账号"><input type="password" name="pin" placeholder="密码">
  <label><input type="checkbox" id="keep"> 记住我</label><button>登录</button></form>`;
const teas = ['龙井', '普洱', '毛尖', '白茶', '乌龙'];

/** A shop whose list is searched, filtered and sorted. */
const shop = (
  order: string[],
) => `<title>茶铺</title><style>.card { width: 260px; padding: 12px; float: left } .menu { position: absolute; background: #fff }</style>
  <h1>欢迎</h1><div class="select" tabindex="0" id="kind">全部分类</div><div class="menu" hidden><div class="option">绿茶</div><div class="option">红茶</div></div>
  <form id="search"><input name="q" placeholder="搜索商品"></form><div id="list"></div><p id="cart" style="clear:both"></p>
  <script>
    const order = ${JSON.stringify(order)};
    const menu = document.querySelector('.menu');
    kind.onmousedown = () => { menu.hidden = !menu.hidden; };
    menu.onclick = ({ target }) => { kind.textContent = target.textContent; menu.hidden = true; };
    function show() {
      list.innerHTML = order.map(name => '<div class="card"><h3>' + name + '</h3><p>¥' + name.codePointAt(0) % 97 + '</p><button>加入购物车</button></div>').join('');
    }
    list.onclick = ({ target }) => {
      if (target.tagName === 'BUTTON') cart.textContent += target.parentElement.querySelector('h3').textContent + '/' + kind.textContent + '/' + search.q.value + ';';
    };
    search.onsubmit = event => { event.preventDefault(); show(); };
  </script>`;

const orders = `<title>订单</title><table><thead><tr><th>单号</th><th>操作</th></tr></thead><tbody id="rows"></tbody></table>
  <div role="dialog" id="box" hidden style="position:fixed;top:300px;left:300px;width:300px;height:120px;background:#eee">确定领取？<button>确定</button></div>
  <button id="next">下一页</button><p id="done"></p><script>
    let chosen = '';
    const show = ids => { rows.innerHTML = ids.map(id => '<tr><td>' + id + '</td><td><button>领取</button></td></tr>').join(''); };
    show(['A1', 'B2', 'C3']);
    next.onclick = () => { show(['D4', 'E5']); next.disabled = true; };
    rows.onclick = ({ target }) => { if (target.tagName === 'BUTTON') { chosen = target.closest('tr').cells[0].textContent; box.hidden = false; } };
    box.querySelector('button').onclick = () => { done.textContent += chosen; box.hidden = true; };
  </script>`;

/** Both buttons open a separate file input: a hidden one, and one that is never added to the page. */
const claims = `<title>报销</title><input type="file" id="photo"><button id="pick">选择发票</button><button id="more">上传附件</button><p id="got"></p>
  <div hidden><input type="file" id="invoice"></div><script>
    const tell = ({ target }) => { got.textContent += target.id + ':' + target.files[0].name + ';'; };
    photo.onchange = invoice.onchange = tell;
    pick.onclick = () => invoice.click();
    more.onclick = () => { const input = Object.assign(document.createElement('input'), { type: 'file', id: 'new', onchange: tell }); input.click(); };
  </script>`;

/** A native date field, and one made of buttons whose first week shows days of the previous month. */
const leave = `<title>请假</title><label>开始 <input type="date" id="from"></label> <input id="until" readonly placeholder="结束日期">
  <div id="panel" class="date-picker" hidden style="position:absolute;top:60px;width:280px;background:#fff">
    <button id="later" aria-label="下个月">›</button><b id="month"></b><table><tbody id="days"></tbody></table></div><p id="said"></p><script>
    let month = 6;
    const draw = () => {
      const first = new Date(2026, month, 1);
      document.querySelector('#month').textContent = '2026年' + (month + 1) + '月';
      days.innerHTML = Array.from({ length: 6 }, (_, week) => '<tr>' + Array.from({ length: 7 }, (_, day) => {
        const date = new Date(2026, month, 1 - (first.getDay() + 6) % 7 + week * 7 + day);
        return '<td data-month="' + (date.getMonth() + 1) + '"><span>' + date.getDate() + '</span></td>';
      }).join('') + '</tr>').join('');
    };
    document.querySelector('#until').onclick = () => { panel.hidden = false; draw(); };
    later.onclick = () => { month++; draw(); };
    days.onclick = ({ target }) => {
      document.querySelector('#until').value = target.closest('td').dataset.month + '-' + target.textContent;
      panel.hidden = true;
      said.textContent = document.querySelector('#from').value + ' ' + document.querySelector('#until').value;
    };
  </script>`;

let order = teas;
let site: Site;
let browser: TestBrowser;
beforeAll(async () => {
  const pages: Record<string, () => string> = {
    '/shop': () => shop(order),
    '/login': () => login,
    '/orders': () => orders,
    '/claims': () => claims,
    '/leave': () => leave,
  };
  site = await startSite(({ url = '' }) => pages[url.replace(/\?.*/, '')]?.() ?? '<title>主界面</title>');
  browser = await startTestBrowser(`${site.origin}/`, { createRecorder: createBrowserRecorder });
  await browser.ask(browserBridge.setBounds, { x: 0, y: 0, width: 1200, height: 800 });
});
afterAll(async () => {
  browser.close();
  await site.close();
});
const setup = setUpRunner();

test('a demonstration is replayed in a shop that has re-sorted its goods', async () => {
  const { see, pressOn, type, key, withoutQuestions } = createHand(browser);
  await browser.browserView.navigateActiveOrNew(`${site.origin}/login`, false);
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/login`, title: '登录', intent: '买毛尖' });
  await withoutQuestions();
  await pressOn('[name=user]');
  type('li');
  await pressOn('[name=pin]');
  type('geheim');
  await expect.poll(() => see('document.querySelector("[name=pin]").value')).toBe('geheim');
  await pressOn('#keep');
  await pressOn('button');
  await expect.poll(() => see('document.title')).toBe('茶铺');
  await withoutQuestions();
  await pressOn('#kind');
  await expect.poll(() => see('document.querySelector(".menu").hidden')).toBe(false);
  await pressOn('.option');
  await pressOn('[name=q]');
  type('tea');
  key('Enter');
  await expect.poll(() => see('document.querySelectorAll(".card").length')).toBe(5);
  await pressOn('.card:nth-child(3) button');
  await expect.poll(() => see('cart.textContent')).toBe('毛尖/绿茶/tea;');
  const { recording } = (await browser.ask(browserBridge.recordStop)) as { recording: Recording };
  expect(JSON.stringify(recording)).not.toContain('geheim');

  const spec = compileRecording(recording);
  expect(spec.steps.map(({ action, intent }) => `${action} ${intent}`)).toEqual([
    'navigate 打开「登录」',
    'input 在「账号」填入内容',
    'input 在「密码」填入内容',
    'click 勾选「记住我」',
    'click 点击「登录」',
    'click 点击「全部分类」',
    'click 点击「绿茶」',
    'input 在「搜索商品」填入内容',
    'key 按下 Enter',
    'click 点击「加入购物车」',
  ]);
  expect(spec.meta?.paramDefinitions).toMatchObject({ password: { required: true, secret: true } });

  order = [...teas].reverse();
  const { run, browser: other } = await setup.open('about:blank');
  const result = await run(spec.steps, { params: { password: 'geheim' } }, spec);
  expect(result.runTrace.filter(({ ok }) => !ok)).toEqual([]);
  expect(await other.see('cart.textContent')).toBe('毛尖/绿茶/tea;');
});

test('a button passes its files to the file input that it opens', async () => {
  const { see, pressOn, withoutQuestions } = createHand(browser);
  await browser.browserView.navigateActiveOrNew(`${site.origin}/claims`, false);
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/claims`, title: '报销', intent: '' });
  await withoutQuestions();
  await pressOn('#pick');
  await pressOn('#more');
  await expect.poll(() => see('document.querySelector("#__qiwu_rec_hud").shadowRoot.textContent')).toMatch(/3/);
  const { recording } = (await browser.ask(browserBridge.recordStop)) as { recording: Recording };
  const spec = compileRecording(recording);
  expect(spec.steps.map(({ action }) => action)).toEqual(['navigate', 'upload', 'upload']);

  const files = ['发票.pdf', '行程单.pdf'].map(name => join(setup.folder, name));
  for (const file of files) writeFileSync(file, 'x');
  const fields = skillParamFields(spec);
  expect(fields.map(({ type }) => type)).toEqual(['file', 'file']);
  const params = Object.fromEntries(fields.map(({ name }, index) => [name, files[index]]));
  const { run, browser: other } = await setup.open('about:blank');
  expect(await run(spec.steps, { params }, spec)).toMatchObject({ ok: true });
  expect(await other.see('got.textContent')).toBe('invoice:发票.pdf;new:行程单.pdf;');
});

test('dates are replayed in a native date field and in a calendar made of buttons', async () => {
  const { see, pressOn, type, withoutQuestions } = createHand(browser);
  await browser.browserView.navigateActiveOrNew(`${site.origin}/leave`, false);
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/leave`, title: '请假', intent: '' });
  await withoutQuestions();
  await see('document.querySelector("#from").focus()');
  type('08032026');
  await expect.poll(() => see('document.querySelector("#from").value')).toBe('2026-08-03');
  await pressOn('#until');
  await expect.poll(() => see('panel.hidden')).toBe(false);
  await pressOn('#later');
  await expect.poll(() => see('document.querySelector("#month").textContent')).toBe('2026年8月');
  await pressOn('tr:nth-child(5) td:last-child span'); // the first "30" shown is July's
  await expect.poll(() => see('said.textContent')).toBe('2026-08-03 8-30');
  const { recording } = (await browser.ask(browserBridge.recordStop)) as { recording: Recording };
  const spec = compileRecording(recording);

  const { run, browser: other } = await setup.open('about:blank');
  const result = await run(spec.steps, {}, spec);
  expect(result.runTrace.filter(({ ok }) => !ok)).toEqual([]);
  expect(await other.see('said.textContent')).toBe('2026-08-03 8-30');
});

test('a demonstration on one row is repeated for the rest of the list, on every page', async () => {
  const page = await newPage();
  const { menu, events, pressInReview } = await record(page, orders, { annotates: true });
  const choose = (label: string) => menu.getByRole('button', { name: label, exact: true }).click();
  await page.getByRole('button', { name: '领取' }).nth(1).click();
  await choose('点击');
  await pressInReview('按顺序处理当前页面全部 3 个');
  for (const name of ['确定', '下一页']) {
    await page.getByRole('button', { name }).click();
    await choose('点击');
  }
  const steps: RecordedStep[] = [];
  for (const event of await events()) addEvent(steps, event, steps.length * 1000);
  await page.context().close();

  const meta = { name: '订单', origin: '', startUrl: '', title: '', intent: '' };
  const spec = compileRecording(buildRecording({ meta, steps, startTs: 0, now: 1, outcome: null, log() {} }));
  expect(spec.steps).toMatchObject([
    { action: 'forEach', over: { css: 'tbody tr' }, body: ['step-2', 'step-3'], until: { next: { domText: '下一页' } } },
    { action: 'click', locator: { scope: 'loopItem' } },
    { action: 'click', locator: { scope: 'dialog' } },
  ]);
  const { run, browser: other } = await setup.open(`${site.origin}/orders`);
  expect(await run(spec.steps, {}, spec)).toMatchObject({ ok: true });
  expect(await other.see('done.textContent')).toBe('A1B2C3D4E5');
});
