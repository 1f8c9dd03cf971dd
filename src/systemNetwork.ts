import { writeFileSync } from 'node:fs';
import * as http from 'node:http';
import * as https from 'node:https';
import { connect as connectDirectly, type Socket } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import * as tls from 'node:tls';
import { app, session } from 'electron';
import { download } from './download';

const isLocal = (host: string) => /^(localhost|.+\.localhost|127(\.\d+){3}|\[?::1\]?)$/i.test(host);

/**
 * Sends the main process's requests over the runtime's network, which knows the system's proxy and certificates. Node's own `fetch` knows
 * neither, and stays in use for addresses of this computer.
 */
export function installSystemNetwork() {
  const direct = globalThis.fetch;
  globalThis.fetch = async (input, init) => {
    const { protocol, hostname } = new URL(input instanceof Request ? input.url : input);
    if (!/^https?:$/.test(protocol) || isLocal(hostname) || !app.isReady()) return direct(input, init);
    const request = new Request(input, init);
    const { url, method, redirect, signal } = request;
    const headers = Object.fromEntries(request.headers);
    const body = request.body ? new Uint8Array(await request.arrayBuffer()) : undefined;
    try {
      return await download(url, { method, headers, redirect, signal, body, credentials: 'omit' }); // the cookies belong to the pages
    } catch (error) {
      if (signal.aborted) throw signal.reason;
      throw new TypeError('fetch failed', { cause: error }); // as `fetch` reports a lost connection
    }
  };
}

/** The proxy that the system has set for an address; undefined for a direct connection. */
async function proxyFor(address: string): Promise<URL | undefined> {
  const rules = await session.defaultSession.resolveProxy(address);
  const [kind, place] = rules.split(';')[0].trim().split(/\s+/);
  const scheme = { PROXY: 'http', HTTPS: 'https' }[kind.toUpperCase()];
  return scheme && place ? new URL(`${scheme}://${place}`) : undefined;
}

/** Newer versions of Node.js can read the system's certificates. */
const certificates = () => {
  const { getCACertificates: read } = tls as { getCACertificates?(store: 'default' | 'system'): string[] };
  return read && [...new Set([...read('default'), ...read('system')])];
};

function openTunnel(proxy: URL, place: string, timeout?: number): Promise<Socket> {
  return new Promise((done, fail) => {
    const { request } = proxy.protocol === 'https:' ? https : http;
    const { hostname: host, port } = proxy;
    const asked = request({ host, port, method: 'CONNECT', path: place, headers: { host: place }, agent: false, timeout })
      .once('connect', ({ statusCode }, socket: Socket) => {
        if (statusCode === 200) return done(socket.setTimeout(0));
        socket.destroy();
        fail(new Error(`代理服务器拒绝了连接（${statusCode}）`));
      })
      .once('timeout', () => asked.destroy(new Error('代理服务器没有响应')))
      .once('error', fail);
    asked.end();
  });
}

/** Opens the connections of a WebSocket client through the system's proxy, and checks them with the system's certificates. */
export class SystemAgent extends http.Agent {
  readonly #isSecure: boolean;

  constructor(address: string) {
    super();
    this.#isSecure = /^wss:/i.test(address);
    Object.assign(this, this.#isSecure && { protocol: 'https:', defaultPort: 443 });
  }

  async #open(host: string, port: number, timeout?: number): Promise<Socket> {
    const proxy = isLocal(host) ? undefined : await proxyFor(`${this.#isSecure ? 'https' : 'http'}://${host}:${port}`);
    if (!isLocal(host)) shareProxy(proxy);
    const socket = proxy ? await openTunnel(proxy, `${host}:${port}`, timeout) : connectDirectly({ host, port });
    return this.#isSecure ? tls.connect({ socket, servername: host, ca: certificates() }) : socket;
  }

  override createConnection({ host, port, timeout }: http.ClientRequestArgs, done?: (error: Error | null, socket: Duplex) => void) {
    this.#open(String(host), Number(port), timeout).then(
      socket => done?.(null, socket),
      error => done?.(error, undefined as never),
    );
    return undefined;
  }
}

const variables = ['HTTP_PROXY', 'HTTPS_PROXY', 'http_proxy', 'https_proxy'];
const hasOwnProxy = variables.some(name => process.env[name]);

/** The engine and other child programs read proxy and certificates from their environment. What the user has set there is kept. */
function shareProxy(proxy: URL | undefined) {
  if (hasOwnProxy) return;
  if (!proxy) {
    for (const name of variables) delete process.env[name];
    return;
  }
  for (const name of variables) process.env[name] = proxy.origin;
  process.env.NO_PROXY = process.env.no_proxy = 'localhost,127.0.0.1,::1';
  process.env.NODE_USE_ENV_PROXY = '1';
  const known = certificates();
  if (!known || process.env.SSL_CERT_FILE) return;
  const file = join(app.getPath('userData'), 'system-certificates.pem');
  writeFileSync(file, known.join('\n'));
  process.env.SSL_CERT_FILE = process.env.NODE_EXTRA_CA_CERTS = file;
}
