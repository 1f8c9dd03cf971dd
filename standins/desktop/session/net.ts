import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Session } from './session';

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

/** `fetch` with a session's cookies and name of browser; files are answered too. */
export async function fetchIn(session: Session, input: string | Request, init: RequestInit = {}): Promise<Response> {
  const request = new Request(input, init);
  const url = new URL(request.url);
  if (url.protocol === 'file:') {
    const path = fileURLToPath(url);
    return new Response(await readFile(path), {
      headers: { 'content-type': contentTypes[extname(path).toLowerCase()] ?? 'application/octet-stream' },
    });
  }
  if (request.credentials !== 'omit' && !request.headers.has('cookie')) {
    const cookies = await session.cookies.header(url);
    if (cookies) request.headers.set('cookie', cookies);
  }
  return fetch(request);
}
