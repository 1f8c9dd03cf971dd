// What only the desktop runtime itself decides: language, keyboard focus, menu shortcuts, pages that aren't on the screen.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import { isOnElectron, launchApp, type RunningApp, userDataIn } from './support/app';
import { startSite } from './support/site';

declare const qiwu: Qiwu;

/** The application with the built-in browser on the screen. */
async function startBrowsing(pages: Record<string, string>) {
  // The title is how `app.page` finds this page below. Without a margin, the field covers the top
  // 60 pixels of the window, where the tests click to give it the keyboard.
  const site = await startSite({
    '/': '<meta charset="utf-8"><title>主界面</title><body style="margin:0"><input id="own" style="height:60px">',
    ...pages,
  });
  onTestFinished(site.close);
  const app = await launchApp({ env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page, window } = await app.page('主界面');
  // The web page's area begins 100 pixels down. A click at 20 therefore lands in the main page's
  // own field, and a click at 120 lands 20 pixels inside the web page.
  await page.evaluate(() => qiwu.browser.setBounds({ x: 0, y: 100, width: 900, height: 600 }));
  await page.evaluate(() => qiwu.browser.setVisible(true));
  /** Opens a tab in front of the others. */
  const open = async (path: string, title: string) => {
    await page.evaluate(url => qiwu.browser.newTab(url), site.origin + path);
    return (await app.page(title)).page;
  };
  return { app, page, window, open, site };
}
/**
 * These are the titles that the browser's state holds for its tabs, which can differ from what a
 * document itself says.
 */
const tabTitles = (page: Page) => page.evaluate(async () => (await qiwu.browser.getState()).tabs.map(({ title }) => title));
/** Clicks near the left edge until a field of this page has the focus: one that has just been shown may miss a click. */
const clickField = ({ desktop }: RunningApp, window: number, page: Page, top: number) =>
  expect
    .poll(async () => {
      await desktop.click(window, 20, top);
      return page.evaluate(() => document.activeElement?.localName);
    })
    .toBe('input');
/**
 * The keys go to the desktop and end up wherever the keyboard focus is. Playwright's `fill` would
 * write into a given page regardless of focus and prove nothing about it.
 */
const typeInto = async ({ desktop }: RunningApp, text: string) => {
  for (const letter of text) await desktop.press(letter);
};

test.runIf(isOnElectron)('pages are asked for in Chinese, and a second start leaves the port for data extraction alone', async () => {
  const { app, page, open } = await startBrowsing({ '/form': '<title>表单</title>' });
  // `startBrowsing` hands over a running application without closing it. This declaration closes
  // it at the end of the test, also after a failure.
  await using _app = app;
  const web = await open('/form', '表单');
  for (const each of [page, web]) expect(await each.evaluate(() => navigator.language)).toBe('zh-CN');
  // Chromium writes its debugging port to this file in the user data folder. A second process that
  // got far enough to open a port of its own would overwrite it, and the first one could no longer
  // be found.
  const port = () => readFileSync(join(userDataIn(app.data), 'DevToolsActivePort'), 'utf8');
  const before = port();
  expect(await app.startAgain()).toBe(0);
  expect(port()).toBe(before);
});

test.runIf(isOnElectron)('the keyboard belongs to the web page: its shortcuts act on the tab', async () => {
  const { app, page, window, open } = await startBrowsing({
    '/one': '<title>第一页</title>',
    '/two': `<title>第二页</title><body style="margin:0"><input style="width:400px;height:60px">`,
  });
  await using _app = app;
  await open('/one', '第一页');
  const web = await open('/two', '第二页');
  // The mark lives in the main page's document and would be gone after a reload, which is what
  // Control+Shift+R must not cause there.
  await page.evaluate(() => void Object.assign(globalThis, { isSameDocument: true }));
  await clickField(app, window, web, 120);
  await typeInto(app, 'ab');
  await expect.poll(() => web.inputValue('input')).toBe('ab');

  // `innerWidth` counts CSS pixels, so a zoom left on the main page would change it.
  const size = await page.evaluate(() => innerWidth);
  for (const shortcut of ['Control+Shift+R', 'Control+-', 'Control+0', 'Control+Q']) await app.desktop.press(shortcut);
  // This comes last because it closes the tab that receives the shortcuts. The window must survive
  // it, and Control+Q before it.
  await app.desktop.press('Control+W');
  await expect.poll(() => tabTitles(page)).not.toContain('第二页');
  expect(await page.evaluate(() => [innerWidth, 'isSameDocument' in globalThis])).toEqual([size, true]);
  expect((await app.desktop.desk()).windows.find(each => each.id === window)?.visible).toBe(true);
});

test.runIf(isOnElectron)('a page that navigates doesn’t take the keyboard from the user', async () => {
  const { app, page, window, open } = await startBrowsing({ '/form': '<title>表单</title><input autofocus>' });
  await using _app = app;
  const web = await open('/form', '表单');
  // The reload is tried with the tab on the screen and with the tab hidden.
  for (const isShown of [true, false]) {
    await page.evaluate(shown => qiwu.browser.setVisible(shown), isShown);
    await page.fill('#own', '');
    // `fill` has focused the field, and a field stays the active element even when the keyboard is
    // elsewhere. Without this, `clickField` could be satisfied before a click had worked.
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await clickField(app, window, page, 20);
    await web.reload();
    // By now the document has been parsed, including its autofocus field, so the letters are typed
    // after the page could have asked for the focus.
    await web.waitForFunction(() => document.readyState === 'complete');
    await typeInto(app, 'ab');
    await expect.poll(() => page.inputValue('#own')).toBe('ab');
  }
});

test.runIf(isOnElectron)('a tab that isn’t on the screen goes on, keeps its title, and its new tabs have the page scripts', async () => {
  const { app, page, open } = await startBrowsing({
    '/work': '<title>工作</title><a href="/more" target="_blank">更多</a>',
    '/more': '<title>更多</title>',
  });
  await using _app = app;
  const web = await open('/work', '工作');
  // The promise resolves with the time of the second frame. A page that is treated as hidden gets
  // no frames, so a failure shows up as a test that runs out of time, not as a number that is too
  // small.
  const frames = () => new Promise<number>(done => requestAnimationFrame(() => requestAnimationFrame(done)));
  await page.evaluate(() => qiwu.browser.setVisible(false));
  expect(await web.evaluate(frames)).toBeGreaterThan(0);
  // The new document is checked as well, because a reload could bring back the normal treatment of
  // hidden pages.
  await web.reload();
  expect(await web.evaluate(frames)).toBeGreaterThan(0);
  await expect.poll(() => tabTitles(page)).toContain('工作');

  await page.evaluate(() => qiwu.browser.setVisible(true));
  await web.click('a');
  const more = await app.page('更多');
  // The link opened this tab from inside the page, not through `newTab`. Both names must exist in
  // it, which makes two.
  expect(await more.page.evaluate(() => ['__qiwuAgent', '__qiwuRuntimeBridge'].filter(name => name in globalThis))).toHaveLength(2);
});

test.runIf(isOnElectron)('a task’s page is animated at the usual speed while it isn’t on the screen', async () => {
  // The end of one transition of 0.2 seconds starts the next. A turn is quick if it comes within
  // 800 ms of the one before. The first has no predecessor, so its comparison with `undefined` is
  // false and it doesn't count. Ten quick turns, at best about two seconds, bring up the text that
  // the task waits for.
  const { app, page, open } = await startBrowsing({
    // With one frame a second, none of these turns would be quick. On a busy machine some are.
    '/work': `<title>工作</title><style>#box { width: 90px; height: 90px; background: teal; transition: opacity 0.2s }</style>
      <div id="box"></div><p id="text"></p><script>
      let begun, quick = 0;
      function turn() {
        if (performance.now() - begun < 800) quick++;
        text.textContent = quick < 10 ? quick : '到了';
        begun = performance.now();
        box.style.opacity = box.style.opacity === '0.2' ? 1 : 0.2;
      }
      box.ontransitionend = turn;
      requestAnimationFrame(() => requestAnimationFrame(turn));</script>`, // once the box has been drawn
  });
  await using _app = app;
  // The tab area is hidden before the page opens, so the page is loaded and animated entirely off
  // the screen.
  await page.evaluate(() => qiwu.browser.setVisible(false));
  await open('/work', '工作');
  const until = { id: 'wait', action: 'waitFor', condition: { text: '到了' }, timeoutMs: 60_000 };
  const answer = await page.evaluate(spec => qiwu.browser.runSkill(spec), JSON.stringify({ steps: [until] }));
  expect(JSON.parse(answer.result ?? '{}')).toMatchObject({ ok: true });
});

test.runIf(isOnElectron)('a form that goes on to its next field notices it in a run, while the keyboard stays with the user', async () => {
  // Enter moves the focus from the first field to the second, whose focus event copies the first
  // value into the paragraph. The text `1月2日` thus appears there only if the page is told of the
  // focus change, even though the user's keyboard is in another page.
  const period = (
    next: string,
  ) => `<title>请假</title><input id="start"><input id="end"><a id="next" href="#" onclick="${next}">继续</a><p id="noticed"></p><script>
    start.onkeydown = ({ key }) => { if (key === 'Enter') end.focus(); };
    end.onfocus = () => { noticed.textContent = start.value; };
    </script>`;
  const { app, page, window } = await startBrowsing({
    '/period': period(`location = location.href.replace('127.0.0.1', 'localhost') + '/other'`),
    '/period/other': period(''),
  });
  await using _app = app;
  await clickField(app, window, page, 20);
  // One letter is typed before the run and one after it, with no click between them. `ab` in the
  // field shows that the focus didn't move and that none of the run's keys arrived here.
  await typeInto(app, 'a');
  await expect.poll(() => page.inputValue('#own')).toBe('a');
  // The text is part of the ids, so the steps of the two calls below don't share any.
  const fill = (text: string) => [
    { id: `type${text}`, action: 'input', locator: { css: '#start' }, value: text },
    { id: `enter${text}`, action: 'key', key: 'Enter', locator: { css: '#start' } },
    { id: `noticed${text}`, action: 'waitFor', condition: { text } },
  ];
  // The other site's document has a process of its own.
  const next = { id: 'next', action: 'click', locator: { css: '#next' } };
  const steps = [{ id: 'open', action: 'navigate', url: new URL('/period', page.url()).href }, ...fill('1月2日'), next, ...fill('3月4日')];
  const { result = '{}' } = await page.evaluate(spec => qiwu.browser.runSkill(spec), JSON.stringify({ steps }));
  expect(JSON.parse(result)).toMatchObject({ ok: true });
  await typeInto(app, 'b');
  await expect.poll(() => page.inputValue('#own')).toBe('ab');
});

test.runIf(isOnElectron)('the runtime forgets the names of windows', async () => {
  const { app, page, open } = await startBrowsing({
    '/one': '<title>甲</title>',
    '/other': '<title>乙</title>',
    '/of-one': '<title>甲的结果</title>',
    '/of-other': '<title>乙的结果</title>',
  });
  await using _app = app;
  for (const [path, title] of Object.entries({ one: '甲', other: '乙' })) {
    const opener = await open(`/${path}`, title);
    // Both openers use the window name `result`. If the name were shared, the second call would
    // load its page into the first one's window, and `甲的结果` would disappear from the tabs.
    await opener.evaluate(address => void window.open(address, 'result'), `/of-${path}`);
    await expect.poll(() => tabTitles(page)).toContain(`${title}的结果`);
  }
  const advice = 'A window was loaded in another page’s window of the same name: see `forgetWindowName` in src/browser/openedWindows.ts';
  // This can be checked only after both rounds, since it is the second opener that could replace
  // the first one's result.
  expect(await tabTitles(page), advice).toContain('甲的结果');
});

test.runIf(isOnElectron)('each row of a run gets all its windows, and the user’s tab stays in front', async () => {
  // A click opens two windows, but the steps wait for just one new one. The second must get its
  // page nevertheless, without a step that asks for it.
  const { app, page, site } = await startBrowsing({
    '/order': `<title>订单</title><a href="#" onclick="window.open('/result', 'result', 'width=500,height=300'); window.open('/copy', 'copy')">保存</a>`,
    '/result': '<title>结果</title>',
    '/copy': '<title>附单</title>',
    '/notes': '<title>笔记</title>',
  });
  await using _app = app;
  const steps = [
    { id: 'open', action: 'navigate', url: `${site.origin}/order` },
    { id: 'save', action: 'click', locator: { text: '保存' } },
    { id: 'window', action: 'tab', command: 'wait-new' },
  ];
  const run = async (rows: number) => {
    const batchRows = Array.from({ length: rows }, (_, row) => ({ row }));
    const answer = await page.evaluate(spec => qiwu.browser.runSkill(spec), JSON.stringify({ steps, runtime: { batchRows } }));
    return JSON.parse(answer.result ?? '{}').ok;
  };
  const loaded = (path: string) => site.requests.filter(request => request === `GET ${path}`).length;
  expect(await run(5)).toBe(true);
  // The run isn't awaited here, so that a tab can be opened while it is going on.
  const next = run(2);
  // The first run loaded the order page five times, once for each row. A sixth request means that
  // the second run is at work.
  await expect.poll(() => loaded('/order')).toBeGreaterThan(5);
  const { id } = await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/notes`);
  expect(await next).toBe(true);
  // The user's tab was opened during the run and must still be the active one after it.
  expect(await page.evaluate(async () => (await qiwu.browser.getState()).activeId)).toBe(id);
  // Five rows and two rows make seven loads of either page. The counts are polled because no step
  // waits for the second window's page.
  await expect.poll(() => [loaded('/result'), loaded('/copy')]).toEqual([7, 7]);
  // Seven rows in two runs leave a single order tab behind.
  expect((await tabTitles(page)).filter(title => title === '订单')).toHaveLength(1);
});

/** Saves, and then shows the result in a window. */
const savingPage = (result: string) =>
  `<title>订单</title><a href="#" onclick="fetch('/save', { method: 'POST' }).then(() => window.open('${result}' + location.search, 'result', 'width=500,height=300'))">保存</a>`;
const awaitWindow = (id: string) => ({ id, action: 'tab', command: 'wait-new' });
const save = { id: 'save', action: 'click', locator: { text: '保存' } };

// The last value of a case is the number of windows that open in a row, and the steps below get
// one wait for each of them.
test.runIf(isOnElectron).each([
  ['saves a while after it has loaded', '/late', 1],
  ['opens another one', '/chain', 2],
])('each row is done when its result window is, also if that %s', async (_behaviour, result, windows) => {
  // This request is the last thing that a row's windows do, and it carries the row's name. In the
  // first case it is sent a second after loading, so a row that ended at the load event would lose
  // it.
  const confirm = `fetch('/confirm' + location.search, { method: 'POST' })`;
  const { app, page, site } = await startBrowsing({
    '/order': savingPage(result),
    '/save': '{}',
    '/late': `<title>结果</title><script>setTimeout(() => ${confirm}.then(() => close()), 1000)</script>`,
    '/chain': `<title>结果</title><script>window.open('/last' + location.search, 'last')</script>`,
    '/last': `<title>附单</title><script>${confirm}</script>`,
    '/confirm': '{}',
  });
  await using _app = app;
  const steps = [
    { id: 'open', action: 'navigate', url: `${site.origin}/order?{{name}}` },
    save,
    ...Array.from({ length: windows }, (_, place) => awaitWindow(`window${place}`)),
  ];
  const names = ['a', 'b', 'c'];
  const spec = { steps, runtime: { batchRows: names.map(name => ({ name })) } };
  const { result: answer = '{}' } = await page.evaluate(text => qiwu.browser.runSkill(text), JSON.stringify(spec));
  expect(JSON.parse(answer)).toMatchObject({ ok: true });
  // Comparing the whole list also checks the order: a row that began before the last one was done
  // could confirm too early.
  expect(site.requests.filter(request => request.includes('/confirm'))).toEqual(names.map(name => `POST /confirm?${name}`));
});

test.runIf(isOnElectron)('a task that begins on the tab in front gets its window again while the last one is still open', async () => {
  const { app, page, open, site } = await startBrowsing({
    '/order': savingPage('/result'),
    '/save': '{}',
    '/result': '<title>结果</title>',
  });
  await using _app = app;
  await open('/order', '订单');
  const { activeId } = await page.evaluate(() => qiwu.browser.getState());
  for (const round of [1, 2]) {
    // The result window of the first round may be in front, and the task has to begin on the order
    // tab.
    await page.evaluate(id => qiwu.browser.activateTab(id!), activeId);
    const spec = JSON.stringify({ steps: [save, awaitWindow('window')] });
    // In the second round a window named `result` is still open. Were it reused, the page would
    // load there and no new window would come for the waiting step.
    const { result = '{}' } = await page.evaluate(text => qiwu.browser.runSkill(text), spec);
    expect(JSON.parse(result)).toMatchObject({ ok: true });
    // The total grows by one per round: 1 after the first, 2 after the second. A missing load and
    // a repeated one both fail.
    await expect.poll(() => site.requests.filter(request => request === 'GET /result')).toHaveLength(round);
  }
});
