import { Readable } from 'node:stream';
import { net, type Session } from 'electron';

interface Options {
  /** The session whose cookies and proxy are used; defaults to the default session. */
  session?: Session;
  credentials?: 'include' | 'omit' | 'same-origin';
  method?: string;
  headers?: Record<string, string>;
  redirect?: 'follow' | 'error' | 'manual';
  signal?: AbortSignal | null;
  body?: Uint8Array;
}

/**
 * Requests a web address over the runtime's network, with the system's proxy and certificates. `net.fetch` can't be used for this: it never
 * settles if a response header is not ASCII, as a Chinese file name in `Content-Disposition` often is.
 */
export function download(url: string, { signal, body: sent, credentials = 'include', ...options }: Options = {}): Promise<Response> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const request = net.request({ url, credentials, ...options });
    let body: Readable | undefined;
    const fail = (error: Error) => {
      reject(error);
      body?.destroy(error);
    };
    signal?.addEventListener('abort', () => {
      fail(signal.reason);
      request.abort();
    });
    request.on('error', fail);
    request.on('redirect', (status, _method, location) => {
      if (options.redirect === 'manual') resolve(new Response(null, { status, headers: { location } }));
    });
    request.on('response', message => {
      body = message as unknown as Readable; // the message is a stream, although its type doesn't say so
      body.on('error', () => {}); // the reader of the body gets the error
      body.once('close', () => request.abort());
      try {
        resolve(toResponse(message.statusCode, message.headers, body));
      } catch (error) {
        fail(error as Error);
      }
    });
    request.end(sent && Buffer.from(sent));
  });
}

function toResponse(status: number, received: Record<string, string | string[]>, body: Readable): Response {
  const headers = new Headers();
  for (const [name, values] of Object.entries(received))
    for (const value of [values].flat()) headers.append(name, value.replace(/[^ -~]/g, ''));
  const stream = [204, 205, 304].includes(status) ? null : (Readable.toWeb(body) as ReadableStream);
  return new Response(stream, { status, headers });
}
