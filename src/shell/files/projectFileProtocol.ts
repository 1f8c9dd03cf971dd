import { existsSync, realpathSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import nodePath, { type PlatformPath } from 'node:path';
import { isWithin } from '../../insideFolder';

export const SCHEME = 'qiwu-project';
const maxBytes = 30 * 1024 * 1024;
const imageTypes: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
};

/** Path and file system functions; tests substitute those of another platform. */
interface LocalFiles {
  path: PlatformPath;
  realpath(path: string): string;
}
export const localFiles: LocalFiles = { path: nodePath, realpath: path => realpathSync(path) };

/** Accessing such a path makes Windows send the user's credentials to the named host. */
export const isNetworkPath = (path: string, { path: { sep } }: LocalFiles) => sep === '\\' && /^[\\/]{2}/.test(path);

/** The text, followed by its percent-decoded form if that differs. The literal form is first, for names that contain an escape. */
export function withDecoded(text: string): string[] {
  try {
    return [...new Set([text, decodeURIComponent(text)])];
  } catch {
    return [text]; // a plain “%” in a name
  }
}

export const projectFileUrl = (root: string, path: string) =>
  `${SCHEME}://file/?root=${encodeURIComponent(root)}&path=${encodeURIComponent(path)}`;

/** Resolves a picture's path to its real path inside the project; returns the empty string if it is outside. */
export function resolveProjectFile(root: string, relative: string, files = localFiles): string {
  const { path } = files;
  if (!root || !relative || !path.isAbsolute(root) || isNetworkPath(root, files)) return '';
  const base = path.resolve(root);
  const isImage = (file: string) => Object.hasOwn(imageTypes, path.extname(file).toLowerCase());
  const candidates = withDecoded(relative).flatMap(text => {
    const below = text.replace(/^[\\/]+/, '');
    return [...(path.isAbsolute(text) ? [path.resolve(text)] : []), path.join(base, below), path.join(base, 'public', below)];
  });
  for (const candidate of candidates) {
    if (!isWithin(base, candidate, path) || !isImage(candidate) || !existsSync(candidate)) continue;
    const real = files.realpath(candidate);
    if (isWithin(files.realpath(base), real, path) && isImage(real) && statSync(real).isFile()) return real;
  }
  return '';
}

/** Serves a page's request for a project picture. */
export async function serveProjectFile({ url }: Pick<Request, 'url'>): Promise<Response> {
  const missing = () => new Response('not found', { status: 404 });
  try {
    const { searchParams } = new URL(url);
    const file = resolveProjectFile(searchParams.get('root') ?? '', searchParams.get('path') ?? '');
    if (!file) return new Response('bad request', { status: 400 });
    const { size } = statSync(file);
    if (size > maxBytes) return missing();
    return new Response(await readFile(file), {
      headers: {
        'Content-Type': imageTypes[nodePath.extname(file).toLowerCase()],
        'Cache-Control': 'no-cache',
        'Access-Control-Allow-Origin': '*',
      },
    });
  } catch {
    return missing(); // the file was removed meanwhile
  }
}
