import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { open, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFileWhenComplete } from '../../replaceFile';
import { TimeoutError, withTimeout } from '../../withTimeout';
import type { Log } from '../log';

export const cacheScheme = 'qiwu-cache';

interface Options {
  userDataDir: string;
  log: Log;
  fetch(url: string): Promise<Response>;
  limits?: Limits;
}

interface Limits {
  maxBytes: number;
  /** How long a server may send nothing. */
  stalledMs: number;
}
class TooLarge extends Error {}

/** Keeps the remote pictures and files of conversations on disk, one file for each address, until they are cleared. */
export function createImageCache({ userDataDir, log, fetch, limits = { maxBytes: 200 * 1024 * 1024, stalledMs: 60_000 } }: Options) {
  const { stalledMs } = limits;
  const folder = join(userDataDir, 'image-cache');
  const downloads = new Map<string, Promise<boolean>>();
  /** Addresses that sent too much or nothing more; they aren't requested again until the next start. */
  const refused = new Set<string>();
  const writeLog = (level: string, message: string) => log(level, `[image-cache] ${message}`);
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    writeLog('error', `初始化目录失败：${(error as Error).message}`);
  }

  async function fetchInto(url: string) {
    try {
      const response = await withTimeout(fetch(url), stalledMs, { sentence: '没有响应' });
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      await replaceFileWhenComplete(join(folder, fileNameOf(url)), part => writeBody(response, part, limits));
      return true;
    } catch (error) {
      if (error instanceof TimeoutError || error instanceof TooLarge) refused.add(url);
      // Omit the query: in a signed link it grants access to the file.
      const shown = url.replace(/[?#].*$/s, '');
      writeLog('info', `下载失败：${String((error as Error).message).replaceAll(url, shown)} ${shown}`);
      return false;
    } finally {
      downloads.delete(url);
    }
  }
  function download(url: string) {
    const running = downloads.get(url) ?? fetchInto(url);
    downloads.set(url, running);
    return running;
  }
  const entries = () => readdirSync(folder).map(name => join(folder, name));

  return {
    /** Maps each address to its cached copy, or to itself while the copy is downloaded for next time. */
    resolveMany(urls: unknown): Record<string, string> {
      const shown = new Map<string, string>();
      for (const url of Array.isArray(urls) ? urls : []) {
        if (typeof url !== 'string' || !url) continue;
        const cacheable = /^https?:\/\//i.test(url);
        const isStored = cacheable && existsSync(join(folder, fileNameOf(url)));
        shown.set(url, isStored ? `${cacheScheme}://c/${fileNameOf(url)}` : url);
        if (cacheable && !isStored && !refused.has(url)) void download(url);
      }
      return Object.fromEntries(shown);
    },

    /** Serves a page's request for a cached copy. */
    async serve({ url }: Pick<Request, 'url'>): Promise<Response> {
      const name = new URL(url).pathname.replace(/^\/+/, '');
      if (!/^[0-9a-f]{40}$/.test(name)) return new Response('bad request', { status: 400 });
      try {
        const body = await readFile(join(folder, name));
        return new Response(body, {
          headers: { 'Content-Type': typeOf(body), 'X-Content-Type-Options': 'nosniff', 'Access-Control-Allow-Origin': '*' },
        });
      } catch {
        return new Response('not found', { status: 404 });
      }
    },

    size() {
      const total = { count: 0, bytes: 0 };
      try {
        for (const path of entries()) addFile(total, path);
      } catch {
        // an unreadable folder counts as empty
      }
      return total;
    },

    /** Deletes the copies and returns their count and size. */
    clear() {
      const total = { count: 0, bytes: 0 };
      try {
        for (const path of entries()) addFile(total, path, () => rmSync(path));
      } catch (error) {
        writeLog('error', `清除失败：${(error as Error).message}`);
      }
      return total;
    },
  };
}

/** Writes a response to a file piece by piece, so that a large or endless one doesn't fill the memory. */
async function writeBody({ body }: Response, path: string, { maxBytes, stalledMs }: Limits) {
  const reader = body?.getReader();
  const file = await open(path, 'w');
  try {
    let size = 0;
    for (;;) {
      const piece = reader && (await withTimeout(reader.read(), stalledMs, { sentence: '传输中断' }));
      if (!piece || piece.done) break;
      size += piece.value.length;
      if (size > maxBytes) throw new TooLarge('文件过大');
      await file.write(piece.value);
    }
    if (size === 0) throw new Error('空响应');
  } finally {
    reader?.cancel().catch(() => {}); // the connection may be lost already
    await file.close();
  }
}

const fileNameOf = (url: string) => createHash('sha1').update(url).digest('hex');

/** Counts a file after `use` has processed it; skips it if it can't be read or `use` fails. */
export function addFile(total: { count: number; bytes: number }, path: string, use = () => {}) {
  try {
    const { size } = statSync(path);
    use();
    total.count += 1;
    total.bytes += size;
  } catch {
    // the file was removed meanwhile, or can't be removed
  }
}

const signatures: [type: string, ...marks: [at: number, bytes: string][]][] = [
  ['image/png', [0, '\x89P']],
  ['image/jpeg', [0, '\xff\xd8']],
  ['image/gif', [0, 'GI']],
  ['image/webp', [0, 'RI'], [8, 'WE']],
  ['application/pdf', [0, '%PDF']],
  ['video/mp4', [4, 'ftyp']],
  ['video/webm', [0, '\x1a\x45\xdf\xa3']],
  ['application/zip', [0, 'PK']],
];
/** Pages recognise other pictures by their content, but an SVG picture only by its type. */
const svg = /^(\uFEFF?\s*)(<\?xml[^>]*>\s*|<!--.*?-->\s*|<!doctype[^>[]*(\[.*?\])?[^>]*>\s*)*<svg[\s>]/is;

function typeOf(body: Buffer): string {
  if (svg.test(body.toString('utf8', 0, 4096))) return 'image/svg+xml';
  const start = body.toString('latin1', 0, 12);
  const known = start.length === 12 && signatures.find(([, ...marks]) => marks.every(([at, bytes]) => start.startsWith(bytes, at)));
  return known ? known[0] : 'application/octet-stream';
}
