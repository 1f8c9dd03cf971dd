/*
 * Runs a web server on the local machine, logs what is asked and answers from a table or a
 * function. Each answer is brought into one shape, with defaults for what it leaves out, and sent
 * at once or after its delay.
 */
import { createServer, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';

export type Answer = string | { body?: string | Buffer; status?: number; headers?: OutgoingHttpHeaders; delayMs?: number };

export interface Site {
  origin: string;
  /** Method and path of every request, except those for icons. */
  requests: string[];
  close(): Promise<void>;
}

/** A small web server for a test. Takes the response for each path, or a function that produces it. */
export async function startSite(
  pages: Record<string, Answer> | ((request: IncomingMessage) => Answer | undefined | Promise<Answer | undefined>),
): Promise<Site> {
  const requests: string[] = [];
  const server = createServer(async (request, response) => {
    const path = request.url ?? '/';
    // Logged with its query and before the answer is ready: `/a?b=1` is noted in full but looked
    // up as `/a`.
    if (path !== '/favicon.ico') requests.push(`${request.method} ${path}`);
    const answer = typeof pages === 'function' ? await pages(request) : pages[path.split('?')[0]];
    // No answer at all becomes an empty 404; an object without a status becomes a 200.
    const {
      body = '',
      status = answer === undefined ? 404 : 200,
      headers = {},
      delayMs = 0,
    } = typeof answer === 'string' ? { body: answer } : (answer ?? {});
    const respond = () => response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', ...headers }).end(body);
    if (delayMs > 0) setTimeout(respond, delayMs);
    else respond();
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    close: () =>
      new Promise(done => {
        // `close` waits for open connections, and browsers keep theirs alive, so these have to be
        // ended as well.
        server.close(() => done());
        server.closeAllConnections();
      }),
  };
}
