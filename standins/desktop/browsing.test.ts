/*
 * Drives windows, views and sessions from `electron` against a small local site and compares what
 * the page, the main process and the server each saw. One site serves the whole run, so its
 * request log grows from test to test. The tests that leave handlers on a session use a partition
 * of their own, while the one working on the default session takes its handler off again. Results
 * that reach the main process on their own schedule are polled, and one-time listeners are
 * attached before the action that fires them.
 */
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserWindow, session, WebContentsView } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { type Site, startSite } from '../../tests/support/site';

let site: Site;
beforeAll(async () => {
  site = await startSite({
    '/': '<title>起点</title><a id="new" target="_blank" href="/popup">新窗口</a><a id="away" href="/away">离开</a>',
    '/away': 'away',
    '/allowed': '<title>新</title>',
  });
});
afterAll(() => site.close());

// Covers three ways to open a window: a link with a `_blank` target, `window.open` with features,
// and `noopener`, which gives the page no reference back. Each must reach the handler exactly once
// and in this order.
test('a refused window sends no request, and its opener keeps working', async () => {
  const window = new BrowserWindow({ show: false });
  const opened: string[] = [];
  window.webContents.setWindowOpenHandler(({ url }) => {
    opened.push(url.replace(site.origin, ''));
    return { action: 'deny' };
  });
  await window.loadURL(site.origin);
  // The second argument runs the script as if the user had acted, so the click counts as a user
  // gesture.
  await window.webContents.executeJavaScript(`document.querySelector('#new').click()`, true);
  await window.webContents.executeJavaScript(`window.open('/script', 'name', 'width=300'); window.open('/alone', '', 'noopener')`, true);
  await expect.poll(() => opened).toEqual(['/popup', '/script', '/alone']);
  // A completed request from the opener shows that its page still runs scripts and reaches the
  // network after three refusals.
  expect(await window.webContents.executeJavaScript('fetch("/away").then(answer => answer.text())')).toBe('away');
  // Counts the windows of the whole application, so a window left over by another test would fail
  // this too.
  expect(BrowserWindow.getAllWindows()).toHaveLength(1);
  expect(site.requests.filter(request => /popup|script|alone/.test(request))).toEqual([]);
  window.destroy();
});

test('an allowed window is one of the application, with the options given', async () => {
  const window = new BrowserWindow({ show: false });
  window.webContents.setWindowOpenHandler(() => ({
    action: 'allow',
    overrideBrowserWindowOptions: { width: 500, height: 400, frame: false },
  }));
  await window.loadURL(site.origin);
  // Listening starts before the page opens the window, since the event fires only once and could
  // otherwise be missed.
  const created = new Promise<Electron.BrowserWindow>(done => window.webContents.once('did-create-window', done));
  // The trailing `0` becomes the script's result, because a window object can't be cloned to the
  // main process. The page keeps `child` for the check of `closed` below.
  await window.webContents.executeJavaScript(`window.child = window.open('/allowed'); 0`, true);
  const child = await created;
  await expect.poll(() => child.webContents.getTitle()).toBe('新');
  // Without a frame the page fills the window, so the inner size equals the 500 by 400 given in
  // the override.
  expect(await child.webContents.executeJavaScript('[innerWidth, innerHeight, Boolean(opener)]')).toEqual([500, 400, true]);
  child.close();
  // The main process sees the window destroyed as soon as `close` returns; the opener's `closed`
  // follows later and is polled.
  expect(child.isDestroyed()).toBe(true);
  await expect.poll(() => window.webContents.executeJavaScript('child.closed')).toBe(true);
  window.destroy();
});

