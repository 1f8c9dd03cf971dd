import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { createTestIpc } from '../../tests/support/ipc';
import { createCanvas } from './canvas';
import { createCanvasContext } from './canvasContext';
import { discoverPreviewServices } from './previewServices';
import { createProcessEnder } from './processTree';
import { createServiceRuns } from './serviceRuns';
import { createProject, manifest } from './testing/project';

const token = 'development-token-0123456789';
const beats: string[] = [];
let platform: Server;

beforeAll(async () => {
  platform = createServer((request, response) => {
    // The list is shared by all tests of this file, so a test can look for an entry in it but not
    // compare the whole list.
    beats.push(`${request.method} ${request.url} ${request.headers.authorization}`);
    response.end('{}');
  }).listen(0, '127.0.0.1');
  await once(platform, 'listening');
});
afterAll(() => void platform.close());

/** Creates a single-package application with this server, and the means to run it. */
function prepare(server: string, { dev = 'node index.js', readyMs = 60_000, packages = [] as string[] } = {}) {
  const folder = createProject({ 'package.json': manifest('shop', dev, ...packages), 'index.js': server });
  const context = createCanvasContext('path:x');
  context.services = discoverPreviewServices(folder);
  const lines: string[] = [];
  const reportFailure = vi.fn();
  let ids = 0;
  // The real process ender is used, so signals reach actual process trees.
  const processes = createProcessEnder();
  const canvas = createCanvas(context, {
    ipc: createTestIpc().ipc,
    iconPath: '',
    log: (_level, line) => void lines.push(line),
    httpBase: () => `http://127.0.0.1:${(platform.address() as AddressInfo).port}`,
    loginShellEnvironment: () => ({ PATH: process.env.PATH, HOME: process.env.HOME }),
    openExternal: vi.fn(),
    reportFailure,
    terminateProcessTree: processes.terminateProcessTree,
    // One counter serves all kinds, so no two ids of a canvas are equal.
    nextId: kind => `${kind}-${++ids}`,
  });
  const runs = createServiceRuns(canvas, { readyMs });
  // The stop comes first because it hands the running processes to the ender, which then finishes
  // what is left.
  onTestFinished(() => {
    runs.stopPreview();
    processes.finishAfterQuit(); // a server that ignores SIGTERM would outlive this test file
  });
  // The service is picked out here because a stop replaces the context's list with an empty one.
  // Tests can still examine the object afterwards.
  return { ...runs, context, service: context.services[0], lines, reportFailure };
}

/**
 * A refused connection becomes the text 'nobody', so polling can wait for a server to disappear
 * without handling a rejection.
 */
const answers = (url: string) =>
  fetch(url).then(
    response => response.text(),
    () => 'nobody',
  );
const listen = (port = 'process.env.PORT') =>
  `require('http').createServer((q, r) => r.end(String(process.pid))).listen(${port}, '127.0.0.1');`;

test('a server gets its session and its port, and a stop ends it with all its children', async () => {
  // The script starts a grandchild that ignores SIGTERM and holds the port, so ending only the
  // direct child would leave it answering. The token is printed in two pieces, 'developme' and,
  // 100 ms later, 'nt-token-0123456789', which forces the output reader to join chunks before it
  // masks.
  const child = `const { spawn } = require('child_process');
    spawn(process.execPath, ['-e', ${JSON.stringify(`process.on('SIGTERM', () => {}); ${listen()}`)}], { stdio: 'inherit' });
    const { QIWU_API_KEY, QIWU_APP_ID } = process.env;
    process.stdout.write('app ' + QIWU_APP_ID + ' 中文 ' + QIWU_API_KEY.slice(0, 9));
    setTimeout(() => process.stdout.write(QIWU_API_KEY.slice(9) + '\\n'), 100);`;
  const { startPreviewServices, stopPreview, context, service, lines } = prepare(child);
  const { firstUrl } = await startPreviewServices(token, 'shop-app');
  expect(firstUrl).toBe(`http://127.0.0.1:${service.launchPort}/`);
  expect(service.health?.status).toBe('healthy');
  // The server may respond before the second piece is printed, hence the poll. The s flag lets the
  // match run across lines, since the held-back token arrives as a separate one.
  await expect.poll(() => lines.join('\n')).toMatch(/app shop-app 中文.*已托管开发凭证/s);
  // The digits are searched for separately: masking that looked at single chunks would leave them
  // in the second piece.
  expect(JSON.stringify([lines, context.logs])).not.toMatch(/development-token|0123456789/);
  expect(beats).toContain(`POST /api/code-runtime/development/heartbeat Bearer ${token}`);

  stopPreview();
  await expect.poll(() => answers(firstUrl)).toBe('nobody');
  expect(context).toMatchObject({ services: [], token: '', heartbeatTimer: undefined });
});

