/*
 * Runs automation's tab operations against the main browser and against a task's own window, and
 * compares the answers and the tab lists. One table of steps serves both, with separate
 * expectations where they differ, such as closing the last tab. The remaining tests use only the
 * main browser and check which tab a run may take without disturbing the user. All tests share one
 * site and one browser, and the main browser keeps its tabs from one test to the next.
 */
import { webContents } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import { type Site, startSite } from '../../tests/support/site';
import type { BrowserViewFacade } from './facade';
import { BROWSER_HOME_URL } from './home';
import { startTestBrowser, type TestBrowser } from './testing/browser';

let site: Site;
let browser: TestBrowser;
/**
 * The task is never finished in these tests, so its window and tabs last for the whole table.
 */
let task: BrowserViewFacade;
// Both browsers are brought to a single tab at /a, the state that the table's first row expects.
// The script in /moved leads on to /b, and /slow holds its answer back for two seconds.
beforeAll(async () => {
  site = await startSite({
    '/': '<title>主界面</title>',
    '/a': '<title>甲</title>',
    '/b': '<title>乙</title>',
    '/slow': { delayMs: 2000 },
    '/moved': '<title>转</title><script>location.replace("/b")</script>',
  });
  browser = await startTestBrowser(`${site.origin}/`);
  await browser.ask(browserBridge.setBounds, { x: 0, y: 40, width: 1200, height: 760 });
  task = (await browser.browserExecutionWindow.openForTask({ taskId: 'T', initialUrl: `${site.origin}/a` })).browserViewFacade;
  await browser.browserView.navigateActiveOrNew(`${site.origin}/a`, false);
});
afterAll(async () => {
  browser.close();
  await site.close();
});

/** Tabs as paths; the active one is marked. */
const tabsOf = (facade: BrowserViewFacade) =>
  facade.listAutomationTabs().map(({ url, active }) => (active ? '*' : '') + (url.replace(site.origin, '') || 'home'));
/**
 * Takes the first match, which matters when two tabs show /b: the earlier one is closed. 'none'
 * matches no tab, so a missing path shows up as an unknown tab.
 */
const idOf = (facade: BrowserViewFacade, path: string) => facade.listAutomationTabs().find(({ url }) => url.endsWith(path))?.id ?? 'none';
/**
 * Turns a result or a rejection into text, so that both can stand in the same column of the table:
 * an index becomes '2', a missing result '', and an error its message.
 */
const outcome = async (work: Promise<unknown>) => {
  try {
    return String((await work) ?? '').replace(site.origin, '');
  } catch (error) {
    return (error as Error).message;
  }
};
type Act = (facade: BrowserViewFacade) => Promise<unknown>;

// Each row starts from the state left by the previous one, so they are one test.
const rows: [what: string, act: Act, main: unknown[], ofTask: unknown[]][] = [
  ['the first page', async () => '', ['', '*/a'], ['', '*/a']],
  [
    'a new tab is active',
    async facade => (await facade.openAutomationTab(`${site.origin}/b`))?.index,
    ['2', '/a', '*/b'],
    ['2', '/a', '*/b'],
  ],
  ['an unknown tab', facade => facade.switchAutomationTab('0'), ['指定标签页不存在', '/a', '*/b'], ['指定标签页不存在', '/a', '*/b']],
  ['switching', async facade => (await facade.switchAutomationTab(idOf(facade, '/a')))?.title, ['甲', '*/a', '/b'], ['甲', '*/a', '/b']],
  [
    'a page that leads on is waited for',
    facade => facade.navigateActiveOrNew(`${site.origin}/moved`, false),
    ['/moved', '*/b', '/b'],
    ['/b', '*/b', '/b'],
  ],
  ['a wish for a new tab', facade => facade.navigateActiveOrNew(`${site.origin}/a`, true), ['/a', '/b', '/b', '*/a'], ['/a', '*/a', '/b']],
  [
    'a closed tab leaves its place to the next',
    async facade => (await facade.closeAutomationTab(idOf(facade, '/a')))?.index,
    ['2', '/b', '*/b'],
    ['1', '*/b'],
  ],
  [
    'another one',
    async facade => (await facade.closeAutomationTab(idOf(facade, '/b')))?.index,
    ['1', '*/b'],
    ['执行浏览器至少保留一个标签页', '*/b'],
  ],
  [
    'the last one',
    async facade => (await facade.closeAutomationTab(idOf(facade, '/b')))?.index,
    ['1', '*home'],
    ['执行浏览器至少保留一个标签页', '*/b'],
  ],
  [
    'files stay closed',
    facade => facade.navigateActiveOrNew('file:///etc/passwd'),
    [BROWSER_HOME_URL, '*home'],
    [BROWSER_HOME_URL, '*home'],
  ],
];