test('will-navigate can block a page’s navigation, but not the application’s', async () => {
  const window = new BrowserWindow({ show: false });
  const asked: string[] = [];
  // Records and blocks everything it is asked about, so an application's `loadURL` that raised
  // this event would both fail to load and lengthen `asked`.
  window.webContents.on('will-navigate', (event, url) => {
    asked.push(url);
    event.preventDefault();
  });
  await window.loadURL(site.origin);
  await window.webContents.executeJavaScript(`document.querySelector('#away').click()`, true);
  await expect.poll(() => asked).toEqual([`${site.origin}/away`]);
  expect(await window.webContents.executeJavaScript('location.pathname')).toBe('/');
  await window.loadURL(`${site.origin}/away`);
  expect(window.webContents.getURL()).toBe(`${site.origin}/away`);
  // Still one entry after two calls of `loadURL`: only the click was asked about.
  expect(asked).toHaveLength(1);
  window.destroy();
});

test('a view has a page and a session of its own, of its own size', async () => {
  const window = new BrowserWindow({ show: false, width: 900, height: 600, frame: false });
  // A partition name without the `persist:` prefix stands for a session held in memory.
  const view = new WebContentsView({ webPreferences: { partition: 'memory' } });
  window.contentView.addChildView(view);
  view.setBounds({ x: 300, y: 100, width: 500, height: 400 });
  // Both pages have the same origin, so only separate sessions can explain that the cookie set in
  // the view is missing in the window.
  await Promise.all([window.loadURL(site.origin), view.webContents.loadURL(site.origin)]);
  await view.webContents.executeJavaScript(`document.cookie = 'a=1'`);
  const look = '[innerWidth, innerHeight, document.cookie]';
  expect(await view.webContents.executeJavaScript(look)).toEqual([500, 400, 'a=1']);
  expect(await window.webContents.executeJavaScript(look)).toEqual([900, 600, '']);
  expect(view.webContents.session).toBe(session.fromPartition('memory'));
  expect(BrowserWindow.fromWebContents(view.webContents)).toBe(window);
  // Kept in a variable of its own, so that the object can still be examined after its view has
  // left the window.
  const { webContents } = view;
  webContents.close();
  // Unlike the window's `close` above, closing a page isn't finished on return; the view leaves
  // its parent some time later.
  expect(webContents.isDestroyed()).toBe(false);
  await expect.poll(() => window.contentView.children).toEqual([]);
  expect(() => webContents.getURL()).toThrow('Object has been destroyed');
  window.destroy();
});

// The `Authorization` header makes this cross-origin request need a preflight, so the server sees
// `OPTIONS /x` before `GET /x`. The page may read the answer only if the rewritten headers are on
// both responses.
test('response headers are rewritten for the addresses of the rule, preflight included', async () => {
  const api = await startSite(({ method, url }) => ({ body: `${method} ${url}` }));
  const window = new BrowserWindow({ show: false });
  // `Authorization` is named explicitly because the wildcard for allowed headers doesn't cover it.
  window.webContents.session.webRequest.onHeadersReceived({ urls: [`${api.origin}/*`] }, ({ responseHeaders }, answer) =>
    answer({
      responseHeaders: { ...responseHeaders, 'Access-Control-Allow-Origin': ['*'], 'Access-Control-Allow-Headers': ['*, Authorization'] },
    }),
  );
  await window.loadURL(site.origin);
  const ask = `fetch('${api.origin}/x', { headers: { Authorization: 'Bearer t' } }).then(answer => answer.text())`;
  expect(await window.webContents.executeJavaScript(ask)).toBe('GET /x');
  expect(api.requests).toEqual(['OPTIONS /x', 'GET /x']);
  // Passing null removes the listener, so the next answer lacks the headers again and the page's
  // `fetch` fails.
  window.webContents.session.webRequest.onHeadersReceived(null);
  // Another path is used so that a preflight result remembered for `/x` can't apply.
  await expect(window.webContents.executeJavaScript(ask.replace('/x', '/y'))).rejects.toThrow('Failed to fetch');
  window.destroy();
  await api.close();
});

