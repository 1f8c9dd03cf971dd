/*
 * Drives tabs, hosted applications, downloads, region picking and bookmarks in a running browser
 * against a small local site. Site and browser are started once and shared, so what a test leaves
 * open or switched on is still there for the next; many therefore close their pages or show the
 * tabs again at the end. Actions go through `ask` or straight to the browser's methods. Results
 * are read from the pages on show, the mocked recorder and notices, and the messages pushed to the
 * window. Much is polled because pages load and settle in their own time.
 */
import { EventEmitter, once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ipcMain, webContents } from 'electron';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import { pageBridge } from '../../common/browser/pageBridge';
import { type Site, startSite } from '../../tests/support/site';
import { callInPage } from '../callInPage';
import { createTaskPage } from './taskPage';
import { startTestBrowser, type TestBrowser } from './testing/browser';

/**
 * Takes the files that the download test saves, and is deleted after the last test.
 */
const folder = mkdtempSync(join(tmpdir(), 'browser-'));
let site: Site;
let browser: TestBrowser;
const address = (path: string) => site.origin + path;
beforeAll(async () => {
  // The site has to run first, because the browser is started with its address.
  site = await startSite({
    '/': '<title>主界面</title>',
    '/a': '<title>甲</title><a id="new" target="_blank" href="/b">新</a><input type="file"><label>上传<input type="file"></label>',
    '/b': '<title>乙</title>',
    '/crm': '<title>客户</title><header id="top">导航</header><main>内容</main>',
    '/crm/sign-in': '<script>location.replace("/crm"); for (const end = Date.now() + 300; Date.now() < end; );</script>',
    '/crm/expired': '<input type="password">',
    '/orders': '<title>orders</title>',
    '/file': { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="data.csv"' } },
  });
  browser = await startTestBrowser(address('/'));
  // Later tests rely on this width: a page is 900 wide at normal zoom and 900 / 1.25 = 720 at a
  // zoom of 1.25.
  await browser.ask(browserBridge.setBounds, { x: 200.4, y: 40, width: 900, height: 700 });
});
afterAll(async () => {
  browser.close();
  await site.close();
  rmSync(folder, { recursive: true, force: true });
});
/**
 * Only the path is kept, so `/crm?ticket=1` reads as `/crm`.
 */
const paths = () => browser.shownPages().map(url => new URL(url).pathname);

test('tabs and hosted applications replace each other, and keep what they show', async () => {
  const { ask, browserView } = browser;
  await ask(browserBridge.setVisible, true);
  await browserView.navigateActiveOrNew(address('/a'));
  const options = {
    url: address('/crm?ticket=1'),
    sourceUrl: address('/crm'),
    hideSiteNav: true,
    hideRules: [{ selector: '#top', note: '' }],
  };
  // With `deferAttach` the application loads in the background: the tab stays on show until the
  // application is made the view's owner.
  expect(await ask(browserBridge.openNavView, { navId: 'crm', ...options, deferAttach: true })).toMatchObject({ ok: true });
  expect(paths()).toEqual(['/a']);
  expect(await ask(browserBridge.setViewOwner, 'nav:crm')).toEqual({ ok: true });
  expect(paths()).toEqual(['/crm']);
  const page = browserView.getActiveWebContents()!;
  await expect.poll(() => callInPage(page, 'getComputedStyle(document.querySelector("#top")).display')).toBe('none');
  // The page must fill the bounds exactly, although their x of 200.4 isn't a whole number.
  await expect.poll(() => page.executeJavaScript('[innerWidth, innerHeight]')).toEqual([900, 700]);

  // The view is released only if the second argument names its present owner. `nav:other` doesn't
  // own it, so this is refused and the application remains; `nav:crm` in the next call does.
  expect(await ask(browserBridge.setViewOwner, null, 'nav:other')).toEqual({ ok: false });
  await ask(browserBridge.setViewOwner, null, 'nav:crm');
  expect(paths()).toEqual([]);
  expect(browserView.isActiveSection()).toBe(false);

  // An application is recognized by its source address, not by the address it was opened at:
  // `/other` is refused, while `/crm` matches although the page was opened with a ticket.
  expect(await ask(browserBridge.restoreNavView, { navId: 'crm', sourceUrl: address('/other') })).toEqual({ ok: false });
  expect(await ask(browserBridge.restoreNavView, { navId: 'crm', sourceUrl: address('/crm') })).toMatchObject({
    ok: true,
    reloaded: false,
  });
  expect(paths()).toEqual(['/crm']);
  // This page holds nothing but a password field. An application that has ended up there must not
  // be restored as if it still worked; the caller is told that a login is required.
  await page.loadURL(address('/crm/expired'));
  expect(await ask(browserBridge.restoreNavView, { navId: 'crm', sourceUrl: address('/crm') })).toEqual({ ok: false, loginRequired: true });
  await ask(browserBridge.closeNavView, 'crm');
  await ask(browserBridge.setVisible, true);
  expect(paths()).toEqual(['/a']);
});

test('an application that is still opening when the user goes elsewhere is not shown there', async () => {
  const { ask, browserView } = browser;
  await ask(browserBridge.setVisible, true);
  await browserView.navigateActiveOrNew(address('/a'));
  const options = { navId: 'left', sourceUrl: address('/crm') };
  await ask(browserBridge.openNavView, { ...options, url: address('/crm'), deferAttach: true });
  // Both ways of bringing the application back are tried: showing the page that is already loaded,
  // and loading it from a new address.
  for (const open of [
    () => ask(browserBridge.restoreNavView, options),
    () => ask(browserBridge.openNavView, { ...options, url: address('/crm?ticket=2') }),
  ]) {
    await ask(browserBridge.setVisible, false);
    // Deliberately not awaited: the user returns to the tabs while the application is still
    // opening. The request itself succeeds, but it must not cover the tab.
    const opening = open();
    await ask(browserBridge.setVisible, true);
    expect(await opening).toMatchObject({ ok: true });
    expect(paths()).toEqual(['/a']);
  }
  // The first restore is overtaken by a release, and the second comes after it. The latest request
  // counts, so the application has to be on show in the end, whichever restore finishes first.
  const first = ask(browserBridge.restoreNavView, options);
  await ask(browserBridge.setViewOwner, null, 'nav:left');
  const second = ask(browserBridge.restoreNavView, options);
  await Promise.all([first, second]);
  expect(paths()).toEqual(['/crm']);
  await ask(browserBridge.setViewOwner, null, 'nav:left');

  const last = ask(browserBridge.restoreNavView, options);
  // A reload of the host withdraws the pending request: the restore finishes, but nothing is on
  // show until the tabs are made visible again.
  browserView.hostReloaded();
  await last;
  expect(paths()).toEqual([]);
  await ask(browserBridge.setVisible, true);
  await ask(browserBridge.closeNavView, 'left');
});

test('a hosted application that keeps crashing says so, and has to be opened again', async () => {
  const { ask, browserView } = browser;
  await ask(browserBridge.openNavView, { navId: 'weak', url: address('/crm'), sourceUrl: address('/crm'), deferAttach: true });
  await ask(browserBridge.setViewOwner, 'nav:weak');
  const page = browserView.getActiveWebContents()!;
  // A call that fails while the page is gone counts as empty text, so the polling goes on until
  // the page answers.
  const text = () => callInPage(page, 'document.body.innerText').catch(() => '');
  // The first crash is followed by the application's own content, the second by the notice about
  // repeated crashes.
  for (const after of ['内容', '应用页面反复崩溃']) {
    // The listener is in place before the crash is triggered, so the event can't be missed.
    const gone = new Promise(done => page.once('render-process-gone', done));
    page.debugger.attach();
    page.debugger.sendCommand('Page.crash').catch(() => {}); // the page can't answer
    await gone;
    // The next round attaches the debugger again, which requires that it is detached here.
    page.debugger.detach();
    await expect.poll(text).toContain(after);
  }
  // Once the notice is shown, a reload is refused too, and the caller is told to open the
  // application anew.
  expect(await ask(browserBridge.reloadNavView, 'weak')).toEqual({ ok: false, mustReopen: true });
  await ask(browserBridge.closeNavView, 'weak');
});

test.each<[reason: string, happen: (browser: TestBrowser) => unknown]>([
  ['when its account leaves', ({ browserView }) => browserView.closeApplications()],
  [
    'after a crash',
    async ({ browserView }) => {
      const page = browserView.getActiveWebContents()!;
      const gone = new Promise(done => page.once('render-process-gone', done));
      page.debugger.attach();
      page.debugger.sendCommand('Page.crash').catch(() => {}); // the page can't answer
      await gone;
    },
  ],
])('a hosted application’s page is closed %s', async (_reason, happen) => {
  const { ask, browserView } = browser;
  const options = { navId: 'ruled', sourceUrl: address('/crm'), version: 'v1' };
  await ask(browserBridge.openNavView, { ...options, url: address('/crm'), deferAttach: true });
  await ask(browserBridge.setViewOwner, 'nav:ruled');
  const page = browserView.getActiveWebContents()!;
  // Shows that the application can be restored beforehand, so the refusal below is due to what
  // happens in between.
  expect(await ask(browserBridge.restoreNavView, options)).toMatchObject({ ok: true });
  await happen(browser);
  // After a crash this comes at once, without waiting for the page to recover.
  expect(await ask(browserBridge.restoreNavView, options)).toEqual({ ok: false });
  // The page must be destroyed and not merely hidden, which may take a moment longer than the
  // reply.
  await expect.poll(() => page.isDestroyed()).toBe(true);
  await ask(browserBridge.setVisible, true);
});

test('each user’s tabs are closed for the next one, and open again with them', async () => {
  const { ask, browserView } = browser;
  const titles = async () => (await ask(browserBridge.getState)).tabs.map(({ title }) => title);
  browserView.showTabsOf('lin');
  await browserView.navigateActiveOrNew(address('/a'));
  await browserView.navigateActiveOrNew(address('/b'), true);
  // Makes the first tab active instead of the one opened last. The check of `paths` further down
  // then shows that the active tab is remembered along with the list.
  await ask(browserBridge.activateTab, (await ask(browserBridge.getState)).tabs[0].id);
  browserView.showTabsOf('chen');
  // The tabs are gone as soon as the user changes, so this isn't polled; tabs that open again have
  // to load first and are.
  expect(await titles()).toEqual([]);
  await browserView.navigateActiveOrNew(address('/crm'));
  browserView.showTabsOf('lin');
  await expect.poll(titles).toEqual(['甲', '乙']);
  await expect.poll(paths).toEqual(['/a']);
  browserView.showTabsOf('chen');
  await expect.poll(titles).toEqual(['客户']);
  // Closes the only tab left. A later test compares the whole list of titles with exactly two, so
  // a leftover tab would break it.
  await browserView.closeAutomationTab(browserView.listAutomationTabs()[0].id);
});

test('a hosted application opens through a redirect, and again right after it was closed', async () => {
  const { ask, browserView } = browser;
  const options = { navId: 'moving', url: address('/crm/sign-in'), hideSiteNav: true };
  // The sign-in page redirects to `/crm` and then keeps its script busy for 300 ms, so the
  // redirect overlaps the first load. Opening must still be reported as a success.
  const first = await ask(browserBridge.openNavView, { ...options, deferAttach: true });
  // Not awaited, so the second opening arrives right behind the closing. It has to get a new page,
  // with another id, and not the one that is going away.
  void ask(browserBridge.closeNavView, 'moving');
  const second = await ask(browserBridge.openNavView, options);
  expect([first.ok, second.ok, second.id === first.id]).toEqual([true, true, false]);
  const page = browserView.getActiveWebContents()!;
  // No rules were passed this time: `hideSiteNav` alone hides the header.
  await expect.poll(() => callInPage(page, 'getComputedStyle(document.querySelector("#top")).display')).toBe('none');
  await ask(browserBridge.closeNavView, 'moving');
  await ask(browserBridge.setVisible, true);
});

test('a task’s zoom leaves the user’s tab of the same site alone', async () => {
  const { browserView, browserExecutionWindow } = browser;
  await browserView.navigateActiveOrNew(address('/a'));
  // A width of 2400 is reached by zooming the task's page out. Chromium shares a zoom level among
  // pages of one origin by default, so without separation the user's tab would shrink as well.
  const task = await browserExecutionWindow.openForTask({ taskId: 'zoom', initialUrl: address('/b'), recordedViewportWidth: 2400 });
  expect(task.webContents.getZoomFactor()).toBeLessThan(0.7);
  expect(browserView.getActiveWebContents()!.getZoomFactor()).toBe(1);
  // The task's page has a window of its own, which closing tabs wouldn't remove.
  task.browserViewFacade.getOwnerWindow!().destroy();
});

test('a link to a new window becomes a tab, and the recorder is notified', async () => {
  const { ask, browserView, recorder, pushed } = browser;
  await browserView.navigateActiveOrNew(address('/a'));
  // The final `true` runs the script as a user gesture, like a real click.
  await browserView.getActiveWebContents()!.executeJavaScript(`document.querySelector('#new').click()`, true);
  await expect.poll(() => browserView.listAutomationTabs().map(({ title }) => title)).toEqual(['甲', '乙']);
  const { id } = browserView.getActiveWebContents()!;
  expect(recorder.onTabCreated).toHaveBeenLastCalledWith(id, address('/b'));
  expect(recorder.onNavigate).toHaveBeenLastCalledWith(address('/b'), expect.any(String), id);
  // Moves the new tab to the place of the first, which turns 甲, 乙 into 乙, 甲 without changing the
  // active tab. Ids in the automation list have to be converted to numbers for the bridge.
  await ask(browserBridge.reorderTab, { fromId: id, toId: Number(browserView.listAutomationTabs()[0].id) });
  await expect
    .poll(() => pushed(browserBridge.onTabs).at(-1))
    .toMatchObject({ activeId: id, tabs: [{ title: '乙', url: address('/b') }, { title: '甲' }] });
  await ask(browserBridge.closeTab, id);
});

test('a page and its popup can reach each other, as a sign-in at another site requires', async () => {
  const { ask, browserView } = browser;
  await browserView.navigateActiveOrNew(address('/a'));
  const page = browserView.getActiveWebContents()!;
  // The address is often fetched only after the click.
  await page.executeJavaScript(
    `addEventListener('message', event => { document.title = event.data; });
     const opened = open('about:blank'); setTimeout(() => { opened.location = '/b'; }, 100); 0`,
    true,
  );
  // The popup starts at about:blank and gets its address 100 ms later, so the tab has to follow
  // that change.
  await expect.poll(() => browserView.getActiveTabUrl()).toBe(address('/b'));
  const opened = browserView.getActiveWebContents()!;
  // Another tab is opened and the popup activated again. When the popup closes, its opener must
  // become active, not the tab that was opened last.
  await ask(browserBridge.newTab, address('/a'));
  await ask(browserBridge.activateTab, opened.id);
  // Closing is deferred so that the script can return its value before the page goes away.
  await opened.executeJavaScript(`opener.postMessage('已登录', '*'); setTimeout(close); 0`);
  await expect.poll(() => browserView.getActiveWebContents()).toBe(page);
  // The title is set by the opener's message listener, so it proves that `opener` still works in
  // the popup.
  await expect.poll(() => page.getTitle()).toBe('已登录');
});

test('a window gets a tab of its own, although another page has one of the same name', async () => {
  const { ask, browserView } = browser;
  // Only the addresses of this test have a query after `/b`, so earlier visits to that page don't
  // count.
  const loaded = () => site.requests.filter(request => request.includes('/b?'));
  const before = browserView.listAutomationTabs().map(({ id }) => id);
  // Both windows are named `result` but are opened from different tabs. Each needs its own tab,
  // and its address must be requested just once: one request after the first round, two after the
  // second.
  for (const [place, path] of ['/b?one', '/b?other'].entries()) {
    const { id } = await ask(browserBridge.newTab, address('/a'));
    // The script below has to run in the loaded page, so its title is awaited first.
    await expect.poll(() => webContents.fromId(id!)?.getTitle()).toBe('甲');
    await webContents.fromId(id!)!.executeJavaScript(`open('${path}', 'result', 'width=500,height=300'); 0`, true);
    await expect.poll(() => browserView.getActiveTabUrl()).toBe(address(path));
    expect(loaded()).toHaveLength(place + 1);
  }
  // Only the tabs opened here are closed; those from before stay for the tests that follow.
  for (const { id } of browserView.listAutomationTabs()) if (!before.includes(id)) await ask(browserBridge.closeTab, Number(id));
});

test('every link that the user clicks opens, however quickly', async () => {
  const { ask, browserView } = browser;
  await browserView.navigateActiveOrNew(address('/a'));
  const page = browserView.getActiveWebContents()!;
  // Input events need coordinates; a point 4 pixels in from the link's corner lies on the link.
  const { x, y } = await page.executeJavaScript(`document.querySelector('#new').getBoundingClientRect().toJSON()`);
  const before = browserView.listAutomationTabs().map(({ id }) => id);
  // The clicks go to the original page even after a new tab has become active. Seven in a row must
  // give seven tabs, so none may be swallowed as a repetition or as an unwanted popup.
  for (let pressed = 1; pressed <= 7; pressed++) {
    for (const type of ['mouseDown', 'mouseUp'] as const) page.sendInputEvent({ type, x: x + 4, y: y + 4, button: 'left', clickCount: 1 });
    await expect.poll(() => browserView.listAutomationTabs().length).toBe(before.length + pressed);
  }
  for (const { id } of browserView.listAutomationTabs()) if (!before.includes(id)) await ask(browserBridge.closeTab, Number(id));
});

test('a page that fails to load shows why', async () => {
  const { browserView } = browser;
  await browserView.navigateActiveOrNew(address('/a'));
  // Nothing is expected to listen on port 1, so the connection fails without any outside network.
  await browserView.navigateActiveOrNew('http://127.0.0.1:1/nothing');
  expect(browserView.listAutomationTabs().find(({ active }) => active)).toMatchObject({ title: '无法打开网页' });
  const text = () => callInPage(browserView.getActiveWebContents()!, 'document.body.innerText');
  await expect.poll(text).toMatch(/^无法打开网页\s/);
  // The same tab must recover: the title of the failure may not stick once a page loads again.
  await browserView.navigateActiveOrNew(address('/a'));
  expect(browserView.listAutomationTabs().find(({ active }) => active)).toMatchObject({ title: '甲', url: address('/a') });
});

// The second page has no title element, and its tab must then show an empty title.
test.each([
  ['/orders', 'orders'],
  ['/crm/expired', ''],
])('%s, once reloaded, is shown with the title “%s”', async (path, title) => {
  const { browserView } = browser;
  await browserView.navigateActiveOrNew(address(path));
  const page = browserView.getActiveWebContents()!;
  // Both events can arrive together.
  const reloaded = Promise.all([once(page, 'did-navigate'), once(page, 'did-stop-loading')]);
  // Both listeners are registered before the reload. The title is read right after the events,
  // without polling, so the list must be up to date by then.
  page.reload();
  await reloaded;
  expect(browserView.listAutomationTabs().find(({ active }) => active)?.title).toBe(title);
});

test('no file chooser opens while the AI works, and the attempt is recorded', async () => {
  const { browserView, recorder } = browser;
  await browserView.navigateActiveOrNew(address('/a'));
  const page = browserView.getActiveWebContents()!;
  await browserView.setAiFileChooserBlocked(true);
  // Discards attempts noted earlier, so that the result read below belongs to this test.
  browserView.resetAiFileChooserBlockedResult();
  recorder.isRecording.mockReturnValue(true);
  await page.executeJavaScript(
    `document.querySelector('label').click(); document.createElement('input').showPicker.call(Object.assign(document.createElement('input'), { type: 'file' }))`,
    true,
  );
  // The click on the label is reported with the page's address and the input that it leads to. The
  // second input was never added to the document; its `showPicker` call is recorded too, but
  // without details.
  await expect
    .poll(() => recorder.onFileChooserTriggered.mock.calls)
    .toEqual([
      [page.id, { url: address('/a'), element: expect.objectContaining({ tag: 'input', type: 'file' }) }],
      [page.id, {}],
    ]);
  // Reading the result also resets it, so the same attempt is reported once and the second read
  // gives false.
  expect([browserView.consumeAiFileChooserBlockedResult(), browserView.consumeAiFileChooserBlockedResult()]).toEqual([true, false]);
  recorder.isRecording.mockReturnValue(false);
  await browserView.setAiFileChooserBlocked(false);
  // With the block lifted, the click reaches the page's listener with its default action intact.
  // The listener then prevents that action itself, so no real file chooser opens during the test.
  expect(
    await page.executeJavaScript(
      `let opened = false; addEventListener('click', event => { opened = !event.defaultPrevented; event.preventDefault(); }); document.querySelector('input').click(); opened`,
    ),
  ).toBe(true);
});

test('a download goes to the recorder, else to the AI', async () => {
  const { browserView, recorder } = browser;
  await browserView.navigateActiveOrNew(address('/a'));
  const page = browserView.getActiveWebContents()!;
  const path = join(folder, 'taken.csv');
  // Setting the path avoids a save dialog, and returning true tells the browser that the download
  // has been taken.
  const takeOver = vi.fn((request: { item?: { setSavePath(path: string): void } }) => {
    request.item?.setSavePath(path);
    return true;
  });
  browserView.setAiDownloadHandler(takeOver);
  const download = () => page.executeJavaScript(`location.href = '/file'; 0`, true);
  recorder.isRecording.mockReturnValue(true);
  await download();
  // The recorder comes first and the download is cancelled, so the AI's handler isn't called for
  // it.
  await expect.poll(() => recorder.onDownloadTriggered.mock.calls).toEqual([[page.id, address('/file')]]);
  const task = createTaskPage();
  // While the task follows this page, its downloads go to the AI although the recorder still
  // reports a recording. The file is saved, and the recorder's count stays at 1.
  task.follow(page); // the user is teaching something on another page
  await download();
  await expect.poll(() => existsSync(path)).toBe(true);
  expect(recorder.onDownloadTriggered).toHaveBeenCalledTimes(1);
  task.follow(undefined);
  recorder.isRecording.mockReturnValue(false);
  // The whole list of calls is compared, so this also proves that the first download never reached
  // the handler.
  expect(takeOver.mock.calls).toMatchObject([[{ fileName: 'data.csv', url: address('/file') }]]);

  // A popup opened only for the download closes itself, and the download still completes.
  rmSync(path);
  await page.executeJavaScript(`window.open('/file'); 0`, true);
  await expect.poll(() => existsSync(path)).toBe(true);
  await expect.poll(() => browserView.getActiveWebContents()).toBe(page);
  // The download is attributed to the page that opened the popup, which outlives it.
  expect(takeOver.mock.calls.at(-1)).toEqual([expect.objectContaining({ webContents: page })]);
  // Without this, the handler would also take the downloads of the following tests.
  browserView.setAiDownloadHandler(null);
});

test('the user is told that a download has failed, also when the runtime could resume it', async () => {
  const { browserView, notifyUser } = browser;
  await browserView.navigateActiveOrNew(address('/a'));
  const page = browserView.getActiveWebContents()!;
  const download = (path: string) =>
    page.executeJavaScript(`Object.assign(document.createElement('a'), { href: '${path}', download: '合同.pdf' }).click()`, true);
  const told = (file: string) => [{ title: '下载失败', body: `“${file}”没有下载成功，请重新下载` }];
  // The site has no such address, so the download fails and is named after the link's `download`
  // attribute. For `/file` the name in the response header takes precedence, hence data.csv.
  await download('/missing');
  await expect.poll(() => notifyUser.mock.calls).toEqual([told('合同.pdf')]);
  // Electron reports an interruption that can be resumed through `updated` instead of `done`. It
  // is emitted by hand here, and the user has to be told just the same.
  page.session.once('will-download', (_event, item) => void item.emit('updated', {}, 'interrupted'));
  await download('/file');
  await expect.poll(() => notifyUser.mock.calls).toEqual([told('合同.pdf'), told('data.csv')]);
});

test('a site that nobody has asked for downloads gets two save dialogs, and the user one notice', async () => {
  const { ask, notifyUser } = browser;
  const { id } = await ask(browserBridge.newTab, address('/b'));
  const page = webContents.fromId(id!)!;
  await expect.poll(() => page.getURL()).toBe(address('/b'));
  // Drops the failure notices of the previous test, because the calls are compared as a whole.
  notifyUser.mockClear();
  // Sends a made-up download item through the session's event and returns whether it was left to
  // proceed, that is, not cancelled.
  const download = (hasUserGesture: boolean) => {
    const cancel = vi.fn();
    const item = { cancel, hasUserGesture: () => hasUserGesture, getFilename: () => 'a', setSaveDialogOptions() {} };
    page.session.emit('will-download', {}, Object.assign(new EventEmitter(), item), page);
    return cancel.mock.calls.length === 0;
  };
  // Two downloads without a user gesture may proceed. The third and fourth are cancelled, but
  // together they give a single notice, which names the site's host.
  expect([false, false, false, false].map(download)).toEqual([true, true, false, false]);
  expect(notifyUser.mock.calls).toEqual([[{ title: '已阻止网页连续下载', body: expect.stringContaining(new URL(site.origin).host) }]]);
  // A download with a gesture passes and renews the allowance, so the two after it pass as well.
  expect([true, false, false].map(download)).toEqual([true, true, true]); // the user has clicked
  await ask(browserBridge.closeTab, id!);
});

test('regions are picked on the page that was asked for, and nowhere else', async () => {
  const { ask, browserView, pushed } = browser;
  const hideRules = [{ selector: '#top', note: '导航' }];
  await ask(browserBridge.openNavView, { navId: 'picker', url: address('/crm'), sourceUrl: address('/crm'), hideSiteNav: true, hideRules });
  const page = browserView.getActiveWebContents()!;
  const display = () => page.executeJavaScript('getComputedStyle(document.querySelector("#top")).display');
  await expect.poll(display).toBe('none');
  // An unknown application starts nothing and pushes no state, as the full list of pushed messages
  // below confirms.
  expect(await ask(browserBridge.pickStart, { navId: 'nothing', selections: [] })).toEqual({ ok: false });
  expect(await ask(browserBridge.pickStart, { navId: 'picker', selections: hideRules })).toEqual({ ok: true });
  // The hidden region has to be visible while picking, or the user couldn't see or deselect it.
  await expect.poll(display).toBe('block');
  const { id } = await ask(browserBridge.newTab, address('/a'));
  const stranger = webContents.fromId(id!)!;
  // An update from a page that isn't being picked. If it were accepted, it would empty the
  // selections and push one more state.
  ipcMain.emit(pageBridge.pickUpdate.channel, { sender: stranger, senderFrame: stranger.mainFrame }, { selections: [] });
  // The entry without a note gets an empty one, and the entry that isn't an object is dropped.
  ipcMain.emit(
    pageBridge.pickUpdate.channel,
    { sender: page, senderFrame: page.mainFrame },
    { selections: [{ selector: 'main' }, 'rubbish'] },
  );
  const selections = [{ selector: 'main', note: '' }];
  expect(await ask(browserBridge.pickStop)).toEqual({ ok: true, selections });
  // The first call ended the session, so there is nothing left to stop.
  expect(await ask(browserBridge.pickStop)).toEqual({ ok: false, selections: [] });
  // Exactly three states are pushed: the start, the one accepted update and the end.
  expect(pushed(browserBridge.onPickState)).toEqual([
    { active: true, selections: hideRules },
    { active: true, selections },
    { active: false, selections, finished: 'done' },
  ]);
  await expect.poll(display).toBe('none');
  await ask(browserBridge.closeTab, id!);
  await ask(browserBridge.pickStart, { navId: 'picker', selections });
  // Closing the application ends its picking session as a cancellation, which still carries the
  // selections made so far.
  await ask(browserBridge.closeNavView, 'picker');
  await expect.poll(() => pushed(browserBridge.onPickState).at(-1)).toEqual({ active: false, selections, finished: 'cancel' });
});

test('a skill sees pages at their recorded width, and the user’s zoom is restored afterwards', async () => {
  const { ask, browserView, recorder } = browser;
  await ask(browserBridge.setVisible, true);
  await ask(browserBridge.setZoomFactor, 1.25);
  await browserView.navigateActiveOrNew(address('/a'));
  const width = () => browserView.getActiveWebContents()!.executeJavaScript('innerWidth');
  // 900 / 1.25 = 720, the width at the user's own zoom.
  await expect.poll(width).toBe(720);
  // To fit 1500 into 900, the page is zoomed to 900 / 1500 = 0.6 in place of the user's 1.25.
  expect(browserView.lockFitWidth(1500)).toBe(true);
  await expect.poll(width).toBe(1500);
  // A width of 0 releases the lock and brings the user's zoom back.
  expect(browserView.lockFitWidth(0)).toBe(true);
  await expect.poll(width).toBe(720);
  recorder.isRecording.mockReturnValue(true);
  // During a recording the width can't be locked, but releasing it is still accepted.
  expect([browserView.lockFitWidth(1500), browserView.lockFitWidth(0)]).toEqual([false, true]);
  recorder.isRecording.mockReturnValue(false);
});

test('bookmarks are kept in folders', async () => {
  const { ask } = browser;
  // The spaces around the name are trimmed, as the list below shows.
  const { id } = await ask(browserBridge.createFolder, ' 工作 ');
  await ask(browserBridge.addBookmark, { url: 'https://a/', title: '甲', folderId: id });
  await ask(browserBridge.addBookmark, { url: 'https://b/', title: '乙' });
  // Refused because of its scheme, so it doesn't appear in the list either.
  expect(await ask(browserBridge.addBookmark, { url: 'javascript:alert(1)' })).toMatchObject({ ok: false });
  // Moves the second bookmark in front of the first; the order is independent of folders.
  await ask(browserBridge.reorderBookmark, { fromUrl: 'https://b/', toUrl: 'https://a/' });
  // The patch replaces only the title; address and folder stay as they were.
  await ask(browserBridge.updateBookmark, { url: 'https://a/', patch: { title: '丙' } });
  const expected = [
    { url: 'https://b/', title: '乙', favicon: '', folderId: null },
    { url: 'https://a/', title: '丙', favicon: '', folderId: id },
  ];
  expect(await ask(browserBridge.getBookmarks)).toEqual({ folders: [{ id, name: '工作' }], bookmarks: expected });
  // Removing a folder keeps its bookmarks: the one inside merely loses its `folderId`. The empty
  // object accepts the other bookmark as it is.
  expect(await ask(browserBridge.removeFolder, id!)).toMatchObject({ ok: true, folders: [], bookmarks: [{}, { folderId: null }] });
});
