/*
 * Runs HTTP and WebSocket traffic on one local port and gives the areas a kit for registering
 * their routes. Areas register before the server listens. A request passes the origin check, route
 * lookup, body parsing and the repeat wrapper before its handler runs, and one writer sends the
 * result; an error thrown on the way becomes a JSON refusal. Where no route matches, a GET may get
 * a UI file, and otherwise the reply is 501. Routes, sockets and clean-up functions belong to one
 * start call, so two servers in a process don't mix them.
 */
import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { WebSocketServer } from 'ws';
import { allOperations } from '../../common/api/operations';
import * as areas from './areas';
import { findUiFile } from './builtUi';
import { type Area, type Call, type Handler, Refusal, Reply, type ServerKit } from './kit';
import { createOperatorPage } from './operatorPage';
import { Records } from './records';
import { createRepeats } from './repeats';

interface Route {
  method: string;
  path: string;
  pattern: RegExp;
  names: string[];
  handler: Handler;
}

export interface ServerOptions {
  /** The folder of records and stored files. */
  data: string;
  /** 0 picks a free port. */
  port?: number;
  areas?: Area[];
  /** The folder of the built product UI, served at `/`. */
  ui?: string;
}

const bodyLimit = 512 * 1024 * 1024;

/** Starts the development server on 127.0.0.1. */
export async function startServer({ data, port = 5555, areas: chosen = Object.values(areas), ui }: ServerOptions) {
  const routes: Route[] = [];
  const sockets = new Map<string, Parameters<ServerKit['socket']>[1]>();
  const disposers: (() => void)[] = [];
  const records = new Records(data);
  const once = createRepeats(records);
  let origin = '';
  let closed = false;

  const on: ServerKit['on'] = (route, handler) => {
    const [method, path] = route.split(' ');
    const names: string[] = [];
    // `:` and `*` are left out of the escaping because they mark parameters: `/x/:id` becomes
    // `^/x/([^/]+)$` with the name `id`. A `*name` also matches a single segment only.
    const source = path.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replace(/[:*](\w+)/g, (_, name) => {
      names.push(name);
      return '([^/]+)';
    });
    routes.push({ method, path, pattern: new RegExp(`^${source}$`), names, handler });
    // Lookup takes the first match, so the order must hold after each registration. The sort is
    // stable: of two routes with equally many parameters, the one registered first wins.
    routes.sort((one, other) => one.names.length - other.names.length); // `/x/mine` before `/x/:id`
  };
  const kit: ServerKit = {
    on,
    serve(table, handlers) {
      for (const [name, handler] of Object.entries(handlers))
        on(table[name].route, call => {
          call.body ??= {}; // a request without a body is checked like one whose fields are all missing
          // Reversing makes the first value win, as `fromEntries` keeps the last one: `?a=1&a=2`
          // gives `a` the value `1`.
          const answer = (handler as Handler)(Object.assign(call, { filters: Object.fromEntries([...call.query].reverse()) }));
          return table[name].kind === 'events' ? eventStream(answer as AsyncIterable<unknown>) : answer;
        });
    },
    socket: (path, accept) => void sockets.set(path, accept),
    records,
    operator: createOperatorPage(on),
    onClose: dispose => void disposers.push(dispose),
    // A function, because areas receive the kit before the port is known; the origin is filled in
    // only after listening.
    origin: () => origin,
  };
  for (const area of chosen) area(kit);

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', 'http://server');
    const requestId = String(request.headers['x-request-id'] || randomUUID());
    response.setHeader('x-request-id', requestId);
    const fromHere = allowOrigin(request, response);
    if (request.method === 'OPTIONS') return void response.writeHead(204).end();
    // The response also closes after a normal finish, so the signal aborts then too. Work that
    // outlives its answer must not depend on it.
    const gone = new AbortController();
    response.on('close', () => gone.abort());
    try {
      // Other web pages must not be able to trigger operator actions.
      if (url.pathname.startsWith('/operator') && !fromHere) throw new Refusal(403, '只能在本机的操作页上进行', 'FOREIGN_ORIGIN');
      // HEAD uses the GET routes, and Node leaves out the body. The handler still sees `HEAD` in
      // `call.method`.
      const method = request.method === 'HEAD' ? 'GET' : (request.method ?? 'GET');
      const found = findRoute(routes, method, url.pathname);
      // Routes go first, so a UI file can't hide an API path.
      const file = !found && method === 'GET' && ui && findUiFile(ui, url.pathname);
      if (file) return void (await write(response, file));
      if (!found) throw notImplemented(method, url.pathname);
      const raw = await readBody(request);
      const call: Call = { ...describe(request, url), params: found.params, raw, signal: gone.signal, ...(await parseBody(request, raw)) };
      const answer = await once(call, () => found.route.handler(call));
      records.settle();
      await write(response, answer);
    } catch (error) {
      if (gone.signal.aborted) return; // the client has disconnected
      const refusal = error instanceof Refusal ? error : new Refusal(500, error instanceof Error ? error.message : String(error));
      if (!(error instanceof Refusal)) console.error(`${request.method} ${url.pathname}`, error);
      // The status line is already out, so an error can't be reported any more. Cutting the
      // connection keeps the client from taking a partial body for a complete one.
      if (response.headersSent) return void response.destroy();
      // `extra` is spread last, so a key such as `code` in it would replace the standard field.
      const body = { error: refusal.message, code: refusal.code, requestId, ...refusal.extra };
      response.writeHead(refusal.status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(body));
    }
  }

  const server = createServer((request, response) => void answer(request, response));
  const socketServer = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    const url = new URL(request.url ?? '/', 'http://server');
    const accept = sockets.get(url.pathname);
    if (!accept) return void socket.end('HTTP/1.1 404 Not Found\r\n\r\n');
    // The handshake is complete before `accept` runs, so an error there can reach the client only
    // as a close code, not as an HTTP status.
    socketServer.handleUpgrade(request, socket, head, client => {
      try {
        accept(client, { ...describe(request, url), params: {}, signal: new AbortController().signal });
      } catch (error) {
        // A close reason may hold 123 bytes. Forty UTF-16 units take at most 120 bytes in UTF-8,
        // so Chinese messages fit as well.
        client.close(
          error instanceof Refusal && error.status === 401 ? 4001 : 1011,
          error instanceof Error ? error.message.slice(0, 40) : '',
        );
      }
    });
  });
  // The error listener turns a failed start, such as a port in use, into a rejection of
  // `startServer`.
  await new Promise<void>((done, fail) => server.once('error', fail).listen(port, '127.0.0.1', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    origin,
    kit,
    /** The client operations that no area implements yet, as `area.operation`. */
    missingOperations: () =>
      allOperations()
        .filter(({ route }) => !routes.some(known => `${known.method} ${known.path}` === route))
        .map(({ name }) => name),
    // Timers stop first. WebSockets are terminated separately because `closeAllConnections`
    // doesn't cover upgraded sockets. The flush comes last, once the server has closed. A second
    // call returns at once, without waiting for the first.
    async close() {
      if (closed) return;
      closed = true;
      for (const dispose of disposers) dispose();
      for (const client of socketServer.clients) client.terminate();
      server.closeAllConnections();
      await new Promise(done => server.close(done));
      records.flush();
    },
  };
}

