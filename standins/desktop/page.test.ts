/*
 * Checks how pages behave through the `electron` API: bridge, downloads, input, pictures, history,
 * debugger, failed loads and console messages. `beforeAll` opens one window of 600 by 400 that
 * many of the tests share, and they run in order, so the document, listeners and history that one
 * leaves are what the next one finds. Tests that need other options or an undisturbed page open a
 * window of their own and destroy it at the end.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserWindow, type DownloadItem, ipcMain, type NativeImage } from 'electron';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Site, startSite } from '../../tests/support/site';

const folder = mkdtempSync(join(tmpdir(), 'desktop-test-'));
const preload = join(folder, 'preload.js');
const strict = {
  'content-security-policy': "default-src 'none'; script-src 'nonce-own'; frame-src *; require-trusted-types-for 'script'",
};
/**
 * Records in the title what a page script sees of the bridge while the document is still being
 * parsed.
 */
const title = '<script nonce="own">document.title = typeof bridge</script>';
let site: Site;
let window: BrowserWindow;
beforeAll(async () => {
  writeFileSync(
    preload,
    `const { contextBridge, ipcRenderer } = require('electron');
    contextBridge.exposeInMainWorld('bridge', {
      ask: value => ipcRenderer.invoke('ask', value),
      listen(callback) {
        const heard = (event, value) => callback(value);
        ipcRenderer.on('news', heard);
        return () => ipcRenderer.removeListener('news', heard);
      },
    });`,
  );
  site = await startSite({
    '/': '<body style="margin:0;background:red"><input autofocus><a id="file" href="/file">下载</a>',
    '/next': 'next',
    '/complaining': '<script>\nconsole.log("坏了");\nconsole.error("坏了");\nthrow new Error("坏了")</script>',
    '/strict': { headers: strict, body: `${title}<iframe src="/inner"></iframe><iframe srcdoc="x"></iframe><iframe></iframe>` },
    '/inner': { headers: strict, body: title },
    '/file': { body: 'a,b\n1,2\n', headers: { 'content-type': 'text/csv', 'content-disposition': 'attachment; filename="data.csv"' } },
  });
  window = new BrowserWindow({ width: 600, height: 400, frame: false });
  await window.loadURL(site.origin);
});
afterAll(async () => {
  window.destroy();
  await site.close();
  rmSync(folder, { recursive: true, force: true });
});

test('the bridge exists before page scripts in every frame except a blank one, under a strict policy, and preserves values and errors', async () => {
  // This window hides the shared one of the same name within the test, because the preload script
  // has to be set at creation.
  const window = new BrowserWindow({ webPreferences: { preload, nodeIntegrationInSubFrames: true } });
  const { webContents } = window;
  ipcMain.handle('ask', (event, value) => {
    if (value === 'fail') throw new Error('坏了');
    return { value, from: event.senderFrame?.url };
  });
  await window.loadURL(`${site.origin}/strict`);
  expect(webContents.getTitle()).toBe('object');

  const frames = webContents.mainFrame.framesInSubtree;
  // The iframe without a source comes last in the document, so `pop` takes it off and leaves the
  // three frames that have a bridge.
  expect(await frames.pop()?.executeJavaScript('[location.href, typeof bridge]')).toEqual(['about:blank', 'undefined']);
  // The date, the hole-like `undefined` and the byte array each lose their type in JSON; `from`
  // also shows that the handler saw the right sender frame.
  const askTime = `bridge.ask({ at: new Date(5), list: [undefined, new Uint8Array([1, 2])] })
    .then(({ value, from }) => [from, value.at.getTime(), value.list[0] === undefined, value.list[1].length])`;
  expect(await Promise.all(frames.map(frame => frame.executeJavaScript(askTime)))).toEqual(
    [`${site.origin}/strict`, `${site.origin}/inner`, 'about:srcdoc'].map(url => [url, 5, true, 2]),
  );
  // The caller gets the handler's error with the channel name in front, the form Electron gives
  // it.
  await expect(webContents.executeJavaScript(`bridge.ask('fail')`)).rejects.toThrow("Error invoking remote method 'ask': Error: 坏了");

  await webContents.executeJavaScript('window.heard = []; window.stop = bridge.listen(value => heard.push(value))');
  webContents.send('news', 1);
  // The first message was sent before this call and must be heard; the second follows the removal
  // of the listener and must not be.
  await webContents.executeJavaScript('stop()');
  webContents.send('news', 2);
  expect(await webContents.executeJavaScript('heard')).toEqual([1]);
  window.destroy();
});

