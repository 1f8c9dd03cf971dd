/*
 * Checks in real hidden windows that a call into a page rejects with the right reason once its
 * document is gone, and that it survives a navigation that turns into a download. A local site
 * serves two titled pages and an attachment; each opened window is destroyed when its test
 * finishes.
 */
import { BrowserWindow, type WebContents } from 'electron';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { type Site, startSite } from '../tests/support/site';
import { callInFrame, callInPage } from './callInPage';

let site: Site;
beforeAll(async () => {
  site = await startSite({
    '/': '<title>甲</title>',
    '/next': '<title>乙</title>',
    '/file': { headers: { 'content-disposition': 'attachment' } },
  });
});
afterAll(() => site.close());

function openPage(): WebContents {
  const window = new BrowserWindow({ show: false });
  onTestFinished(() => window.destroy());
  window.loadURL(site.origin).catch(() => {}); // a test may navigate away immediately
  return window.webContents;
}

test.each([
  ['replaced', (page: WebContents) => page.loadURL(`${site.origin}/next`)],
  ['failed', (page: WebContents) => page.loadURL('http://127.0.0.1:1/').catch(() => {})],
  ['closed', (page: WebContents) => page.close()],
])('a call ends when its document is %s', async (reason, leave) => {
  const page = openPage();
  const ended = expect(callInPage(page, 'new Promise(() => { document.title = "等待" })')).rejects.toMatchObject({ reason });
  // The title shows that the script is running. Leaving earlier could find `callInPage` still
  // waiting for the load, and the script would then run in the next document.
  await expect.poll(() => page.getTitle()).toBe('等待');
  await leave(page);
  await ended;
});

test('a call waits for the load, survives a download, and leaves no listener behind', async () => {
  const page = openPage();
  expect(await callInPage(page, 'document.title')).toBe('甲');
  const listeners = page.listenerCount('did-fail-load');
  const call = callInPage(page, 'new Promise(done => { window.done = done; location = "/file" })');
  // The download aborts the navigation, so the document stays and `window.done` can still be
  // called.
  await new Promise(done => page.session.once('will-download', (_event, item) => done(item.cancel())));
  await callInFrame(page, 'done(7)');
  expect([await call, page.listenerCount('did-fail-load')]).toEqual([7, listeners]);
});
