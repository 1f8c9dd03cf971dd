/*
 * Tests the development launcher and the restart rule of the watcher through their exported
 * helpers, without starting the UI or the application. The process list is compared as plain data
 * and restart decisions are asked for single paths, so those tests need no running processes. The
 * last test opens a local socket to see the wait for the UI give up.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { createDevProcessSpecs, waitForUiDevServer } from './dev.mjs';
import { shouldRestartApp } from './watch.mjs';

test('the launcher starts the UI and then the application', () => {
  expect(createDevProcessSpecs('/workspace', 'darwin')).toEqual([
    { name: 'ui', command: 'npm', args: ['run', 'dev'], cwd: '/workspace/ui', env: {} },
    { name: 'electron', command: 'npm', args: ['run', 'start:watch'], cwd: '/workspace', env: { QIWU_APP_DEV: '1' } },
  ]);
  expect(createDevProcessSpecs('/workspace', 'win32').map(spec => spec.command)).toEqual(['npm.cmd', 'npm.cmd']);
});

test.each([
  ['main.ts', true],
  ['src\\code\\packaging.ts', true],
  ['common/bridge/code.ts', true],
  ['src/code/packaging.test.ts', false],
  ['ui/src/main.tsx', false],
  ['src/node_modules/a/index.ts', false],
])('a change of %s restarts the application: %s', (path, expected) => expect(shouldRestartApp(path)).toBe(expected));

test('waiting for a UI server that never responds times out', async () => {
  // Port 0 lets the system pick a free port. The server accepts connections but never answers, so
  // the wait has to end by its own time limit.
  const silent = createServer().listen(0, '127.0.0.1');
  await once(silent, 'listening');
  onTestFinished(() => void silent.close());
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/`;
  await expect(waitForUiDevServer(url, 150)).rejects.toThrow(`UI 开发服务未在 150ms 内启动：${url}`);
});
