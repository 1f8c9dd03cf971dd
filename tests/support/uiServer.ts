import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Connect, Plugin } from 'vite';

// The test script builds this file beforehand.
const program = join(import.meta.dirname, '../../build/standins/server.js');

/** The response that a test requests by passing this record as JSON in `?answer=`. */
interface ScriptedAnswer {
  status?: number;
  /** A string is sent as it is, anything else as JSON. */
  body?: unknown;
  headers?: Record<string, string>;
  delayMs?: number;
}

/**
 * Gives each page test file its own development server at the page's origin, as the built UI has. A request with `answer` in its query gets
 * that response instead, so that failures can be tested.
 */
export function uiServer(): Plugin {
  const servers = new Map<string, ReturnType<typeof startProgram> | 'ended'>();
  const end = (owner: string) => {
    const server = servers.get(owner);
    if (server !== 'ended') server?.end();
    servers.set(owner, 'ended');
  };
  return {
    name: 'ui-server',
    closeBundle: () => [...servers.keys()].forEach(end),
    configureServer({ middlewares }) {
      middlewares.use(async (incoming, outgoing, next) => {
        const url = new URL(incoming.url ?? '/', 'http://page');
        const script = url.searchParams.get('answer');
        if (script) return answerAsTold(JSON.parse(script), outgoing);
        if (!/^\/(api|files|uploads|operator)\b/.test(url.pathname)) return next();
        const [, owner = ''] = /test-server=([\w-]+)/.exec(incoming.headers.cookie ?? '') ?? [];
        if (url.pathname === '/api/test-server') end(owner);
        const running = servers.get(owner) ?? startProgram();
        if (running === 'ended') return void outgoing.writeHead(410).end();
        servers.set(owner, running);
        const origin = await running.origin;
        const headers = { ...incoming.headers, host: new URL(origin).host };
        const forwarded = request(origin + incoming.url, { method: incoming.method, headers }, answer => {
          outgoing.writeHead(answer.statusCode ?? 502, answer.headers);
          answer.on('error', () => outgoing.destroy()).pipe(outgoing);
        });
        forwarded.on('error', () => (outgoing.headersSent ? outgoing.destroy() : outgoing.writeHead(502).end()));
        outgoing.on('close', () => forwarded.destroy()); // the page may abandon a stream
        incoming.pipe(forwarded);
      });
    },
  };
}

/** The server also exits by itself when this process exits. */
function startProgram() {
  const data = mkdtempSync(join(tmpdir(), 'ui-server-'));
  const server = spawn(process.execPath, [program, '--port', '0', '--data', data, '--while-stdin'], { stdio: ['pipe', 'pipe', 'inherit'] });
  return {
    origin: once(server.stdout, 'data').then(([text]) => String(text).split('\n')[0]),
    end() {
      server.once('exit', () => rmSync(data, { recursive: true, force: true })).kill('SIGKILL');
    },
  };
}

function answerAsTold(
  { status = 200, body = '', headers, delayMs = 0 }: ScriptedAnswer,
  outgoing: Parameters<Connect.NextHandleFunction>[1],
) {
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  const type = typeof body === 'string' ? 'text/html' : 'application/json';
  setTimeout(
    () => outgoing.writeHead(status, { 'content-type': type, 'content-length': Buffer.byteLength(text), ...headers }).end(text),
    delayMs,
  );
}