test('a preview that is opened again has the address to which the data of its pages belong', async () => {
  const { startPreviewServices, stopPreview, context, service } = prepare(listen());
  const open = async () => {
    // The stop emptied the list, so the services are discovered anew. Only the context's key and
    // the service's id link the two runs.
    context.services = discoverPreviewServices(service.cwd);
    const { firstUrl } = await startPreviewServices();
    stopPreview();
    await expect.poll(() => answers(firstUrl)).toBe('nobody');
    return firstUrl;
  };
  const first = await open();
  expect(await open()).toBe(first);

  // Taking the first port forces a different one. The replacement must then be steady too, for as
  // long as the first stays taken.
  const other = createServer().listen(Number(new URL(first).port), '127.0.0.1');
  onTestFinished(() => void other.close());
  const next = await open();
  expect([await open(), next === first]).toEqual([next, false]);
});

test.each([
  ['crashes at once', { server: 'console.error("kaputt"); process.exit(3)' }, /启动进程提前退出（退出码 \d+）/],
  ['uses a fixed port that is taken', { server: 'throw new Error("listen EADDRINUSE: address already in use")' }, /固定使用了旧端口/],
  ['lacks a package', { server: 'require("left-out")' }, /应用依赖未安装或不完整/],
  ['never listens', { server: 'setInterval(() => {}, 1000)', readyMs: 1500 }, /开发服务启动超时/],
  [
    'floods its output and never listens',
    { server: 'setInterval(() => { for (let i = 0; i < 50; i++) console.log("x".repeat(5000)) }, 5)', readyMs: 1500 },
    /开发服务启动超时/,
  ],
])('a service that %s fails with a reason', async (_case, { server, readyMs }: { server: string; readyMs?: number }, reason) => {
  // Rows without a limit pass undefined, which selects the default of 60,000 ms. The servers that
  // never listen set 1500 ms so that the timeout comes soon.
  const { startPreviewServices, context, service } = prepare(server, { readyMs });
  await expect(startPreviewServices()).rejects.toThrow(reason);
  // A failed start must leave nothing that looks like a running service, or the next start could
  // reuse its address.
  expect(service).toMatchObject({ process: undefined, port: undefined, url: '', health: { status: 'failed' } });
  expect(service.error).toMatch(reason);
  // This matters for the flooding server, which writes 50 long lines every 5 ms.
  expect(context.logs.length).toBeLessThanOrEqual(500);
});

test('a server that announces another port is followed there', async () => {
  // Port 0 lets the system choose, so the address is known only from the output. The closing
  // semicolon is removed to chain the listener, which is a plain function because it needs the
  // server as 'this'.
  const moved = `${listen('0').replace(/;$/, '')}.on('listening', function () { console.log('Local: http://localhost:' + this.address().port) });`;
  const { startPreviewServices, service } = prepare(moved);
  const { firstUrl } = await startPreviewServices();
  expect(firstUrl).not.toContain(`:${service.launchPort}/`);
  expect(await answers(firstUrl)).toMatch(/^\d+$/);
});

test('a restart waits for the port of a server that ignores the soft signal, and leaves no state of the old one', async () => {
  const { startPreviewServices, restartPreviewService, service } = prepare(`process.on('SIGTERM', () => {}); ${listen()}`);
  const { firstUrl } = await startPreviewServices();
  // The answer is the process id, so a different one after the restart proves that the old server
  // is not the one responding.
  const before = await answers(firstUrl);
  await restartPreviewService(service);
  expect(service).toMatchObject({ url: firstUrl, error: '', health: { status: 'healthy' } });
  expect(await answers(firstUrl)).not.toBe(before);
});

test('a server that exits later is reported as stopped, and a start under an old generation starts nothing', async () => {
  // The server looks for the file 'over' every 50 ms and exits when it appears. The test can thus
  // end it after it has become healthy, which takes the path for a stopped service instead of a
  // failed start.
  const { startPreviewServices, ensurePreviewService, service, context } = prepare(
    `${listen()} setInterval(() => require('node:fs').existsSync('over') && process.exit(0), 50);`,
  );
  await startPreviewServices();
  writeFileSync(join(service.cwd, 'over'), '');
  await expect.poll(() => service.health).toMatchObject({ status: 'stopped', message: '预览进程已退出' });
  expect(service).toMatchObject({ process: undefined, url: '' });
  // One generation back is what a start holds when a stop has overtaken it.
  await expect(ensurePreviewService(service, '', '', context.startupGeneration - 1)).rejects.toThrow('预览启动已取消');
  expect(service.process).toBeUndefined();
});
