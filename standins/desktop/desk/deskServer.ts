/*
 * Runs one HTTP server on the loopback interface that answers requests carrying the token. Plain
 * requests get the page, its script or an opened file, or hand in files by POST; WebSocket
 * upgrades become a control channel or a viewer. Desktop changes, opened targets and copied text
 * are pushed to every viewer in the shared set, and the same refresh tells the casting which pages
 * need pictures. Starting it for the application also publishes the address in a file and keeps it
 * across a relaunch.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { renameSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type WebSocket, WebSocketServer } from 'ws';
import { app } from '../app/app';
import { ownPageScript } from '../page/scripts';
import { WebContents } from '../page/webContents';
import { onCopied } from '../system/clipboard';
import { onOpened } from '../system/shell';
import { onDeskChange } from '../window/changes';
import { Casting } from './casting';
import { control } from './control';
import { describeDesk } from './desk';
import { createDeskFiles } from './deskFiles';
import { serveControl } from './serveControl';
import { Viewer } from './viewer';

export interface DeskServer {
  /** The desktop's address, including the token. */
  address: string;
  close(): Promise<void>;
}

/**
 * The script's address is relative, so it resolves to /token/desk.js only because the page's own
 * address ends in a slash.
 */
const page = `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>桌面</title>
<link rel="icon" href="data:,"><body><script src="desk.js"></script></body></html>`;

function isSame(one: string, other: string) {
  // timingSafeEqual throws on buffers of different length, so the lengths are compared first.
  const [a, b] = [Buffer.from(one), Buffer.from(other)];
  return a.length === b.length && timingSafeEqual(a, b);
}

/** Serves the desktop to browsers and the control interface to tests, only on this computer and only with the token. */
export async function startDeskServer({
  port = Number(app.takeSetting('QIWU_DESK_PORT') ?? 0),
  token = app.takeSetting('QIWU_DESK_TOKEN') || randomBytes(16).toString('hex'),
} = {}): Promise<DeskServer> {
  const casting = new Casting();
  const viewers = new Set<Viewer>();
  const files = createDeskFiles();

  const refresh = () => {
    const desk = describeDesk();
    // Surfaces of hidden windows are left out, so their pages aren't cast. A surface whose page
    // can't be found gives undefined and is dropped below.
    const seen = desk.windows
      .filter(({ visible }) => visible)
      .flatMap(({ surfaces }) => surfaces.map(surface => WebContents.fromId(surface.page)));
    for (const viewer of viewers) viewer.send({ do: 'desk', desk });
    casting.show(new Set(seen.filter(page => page !== undefined)));
  };
  const stopListening = [
    onDeskChange(refresh),
    onOpened(opened => {
      for (const viewer of viewers) viewer.send({ do: 'open', target: opened.target, link: files.linkTo(opened) });
    }),
    onCopied(text => {
      for (const viewer of viewers) viewer.send({ do: 'clipboard', text });
    }),
  ];

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://desktop');
    // Splitting comes before decoding, so an encoded slash stays inside its segment. The path
    // /T/open/K/a/b gives T, open, K and ['a', 'b'].
    const [, given = '', name = '', key = '', ...inside] = pathname.split('/').map(decodeURIComponent);
    if (isSame(searchParams.get('token') ?? '', token)) return response.writeHead(302, { location: `/${token}/` }).end();
    if (!isSame(given, token)) return response.writeHead(404).end();
    response.setHeader('cache-control', 'no-store');
    if (name === '') return response.setHeader('content-type', 'text/html; charset=utf-8').end(page);
    if (name === 'desk.js') return response.setHeader('content-type', 'text/javascript; charset=utf-8').end(ownPageScript('desk'));
    if (name === 'open') return files.show(key, inside.join('/'), response);
    if (name === 'files' && request.method === 'POST') return files.take(key, request, response);
    response.writeHead(404).end();
  };
  const server = createServer((request, response) => {
    // A rejection from answer ends here as a 500, for example when decodeURIComponent throws on a
    // malformed percent escape.
    answer(request, response).catch(error => response.writeHead(500).end(String(error)));
  });
  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    const [, given = '', name = ''] = (request.url ?? '').split('/');
    if (!isSame(given, token)) return socket.destroy();
    sockets.handleUpgrade(request, socket, head, (opened: WebSocket) => {
      // A control connection doesn't join the viewers, so it gets no desk messages and no
      // pictures.
      if (name === 'control') return serveControl(control, opened);
      const viewer = new Viewer(opened);
      viewers.add(viewer);
      const stopWatching = casting.watch(viewer);
      opened.once('close', () => {
        viewers.delete(viewer);
        stopWatching();
        refresh();
      });
      // Sends the current desk at once; otherwise the new viewer would wait for the next change.
      refresh();
    });
  });
  // A port that is already taken rejects the start. With port 0 the system picks a free one, so
  // the address can be built only after listening has begun.
  await new Promise<void>((done, failed) => server.once('error', failed).listen(port, '127.0.0.1', done));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/${token}/`;
  return {
    address,
    async close() {
      for (const stop of stopListening) stop();
      casting.show(new Set());
      // closeAllConnections doesn't cover upgraded sockets, and server.close waits for open
      // connections, so both kinds are ended before it.
      for (const socket of sockets.clients) socket.terminate();
      server.closeAllConnections();
      await new Promise(done => server.close(done));
    },
  };
}

/** Starts serving the desktop and writes its address to the data folder, for the process that started the application. */
export async function showDesk() {
  const server = await startDeskServer();
  app.ends.add(() => server.close());
  // a restarted application keeps its address
  const { port, pathname } = new URL(server.address);
  // The path is /token/, so slice(1, -1) leaves the bare token.
  app.passToRelaunch({ QIWU_DESK_PORT: port, QIWU_DESK_TOKEN: pathname.slice(1, -1) });
  const file = join(app.getPath('appData'), 'desktop.json');
  // The rename puts the complete file in place in one step, so a process waiting for it never
  // reads half of the JSON. Mode 0o600 keeps the token readable by the owner alone.
  writeFileSync(`${file}.part`, JSON.stringify({ address: server.address, pid: process.pid }), { mode: 0o600 });
  renameSync(`${file}.part`, file);
}
