/*
 * Checks that text typed in a page is given up only when the user agrees, in tabs, frames, the
 * window for links and hosted applications, and on quitting. One application and two local sites
 * serve all tests. ui() gives the main window, through which the bridge is called; press() clicks
 * and types through the desktop, as a user would; answer() settles the question that follows. The
 * test that quits must stay last, because it ends the shared application.
 */
import type { Frame, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import type { SkillRunResult } from '../common/skill/run';
import type { BrowserSkillStep } from '../common/skill/spec';
import { launchApp, type RunningApp } from './support/app';
import { type Site, startSite } from './support/site';

declare const qiwu: Qiwu;

/**
 * Two sites with different origins, so that a frame can belong to a site other than its page's.
 */
let site: Site;
let otherSite: Site;
let app: RunningApp;
/**
 * Asks only while the field holds text: an empty one makes the handler return `undefined`, and the
 * frame can be left freely.
 */
const framed = `<title>框内</title><textarea></textarea><script>onbeforeunload = () => document.querySelector('textarea').value || undefined</script>`;
/**
 * An empty `origin` makes the frame's addresses relative, so it belongs to the page's own site.
 * Without margin and border the frame starts at the page's corner, where press() clicks.
 */
const portal = (
  origin: string,
) => `<title>门户</title><body style="margin: 0"><iframe name="work" src="${origin}/framed" style="border: 0"></iframe>
  <a id="home" href="/sent">首页</a><a id="menu" href="${origin}/framed?next" target="work">菜单</a>
  <form method="post" action="/post"><button>提交</button></form>`;
beforeAll(async () => {
  // Started first, because the portal page below needs its origin.
  otherSite = await startSite({ '/framed': framed });
  site = await startSite({
    '/framed': framed,
    '/portal': portal(''),
    '/portal-of-others': portal(otherSite.origin),
    '/': '<title>主界面</title>',
    '/mail': `<title>写邮件</title><textarea autofocus></textarea><script>sessionStorage.token = 'li'</script>`,
    '/letter': `<title>信</title><textarea autofocus></textarea><a href="/sent">发件箱</a><form method="post" action="/post"><button>发送</button></form>
      <button id="back" onclick="history.back()">返回</button><button id="close" onclick="window.close()">关闭</button>
      <script>onbeforeunload = () => document.querySelector('textarea').value ? '还没有保存' : undefined</script>`,
    '/sent': '<title>发件箱</title>',
    '/post': '<title>已发送</title>',
    '/orders': `<title>订单</title><b></b><script>
      sessionStorage.visits = Number(sessionStorage.visits ?? 0) + 1;
      document.querySelector('b').textContent = (sessionStorage.token ?? '请登录') + sessionStorage.visits; onbeforeunload = () => '还没有保存'</script>`,
  });
  app = await launchApp({ env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin } });
});
afterAll(async () => {
  // `app` is still undefined if a site failed to start.
  await app?.close();
  await site.close();
  await otherSite.close();
});
/**
 * ui() is called many times, but the dialog listener must be added only once.
 */
let isAnswering = false;
async function ui() {
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('主界面');
  // Otherwise Playwright answers in the place of the application.
  if (!isAnswering) page.context().on('dialog', () => {});
  isAnswering = true;
  // The view's `y` of 100 is also the default `top` of press(); change them together.
  await page.evaluate(() => qiwu.browser.setBounds({ x: 0, y: 100, width: 900, height: 600 }));
  await page.evaluate(() => qiwu.browser.setVisible(true));
  return page;
}
const tabs = async () => (await ui()).evaluate(async () => (await qiwu.browser.getState()).tabs.map(({ title }) => title));

