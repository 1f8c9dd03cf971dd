/*
 * Drives the recorder end to end in a test browser, against a small local site, with the presses
 * and keys of `hand`. The tests start a recording over the bridge, act on pages, and wait for the
 * pushed step count before they go on, because events reach the recorder asynchronously. They then
 * end the recording and compare its steps. Site and browser are started once and shared, tabs
 * included, so each test opens the page it needs and `beforeEach` cancels whatever recording an
 * earlier test left running.
 */
import type { WebContents } from 'electron';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import type { Recording } from '../../common/recording';
import { type Site, startSite } from '../../tests/support/site';
import { createTaskPage } from '../browser';
import { startTestBrowser, type TestBrowser } from '../browser/testing/browser';
import { createBrowserRecorder } from './browserRecorder';
import { createHand } from './testing/hand';

let site: Site;
let browser: TestBrowser;
let hand: ReturnType<typeof createHand>;
beforeAll(async () => {
  // Each page has just the elements that one kind of step needs. `/file` is sent as an attachment,
  // so going there starts a download and leaves the page where it is.
  site = await startSite({
    '/': '<title>主界面</title>',
    '/shop': `<title>商城</title><a id=next href="/order">下单</a><a id=new href="/help" target=_blank>帮助</a><iframe id=f src="/field"></iframe>
      <div id=toast class=toast-box>共 35 条</div><button id=save onclick="location.href='/file'">取报表</button>`,
    '/order': '<title>订单</title><input id=q autofocus>',
    '/help': '<title>帮助</title><button id=b>看</button>',
    '/claim': '<title>报销</title><input type=file id=f hidden><button id=b onclick="f.click()">选取附件</button>',
    '/field': '<body style="margin:0"><input id=inner style="display:block">',
    '/file': { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="a.csv"' } },
  });
  browser = await startTestBrowser(`${site.origin}/`, { createRecorder: createBrowserRecorder });
  hand = createHand(browser);
  // Gives the pages an area on which presses by coordinates can land.
  await browser.ask(browserBridge.setBounds, { x: 0, y: 0, width: 1200, height: 800 });
});
afterAll(async () => {
  browser.close();
  await site.close();
});
beforeEach(async () => {
  // Answers `{ ok: false }` and changes nothing when no recording runs.
  await browser.ask(browserBridge.recordCancel);
});

const open = (path: string) => browser.browserView.navigateActiveOrNew(`${site.origin}${path}`, false);
const typesOf = ({ steps }: Recording) => steps.map(({ type }) => type);
/**
 * If stopping is refused there is no `recording`, and the checks that follow fail on undefined.
 */
const stop = async () => (await browser.ask(browserBridge.recordStop)).recording as Recording;
/**
 * Looks at the latest pushed state only, and polls because a step is counted some time after the
 * press or key that caused it.
 */
const countIs = (count: number) => expect.poll(() => browser.pushed(browserBridge.onRecordState).at(-1)?.count).toBe(count);

test('a demonstration begins with the first real page and goes through frames, links, tabs and downloads', async () => {
  const { active, see, press, pressOn, type, bar, withoutQuestions } = hand;
  // Only `Date` stands still. The timers keep running, since polling depends on them.
  vi.useFakeTimers({ toFake: ['Date'] }); // a download belongs to its click only within three seconds
  onTestFinished(() => void vi.useRealTimers());
  await browser.ask(browserBridge.newTab); // the home page
  // The home page is active and no address is given, so the recording has no page to begin with.
  // The spaces around the intent are gone in the result below.
  expect(await browser.ask(browserBridge.recordStart, { url: '', title: '', intent: ' 下单 ' })).toEqual({ ok: true });
  expect(await browser.ask(browserBridge.recordStart, {})).toEqual({ ok: false, error: '已在录制中' });
  await open('/shop');
  await withoutQuestions();
  // A frame that loads later doesn't ask questions either.
  await see('f.src = "/field?later"');
  // Both parts are needed: the old document is also 'complete', and only the new one has '?later'
  // in its address.
  await expect.poll(() => see('f.contentDocument.readyState + f.contentWindow.location.search')).toBe('complete?later');
  // The frame's body has no margin, so a point 20 by 12 pixels inside the frame's corner lies on
  // its input. The steps are now the navigation to the shop and this click.
  press(await see(`(({ x, y }) => ({ x: x + 20, y: y + 12 }))(f.getBoundingClientRect())`));
  await countIs(2);
  type('ab');
  await countIs(3);
  await expect.poll(() => bar('已记录 3 步')).toBeTruthy();
  await pressOn('#save');
  // Once for the click, and once more when the download has become part of it.
  await expect.poll(() => browser.pushed(browserBridge.onRecordState).filter(({ count }) => count === 4).length).toBe(2);
  // Adds three steps to the four: the click, the new tab and the navigation in it. The press on
  // `#b` below makes eight.
  await pressOn('#new');
  await expect.poll(() => active().getURL()).toContain('/help');
  await withoutQuestions();
  await pressOn('#b');
  await expect.poll(async () => browser.pushed(browserBridge.onRecordState).at(-1)?.count).toBe(8);

  const recording = await stop();
  expect(recording).toMatchObject({
    version: 2,
    intent: '下单',
    site: { name: '商城', origin: site.origin, startUrl: `${site.origin}/shop` },
    outcome: { title: '帮助', bodyText: '看' },
  });
  // The press on `#save` appears as 'download' in fourth place, not as a click followed by a
  // download.
  expect(typesOf(recording)).toEqual(['navigate', 'click', 'input', 'download', 'click', 'tab', 'navigate', 'click']);
  expect(recording.steps[2]).toMatchObject({ value: 'ab', element: { inFrame: true, id: 'inner' } });
  expect(recording.steps[3]).toMatchObject({ nodeAction: 'download', downloadUrl: `${site.origin}/file` });
  // The recording bar must be gone from the page once the recording has ended.
  expect(await see(`document.querySelector('#__qiwu_rec_hud')`)).toBeNull();
});

test('the ways on which the user leads a page are steps', async () => {
  const { active, pressOn, withoutQuestions } = hand;
  await open('/shop');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/shop` });
  await withoutQuestions();
  // Compares the whole address, so a page that is still on its way doesn't count as reached.
  const isAt = (path: string) => expect.poll(() => active().getURL()).toBe(site.origin + path);
  await pressOn('#next');
  await isAt('/order');
  // The opening navigation, the click and the navigation that the click caused.
  await countIs(3);
  await browser.ask(browserBridge.goBack, String(active().id));
  await isAt('/shop');
  await countIs(5);
  await browser.ask(browserBridge.navigate, { id: String(active().id), url: `${site.origin}/help` });
  await isAt('/help');
  await countIs(6);
  await browser.ask(browserBridge.newTab, `${site.origin}/order`);
  await countIs(7);
  // Leaves out the opening navigation and the click, so five of the seven steps remain.
  const steps = (await stop()).steps.slice(2);
  // Only the first navigation is marked as the effect of a click. Going back, entering an address
  // and opening a tab were the user's own choice, so their steps carry no such mark.
  expect(
    steps.map(({ type, nodeAction, url, navigationEffect }) => [nodeAction ?? type, url.replace(site.origin, ''), navigationEffect]),
  ).toEqual([
    ['navigate', '/order', true],
    ['wait', '/order', undefined],
    ['navigate', '/shop', undefined],
    ['navigate', '/help', undefined],
    ['navigate', '/order', undefined],
  ]);
});

test('a demonstration begins on the first page on which something is done, and is named after it', async () => {
  await open('/claim');
  const url = `${site.origin}/claim`;
  // The title is merely the address, so it can't serve as a name for the recording.
  expect(await browser.ask(browserBridge.recordStart, { url, title: url, intent: '' })).toEqual({ ok: true });
  await open('/order');
  await hand.withoutQuestions();
  await hand.pressOn('#q');
  hand.type('a');
  await countIs(3);
  const recording = await stop();
  // Nothing was done on `/claim`, so the opening step, the start address and the name all come
  // from `/order`.
  expect(recording.site).toEqual({ name: '订单', origin: site.origin, startUrl: `${site.origin}/order` });
  expect(recording.steps[0]).toMatchObject({ type: 'navigate', url: `${site.origin}/order` });
});

test('no page opens a file dialog, including one opened during the recording', async () => {
  await browser.ask(browserBridge.newTab);
  await browser.ask(browserBridge.recordStart, {});
  await open('/claim');
  await hand.withoutQuestions();
  // Wait for the block to reach the page: a press before that could open a real dialog, which the
  // test can't close.
  await expect.poll(() => hand.see('window.__qiwuAiFileChooserBlocked')).toBe(true);
  await hand.pressOn('#b');
  await countIs(2);
  // The press on the button turns into the upload step itself; the count stays at two.
  expect((await stop()).steps[1]).toMatchObject({ type: 'upload', nodeAction: 'upload' });
});

test('text being typed in a frame when the recording ends is included', async () => {
  const { active, capturing, type } = hand;
  await open('/shop');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/shop`, title: '商城' });
  await capturing();
  const frame = active().mainFrame.frames[0];
  // Focus by script, as a press would add a click step.
  await frame.executeJavaScript(`inner.focus()`);
  type('Last');
  // Waits for the text to be in the field, not for a step. The step may still be pending in the
  // frame, and stopping has to collect it.
  await expect.poll(() => frame.executeJavaScript('inner.value')).toBe('Last');
  const recording = await stop();
  expect(recording.steps.at(-1)).toMatchObject({ type: 'input', value: 'Last' });
  // The first stop has ended the recording, so a second one is refused.
  expect(await browser.ask(browserBridge.recordStop)).toEqual({ ok: false, error: '当前没有在录制' });
});

