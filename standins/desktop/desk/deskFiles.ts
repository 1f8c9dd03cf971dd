import { randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream, mkdirSync } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { app } from '../app/app';
import { contentTypes } from '../session/net';
import type { Opened } from '../system/shell';

/**
 * Transfers files between the application and the user's browser: files that the application opens with the system can be viewed there, and
 * files dropped into a window are uploaded. Only opened files are accessible.
 */
export function createDeskFiles() {
  const opened = new Map<string, string>();

  return {
    /** The address, below the desktop's, of a file or folder that the application has opened. */
    linkTo({ kind, target }: Opened): string | undefined {
      if (kind === 'address') return undefined;
      const key = randomBytes(8).toString('hex');
      const root = kind === 'folder' ? dirname(target) : target;
      opened.set(key, root);
      return `open/${key}/${kind === 'folder' ? `#${encodeURIComponent(basename(target))}` : ''}`;
    },

    async show(key: string, inside: string, response: ServerResponse) {
      const root = opened.get(key);
      const path = root && (await realpath(join(root, inside)).catch(() => undefined));
      const outside = !root || !path || relative(await realpath(root), path).split(sep)[0] === '..';
      if (outside) return response.writeHead(404).end();
      if ((await stat(path)).isDirectory())
        return response.setHeader('content-type', 'text/html; charset=utf-8').end(await listing(path, inside));
      // never serve it as a page: it would share the desktop's origin
      const type = contentTypes[extname(path).toLowerCase()] ?? 'application/octet-stream';
      response.setHeader('content-type', /html|svg|javascript/.test(type) ? 'text/plain; charset=utf-8' : type);
      createReadStream(path)
        .on('error', () => response.destroy())
        .pipe(response);
    },

    /** Stores a file uploaded by the user and responds with its path. */
    async take(name: string, request: IncomingMessage, response: ServerResponse) {
      const folder = join(app.getPath('userData'), 'dropped', randomBytes(4).toString('hex'));
      mkdirSync(folder, { recursive: true });
      const path = join(folder, basename(name) || 'file');
      await pipeline(request, createWriteStream(path));
      response.end(path);
    },
  };
}

const asHtml = (text: string) => text.replace(/[&<>"']/g, letter => `&#${letter.charCodeAt(0)};`);

async function listing(path: string, inside: string): Promise<string> {
  const entries = await readdir(path, { withFileTypes: true });
  entries.sort((one, other) => Number(other.isDirectory()) - Number(one.isDirectory()) || one.name.localeCompare(other.name, 'zh-CN'));
  const rows = entries.map(entry => {
    const end = entry.isDirectory() ? '/' : '';
    return `<li id="${asHtml(encodeURIComponent(entry.name))}"><a href="${asHtml(encodeURIComponent(entry.name) + end)}">${asHtml(entry.name + end)}</a>`;
  });
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${asHtml(basename(path))}</title>
<style>body { font: 14px/1.9 system-ui, sans-serif; margin: 32px; } ul { padding: 0; list-style: none; } li:target { background: #dbe6fd; }</style>
<h3>${asHtml(path)}</h3><ul>${inside ? '<li><a href="../">↑ 上一级</a>' : ''}${rows.join('')}</ul>`;
}
