/*
 * Runs the element picker in real Electron windows against a small local site, and checks its
 * input helpers without a window. A test requests a pick, waits in `openedAt` until the picker
 * shows the expected page, operates the page or the toolbar by hand, and only then awaits the
 * answer. The site, the browser and the picker are shared by the tests, so each one has to end its
 * own pick.
 */
import { BrowserWindow, type WebContents } from 'electron';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { browserBridge, type PickerResult } from '../../common/bridge/browser';
import { type Site, startSite } from '../../tests/support/site';
import { startTestBrowser, type TestBrowser } from '../browser/testing/browser';
import { ownPages } from '../ownWindow';
import {
  type BrowserElementPicker,
  createBrowserElementPicker,
  isNavigationAbort,
  pickerWindowSize,
  toPickerContext,
  validPageUrl,
} from './browserElementPicker';
import { createHand } from './testing/hand';

let site: Site;
let browser: TestBrowser;
let picker: BrowserElementPicker;
beforeAll(async () => {
  // The button in `/form` fills its frame, so that a press on the frame in `/order` hits it.
  // `/editor` writes its frame's document from a script, which leaves that frame without an
  // address of its own.
  site = await startSite({
    '/': '<title>主界面</title>',
    '/shop': '<title>商城</title><a id=new href="/order" target=_blank>新窗口</a><button id=buy>购买</button>',
    '/order': '<title>订单</title><iframe id=form src="/form"></iframe>',
    '/form': '<button id=send style="position:fixed;inset:0">发送</button>',
    '/editor': `<iframe id=editor></iframe><script>
      editor.contentDocument.write('<body id=text contenteditable style="height:100vh;margin:0">'); editor.contentDocument.close()</script>`,
    '/moved': '<title>登录</title><script>location.replace("/shop")</script>',
  });
  browser = await startTestBrowser(`${site.origin}/`);
  const { ipc, log, browserView, window } = browser;
  picker = createBrowserElementPicker({ ipc, log, iconPath: '', browser: browserView, mainWindow: () => window });
});
afterAll(async () => {
  browser.close();
  await site.close();
});
// A window left by a failed test would otherwise still be open when the next one looks for its
// picker.
afterEach(() => {
  for (const window of pickerWindows()) window.close();
});

const pickerWindows = () => BrowserWindow.getAllWindows().filter(window => window.getTitle().startsWith('选择元素'));
const logged = () => browser.log.mock.calls.map(([, line]) => line as string).filter(line => line.startsWith('[element-picker]'));

/** Opens the picker and returns helpers to operate its toolbar and its page as a user would. */
async function openedAt(path: string) {
  // Both conditions are needed: a redirect passes through another address first, and a page that
  // is still loading may not react to a press yet.
  const page = await vi.waitFor(
    () => {
      const view = pickerWindows().at(-1)?.contentView.children[0] as unknown as { webContents: WebContents } | undefined;
      if (view?.webContents.getURL() !== site.origin + path || view.webContents.isLoading()) throw new Error('not there yet');
      return view.webContents;
    },
    { timeout: 60_000, interval: 50 },
  );
  const window = pickerWindows().at(-1)!;
  // The helpers act on the picked page by default; the toolbar belongs to the window's own
  // contents, which have to be passed.
  const hand = createHand({ browserView: { getActiveWebContents: () => page } });
  const texts = () => hand.see('document.body.innerText.replace(/\\s+/g, " ")', window.webContents);
  return {
    ...hand,
    window,
    page,
    texts,
    // Waits for the toolbar's text before and after the press, because a press on the page picks
    // an element only in selecting mode.
    async startSelecting() {
      await expect.poll(texts).toContain('选择操作元素');
      await hand.pressOn('#picker-mode', window.webContents);
      await expect.poll(texts).toContain('按下鼠标即可回填定位信息');
    },
  };
}

test('the user picks an element of a real page, and the focus returns to the requesting window', async () => {
  const editor = new BrowserWindow({ width: 600, height: 400 });
  // The request is refused unless its window is admitted first and shows one of the application's
  // pages.
  browser.ipc.admit(editor.webContents, 'editor', [ownPages.product]);
  const answer = browser.askFrom<PickerResult>(editor, browserBridge.pickElement, { url: `${site.origin}/shop`, title: '下单' });
  const { window, page, startSelecting, pressOn } = await openedAt('/shop');
  expect(window.getTitle()).toBe('选择元素 · 下单');
  const [width, height] = window.getContentSize();
  // The page gets the full width and 68 pixels less than the height, which leaves the toolbar
  // visible above or below it.
  await expect.poll(() => page.executeJavaScript('[innerWidth, innerHeight]')).toEqual([width, height - 68]);
  await startSelecting();
  await pressOn('#buy');
  expect(await answer).toEqual({
    ok: true,
    url: `${site.origin}/shop`,
    locator: expect.objectContaining({ id: 'buy', text: '购买' }),
    ui: expect.objectContaining({ url: `${site.origin}/shop`, interactive: expect.any(Array) }),
    matchCount: 1,
    selectedMatchIndex: 1,
  });
  await expect.poll(() => [pickerWindows().length, page.isDestroyed(), editor.isFocused()]).toEqual([0, true, true]);
  // `afterEach` finds windows by the picker's title and would leave this one open.
  editor.destroy();
  // Nothing in this file clears the log, so the exact list holds only while no earlier test opens
  // a picker.
  expect(logged()).toEqual([`[element-picker] 已打开元素选择窗口：${site.origin}/shop`, '[element-picker] 已选择元素：button 购买']);
});