test('a recording ends only once the user has said what the last step is', async () => {
  const { see, press, pressOn, bar, capturing } = hand;
  // Source text that is spliced into the scripts below. The menu lives in a shadow root, which a
  // plain query on the document can't reach into.
  const menu = `document.querySelector('#__qiwu_rec_node_menu')?.shadowRoot`;
  const said = () => see(`document.querySelector('#__qiwu_rec_notice')?.shadowRoot.textContent`);
  await open('/help');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/help` });
  await capturing();
  await pressOn('#b');
  await expect.poll(() => see(`Boolean(${menu})`)).toBe(true);
  press(await bar('完成录制'));
  await expect.poll(said).toContain('请先选好或取消这一步');
  // Stopping over the bridge is refused with the very text that the page shows.
  expect(await browser.ask(browserBridge.recordStop)).toMatchObject({ ok: false, error: await said() });
  // A press by coordinates, 20 by 10 pixels inside the menu item, so that it takes the same way as
  // the user's.
  press(await see(`(({ x, y }) => ({ x: x + 20, y: y + 10 }))(${menu}.querySelector('[data-action=click]').getBoundingClientRect())`));
  await countIs(2);
  // Answering the question also removes the notice, and stopping now succeeds.
  expect(await said()).toBeUndefined();
  expect(typesOf(await stop())).toEqual(['navigate', 'click']);
});

test('a page that no longer responds does not block the recording', async () => {
  await open('/order');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/order` });
  await hand.capturing();
  // A promise that never settles stands for a main frame that has hung.
  const answer = vi.spyOn(hand.active().mainFrame, 'executeJavaScript').mockReturnValue(new Promise(() => {}));
  const recording = await stop();
  // The spy sits on a frame of the shared browser, so it is removed before later tests use it.
  answer.mockRestore();
  // The steps survive; only the outcome is missing, because the time limit for reading it has
  // passed.
  expect([typesOf(recording), recording.outcome]).toEqual([['navigate'], null]);
});