test("pictures and scripts get the application's own schemes", async () => {
  const partition = session.fromPartition('schemes');
  const asked: string[] = [];
  // Serves a picture for every address but those ending in `/none`, and notes each address as it
  // was received.
  partition.protocol.handle('own-files', ({ url }) => {
    asked.push(url);
    const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>';
    return url.endsWith('/none')
      ? new Response('没有', { status: 404 })
      : new Response(picture, { headers: { 'content-type': 'image/svg+xml' } });
  });
  const window = new BrowserWindow({ show: false, webPreferences: { session: partition } });
  await window.loadURL(site.origin);
  // The promise settles with the picture's size, 7 by 5, which the page can only know after
  // decoding the answer.
  const size = await window.webContents.executeJavaScript(`new Promise((done, failed) => {
    const image = new Image();
    image.onload = () => done([image.width, image.height]);
    image.onerror = () => failed(new Error('no picture'));
    image.src = 'own-files://a/%E5%9B%BE.svg?x=1';
  })`);
  expect(size).toEqual([7, 5]);
  const text = `fetch('own-files://a/none').then(async answer => [answer.status, await answer.text()])`;
  // An error status is still an answer: the page gets 404 and its text instead of a failed
  // `fetch`.
  expect(await window.webContents.executeJavaScript(text)).toEqual([404, '没有']);
  // Host, percent-encoding and query must arrive unchanged; a decoded path would break the
  // comparison.
  expect(asked).toEqual(['own-files://a/%E5%9B%BE.svg?x=1', 'own-files://a/none']);
  window.destroy();
});

test('request rules hold for pages and their sockets', async () => {
  const { webRequest } = session.fromPartition('rules');
  const refused: [string, number | undefined][] = [];
  // The rule looks at the path alone, so `/secret` is cancelled for `ws:` and `http:` alike and
  // all else passes.
  webRequest.onBeforeRequest(({ url }, answer) => answer({ cancel: new URL(url).pathname === '/secret' }));
  webRequest.onErrorOccurred(({ url, webContentsId, error }) => {
    // Other network errors are left out, so that only cancelled requests are counted.
    if (error === 'net::ERR_BLOCKED_BY_CLIENT') refused.push([new URL(url).protocol, webContentsId]);
  });
  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  sockets.on('connection', socket => socket.send('hello'));
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await once(sockets, 'listening');
  const address = `ws://127.0.0.1:${(sockets.address() as AddressInfo).port}`;
  const window = new BrowserWindow({ show: false, webPreferences: { partition: 'rules' } });
  await window.loadURL(site.origin);
  const listen = (path: string) =>
    window.webContents.executeJavaScript(`new Promise(done => {
      const socket = new WebSocket('${address}${path}');
      socket.onmessage = ({ data }) => done(data);
      socket.onerror = () => done('refused');
    })`);
  // The array's items are awaited one after the other, which fixes the order of the sockets.
  expect([await listen('/open'), await listen('/secret')]).toEqual(['hello', 'refused']);
  expect(await window.webContents.executeJavaScript(`fetch('/secret').catch(() => 'refused')`)).toBe('refused');
  expect(await window.webContents.executeJavaScript(`fetch('/away').then(answer => answer.status)`)).toBe(200);
  const { id } = window.webContents;
  // Both refusals must carry the id of the page that made the request, the socket's first.
  await expect
    .poll(() => refused)
    .toEqual([
      ['ws:', id],
      ['http:', id],
    ]);
  window.destroy();
  sockets.close();
});

