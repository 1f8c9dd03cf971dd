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
 * Chromium's request interception does not see WebSockets. A session whose rules concern them sends them, and nothing
 * else, through this proxy (SOCKS 5), which reads the address from the handshake and asks the rules. Gives its address.
 */
export async function openWebSocketGate(rules: Rules): Promise<string> {
  const server = createServer(socket => {
    socket.on('error', () => socket.destroy());
    // greeting, request, then what the page says: each is awaited before it is answered, so none shares a piece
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
  const secure = handshake[0] === 0x16; // an encrypted one keeps its path to itself
  const path = secure ? '/' : /^GET (\S+) HTTP/.exec(handshake.toString('latin1'))?.[1];
  if (!path) return socket.destroy(); // no WebSocket: this is no way for anything else
  const standard = port === (secure ? 443 : 80);
  const url = `${secure ? 'wss' : 'ws'}://${host}${standard ? '' : `:${port}`}${path}`;
  // the page's own news of it comes another way and may be later; a worker's never comes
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
    webRequest.tell('onErrorOccurred', { ...details, fromCache: false, error: 'net::ERR_BLOCKED_BY_CLIENT' });
    return secure ? socket.destroy() : socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n');
  }
  const server = connect(port, host, () => server.write(handshake));
  server.on('error', () => socket.destroy());
  socket.on('close', () => server.destroy());
  server.pipe(socket).pipe(server);
}
