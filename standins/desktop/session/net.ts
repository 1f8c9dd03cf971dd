/*
 * Sends requests on behalf of a session, either as a promise through `fetchIn` or as an event
 * emitter through `ClientRequest`. Both pass through `fetchWithCookies`, which adds the session's
 * cookies before calling the global `fetch`. They differ in how they treat header bytes outside
 * ASCII: the first leaves its promise pending, the second decodes them.
 */
import { EventEmitter } from 'node:events';
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { fileURLToPath } from 'node:url';
import type { ClientRequestConstructorOptions } from 'electron';
import type { Session } from './session';

/**
 * Keys are lower-case extensions with their dot, so a lookup must lower the extension first.
 */
export const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.txt': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.pdf': 'application/pdf',
  '.mp4': 'video/mp4',
  '.mp3': 'audio/mpeg',
};

/** `fetch` with a session's cookies; also supports files. Like Electron's, it never settles if a header is not ASCII. */
export async function fetchIn(session: Session, input: string | Request, init: RequestInit = {}): Promise<Response> {
  const request = new Request(input, init);
  const url = new URL(request.url);
  if (url.protocol === 'file:') {
    const path = fileURLToPath(url);
    return new Response(await readFile(path), {
      headers: { 'content-type': contentTypes[extname(path).toLowerCase()] ?? 'application/octet-stream' },
    });
  }
  const response = await fetchWithCookies(session, request);
  // `fetch` gives header values with one character per byte, so this range finds any byte outside
  // ASCII. The promise below can then end only by rejection, when the request is aborted.
  if (![...response.headers.values()].some(value => /[\x80-\xff]/.test(value))) return response;
  return new Promise((_never, fail) => request.signal.addEventListener('abort', () => fail(request.signal.reason)));
}

/**
 * A `cookie` header set by the caller wins over the session's cookies, and `omit` sends none of
 * the session's.
 */
async function fetchWithCookies(session: Session, request: Request): Promise<Response> {
  if (request.credentials !== 'omit' && !request.headers.has('cookie')) {
    const cookies = await session.cookies.header(new URL(request.url));
    if (cookies) request.headers.set('cookie', cookies);
  }
  return fetch(request);
}

/** A request of `net.request`. Its response is a stream, and its headers are read as UTF-8. */
export class ClientRequest extends EventEmitter {
  readonly #abort = new AbortController();
  readonly #init: RequestInit;
  readonly #url: string;

  constructor(
    private readonly session: Session,
    { url = '', credentials = 'omit', method, headers, redirect }: ClientRequestConstructorOptions,
  ) {
    super();
    // A missing address is an empty string here and throws as well.
    if (!/^https?:/i.test(url)) throw new Error('ClientRequest only supports http: and https: protocols');
    this.#url = url;
    this.#init = { credentials, method, headers: headers as Record<string, string>, redirect, signal: this.#abort.signal };
  }

  end(body?: Buffer) {
    const request = new Request(this.#url, { ...this.#init, body: body && new Uint8Array(body) });
    // The failure handler is the second argument of `then`, so an exception in a `response`
    // listener isn't emitted as a network error. After `abort` the failure is swallowed.
    fetchWithCookies(this.session, request).then(
      ({ body, status, headers }) => {
        // A response without a body, such as a 204, still gives listeners a stream that ends.
        const stream = body ? Readable.fromWeb(body as ReadableStream) : Readable.from([]);
        // For example, `é` in UTF-8 is the bytes C3 A9, which arrive as two characters; turning
        // them back into bytes and decoding those restores it.
        const decoded = Array.from(headers, ([name, value]) => [name, Buffer.from(value, 'latin1').toString()]);
        this.emit('response', Object.assign(stream, { statusCode: status, headers: Object.fromEntries(decoded) }));
      },
      () => this.#abort.signal.aborted || this.emit('error', new Error('net::ERR_FAILED')),
    );
    return this;
  }
  abort() {
    this.#abort.abort();
  }
}
