import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isSameSecret } from './isSameSecret';

/** How long a stop lets running answers end. */
const stopMs = 500;

/**
 * An HTTP service on the loopback address, for the programs that the application starts. Each of them is admitted with a token of its own,
 * which stands for a caller: whatever `serve` must know of it. When `serve` rejects, the connection is closed without an answer.
 */
export function createLoopbackService<Caller>(serve: (request: IncomingMessage, response: ServerResponse) => Promise<unknown>) {
  let server: Server | undefined;
  let starting: Promise<string> | undefined;
  let origin = '';
  const callers = new Map<string, Caller>();

  async function listen() {
    const own = createServer((request, response) => void serve(request, response).catch(() => response.destroy()));
    own.requestTimeout = 0; // an answer may wait for the user
    await new Promise<void>((done, fail) => own.once('error', fail).listen(0, '127.0.0.1', done));
    server = own.unref();
    origin = `http://127.0.0.1:${(own.address() as AddressInfo).port}`;
    return origin;
  }

  return {
    /** Resolves to the service's origin once it is listening; repeated calls return the same one. */
    start(): Promise<string> {
      starting ??= listen().catch(error => {
        starting = undefined;
        throw error;
      });
      return starting;
    },
    /** Empty while the service isn't running. */
    origin: () => origin,
    /** The token is valid until `end` is called. */
    admit(caller: Caller) {
      const token = randomBytes(32).toString('hex');
      callers.set(token, caller);
      return { token, end: () => void callers.delete(token) };
    },
    /** Undefined if the token isn't valid. */
    callerWith(given: string | null | undefined): Caller | undefined {
      return [...callers].find(([token]) => isSameSecret(given ?? '', token))?.[1];
    },
    async stop() {
      await starting?.catch(() => {}); // the caller of `start` gets that error
      const running = server;
      [server, starting, origin] = [undefined, undefined, ''];
      callers.clear();
      if (!running) return;
      const cut = setTimeout(() => running.closeAllConnections(), stopMs);
      await new Promise<void>(done => {
        running.close(() => done());
        running.closeIdleConnections();
      });
      clearTimeout(cut);
    },
  };
}

export const bearerToken = ({ headers }: IncomingMessage) => /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1];

/** Rejects if the body is longer than allowed. */
export async function readBody(request: IncomingMessage, maxBytes: number): Promise<string> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > maxBytes) throw new Error('请求内容过大');
    pieces.push(piece);
  }
  return Buffer.concat(pieces).toString('utf8');
}

/** Sends a JSON response, unless one was already sent or the client has disconnected. */
export function reply(response: ServerResponse, status: number, value: unknown) {
  if (response.writableEnded || response.destroyed) return;
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value ?? {}));
}