test('the page of a running task is not recorded', async () => {
  const { see, pressOn, type } = hand;
  await open('/shop');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/shop` });
  const { browserViewFacade } = await browser.browserExecutionWindow.openForTask({ taskId: 'T', initialUrl: `${site.origin}/order` });
  const page = browserViewFacade.getActiveWebContents() as WebContents;
  expect(await see('[document.title, document.querySelector("#__qiwu_rec_hud")]', page)).toEqual(['订单', null]);
  await pressOn('#q', page);
  type('x', page);
  // Proves that the keys arrived, so that the missing steps below can't be due to input that got
  // lost.
  await expect.poll(() => see('q.value', page)).toBe('x');
  expect(typesOf(await stop())).toEqual(['navigate']);
});

test('what a task does in another tab is not recorded', async () => {
  await open('/shop');
  const page = hand.active();
  const task = createTaskPage();
  // Calling `follow` without a page lets go of the tab, so later tests don't find it still marked
  // as a task's.
  onTestFinished(() => task.follow());
  task.follow(page);
  await browser.ask(browserBridge.newTab, `${site.origin}/order`);
  await expect.poll(() => hand.see('document.title')).toBe('订单');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/order` });
  // The task navigates once before and once after the user's click. Neither may add a step, though
  // the tab is one of the browser's own.
  await page.loadURL(`${site.origin}/help`);
  await hand.capturing();
  await hand.withoutQuestions();
  await hand.pressOn('#q');
  await countIs(2);
  await page.loadURL(`${site.origin}/claim`);
  expect(typesOf(await stop())).toEqual(['navigate', 'click']);
});

test('a reloaded product UI gets the recording state when it shows the browser', async () => {
  await open('/order');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/order` });
  await browser.ask(browserBridge.setVisible, false);
  // Earlier tests have pushed states too, so only those that come after this point are compared.
  // Exactly one is expected.
  const pushedBefore = browser.pushed(browserBridge.onRecordState).length;
  await browser.ask(browserBridge.setVisible, true);
  expect(browser.pushed(browserBridge.onRecordState).slice(pushedBefore)).toMatchObject([{ recording: true, count: 1 }]);
});

test('the bar ends a recording, and leaves no tab behind', async () => {
  const { active, see, press, bar, capturing } = hand;
  await open('/order');
  const first = active();
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/order` });
  await capturing();
  await browser.ask(browserBridge.newTab, `${site.origin}/help`);
  await capturing();
  press(await bar('取消'));
  await expect.poll(() => browser.pushed(browserBridge.onRecordFinished).at(-1)).toBeNull();
  // The tab opened first is in the background by now, and its bar has to go as well.
  for (const page of [first, active()]) await expect.poll(() => see('document.querySelector("#__qiwu_rec_hud")', page)).toBeNull();
});
