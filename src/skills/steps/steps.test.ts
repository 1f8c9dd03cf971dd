/*
 * Runs short skills against real pages from two local sites and compares the trace entries with
 * the expected ones. Where an entry alone wouldn't prove the effect, the test also reads the page:
 * its title, scroll position, a computed style or collected messages. The sites are shared by all
 * tests, while each test opens its own page, so the tests can run concurrently.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { type Site, startSite } from '../../../tests/support/site';
import { setUpRunner } from '../testing/run';

let site: Site;
let other: Site;
// `other` has to start first, because its origin is written into the frames page of `site`.
beforeAll(async () => {
  other = await startSite({
    '/in': `<input id="in" oninput="parent.postMessage(this.value, '*')"><button onclick="parent.postMessage('sent', '*')">提交</button>`,
  });
  // Handlers on these pages leave their outcome in the title or in `told`, where a test can read
  // it. On `/things`, the card measures 200 by 100 and its icon covers 90 to 110 across and 15 to
  // 35 down. The ratios 0.5 and 0.25 therefore give the point 100, 25, the middle of the icon. On
  // `/frames`, the second frame's address begins with the whole origin of the third, so comparing
  // only the beginning would confuse the two.
  site = await startSite({
    '/': '<title>首页</title><a href="/two">去第二页</a>',
    '/two': '<title>第二页</title>',
    '/note': '<form method="post"><button>保存</button></form>',
    '/things': `<title>事物</title><style>#menu:hover { color: red } body { height: 3000px }</style><div id="menu" style="width:100px">菜单</div>
      <input id="key" onkeydown="document.title = event.key + event.ctrlKey">
      <div id="card" style="position:absolute;left:300px;top:100px;width:200px;height:100px">图
        <i style="position:absolute;left:90px;top:15px;width:20px;height:20px" onclick="document.title = '点'"></i></div>
      <div id="a" draggable="true">甲</div><div id="b" ondragover="event.preventDefault()" ondrop="document.title = '放下'">乙</div>`,
    '/frames': `<iframe src="about:blank"></iframe><iframe src="${other.origin}0/none"></iframe><iframe src="${other.origin}/in"></iframe>
      <p id="told"></p><script>onmessage = ({ data }) => { told.textContent += data + ' '; }</script>`,
  });
});
afterAll(() => Promise.all([site.close(), other.close()]));
const setup = setUpRunner();
vi.setConfig({ testTimeout: 600_000 }); // several runs share the processor
/**
 * `look` is an expression evaluated in the page after the step, and `seen` is its expected value.
 * Rows without `look` check the entry alone.
 */
type Row = [what: string, step: Partial<BrowserSkillStep>, entry: object, look?: string, seen?: unknown];

test.concurrent('page actions other than clicking and typing', async () => {
  const { run, browser } = await setup.open(`${site.origin}/things`);
  // The rows share one page and run in this order, so the title and the scroll position carry
  // over. Scrolling to 7 comes after scrolling to the bottom, which shows that `y` is a position
  // and not a distance. A `waitFor` limit of 10 is expected to be reported as 100 ms, and a random
  // wait from 20 to 20 can only take 20.
  const rows: Row[] = [
    [
      'hover',
      { locator: { css: '#menu' }, durationMs: 0 },
      { ok: true, matchedText: '菜单' },
      'getComputedStyle(menu).color',
      'rgb(255, 0, 0)',
    ],
    [
      'input',
      { value: 'a', locator: { css: '#menu' } },
      { ok: false, reason: 'error', error: expect.stringMatching(/^未能完成「填写」：/) },
    ],
    [
      'select',
      { value: 'a', locator: { css: '#menu' } },
      { ok: false, reason: 'action-mismatch', error: '未能完成「选择」：目标不是下拉框' },
    ],
    ['hover', { durationMs: -1 }, { ok: false, error: '悬停时长必须在 0 到 60000 毫秒之间' }],
    ['key', { key: 'Enter', ctrlKey: true, locator: { css: '#key' } }, { ok: true }, 'document.title', 'Entertrue'],
    ['visualClick', { point: { xRatio: 0.5, yRatio: 0.25 }, locator: { css: '#card' } }, { ok: true }, 'document.title', '点'],
    ['drag', { from: { css: '#a' }, to: { css: '#b' } }, { ok: true }, 'document.title', '放下'],
    ['scroll', { scrollMode: 'bottom' }, { ok: true }, 'scrollY > 1000', true],
    ['scroll', { to: { y: 7 } }, { ok: true }, 'scrollY', 7],
    ['scroll', { scrollMode: 'element', locator: { css: '#no' } }, { ok: false, error: '未找到要滚动到的元素' }],
    ['wait', { durationMs: 86_400_001 }, { ok: false, error: '等待时间配置无效，请检查固定时长或随机范围' }],
    ['wait', { mode: 'random', minMs: 20, maxMs: 20 }, { ok: true, durationMs: 20 }],
    ['waitFor', { condition: { text: '没有' }, timeoutMs: 10 }, { ok: false, error: '等待条件超时（100ms）' }],
    ['verify', { assertion: 'elementNotExists', locator: { css: '#no' } }, { ok: true, evidence: ['匹配元素 0 个'] }],
    ['verify', { expectText: '', severity: 'confirm', timeoutMs: 1 }, { ok: true, outcomeReached: false, needsConfirmation: true }],
    ['assign', { variable: 'none' }, { ok: false }],
  ];
  for (const [action, step, entry, look, seen] of rows) {
    const { runTrace } = await run([{ id: 's', action, ...step } as BrowserSkillStep]);
    // The array around `entry` also requires that the trace has exactly one entry. The message
    // names the action and its error, as the rows share this line.
    expect(runTrace, `${action} ${runTrace[0].error}`).toMatchObject([entry]);
    if (look) expect(await browser.see(look), action).toEqual(seen);
  }
});