// The rows run in order within one test, since each needs the tabs that the previous one left. A
// failure therefore makes the later rows meaningless.
test.each([['the main browser'], ['a task window']])('tabs of %s, step by step', async where => {
  const facade = where === 'the main browser' ? browser.browserView : task;
  for (const [what, act, main, ofTask] of rows) {
    // The answer is taken once, without its query, while the tab list below is polled. For /moved
    // the main browser answers with that address, and its tab reaches /b only afterwards.
    const answer = (await outcome(act(facade))).replace(/\?.*/, '');
    await expect.poll(() => [answer, ...tabsOf(facade)], { message: what }).toEqual(facade === task ? ofTask : main);
  }
});

test('automation opens addresses in a tab of its own, until the user types there as well', async () => {
  const { ask, browserView } = browser;
  // Leaves out `newTab`, so the browser itself chooses the tab; the page returned shows which one
  // it took.
  const open = async (path: string) => {
    await browserView.navigateActiveOrNew(`${site.origin}${path}`);
    return browserView.getActiveWebContents()!;
  };
  const own = await open('/a');
  const { id } = await ask(browserBridge.newTab, `${site.origin}/b`); // the user is filling in a form here
  // The user's tab was opened last, yet automation goes back to the tab it used before.
  expect(await open('/b')).toBe(own);
  // The bridge gives the ID as a number, whereas the facade lists it as a string.
  await expect.poll(() => browserView.listAutomationTabs().find(tab => tab.id === String(id))?.url).toBe(`${site.origin}/b`);
  // Stands for the user typing in automation's tab, which from then on counts as the user's.
  own.sendInputEvent({ type: 'keyDown', keyCode: 'a' });
  const next = await open('/a');
  // A third tab is needed now: neither the one that automation gave up nor the user's form may be
  // taken.
  expect([own.id, id]).not.toContain(next.id);
  // The tab in which the user typed still shows /b, so the address /a wasn't loaded there.
  expect(own.getURL()).toBe(`${site.origin}/b`);
});

test('a run doesn’t take the tab in which the user has just opened an address from the home page', async () => {
  const { ask, browserView } = browser;
  const { id } = await ask(browserBridge.newTab);
  const page = webContents.fromId(id!)!;
  await expect.poll(() => page.getURL()).toContain(BROWSER_HOME_URL);
  // The home page must have finished loading, so that the navigation that follows is clearly one
  // started from it.
  await expect.poll(() => page.isLoading()).toBe(false);
  // The second argument runs the script as if by a user gesture, like an address opened by the
  // user.
  await page.executeJavaScript(`location.href = '${site.origin}/slow'; 0`, true);
  // Once the site has the request, its delayed answer leaves time to look at the tab while the
  // navigation is still under way.
  await expect.poll(() => site.requests).toContain('GET /slow');
  // At this moment the new page hasn't arrived yet, so the tab could be mistaken for an unused
  // home page.
  expect(browserView.tabForRun!()).not.toBe(page);
});