test('the application decides what a page may use', async () => {
  const partition = session.fromPartition('permissions');
  const asked: unknown[] = [];
  // Is asked when a page requests a permission and grants notifications only. `mediaTypes` is
  // present just for some permissions, hence the test with `in`.
  partition.setPermissionRequestHandler((_page, permission, answer, details) => {
    asked.push([permission, 'mediaTypes' in details ? details.mediaTypes : undefined]);
    answer(permission === 'notifications');
  });
  // Answers queries about the current state, independently of the request handler above. It says
  // yes to geolocation although a request for it is refused, which lets the results show which
  // handler was used.
  partition.setPermissionCheckHandler((_page, permission) => permission === 'geolocation');
  const window = new BrowserWindow({ show: false, webPreferences: { session: partition } });
  await window.loadURL(site.origin);
  const results = await window.webContents.executeJavaScript(`Promise.all([
    navigator.mediaDevices.getUserMedia({ audio: true }).catch(error => error.name),
    new Promise(done => navigator.geolocation.getCurrentPosition(done, ({ code }) => done(code))),
    Notification.requestPermission(),
    ...['geolocation', 'camera'].map(name => navigator.permissions.query({ name }).then(({ state }) => state)),
  ])`);
  // The microphone request fails by name and the position with code 1, permission denied;
  // notifications are granted. The last two come from the check handler: geolocation is granted,
  // the camera isn't.
  expect(results).toEqual(['NotAllowedError', 1, 'granted', 'granted', 'denied']);
  // The two state queries are absent here, since they don't go through the request handler.
  expect(asked).toEqual([
    ['media', ['audio']],
    ['geolocation', undefined],
    ['notifications', undefined],
  ]);
  window.destroy();
});

test('windows and views are as strict as Electron’s', async () => {
  const window = new BrowserWindow({ width: 400, height: 300, resizable: false });
  window.setSize(500, 200);
  // On a window of 400 by 300 that can't be resized, asking for 500 by 200 lets the width grow but
  // not the height shrink. On macOS both values apply.
  expect(window.getSize()).toEqual(process.platform === 'darwin' ? [500, 200] : [500, 300]);

  const view = new WebContentsView();
  window.contentView.addChildView(view);
  const titles: string[] = [];
  view.webContents.on('page-title-updated', (_event, title) => titles.push(title));
  await view.webContents.loadURL(`${site.origin}/allowed`);
  await expect.poll(() => titles).toEqual(['新']);
  const reloaded = once(view.webContents, 'did-stop-loading');
  view.webContents.reload();
  await reloaded;
  // Reloading a page with an unchanged title must not report the title a second time.
  expect([titles, view.webContents.getTitle()]).toEqual([['新'], '新']);

  view.webContents.focus();
  const other = new BrowserWindow();
  // The view had the focus and another window was opened since. Focusing the window gives the
  // focus to its own page, not back to the view.
  window.focus();
  expect([view, window].map(({ webContents }) => webContents.isFocused())).toEqual([false, true]);
  other.destroy();
  window.destroy();
});

test('a view’s preferences replace those of the page that it adopts', async () => {
  const preload = join(mkdtempSync(join(tmpdir(), 'preload-')), 'preload.js');
  // Waits for `DOMContentLoaded` because a preload script runs before the document has a body.
  writeFileSync(preload, `addEventListener('DOMContentLoaded', () => document.body.setAttribute('preloaded', ''));`);
  const window = new BrowserWindow({ show: false, webPreferences: { preload } });
  await window.loadURL(site.origin);
  const hasPreload = (page: Electron.WebContents) => page.executeJavaScript(`document.body.hasAttribute('preloaded')`);
  expect(await hasPreload(window.webContents)).toBe(true);
  // The opener has the preload script in both rounds. Without preferences the adopted page must
  // lose it; with them it must have it.
  for (const webPreferences of [undefined, { preload }]) {
    const opened = new Promise<Electron.WebContents>(done =>
      window.webContents.setWindowOpenHandler(() => ({
        action: 'allow',
        createWindow(options) {
          // The new page exists already and comes with the options. The view adopts it, and the
          // same page is returned as the window's content.
          const { webContents } = options as { webContents: Electron.WebContents };
          done(new WebContentsView({ webContents, webPreferences }).webContents);
          return webContents;
        },
      })),
    );
    await window.webContents.executeJavaScript(`void open('/allowed')`, true);
    const page = await opened;
    await expect.poll(() => page.getTitle()).toBe('新');
    expect(await hasPreload(page)).toBe(webPreferences !== undefined);
    page.close();
  }
  window.destroy();
});