test('a download goes where the application says, or nowhere', async () => {
  const started: [string, string, number][] = [];
  // Resolves with the final state of one download. The listener is registered before the click so
  // that the event cannot be missed, and `once` keeps it from seeing the following download.
  // `decide` runs inside `will-download`, where the application has to choose the path.
  const download = (decide: (item: DownloadItem) => void) =>
    new Promise<string>(done => {
      window.webContents.session.once('will-download', (_event, item, page) => {
        started.push([item.getFilename(), item.getMimeType(), page.id]);
        decide(item);
        item.once('done', (_done, state) => done(state));
      });
      // The last argument makes the click count as a user gesture.
      void window.webContents.executeJavaScript(`document.querySelector('#file').click()`, true);
    });
  // The folder `deep` does not exist yet, so saving must create it.
  const path = join(folder, 'deep/结果.csv');
  expect(await download(item => item.setSavePath(path))).toBe('completed');
  expect(readFileSync(path, 'utf8')).toBe('a,b\n1,2\n');
  const refused = join(folder, 'refused.csv');
  expect(
    await download(item => {
      // A path is set before the cancellation, so the check below can tell that nothing was left
      // there.
      item.setSavePath(refused);
      item.cancel();
    }),
  ).toBe('cancelled');
  expect(existsSync(refused)).toBe(false);
  // Both downloads, the refused one included, announced the same name, type and page.
  expect(started).toEqual(Array(2).fill(['data.csv', 'text/csv', window.webContents.id]));
});

test('keys reach the page unless the application takes them', async () => {
  const { webContents } = window;
  // This listener stays on the shared window after the test, so later tests that send an `x` or a
  // key with Control would lose it too.
  webContents.on('before-input-event', (event, input) => {
    if (input.key === 'x' || input.control) event.preventDefault();
  });
  await webContents.executeJavaScript(`document.querySelector('input').focus()`);
  // `x` is held back, so the field gets `ab`. The text inserted afterwards is not typed key by key
  // and is appended whole, giving `ab中文`.
  for (const keyCode of ['a', 'x', 'b']) {
    webContents.sendInputEvent({ type: 'keyDown', keyCode });
    webContents.sendInputEvent({ type: 'keyUp', keyCode });
  }
  await webContents.insertText('中文');
  expect(await webContents.executeJavaScript(`document.querySelector('input').value`)).toBe('ab中文');
});

test('zoom enlarges the page, and its picture keeps the size of the window', async () => {
  window.webContents.setZoomFactor(2);
  // Factor 2 halves the layout size, 600 by 400 becoming 300 by 200. The change reaches the page
  // some time after the call, hence the polling.
  await expect.poll(() => window.webContents.executeJavaScript('[innerWidth, innerHeight]')).toEqual([300, 200]);
  const picture = await window.webContents.capturePage();
  // The picture is measured in window pixels, not in the page's halved ones.
  expect(picture.getSize()).toEqual({ width: 600, height: 400 });
  // The bytes are blue, green, red and alpha, so this is opaque red. A pixel 10 from the far
  // corner shows that the page fills the whole picture.
  expect(Array.from(picture.crop({ x: 590, y: 390, width: 1, height: 1 }).toBitmap())).toEqual([0, 0, 255, 255]);
  // The height follows the proportions: 400 × 60 / 600 = 40.
  expect(picture.resize({ width: 60 }).getSize()).toEqual({ width: 60, height: 40 });
  // The zoom would otherwise carry over to the tests that share this window.
  window.webContents.setZoomFactor(1);
});

test('a picture that is requested during a navigation arrives', async () => {
  const window = new BrowserWindow({ width: 300, height: 200, frame: false });
  const { webContents } = window;
  await window.loadURL(site.origin);
  for (const path of ['/next', '/', '/next']) {
    // One picture is requested just before the navigation and one inside its start event, the two
    // moments at which the old document is about to vanish. The listener must be in place before
    // `loadURL`.
    const atStart = new Promise<NativeImage>(done => webContents.once('did-start-navigation', () => done(webContents.capturePage())));
    const pictures = Promise.all([webContents.capturePage(), atStart]);
    await window.loadURL(site.origin + path);
    expect((await pictures).map(picture => picture.getSize())).toEqual(Array(2).fill({ width: 300, height: 200 }));
  }
  window.destroy();
});

test('the history is up to date when the page reports a navigation', async () => {
  const { webContents } = window;
  const seen: [string, boolean, boolean][] = [];
  // The history is read inside the event itself; reading it later would hide a list that lags
  // behind.
  webContents.on('did-navigate', (_event, url) => {
    const { navigationHistory } = webContents;
    seen.push([url.replace(site.origin, ''), navigationHistory.canGoBack(), navigationHistory.canGoForward()]);
  });
  // The shared window is still on its first entry, `/`. After `/next` there is a way back and none
  // forward, and after going back it is the other way round.
  await window.loadURL(`${site.origin}/next`);
  webContents.navigationHistory.goBack();
  await expect
    .poll(() => seen)
    .toEqual([
      ['/next', true, false],
      ['/', false, true],
    ]);
  await expect.poll(() => webContents.isLoading()).toBe(false); // the next test works in this document
});

