import { existsSync, realpathSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import nodePath, { type PlatformPath } from 'node:path';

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

/** The paths of a system and its files: another system's in tests. */
interface LocalFiles {
  path: PlatformPath;
  realpath(path: string): string;
}
export const localFiles: LocalFiles = { path: nodePath, realpath: path => realpathSync(path) };

/** Asking Windows for such a path signs the user in at the computer that it names. */
export const isNetworkPath = (path: string, { path: { sep } }: LocalFiles) => sep === '\\' && /^[\\/]{2}/.test(path);

export const isInside = (folder: string, path: string, { path: { sep } }: LocalFiles) =>
  path.startsWith(folder.endsWith(sep) ? folder : folder + sep);

/** The text and, where it holds escapes, what they stand for. A name that itself holds an escape comes first. */
export function withDecoded(text: string): string[] {
  try {
    return [...new Set([text, decodeURIComponent(text)])];
  } catch {
    return [text]; // a plain “%” in a name
  }
}

export const projectFileUrl = (root: string, path: string) =>
  `${SCHEME}://file/?root=${encodeURIComponent(root)}&path=${encodeURIComponent(path)}`;

/** The real path of the picture that a path in a text means, as long as it lies in the project; else the empty text. */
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
    if (!isInside(base, candidate, files) || !isImage(candidate) || !existsSync(candidate)) continue;
    const real = files.realpath(candidate);
    if (isInside(files.realpath(base), real, files) && isImage(real) && statSync(real).isFile()) return real;
  }
  return '';
}

/** Answers a page's request for a picture of a project. */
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
    return missing(); // it went meanwhile
  }
}