function notImplemented(method: string, path: string): Refusal {
  // Of several matching operations the one with the fewest placeholders is named: `GET /x/mine`
  // counts 1 and `GET /x/:id` counts 2, so the literal path wins.
  const known = allOperations()
    .map(({ name, route }) => ({
      name,
      pattern: new RegExp(`^${route.replace(/[:*]\w+/g, '[^/]+')}$`),
      places: route.split(/[:*]/).length,
    }))
    .filter(({ pattern }) => pattern.test(`${method} ${path}`))
    .sort((one, other) => one.places - other.places)[0];
  if (!known) return new Refusal(501, `没有这个接口：${method} ${path}`, 'NO_ROUTE');
  return new Refusal(501, `开发服务器还不会 ${known.name}`, 'NOT_IMPLEMENTED', { operation: known.name });
}

function findRoute(routes: Route[], method: string, path: string) {
  for (const route of routes) {
    const match = route.method === method && route.pattern.exec(path);
    // Segments are decoded only after matching, so an encoded slash stays inside its parameter.
    // Group 0 is the whole match, hence the shift by one.
    if (match) return { route, params: Object.fromEntries(route.names.map((name, index) => [name, decode(match[index + 1])])) };
  }
}

function decode(piece: string): string {
  try {
    // Malformed escapes such as `%zz` make `decodeURIComponent` throw; without the catch they
    // would end as a 500.
    return decodeURIComponent(piece);
  } catch {
    throw new Refusal(400, '地址无法识别');
  }
}