test('the way back leads to the last page also while the browser’s list still lacks the new one', async () => {
  const { webContents } = window;
  const page = webContents as unknown as { command(method: string, params?: object): Promise<unknown> };
  // The original method is kept before the spy replaces it, and needs `call` because it is taken
  // off its object.
  const { command } = page;
  // This answer dates from before the navigation, so it still names `/` as the current entry.
  const old = await command.call(webContents, 'Page.getNavigationHistory');
  let late = 3;
  const spy = vi.spyOn(page, 'command').mockImplementation((method, params) => {
    // Only history queries count down, because `late--` is not reached for other methods. With 3
    // at the start, the counter reads 3, 2 and 1 for three old answers, then 0 for the first real
    // one.
    if (method !== 'Page.getNavigationHistory' || late-- <= 0) return command.call(webContents, method, params);
    return Promise.resolve(old);
  });
  const seen: string[] = [];
  const note = (_event: unknown, url: string) => {
    // `push` returns the new length, so only the first navigation triggers the way back.
    // `setImmediate` lets the other handlers of the event finish first.
    if (seen.push(url) === 1) setImmediate(() => webContents.navigationHistory.goBack());
  };
  webContents.on('did-navigate', note);
  window.loadURL(`${site.origin}/next`).catch(() => {}); // going back may end it early
  await expect.poll(() => seen).toEqual([`${site.origin}/next`, `${site.origin}/`]);
  // The window is shared, so neither the listener nor the replaced method may outlive the test.
  webContents.off('did-navigate', note);
  spy.mockRestore();
  await expect.poll(() => webContents.isLoading()).toBe(false); // the next test works in this document
});

test('a debugger session has its own commands and events, and its settings end with it', async () => {
  // `debugger` is a reserved word and cannot name a variable.
  const { debugger: inspector } = window.webContents;
  const events: string[] = [];
  inspector.on('message', (_event, method) => events.push(method));
  inspector.attach('1.3');
  // Without this command the session gets no DOM events, and the wait for `DOM.attributeModified`
  // would time out.
  await inspector.sendCommand('DOM.enable');
  const { root } = await inspector.sendCommand('DOM.getDocument');
  const { nodeId } = await inspector.sendCommand('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' });
  await inspector.sendCommand('DOM.setAttributeValue', { nodeId, name: 'name', value: 'field' });
  await expect.poll(() => events).toContain('DOM.attributeModified');
  // Node ids start above 0, so the lookup fails in the browser and its message must come through.
  await expect(inspector.sendCommand('DOM.querySelector', { nodeId: 0, selector: 'x' })).rejects.toThrow('Could not find node');
  await expect(inspector.sendCommand('DOM.getDocument', {}, '')).rejects.toThrow('Empty session id');
  inspector.detach();
  expect(inspector.isAttached()).toBe(false);
});

test('a failed page load is reported as in Electron, and a call into the previous document never settles', async () => {
  const { webContents } = window;
  const events: string[] = [];
  for (const name of ['did-navigate', 'did-fail-load', 'did-finish-load'])
    webContents.on(name as 'did-finish-load', () => events.push(name));
  // The page's promise never settles by itself, so `call ended` could appear only if unloading the
  // document settled the call.
  webContents.executeJavaScript('new Promise(() => {})').finally(() => events.push('call ended'));
  const before = webContents.getURL();
  const loading = webContents.loadURL('http://127.0.0.1:1/');
  // The address changes when the navigation is committed, not when loading is requested.
  expect(webContents.getURL()).toBe(before);
  // Chromium refuses port 1 without trying to connect, so the failure does not depend on what runs
  // on the machine.
  await expect(loading).rejects.toThrow('ERR_UNSAFE_PORT');
  expect(await webContents.executeJavaScript('location.protocol')).toBe('chrome-error:');
  // The error page finishes loading like any other, but there is no `did-navigate`, and the call
  // into the old document has left no entry.
  expect(events).toEqual(['did-fail-load', 'did-finish-load']);
});

test('console messages and uncaught errors name their script and line', async () => {
  const window = new BrowserWindow();
  const messages: unknown[] = [];
  window.webContents.on('console-message', ({ level, message, sourceId, lineNumber }) => {
    if (message.includes('坏了')) messages.push([level, sourceId, lineNumber]);
  });
  const url = `${site.origin}/complaining`;
  await window.loadURL(url);
  // Lines count from 1, beginning with the one that holds the script tag.
  await expect
    .poll(() => messages)
    .toEqual([
      ['info', url, 2],
      ['error', url, 3],
      ['error', url, 4],
    ]);
  window.destroy();
});
