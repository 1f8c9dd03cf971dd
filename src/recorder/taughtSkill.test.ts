import { afterAll, beforeAll, expect, test } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import type { Recording } from '../../common/recording';
import { compileRecording } from '../../standins/server/recordings/compileRecording';
import { type Site, startSite } from '../../tests/support/site';
import { startTestBrowser, type TestBrowser } from '../browser/testBrowser';
import { setUpRunner } from '../skills/testRun';
import { createBrowserRecorder } from './browserRecorder';
import { createHand } from './testHand';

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

let order = teas;
let site: Site;
let browser: TestBrowser;
beforeAll(async () => {
  site = await startSite(({ url = '' }) =>
    url.startsWith('/shop') ? shop(order) : url.startsWith('/login') ? login : '<title>主界面</title>',
  );
  browser = await startTestBrowser(`${site.origin}/`, { createRecorder: createBrowserRecorder });
  await browser.ask(browserBridge.setBounds, { x: 0, y: 0, width: 1200, height: 800 });
});
afterAll(async () => {
  browser.close();
  await site.close();
});
const setup = setUpRunner();

test('what was shown once is done again, in a shop that has sorted its goods anew', async () => {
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
