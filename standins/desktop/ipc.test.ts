import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserWindow, ipcMain } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'desktop-'));
const preload = join(folder, 'preload.js');
const strictPolicy = "default-src 'none'; script-src 'nonce-own'; frame-src *; require-trusted-types-for 'script'";
let server: Server;
let origin: string;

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
  const frames = { '/': '<iframe src="/inner"></iframe><iframe srcdoc="x"></iframe>', '/inner': '' };
  server = createServer(({ url }, answer) =>
    answer
      .writeHead(200, { 'content-type': 'text/html', 'content-security-policy': strictPolicy })
      .end(`<script nonce="own">document.title = typeof bridge</script>${frames[url as '/'] ?? ''}`),
  ).listen(0, '127.0.0.1');
  await new Promise(done => server.once('listening', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

test('the bridge is there before page scripts in every frame, under a strict policy, and keeps values and errors', async () => {
  const window = new BrowserWindow({ webPreferences: { preload, nodeIntegrationInSubFrames: true } });
  const { webContents } = window;
  ipcMain.handle('ask', (event, value) => {
    if (value === 'fail') throw new Error('坏了');
    return { value, from: event.senderFrame?.url };
  });
  await window.loadURL(`${origin}/`);
  expect(webContents.getTitle()).toBe('object');

  const frames = webContents.mainFrame.framesInSubtree;
  const askTime = `bridge.ask({ at: new Date(5), list: [undefined, new Uint8Array([1, 2])] })
    .then(({ value, from }) => [from, value.at.getTime(), value.list[0] === undefined, value.list[1].length])`;
  expect(await Promise.all(frames.map(frame => frame.executeJavaScript(askTime)))).toEqual(
    [`${origin}/`, `${origin}/inner`, 'about:srcdoc'].map(url => [url, 5, true, 2]),
  );
  await expect(webContents.executeJavaScript(`bridge.ask('fail')`)).rejects.toThrow("Error invoking remote method 'ask': Error: 坏了");

  await webContents.executeJavaScript('window.heard = []; window.stop = bridge.listen(value => heard.push(value))');
  webContents.send('news', 1);
  await webContents.executeJavaScript('stop()');
  webContents.send('news', 2);
  expect(await webContents.executeJavaScript('heard')).toEqual([1]);
  window.destroy();
});
