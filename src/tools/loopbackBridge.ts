import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isSameSecret } from '../isSameSecret';

export interface BridgeConnection {
  url: string;
  token: string;
}

/** A connection whose token is valid until `end` is called. */
export interface BridgeAccess extends BridgeConnection {
  end(): void;
}

export type BridgeRequest = Record<string, unknown>;

const closed: BridgeConnection = { url: '', token: '' };
const maxRequestBytes = 1024 * 1024;

/**
 * A main-process service for the application's own tool servers: JSON over HTTP on the loopback address. Each engine run gets a token of its
 * own. An error thrown by `answer` is returned to the caller as a message.
 */
export function createLoopbackBridge({ path, answer }: { path: string; answer(request: BridgeRequest): Promise<unknown> }) {
  let server: Server | undefined;
  let started: Promise<BridgeConnection> | undefined;
  let connection = closed;
  const tokens = new Set<string>();

  function addToken() {
    const token = randomBytes(32).toString('hex');
    tokens.add(token);
    return token;
  }
  const isAuthorised = ({ headers }: IncomingMessage) =>
    [...tokens].some(token => isSameSecret(headers.authorization ?? '', `Bearer ${token}`));

  async function listen(): Promise<BridgeConnection> {
    const own = createServer(async (request, response) => {
      const refuse = (status: number) => response.writeHead(status, { connection: 'close' }).end();
      if (!isAuthorised(request)) return refuse(401);
      if (request.url !== path) return refuse(404);
      if (request.method !== 'POST') return refuse(405);
      const reply = (status: number, value: unknown) =>
        response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value ?? {}));
      try {
        reply(200, await answer(await readRequest(request)));
      } catch (error) {
        reply(500, { error: error instanceof Error ? error.message : String(error) });
      }
    });
    await new Promise<void>((done, fail) => own.once('error', fail).listen(0, '127.0.0.1', done));
    server = own;
    connection = { url: `http://127.0.0.1:${(own.address() as AddressInfo).port}${path}`, token: addToken() };
    return connection;
  }

  return {
    /** Resolves once the bridge is listening; repeated calls return the same connection. */
    start(): Promise<BridgeConnection> {
      started ??= listen().catch(error => {
        started = undefined;
        throw error;
      });
      return started;
    },
    /** The application's own connection, which never leaves this process. Both fields are empty while the bridge isn't running. */
    connection: () => connection,
    /** Admits the tool servers of one engine run. */
    admitRun(): BridgeAccess {
      if (!connection.url) return { ...closed, end() {} };
      const token = addToken();
      return { url: connection.url, token, end: () => void tokens.delete(token) };
    },
    async stop() {
      await started?.catch(() => {}); // the caller of `start` gets that error
      const running = server;
      [server, started, connection] = [undefined, undefined, closed];
      tokens.clear();
      if (!running) return;
      await new Promise<void>(done => {
        running.close(() => done());
        running.closeAllConnections();
      });
    },
  };
}

async function readRequest(request: IncomingMessage): Promise<BridgeRequest> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > maxRequestBytes) throw new Error('请求内容过大');
    pieces.push(piece);
  }
  const value: unknown = JSON.parse(Buffer.concat(pieces).toString('utf8') || '{}');
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as BridgeRequest) : {};
}