function describe(request: IncomingMessage, url: URL) {
  const [, token = ''] = /^Bearer (.*)$/.exec(request.headers.authorization ?? '') ?? [];
  return { method: request.method ?? 'GET', path: url.pathname, query: url.searchParams, request, token };
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    // Checked before the piece is kept, so an oversized body is refused while it arrives. A body
    // of exactly the limit passes.
    if (size > bodyLimit) throw new Refusal(413, '内容过大');
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

async function parseBody(request: IncomingMessage, raw: Buffer): Promise<Pick<Call, 'body' | 'form'>> {
  const type = request.headers['content-type'] ?? '';
  // `Response` serves as the multipart parser here. It needs the original content type, which
  // carries the boundary.
  if (type.startsWith('multipart/form-data'))
    return { body: undefined, form: await new Response(new Uint8Array(raw), { headers: { 'content-type': type } }).formData() };
  // A repeated field keeps its last value, unlike the query filters.
  if (type.startsWith('application/x-www-form-urlencoded')) return { body: Object.fromEntries(new URLSearchParams(raw.toString())) };
  if (raw.length === 0) return { body: undefined };
  // Other content types are no error: the handler finds the bytes in `raw`.
  if (!type.includes('json')) return { body: undefined };
  try {
    return { body: JSON.parse(raw.toString()) };
  } catch {
    throw new Refusal(400, '请求内容不是有效的 JSON');
  }
}

async function write(response: ServerResponse, value: unknown) {
  if (!(value instanceof Reply)) {
    // A handler that returns nothing sends `{}`. The text becomes a buffer first because
    // `content-length` counts bytes, not characters.
    const text = Buffer.from(JSON.stringify(value ?? {}));
    response.writeHead(200, { 'content-type': 'application/json; charset=utf-8', 'content-length': text.length });
    return void response.end(text);
  }
  response.writeHead(value.options.status ?? 200, value.options.headers);
  if (typeof value.body === 'string' || Buffer.isBuffer(value.body)) return void response.end(value.body);
  // Leaving this loop early calls the iterator's `return`, which is what runs the `finally` block
  // of an event stream.
  for await (const piece of value.body) {
    if (response.destroyed) break;
    response.write(piece);
  }
  response.end();
}

/**
 * Sends each value as one server-sent event. A refusal before the first event is an ordinary error response. What is being made is finished
 * even if the client has gone; events without an end stop with the call's signal.
 */
async function eventStream(events: AsyncIterable<unknown>): Promise<Reply> {
  const source = events[Symbol.asyncIterator]();
  // Pulled before the reply exists, while an error can still choose the status.
  const first = await source.next();
  async function* lines() {
    try {
      for (let next = first; !next.done; next = await source.next()) yield `data: ${JSON.stringify(next.value)}\n\n`;
    } finally {
      // Reached at the normal end and when the writer stops early. Pulling the remaining values
      // without sending them lets the producer run to its end.
      while (!(await source.next()).done);
    }
  }
  return new Reply(lines(), { headers: { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-cache' } });
}

/** Allows cross-origin requests from local pages; returns false for any other origin. */
function allowOrigin(request: IncomingMessage, response: ServerResponse): boolean {
  const { origin } = request.headers;
  if (!origin) return true; // browsers send an origin with every state-changing request
  if (!/^https?:\/\/(127\.0\.0\.1|localhost)(:\d+)?$/.test(origin)) return false;
  response.setHeader('access-control-allow-origin', origin);
  // The allowed origin differs per request, so caches must keep the answers apart.
  response.setHeader('vary', 'origin');
  response.setHeader('access-control-allow-methods', 'GET, POST, PUT, PATCH, DELETE, OPTIONS');
  response.setHeader('access-control-allow-headers', request.headers['access-control-request-headers'] ?? '*');
  response.setHeader('access-control-expose-headers', 'x-request-id, content-length');
  response.setHeader('access-control-max-age', '600');
  return true;
}