/** Opens a page in a new tab, after another one, and types a letter in it. */
async function typeIn(path: string) {
  // Begins at /sent so that the tab has a page to go back to, which the tests of ← and of
  // history.back() need.
  const { id = 0 } = await (await ui()).evaluate(url => qiwu.browser.newTab(url), `${site.origin}/sent`);
  // The first page has to have arrived before the next address is given, or it might not enter the
  // history.
  await expect.poll(tabs).toContain('发件箱');
  await (await ui()).evaluate(([id, url]) => qiwu.browser.navigate(id, url), [id, site.origin + path] as const);
  const { page, window } = await app.page(path);
  await press(page, window);
  await expect.poll(() => page.locator('textarea').inputValue()).toBe('a');
  return { page, id };
}
/** Presses a key in a page or a frame, at its upper left corner, which lies `top` below that of the window. */
async function press(page: Page | Frame, window: number, top = 100) {
  // Only a Page has `mainFrame`, which tells it from a Frame.
  const frame = 'mainFrame' in page ? page.mainFrame() : page;
  // For a moment, the browser drops what is clicked and typed in a new document.
  const clickAndLook = async () => {
    // A point 30 pixels inside the page: y is 130 in a tab, and 78 in the window for links, where
    // `top` is 48.
    await app.desktop.click(window, 30, top + 30);
    return frame.evaluate(() => document.hasFocus());
  };
  await expect.poll(clickAndLook).toBe(true);
  let isHeard = false;
  // Not awaited here, as it stays pending until the first key arrives.
  const hear = frame.evaluate(() => new Promise<void>(done => addEventListener('keydown', () => done(), { once: true })));
  void hear.then(() => {
    isHeard = true;
  });
  await expect
    .poll(async () => {
      // Shift types nothing, so it can be repeated until the page hears it. The letter is then
      // pressed just once, and the field holds 'a', never 'aa'.
      await app.desktop.press('shift');
      return isHeard;
    })
    .toBe(true);
  await app.desktop.press('a');
}

/**
 * Callers await this before they answer the question, so closeTab has to return while the question
 * is still open.
 */
const close = async (id: number) => (await ui()).evaluate(id => qiwu.browser.closeTab(id), id);
/** Answers the question that the application asks next. */
async function answer(button: string) {
  // Waits until this is the only open dialog, so the first one read below is the right one.
  await expect.poll(async () => (await app.desktop.desk()).dialogs.map(({ message }) => message)).toEqual(['离开此网页？']);
  await app.desktop.answerDialog((await app.desktop.desk()).dialogs[0].id, { button });
}

test('a task that opens a page leaves what the user is typing, and has its own tab until the user types there', async () => {
  const mail = await typeIn('/mail');
  // /orders returns a text from its beforeunload handler every time, and the second row opens it
  // again after the click. The run has to get past that without anyone answering.
  const steps: BrowserSkillStep[] = [
    { id: 'open', action: 'navigate', url: `${site.origin}/orders` },
    { id: 'look', action: 'click', locator: { css: 'b' } },
    { id: 'user', action: 'extract', locator: { css: 'b' }, into: 'user', outputMode: 'variable' },
  ];
  // Two empty rows make the three steps run twice, which gives six trace entries.
  const spec = JSON.stringify({ meta: { name: '查订单' }, steps, runtime: { batchRows: [{}, {}] } });
  const run = async () => {
    const { result = '{}' } = await (await ui()).evaluate(text => qiwu.browser.runSkill(text), spec);
    return (JSON.parse(result) as SkillRunResult).runTrace.map(({ value, ok }) => value ?? ok);
  };
  // The token was set by the mail page, so the run's tab has that page's session storage. The
  // count going from 1 to 2 shows that both rows used the same tab.
  expect(await run()).toEqual([true, true, 'li1', true, true, 'li2']);
  expect(await tabs()).toEqual(['', '写邮件', '订单']);
  expect(await mail.page.locator('textarea').inputValue()).toBe('a');
  // A second run takes the same tab again, so the titles don't change.
  expect(await run()).toHaveLength(6);
  expect(await tabs()).toEqual(['', '写邮件', '订单']);

  const orders = await app.page('/orders');
  // From here on the tab counts as the user's, and the next run opens another.
  await press(orders.page, orders.window);
  expect(await run()).toHaveLength(6);
  expect(await tabs()).toEqual(['', '写邮件', '订单', '订单']);

  const [, , typedIn, ofRun] = await (await ui()).evaluate(async () => (await qiwu.browser.getState()).tabs);
  // Closes without a question, because the user never typed there; the other tab asks.
  await close(ofRun.id);
  await expect.poll(tabs).toEqual(['', '写邮件', '订单']);
  await close(typedIn.id);
  await answer('离开');
});