test.concurrent('the mouse hits its target on a zoomed-out page too', async () => {
  const { run, browser } = await setup.open(`${site.origin}/things`);
  // At half zoom, a point 300 CSS pixels from the left edge lies only 150 from it in the window,
  // so mouse coordinates must be scaled to hit the element.
  browser.page().setZoomFactor(0.5);
  const { runTrace } = await run([{ id: 's', action: 'hover', locator: { css: '#b' }, durationMs: 0 }]);
  expect(runTrace).toMatchObject([{ ok: true, matchedText: '乙' }]);
});

test.concurrent('tabs and history', async () => {
  const { run, browser } = await setup.open(site.origin);
  // The first `back` has no history to return to, and `none` waits for a tab that doesn't open.
  // Both continue on failure so that the later steps still run. The second `back` works because
  // the click on the link has added a history entry. `last` may fail without such a policy, as
  // nothing follows it.
  const result = await run([
    { id: 'back', action: 'browser', command: 'back', failurePolicy: 'continue' },
    { id: 'link', action: 'click', locator: { text: '去第二页' }, waitForNavigation: true },
    { id: 'home', action: 'browser', command: 'back' },
    { id: 'there', action: 'waitFor', condition: { type: 'url', url: 'two', operator: 'notContains' } },
    { id: 'new', action: 'tab', command: 'new', url: `${site.origin}/two`, into: 'tab' },
    { id: 'none', action: 'tab', timeoutMs: 200, failurePolicy: 'continue' },
    { id: 'first', action: 'tab', command: 'switch', match: { mode: 'title', value: '首页' } },
    { id: 'close', action: 'tab', command: 'close', match: { mode: 'url', value: '/two' } },
    { id: 'last', action: 'tab', command: 'close' },
  ]);
  expect(result.runTrace).toMatchObject([
    { ok: false, error: '当前标签页没有可后退的历史记录' },
    { navigationObserved: true },
    { ok: true },
    { ok: true },
    { tab: { title: '第二页', active: true }, tabCount: 2 },
    { ok: false, error: '等待新标签页超时' },
    { tab: { title: '首页' } },
    { tabCount: 1 },
    { ok: false, error: '执行浏览器至少保留一个标签页' },
  ]);
  // The refused close must leave the remaining tab open on the home page.
  expect(browser.facade.getActiveTabUrl()).toBe(`${site.origin}/`);
});

test.concurrent('a form that is sent to its own address has opened the next page', async () => {
  // The form has no `action`, so it posts to `/note` itself. The address stays the same, and
  // comparing addresses before and after the click wouldn't reveal the navigation.
  const { run } = await setup.open(`${site.origin}/note`);
  const { runTrace } = await run([{ id: 'save', action: 'click', locator: { text: '保存' }, waitForNavigation: true }]);
  expect(runTrace).toMatchObject([{ ok: true, navigationObserved: true }]);
});

test.concurrent('a step in a frame goes to the frame of exactly that site', async () => {
  const { run, browser } = await setup.open(`${site.origin}/frames`);
  // Only the origin agrees with the frame on the page: the path and query differ from `/in`, so a
  // match on the full address would find nothing.
  const inFrame = { inFrame: true, frameUrl: `${other.origin}/moved?old` };
  const result = await run([
    { id: 'type', action: 'input', locator: { css: '#in', ...inFrame }, value: '你好' },
    { id: 'send', action: 'click', locator: { text: '提交', ...inFrame } },
  ]);
  expect(result.ok).toBe(true);
  // The frame posts its value on each input event, so this text also shows that the value arrived
  // in one piece: entering it by character would put a partial value first.
  expect(await browser.see('told.textContent')).toBe('你好 sent ');
});
