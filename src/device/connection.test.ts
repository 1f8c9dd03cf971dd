import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAccountTime } from './accountTime';
import { createConnection } from './connection';
import type { DeviceSocket } from './context';

class FakeSocket extends EventEmitter {
  readyState = 0;
  bufferedAmount = 0;
  frames: string[] = [];
  pings: string[] = [];
  closedWith: unknown[] = [];
  send = (frame: string) => void this.frames.push(frame);
  ping = (data: string) => void this.pings.push(data);
  close = (...reason: unknown[]) => void this.closedWith.push(...reason);
  terminate = () => this.end(1006);
  open() {
    this.readyState = 1;
    this.emit('open');
  }
  answerPing() {
    this.emit('pong', Buffer.from(this.pings.at(-1) ?? ''));
  }
  end(code: number) {
    this.readyState = 3;
    this.emit('close', code);
  }
}

function start() {
  const sockets: FakeSocket[] = [];
  const closed: number[] = [];
  const connection = createConnection({
    openSocket() {
      const socket = new FakeSocket();
      sockets.push(socket);
      return socket as unknown as DeviceSocket;
    },
    reconnect: () => connection.open('ws://server'),
    onOpen() {},
    onMessage() {},
    onClose: code => void closed.push(code),
    log() {},
  });
  connection.open('ws://server');
  return { connection, sockets, closed };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('reconnects after 1, 2, 4, 8, 16 and then every 30 seconds, and after 1 again following a successful connection', async () => {
  const { sockets } = start();
  const waits: number[] = [];
  const fail = async () => {
    const failedAt = Date.now();
    const count = sockets.length;
    sockets.at(-1)!.end(1006);
    while (sockets.length === count) await vi.advanceTimersByTimeAsync(100);
    waits.push(Math.round((Date.now() - failedAt) / 1000));
  };
  const gone = Date.now();
  while (Date.now() - gone < 3_600_000) await fail();
  expect(waits.slice(0, 7)).toEqual([1, 2, 4, 8, 16, 30, 30]);
  expect(new Set(waits.slice(5))).toEqual(new Set([30]));

  sockets.at(-1)!.open();
  await fail();
  expect(waits.at(-1)).toBe(1);
});

test('a response is kept until a later ping is acknowledged, and is resent on each new socket', async () => {
  const { connection, sockets } = start();
  connection.deliver({ type: 'result', taskId: 'offline', success: true, data: 'a' });
  sockets[0].open();
  connection.deliver({ type: 'result', taskId: 'online', success: true, data: 'b' });
  expect(sockets[0].frames.map(frame => JSON.parse(frame).taskId)).toEqual(['offline', 'online']);

  sockets[0].emit('pong', Buffer.from('1')); // acknowledges only the first message
  sockets[0].end(1006);
  await vi.advanceTimersByTimeAsync(1000);
  sockets[1].open();
  expect(sockets[1].frames.map(frame => JSON.parse(frame).taskId)).toEqual(['online']);
  sockets[1].answerPing();
  sockets[1].end(1006);
  await vi.advanceTimersByTimeAsync(1000);
  sockets[2].open();
  expect(sockets[2].frames).toEqual([]);
});

test('a burst of responses is acknowledged by one ping at a time, not by one ping each', () => {
  const { connection, sockets } = start();
  sockets[0].open();
  for (let count = 0; count < 2000; count++) connection.deliver({ type: 'error', taskId: String(count), message: '缺少 url' });
  expect(sockets[0].pings).toEqual(['1']);
  sockets[0].answerPing();
  sockets[0].answerPing();
  expect(sockets[0].pings).toEqual(['1', '2000']);
});

test('responses of a signed-out account are never sent, neither kept nor late ones', () => {
  const { connection, sockets } = start();
  const account = createAccountTime(connection);
  const old = account.request('old');
  old.result('kept while the server is away');
  account.end();
  old.error(new Error('late'));
  account.request('new').result('answer');
  sockets[0].open();
  old.progress({ stream: 'text' });
  expect(sockets[0].frames.map(frame => JSON.parse(frame).taskId)).toEqual(['new']);
});

test('late events and failures of a replaced socket have no effect', () => {
  const { connection, sockets, closed } = start();
  sockets[0].open();
  connection.disconnect();
  expect(sockets[0].closedWith).toEqual([4000, 'unbind']);
  connection.open('ws://server');
  sockets[1].open();
  sockets[0].emit('error', new Error('late'));
  sockets[0].end(4001);
  expect(closed).toEqual([]);
  expect(connection.isOpen()).toBe(true);
});

test('a silent connection is dropped after a minute; a busy one is not', () => {
  const { connection, sockets, closed } = start();
  sockets[0].open();
  for (let beat = 0; beat < 5; beat++) {
    connection.beat();
    sockets[0].answerPing();
  }
  connection.beat();
  connection.beat();
  sockets[0].bufferedAmount = 5_000_000;
  connection.beat();
  expect(closed).toEqual([]);
  sockets[0].bufferedAmount = 0;
  connection.beat();
  expect(closed).toEqual([1006]);
});
