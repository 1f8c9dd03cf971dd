/*
 * Follows values through the bridge that a preload script gives to pages: from a page to the `ask`
 * handler and back, and from the application to a listener in the page. `beforeAll` writes the
 * preload script and starts a local site, and the single test needs both before it opens its
 * window.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserWindow, ipcMain } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Site, startSite } from '../../tests/support/site';

const folder = mkdtempSync(join(tmpdir(), 'desktop-'));
const preload = join(folder, 'preload.js');
let site: Site;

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
  // Inline scripts run only with the nonce `own`, and frames may come from anywhere, so the two
  // iframes load although everything else is forbidden.
  const headers = {
    'content-security-policy': "default-src 'none'; script-src 'nonce-own'; frame-src *; require-trusted-types-for 'script'",
  };
  // The title becomes `object` only if the bridge exists by the time this inline script runs; a
  // later bridge would leave `undefined`.
  const title = '<script nonce="own">document.title = typeof bridge</script>';
  site = await startSite({
    '/': { headers, body: `${title}<iframe src="/inner"></iframe><iframe srcdoc="x"></iframe>` },
    '/inner': { headers, body: title },
  });
});
afterAll(async () => {
  await site.close();
  rmSync(folder, { recursive: true, force: true });
});

test('the bridge is there before page scripts in every frame, under a strict policy, and keeps values and errors', async () => {
  // Without `nodeIntegrationInSubFrames`, Electron runs the preload script in the main frame
  // alone.
  const window = new BrowserWindow({ webPreferences: { preload, nodeIntegrationInSubFrames: true } });
  const { webContents } = window;
  ipcMain.handle('ask', (event, value) => {
    if (value === 'fail') throw new Error('坏了');
    return { value, from: event.senderFrame?.url };
  });
  await window.loadURL(`${site.origin}/`);
  expect(webContents.getTitle()).toBe('object');

  const frames = webContents.mainFrame.framesInSubtree;
  // JSON would turn the date into a string and `undefined` into `null`, so the expected 5, true
  // and 2 show a richer copy in both directions.
  const askTime = `bridge.ask({ at: new Date(5), list: [undefined, new Uint8Array([1, 2])] })
    .then(({ value, from }) => [from, value.at.getTime(), value.list[0] === undefined, value.list[1].length])`;
  expect(await Promise.all(frames.map(frame => frame.executeJavaScript(askTime)))).toEqual(
    [`${site.origin}/`, `${site.origin}/inner`, 'about:srcdoc'].map(url => [url, 5, true, 2]),
  );
  await expect(webContents.executeJavaScript(`bridge.ask('fail')`)).rejects.toThrow("Error invoking remote method 'ask': Error: 坏了");

  await webContents.executeJavaScript('window.heard = []; window.stop = bridge.listen(value => heard.push(value))');
  webContents.send('news', 1);
  // Waiting for `stop()` makes sure the listener is gone before 2 is sent, which leaves `[1]`.
  await webContents.executeJavaScript('stop()');
  webContents.send('news', 2);
  expect(await webContents.executeJavaScript('heard')).toEqual([1]);
  window.destroy();
});