test('redirects and new windows stay in the one page, whose frames can be picked in', async () => {
  const answer = picker.openPicker({ url: `${site.origin}/moved` });
  const first = await openedAt('/shop');
  await first.pressOn('#new');
  const { page, startSelecting, pressOn } = await openedAt('/order');
  // The link has `target=_blank`, yet the same `WebContents` shows the order page: no second
  // window was made.
  expect(page).toBe(first.page);
  await startSelecting();
  await pressOn('#form');
  expect(await answer).toMatchObject({ ok: true, url: `${site.origin}/form`, locator: { id: 'send', inFrame: true } });
});

test('a rich-text editor, whose frame has no script of ours, can be picked', async () => {
  const answer = picker.openPicker({ url: `${site.origin}/editor` });
  const { startSelecting, pressOn } = await openedAt('/editor');
  await startSelecting();
  await pressOn('#editor');
  // The frame's own address is only `about:blank`, so the selector of its element is added to tell
  // it from others.
  expect(await answer).toMatchObject({ ok: true, locator: { id: 'text', inFrame: true, frameUrl: 'about:blank#frame=#editor' } });
});

test('picking is cancelled by the toolbar, by closing the window and by a newer request', async () => {
  const url = `${site.origin}/shop`;
  const cancelled = { ok: false, cancelled: true };
  const first = picker.openPicker({ url });
  await openedAt('/shop');
  const second = picker.openPicker({ url: `${site.origin}/order` });
  // The first answer arrives while the second picker is still open, so the newer request itself
  // ends the older one.
  expect(await first).toEqual(cancelled);
  const { pressOn, window } = await openedAt('/order');
  await pressOn('#picker-cancel', window.webContents);
  expect(await second).toEqual(cancelled);
  const third = picker.openPicker({ url });
  (await openedAt('/shop')).window.close();
  expect(await third).toEqual(cancelled);
  const fourth = picker.openPicker({ url });
  (await openedAt('/shop')).key('Escape');
  expect(await fourth).toEqual(cancelled);
});

test('a page that fails to load or crashes ends picking with a reason', async () => {
  expect(await picker.openPicker({ url: 'file:///etc/passwd' })).toEqual({
    ok: false,
    error: '当前流程没有可打开的网页地址，请先在流程中添加“打开网页”步骤。',
  });
  // The address is valid but nothing is expected to listen on that port, so this failure comes
  // from loading and has a different message from the one above.
  expect(await picker.openPicker({ url: 'http://127.0.0.1:1/' })).toEqual({
    ok: false,
    error: '网页打开失败，请检查当前步骤的网址后重试。',
  });
  const answer = picker.openPicker({ url: `${site.origin}/shop` });
  const { page } = await openedAt('/shop');
  // The event is emitted by hand; the page's process goes on running.
  page.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 5 });
  expect(await answer).toEqual({ ok: false, error: '元素选择页面异常退出，请重新打开后再试。' });
  expect(logged().at(-1)).toBe('[element-picker] 元素选择页面异常退出：reason=crashed exitCode=5');
});

test('external input is validated strictly', () => {
  // Accepted addresses come back normalized, with spaces trimmed, the scheme in lower case and a
  // slash after the host; anything else, even a number, gives an empty string.
  expect([' https://a.test ', 'HTTP://a.test/x', 'javascript:1', 'a.test', 7].map(validPageUrl)).toEqual([
    'https://a.test/',
    'http://a.test/x',
    '',
    '',
    '',
  ]);
  // The code outranks the number: the last error has -3 like the second, but its code names
  // another failure.
  expect(
    [{ code: 'ERR_ABORTED' }, { errno: -3 }, new Error('ERR_ABORTED (-3) loading'), { code: 'ERR_FAILED', errno: -3 }].map(
      isNavigationAbort,
    ),
  ).toEqual([true, true, true, false]);
  // Unusable values are dropped one by one, and the valid flag beside them is kept.
  expect(toPickerContext({ targetLocator: 'x', allowListIteration: 1, resolveTargetDuplicates: true, selectionMode: 'all' })).toEqual({
    resolveTargetDuplicates: true,
  });
  // Each result is width, height and their minimums. 1000 × 700 loses 48 on both sides and gives
  // 952 × 652; 1440 × 900 would give 1392 × 852 and is capped at 1280 × 820. 700 × 500 would give
  // 652 × 452, is raised to 720 × 520, and the minimums come down to that size.
  const sizes = [
    [1440, 900],
    [1000, 700],
    [700, 500],
  ].map(([width, height]) => Object.values(pickerWindowSize({ width, height })));
  expect(sizes).toEqual([
    [1280, 820, 900, 600],
    [952, 652, 900, 600],
    [720, 520, 720, 520],
  ]);
});