/** The page stands still until the question is answered. */
const click = (page: Page, button: string) =>
  page.evaluate(button => document.querySelector<HTMLElement>(button)!.click(), button).catch(() => {});

// `arrives` is compared with what `place` gives: the path with the field's text appended, or ''
// for a closed tab.
test.each<[way: string, leave: (page: Page, id: number) => unknown, arrives: string]>([
  ['←', async (_page, id) => (await ui()).evaluate(id => qiwu.browser.goBack(id), id), '/sent'],
  ['reloading', async (_page, id) => (await ui()).evaluate(id => qiwu.browser.reload(id), id), '/letter'],
  [
    'another address',
    async (_page, id) => (await ui()).evaluate(([id, url]) => qiwu.browser.navigate(id, url), [id, `${site.origin}/sent`] as const),
    '/sent',
  ],
  ['a link', page => click(page, 'a'), '/sent'],
  ['a form', page => click(page, 'form button'), '/post'],
  ['the page’s own way back', page => click(page, '#back'), '/sent'],
  ['×', (_page, id) => close(id), ''],
])('a page that asks before it is left by %s keeps its text unless the user agrees', async (_way, leave, arrives) => {
  // Path and text in one string: /letter with an 'a' in it gives '/lettera', and after a reload
  // just '/letter'.
  const place = ({ page }: { page: Page }) =>
    page.isClosed() ? '' : page.evaluate(() => location.pathname + (document.querySelector('textarea')?.value ?? ''));
  const kept = await typeIn('/letter');
  // Not awaited, since it may not settle until the question is answered.
  void leave(kept.page, kept.id);
  await answer('留在此网页');
  expect(await place(kept)).toBe('/lettera');
  await close(kept.id);
  await answer('离开');

  const left = await typeIn('/letter');
  void leave(left.page, left.id);
  await answer('离开');
  await expect.poll(() => place(left)).toBe(arrives);
  // What was arrived at holds no typed text, so it closes without asking; after × there is nothing
  // left to close.
  if (arrives) await close(left.id);
});

test('a page that closes itself also asks before', async () => {
  // Opened directly, not through typeIn: a script may close a tab that it didn't open only while
  // the tab's history has a single entry.
  const { id = 0 } = await (await ui()).evaluate(url => qiwu.browser.newTab(url), `${site.origin}/letter`);
  const { page, window } = await app.page('/letter');
  await press(page, window);
  await expect.poll(() => page.locator('textarea').inputValue()).toBe('a');
  void click(page, '#close');
  await answer('离开');
  await expect.poll(async () => (await app.desktop.pages()).some(page => page.id === id)).toBe(false);
});

test.each([
  ['a link', '/portal', '#home', '/sent'],
  ['a form', '/portal', 'form button', '/post'],
  ['a link, around another site', '/portal-of-others', '#home', '/sent'],
  ['a menu', '/portal', '#menu', '/portal'],
  ['a menu, in a frame of another site', '/portal-of-others', '#menu', '/portal-of-others'],
])('a frame asks before it is left by %s, and its user arrives where they wanted to go', async (_way, path, button, arrives) => {
  const { id = 0 } = await (await ui()).evaluate(url => qiwu.browser.newTab(url), `${site.origin}${path}`);
  const { page, window } = await app.page(path);
  // A locator is resolved anew at each use, so it also finds the field of the next document in the
  // frame.
  const field = page.frameLocator('iframe').locator('textarea');
  const typeAndLeave = async () => {
    await field.waitFor();
    await press(page.frame('work')!, window);
    await expect.poll(() => field.inputValue()).toBe('a');
    void click(page, button);
    await answer('离开');
  };
  // After a menu, the next form in the frame is guarded, too.
  for (let form = 1; form <= (button === '#menu' ? 2 : 1); form++) {
    await typeAndLeave();
    // A link or a form leaves the whole page, so no frame remains to look at.
    if (button !== '#menu') continue;
    if (path !== '/portal') {
      // Where it leads in another site isn't known, so the user chooses it again, once the frame responds.
      await field.inputValue();
      // The field is empty by now, so this click raises no question.
      await click(page, button);
    }
    // An empty field shows that the frame has a new document, ready for the next round.
    await expect.poll(() => field.inputValue()).toBe('');
  }
  // A menu changes only the frame, so the address of the page itself stays.
  await expect.poll(() => new URL(page.url()).pathname).toBe(arrives);
  await close(id);
});

