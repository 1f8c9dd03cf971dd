/*
 * Runs the application where the server's name can be reached only through an HTTP proxy, and
 * follows the binding of the computer, a task and its upload. The proxy handles plain requests and
 * CONNECT tunnels separately and records both in `seen`. The test confirms the binding on the
 * server's side through the hub, and at the end checks that the traffic took both ways.
 */
import { createServer, request } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { device } from '../standins/server/areas/device';
import { deviceHub } from '../standins/server/areas/device/hub';
import { isOnElectron, launchApp, signInPageOf } from './support/app';
import { openServer } from './support/server';

declare const qiwu: Qiwu;

/** A company's proxy. Only it knows the server's name. */
async function startProxy(name: string, server: string) {
  const { hostname, port } = new URL(server);
  const seen: string[] = [];
  const proxy = createServer((asked, answer) => {
    const { host, pathname, search } = new URL(asked.url ?? '');
    seen.push(`${asked.method} ${host}${pathname}`);
    if (host !== name) return void answer.writeHead(502).end();
    const forwarded = request({ hostname, port, method: asked.method, path: pathname + search, headers: asked.headers }, response => {
      answer.writeHead(response.statusCode!, response.headers);
      response.pipe(answer);
    });
    asked.pipe(forwarded);
  });
  // Chromium asks a proxy for a tunnel for WebSockets, even unencrypted ones. Such a request has
  // just a host and a port, hence the comparison with port 80.
  proxy.on('connect', ({ url }, socket) => {
    seen.push(`CONNECT ${url}`);
    if (url !== `${name}:80`) return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    const tunnel = connect(Number(port), hostname, () => socket.write('HTTP/1.1 200 OK\r\n\r\n'));
    // A failure on one side closes the other. The handlers are also needed because an `error`
    // event without a listener would end the test process.
    tunnel.on('error', () => socket.destroy()).pipe(socket);
    socket.on('error', () => tunnel.destroy()).pipe(tunnel);
  });
  await new Promise<void>(done => proxy.listen(0, '127.0.0.1', done));
  // `close` refuses new connections but leaves active ones open, so these are ended separately.
  onTestFinished(() => {
    proxy.close();
    proxy.closeAllConnections();
  });
  return { address: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`, seen };
}

// The stand-in desktop doesn't read the system's proxy.
test.runIf(isOnElectron)('behind a company’s proxy the computer is bound, gets its tasks and uploads files', async () => {
  const server = await openServer({ areas: [device] });
  const hub = deviceHub(server.kit);
  const { address, seen } = await startProxy('qiwu.example', server.origin);
  // Names under `.example` are reserved and don't resolve, so a request that went round the proxy
  // would fail.
  await using app = await launchApp({ env: { QIWU_API_DEV: 'http://qiwu.example', http_proxy: address } });
  const page = await signInPageOf(app);

  const code = (await page.evaluate(() => qiwu.startBinding())).binding.id!;
  const { userId, enterpriseId } = server.people.membershipsOf(server.people.accounts[0].id)[0];
  // The hub confirms the code in the person's place. This must precede `pollBinding`, which
  // fetches the outcome.
  const { id } = hub.confirmCode(hub.findCode(code)!, userId, enterpriseId);
  await page.evaluate(bindingId => qiwu.pollBinding(bindingId), code);
  await expect.poll(() => page.evaluate(() => qiwu.getStatus())).toMatchObject({ bound: true, online: true });
  expect(await hub.ask(id, { type: 'screenshot' })).toMatchObject({ success: true, answer: expect.stringContaining('http') });
  // Other requests may come between these, and their order doesn't matter.
  expect(seen).toEqual(
    expect.arrayContaining([
      'CONNECT qiwu.example:80',
      expect.stringMatching(/^POST .*\/binding$/),
      expect.stringMatching(/^POST .*\/upload$/),
    ]),
  );
});
