/*
 * Checks in a real window how browsed pages are shown, woken, focused, enlarged, closed and
 * reloaded. The tests share one browser and the variable page, and they build on each other: the
 * first leaves 甲 on the screen, the shortcut test closes it and continues with 乙, and the last one
 * crashes that page. They therefore have to run in the given order.
 */
import type { WebContents } from 'electron';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import { type Site, startSite } from '../../tests/support/site';
import { startTestBrowser, type TestBrowser } from './testing/browser';

let site: Site;
let browser: TestBrowser;
let page: WebContents;
beforeAll(async () => {
  site = await startSite({
    '/': '<title>主界面</title>',
    '/a': '<title>甲</title>',
    '/b': '<title>乙</title>',
    '/asleep': '<script>requestAnimationFrame = () => 0</script>',
  });
  browser = await startTestBrowser(`${site.origin}/`);
  await browser.ask(browserBridge.setBounds, { x: 200, y: 40, width: 900, height: 700 });
  await browser.ask(browserBridge.setVisible, true);
  await browser.browserView.navigateActiveOrNew(`${site.origin}/a`);
  page = browser.browserView.getActiveWebContents()!;
});
afterAll(async () => {
  browser.close();
  await site.close();
});
const viewOf = (contents: WebContents) =>
  browser.window.contentView.children.find(view => (view as unknown as { webContents: WebContents }).webContents === contents);

test('a page that isn’t on the screen stays in the window, and is woken when it loads', async () => {
  const { ask, browserView } = browser;
  await ask(browserBridge.setVisible, false);
  expect(viewOf(page)?.getVisible()).toBe(false);
  const wake = vi.spyOn(page, 'capturePage');
  // This page replaces requestAnimationFrame with a function that never calls back, so the check
  // for a drawn frame runs out after 300 ms and a screenshot has to wake the page.
  await browserView.navigateActiveOrNew(`${site.origin}/asleep`);
  await expect.poll(() => wake.mock.calls.length).toBeGreaterThan(0);
  await browserView.navigateActiveOrNew(`${site.origin}/b`);
  // Forgets the calls made while the page was hidden, so that the last check counts only loads on
  // the screen.
  wake.mockClear();
  await ask(browserBridge.setVisible, true);
  expect(viewOf(page)?.getVisible()).toBe(true);
  await browserView.navigateActiveOrNew(`${site.origin}/a`);
  expect(wake).not.toHaveBeenCalled();
});

test('the keyboard returns to the page that was in use, unless that was the window’s own', async () => {
  const { window } = browser;
  /** The runtime focuses the window's own page on every activation, sometimes twice. */
  const leaveAndReturn = () => {
    // The first focus of the window's own page falls while the window counts as inactive and is
    // ignored; the second comes within 200 ms of the activation and is undone.
    window.emit('blur');
    window.webContents.focus();
    window.emit('focus');
    window.webContents.focus();
  };
  page.focus();
  leaveAndReturn();
  expect(page.isFocused()).toBe(true);
  // A minute after the activation, this focus would normally mean that the user has left the page.
  // Only the check for a minimised window keeps the page's claim to the keyboard.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000); // the user works in the page for a while
  const minimized = vi.spyOn(window, 'isMinimized').mockReturnValue(true);
  window.webContents.focus(); // so does the runtime while it minimises the window
  minimized.mockRestore();
  later.mockRestore();
  leaveAndReturn();
  expect(page.isFocused()).toBe(true);
  window.webContents.emit('input-event', {}, { type: 'mouseDown' });
  leaveAndReturn();
  expect(page.isFocused()).toBe(false);
});

test('a page fills the window while it is in full screen', () => {
  page.emit('enter-html-full-screen');
  expect(viewOf(page)?.getBounds()).toEqual({ x: 0, y: 0, width: 1200, height: 800 });
  page.emit('leave-html-full-screen');
  expect(viewOf(page)?.getBounds()).toEqual({ x: 200, y: 40, width: 900, height: 700 });
});

test('shortcuts pressed in a page act on its tab', async () => {
  const { ask, browserView, window } = browser;
  const press = (keyCode: string) => page.sendInputEvent({ type: 'keyDown', keyCode, modifiers: ['control'] });
  const state = () => ask(browserBridge.getState);
  press('-');
  await expect.poll(async () => (await state()).zoomFactor).toBe(0.9);
  press('0');
  await expect.poll(async () => (await state()).zoomFactor).toBe(1);
  // A second tab is needed so that one remains after the first is closed.
  await browserView.openAutomationTab(`${site.origin}/b`);
  press('w');
  await expect.poll(async () => (await state()).tabs.map(({ title }) => title)).toEqual(['乙']);
  expect(window.isVisible()).toBe(true);
  page = browserView.getActiveWebContents()!;
});

test('a crashed page is loaded again, but not for ever', async () => {
  const { browserView, log } = browser;
  const crashes = () => log.mock.calls.filter(([, message]) => message.includes('网页进程异常退出')).length;
  const title = () => browserView.listAutomationTabs()[0].title;
  const crash = () => {
    page.debugger.attach();
    page.debugger.sendCommand('Page.crash').catch(() => {}); // the page can't answer
  };
  // No earlier crash is recorded, so the page is reloaded and gets its title back. The next crash
  // falls within 30 seconds of this one and leaves the page empty.
  crash();
  await expect.poll(() => [crashes(), title()]).toEqual([1, '乙']);
  // The next crash attaches the debugger again, which fails while it is still attached.
  page.debugger.detach();
  const reload = vi.spyOn(page, 'reload');
  crash();
  await expect.poll(() => [crashes(), title()]).toEqual([2, '网页已崩溃']);
  expect(reload).not.toHaveBeenCalled();
});