test('the window for links asks before its page is left for another link, or closed', async () => {
  const open = async (path: string) => (await ui()).evaluate(url => qiwu.openInAppBrowser(url), site.origin + path);
  await open('/letter');
  const { page, window } = await app.page('/letter');
  // In this window the page begins 48 pixels below the top.
  await press(page, window, 48);
  const text = () => page.locator('textarea').inputValue();
  await expect.poll(text).toBe('a');
  // The second link is to load in the window that is already open, which is why it asks first.
  await open('/sent');
  await answer('留在此网页');
  await app.desktop.closeWindow(window);
  await answer('留在此网页');
  expect(await text()).toBe('a');
  await app.desktop.closeWindow(window);
  await answer('离开');
  await expect.poll(async () => (await app.desktop.desk()).windows.some(({ id }) => id === window)).toBe(false);
});

test('a hosted application keeps what was typed when there is a new version, until the user reloads or closes it', async () => {
  const main = await ui();
  const sourceUrl = `${site.origin}/letter`;
  await main.evaluate(url => qiwu.browser.openNavView('shop', { url, sourceUrl: url, version: 'v1' }), sourceUrl);
  // Asks for 'v2' while the view was opened as 'v1'.
  const restore = () => main.evaluate(url => qiwu.browser.restoreNavView('shop', url, 'v2'), sourceUrl);
  const { page, window } = await app.page('/letter');
  await press(page, window);
  const text = () => page.locator('textarea').inputValue();
  await expect.poll(text).toBe('a');
  // The view is reported as outdated but not replaced, so the text survives.
  expect(await restore()).toMatchObject({ ok: true, isOutdated: true });
  // Settles only after the answer; awaiting it here would block the test before it could give one.
  const closing = main.evaluate(() => qiwu.browser.closeNavView('shop'));
  await answer('留在此网页');
  expect([await closing, await text()]).toEqual([{ ok: false }, 'a']);

  await main.evaluate(() => qiwu.browser.reloadNavView('shop'));
  await answer('离开');
  await expect.poll(text).toBe('');
  // The reload the user agreed to has brought the view up to 'v2'.
  expect(await restore()).toMatchObject({ ok: true, isOutdated: false });
  // With an empty field there is nothing to ask, so it closes at once.
  expect(await main.evaluate(() => qiwu.browser.closeNavView('shop'))).toEqual({ ok: true });
});

test('quitting names the pages that want to keep their text', async () => {
  await (await ui()).evaluate(url => qiwu.openInAppBrowser(url), `${site.origin}/mail`); // a window that doesn't keep the application open
  const { page } = await typeIn('/letter');
  void click(page, 'a');
  const dialogs = async () => (await app.desktop.desk()).dialogs;
  await expect.poll(dialogs).toMatchObject([{ message: '离开此网页？' }]); // until it is answered, the page can't say anything
  void app.desktop.quit().catch(() => {}); // the application may exit before it responds
  const question = { message: '放弃未保存的修改？', detail: '“信”上填写的内容可能还没有保存，退出后会丢失。' };
  // The page's question is still open and comes first, so the one about quitting has index 1.
  await expect.poll(dialogs).toMatchObject([{ message: '离开此网页？' }, question]);
  await app.desktop.answerDialog((await dialogs())[1].id, { button: '取消' });
  await answer('留在此网页');
  // A handler that never returns: once it is called, the page can't respond at all.
  await page.evaluate(() => {
    window.onbeforeunload = () => {
      for (;;);
    };
  });
  void app.desktop.quit().catch(() => {});
  // Quitting must succeed although the page hangs.
  expect(await app.exited).toBe(0);
});
