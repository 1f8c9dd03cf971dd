/*
 * Checks that a WebSocket's handshake timeout also limits the wait for a proxy's answer to
 * CONNECT, with a local server as the proxy.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { session } from 'electron';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SystemAgent } from './systemNetwork';

test('a connection through a proxy that never answers fails in time, so that it can be tried again', async () => {
  // The empty listener leaves the CONNECT request open and unanswered; without a listener, Node
  // closes the connection, which fails before the timeout.
  const proxy = createServer().on('connect', () => {});
  await new Promise<void>(done => proxy.listen(0, '127.0.0.1', done));
  onTestFinished(() => void proxy.close());
  vi.spyOn(session.defaultSession, 'resolveProxy').mockResolvedValue(`PROXY 127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  const address = 'ws://qiwu.example/';
  const socket = new WebSocket(address, { handshakeTimeout: 100, agent: new SystemAgent(address) });
  const error = await new Promise<Error>(done => socket.once('error', done));
  expect(error.message).toBe('代理服务器没有响应');
});
