import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import { areas } from './areas';
import { type Area, type Call, type Handler, Records, Refusal, Reply, type ServerKit } from './kit';

interface Route {
  method: string;
  pattern: RegExp;
  names: string[];
  handler: Handler;
}

const bodyLimit = 512 * 1024 * 1024;

/** Starts the development server on 127.0.0.1; port 0 takes a free one. */
export async function startServer({ data, port = 5555, areas: chosen = areas }: { data: string; port?: number; areas?: Area[] }) {
  const routes: Route[] = [];
  const sockets = new Map<string, Parameters<ServerKit['socket']>[1]>();
  const sections: { title: string; html: () => string }[] = [];
  const disposers: (() => void)[] = [];
  const records = new Records(join(data, 'server.json'));
  let origin = '';

  const kit: ServerKit = {
    on(route, handler) {
      const [method, path] = route.split(' ');
      const names: string[] = [];
      const source = path.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replace(/:(\w+)/g, (_, name) => {
        names.push(name);
        return '([^/]+)';
      });
      routes.push({ method, pattern: new RegExp(`^${source}$`), names, handler });
    },
    socket: (path, accept) => void sockets.set(path, accept),
    records,
    operator: { section: (title, html) => void sections.push({ title, html }) },
    onClose: dispose => void disposers.push(dispose),
    origin: () => origin,
  };
  for (const area of chosen) area(kit);
  kit.on('GET /operator', () => new Reply(operatorPage(sections), { headers: { 'content-type': 'text/html; charset=utf-8' } }));

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', 'http://server');
    allowOrigin(request, response);
    if (request.method === 'OPTIONS') return void response.writeHead(204).end();
    const requestId = randomUUID();
    const gone = new AbortController();
    response.on('close', () => gone.abort());
    try {
      const found = findRoute(routes, request.method === 'HEAD' ? 'GET' : (request.method ?? 'GET'), url.pathname);
      if (!found) throw new Refusal(501, `没有这个接口：${request.method} ${url.pathname}`, 'NO_ROUTE');
      const raw = await readBody(request);
      const call: Call = { ...describe(request, url), params: found.params, raw, signal: gone.signal, ...(await parseBody(request, raw)) };
      await write(response, await found.route.handler(call));
    } catch (error) {
      const refusal = error instanceof Refusal ? error : new Refusal(500, error instanceof Error ? error.message : String(error));
      if (!(error instanceof Refusal)) console.error(`${request.method} ${url.pathname}`, error);
      if (response.headersSent) return void response.destroy();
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
    socketServer.handleUpgrade(request, socket, head, client => {
      try {
        accept(client, { ...describe(request, url), params: {}, signal: new AbortController().signal });
      } catch (error) {
        client.close(
          error instanceof Refusal && error.status === 401 ? 4001 : 1011,
          error instanceof Error ? error.message.slice(0, 40) : '',
        );
      }
    });
  });
  await new Promise<void>((done, fail) => server.once('error', fail).listen(port, '127.0.0.1', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    origin,
    kit,
    async close() {
      for (const dispose of disposers) dispose();
      for (const client of socketServer.clients) client.terminate();
      server.closeAllConnections();
      await new Promise(done => server.close(done));
      records.flush();
    },
  };
}

function findRoute(routes: Route[], method: string, path: string) {
  for (const route of routes) {
    const match = route.method === method && route.pattern.exec(path);
    if (match) return { route, params: Object.fromEntries(route.names.map((name, index) => [name, decodeURIComponent(match[index + 1])])) };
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
    if (size > bodyLimit) throw new Refusal(413, '内容过大');
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

async function parseBody(request: IncomingMessage, raw: Buffer): Promise<Pick<Call, 'body' | 'form'>> {
  const type = request.headers['content-type'] ?? '';
  if (type.startsWith('multipart/form-data'))
    return { body: undefined, form: await new Response(new Uint8Array(raw), { headers: { 'content-type': type } }).formData() };
  if (type.startsWith('application/x-www-form-urlencoded')) return { body: Object.fromEntries(new URLSearchParams(raw.toString())) };
  if (raw.length === 0) return { body: undefined };
  if (!type.includes('json')) return { body: undefined };
  try {
    return { body: JSON.parse(raw.toString()) };
  } catch {
    throw new Refusal(400, '请求内容不是有效的 JSON');
  }
}

async function write(response: ServerResponse, value: unknown) {
  if (!(value instanceof Reply))
    return void response.writeHead(200, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value ?? {}));
  response.writeHead(value.options.status ?? 200, value.options.headers);
  if (typeof value.body === 'string' || Buffer.isBuffer(value.body)) return void response.end(value.body);
  for await (const piece of value.body) {
    if (response.destroyed) break;
    response.write(piece);
  }
  response.end();
}

function allowOrigin(request: IncomingMessage, response: ServerResponse) {
  if (!request.headers.origin) return;
  response.setHeader('access-control-allow-origin', request.headers.origin);
  response.setHeader('access-control-allow-methods', 'GET, POST, PUT, PATCH, DELETE, OPTIONS');
  response.setHeader('access-control-allow-headers', request.headers['access-control-request-headers'] ?? '*');
  response.setHeader('access-control-max-age', '600');
}

function operatorPage(sections: { title: string; html: () => string }[]) {
  const body = sections.map(({ title, html }) => `<section><h2>${title}</h2>${html()}</section>`).join('');
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>开发服务器</title>
<style>body{font:15px/1.6 system-ui,"Noto Sans CJK SC";max-width:980px;margin:32px auto;padding:0 16px;color:#2b2320}section{border-top:1px solid #e6ddd6;padding:8px 0 20px}
input,textarea,select,button{font:inherit;padding:6px 10px}textarea{width:100%;min-height:90px}pre{background:#f7f2ee;padding:12px;overflow:auto;max-height:420px}</style>
<h1>开发服务器</h1>${body || '<p>还没有可以操作的内容。</p>'}</html>`;
}
