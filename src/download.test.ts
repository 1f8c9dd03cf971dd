/*
 * Runs `download` against a local server whose paths act out the awkward cases: headers that
 * aren't ASCII, a missing answer and a body that stops halfway. The tests need Electron's network
 * and sessions, so they must run inside its runtime.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { session } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { download } from './download';

/**
 * Node writes header strings as Latin-1, so each UTF-8 byte is passed as one character and arrives
 * unchanged.
 */
const raw = (text: string) => Buffer.from(text).toString('latin1');
const server = createServer(({ url, headers }, response) => {
  if (url === '/silent') return;
  // Ten bytes are announced and five sent, so the reader keeps waiting for the rest.
  if (url === '/half') return void response.writeHead(200, { 'content-length': 10 }).write('12345');
  response.writeHead(url === '/none' ? 404 : 200, {
    'content-type': raw('application/pdf; name="合同"'),
    'content-disposition': raw('attachment; filename="合同.pdf"'),
  });
  // The request's cookies come back as the body, which lets the test see what the session sent.
  response.end(Buffer.from(headers.cookie ?? ''));
});
let origin: string;
beforeAll(async () => {
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // `close` alone would wait for connections that are still open.
  server.closeAllConnections();
  server.close();
});

test('a response whose headers hold Chinese is read, with the cookies of the session', async () => {
  const own = session.fromPartition('download');
  await own.cookies.set({ url: origin, name: 'user', value: 'li' });
  const response = await download(`${origin}/file`, { session: own });
  // Characters outside printable ASCII are dropped from header values, hence the empty `name`.
  expect([response.status, response.headers.get('content-type'), await response.text()]).toEqual([
    200,
    'application/pdf; name=""',
    'user=li',
  ]);
  expect((await download(`${origin}/none`)).ok).toBe(false);
});

test('a stop ends the wait for the response and for its body; files of this computer are refused', async () => {
  const stop = new AbortController();
  const silent = download(`${origin}/silent`, { signal: stop.signal });
  const half = (await download(`${origin}/half`, { signal: stop.signal })).text();
  stop.abort(new Error('太久'));
  // Both are awaited together, because one abort rejects both and neither rejection may go
  // unhandled.
  await Promise.all([expect(silent).rejects.toThrow('太久'), expect(half).rejects.toThrow('太久')]);
  await expect(download(`file://${import.meta.filename}`)).rejects.toThrow('only supports http');
});
