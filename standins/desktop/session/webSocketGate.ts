import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { app } from '../app/app';
import type { WebContents } from '../page/webContents';
import type { RequestDetails, WebRequest } from './webRequest';

interface Rules {
  webRequest: WebRequest;
  /** The page that is opening this address. */
  opener(url: string): WebContents | undefined;
}

/**
 * Chromium's request interception doesn't see WebSockets. A session with rules for them sends them, and nothing else, through this SOCKS 5
 * proxy, which reads the address from the handshake and applies the rules. Returns the proxy's address.
 */
export async function openWebSocketGate(rules: Rules): Promise<string> {
  const server = createServer(socket => {
    socket.on('error', () => socket.destroy());
    // greeting, request, then the page's handshake: the client waits for each reply, so each arrives in its own chunk
    socket.once('data', () => {
      socket.write(Buffer.from([5, 0]));
      socket.once('data', request => {
        const target = readTarget(request);
        if (!target) return socket.destroy();
        socket.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
        socket.once('data', handshake => void decide(socket, target, handshake, rules));
      });
    });
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  server.unref();
  app.ends.add(() => void server.close());
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

interface Target {
  host: string;
  port: number;
}

function readTarget(request: Buffer): Target | undefined {
  const kind = request[3];
  if (request[1] !== 1 || (kind !== 1 && kind !== 3)) return undefined;
  const end = kind === 1 ? 8 : 5 + request[4];
  const host = kind === 1 ? [...request.subarray(4, 8)].join('.') : request.toString('latin1', 5, end);
  return { host, port: request.readUInt16BE(end) };
}

async function decide(socket: Socket, { host, port }: Target, handshake: Buffer, { webRequest, opener }: Rules) {
  const secure = handshake[0] === 0x16; // the path of an encrypted connection can't be read
  const path = secure ? '/' : /^GET (\S+) HTTP/.exec(handshake.toString('latin1'))?.[1];
  if (!path) return socket.destroy(); // refuse anything that isn't a WebSocket
  const standard = port === (secure ? 443 : 80);
  const url = `${secure ? 'wss' : 'ws'}://${host}${standard ? '' : `:${port}`}${path}`;
  // the page's own event for this socket may arrive later; for a worker it never does
  let page = opener(url);
  for (let tries = 0; !page && tries < 20; tries++) {
    await wait(10);
    page = opener(url);
  }
  const details: RequestDetails = {
    id: Date.now(),
    url,
    method: 'GET',
    resourceType: 'webSocket',
    referrer: '',
    timestamp: Date.now(),
    webContentsId: page?.id,
    webContents: page,
    frame: page?.frames.main,
  };
  const { cancel } = await webRequest.ask('onBeforeRequest', details);
  if (cancel) {
    webRequest.notify('onErrorOccurred', { ...details, fromCache: false, error: 'net::ERR_BLOCKED_BY_CLIENT' });
    return secure ? socket.destroy() : socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n');
  }
  const server = connect(port, host, () => server.write(handshake));
  server.on('error', () => socket.destroy());
  socket.on('close', () => server.destroy());
  server.pipe(socket).pipe(server);
}
