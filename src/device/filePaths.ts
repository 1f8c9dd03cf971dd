import { realpath } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { expandHome } from '../engine';

const contentTypes: Record<string, string> = {
  pdf: 'application/pdf',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  csv: 'text/csv',
  txt: 'text/plain',
  json: 'application/json',
  zip: 'application/zip',
};

export function contentTypeOf(fileName: string): string {
  const extension = extname(fileName).slice(1).toLowerCase();
  return Object.hasOwn(contentTypes, extension) ? contentTypes[extension] : 'application/octet-stream';
}

/** A name from outside that stays in the folder it is put into. */
export function safeBaseName(name: string | undefined, platform: string = process.platform): string {
  const plain = basename(name ?? '').replace(/[/\\]/g, '');
  // Windows would put what follows a colon into a hidden stream of another file, and refuses the others.
  const last = (platform === 'win32' ? plain.replace(/[<>:"|?*]/g, '_') : plain).trim();
  return last && last !== '.' && last !== '..' ? last : `file-${Date.now()}`;
}

/** The name that an address ends in, for a file that comes without one. */
export function nameFromAddress(address: string): string {
  try {
    return safeBaseName(decodeURIComponent(new URL(address).pathname.split('/').pop() ?? ''));
  } catch {
    return safeBaseName('');
  }
}

/** The user's folders as absolute paths, each once. */
export function absoluteFolders(paths: unknown[]): string[] {
  const folders = paths.flatMap(path => (typeof path === 'string' && path.trim() ? [resolve(expandHome(path))] : []));
  return [...new Set(folders)];
}

export function isInside(root: string, path: string): boolean {
  const way = relative(root, path);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}

/** Where links lead: of a path that doesn't exist, as far as it does. */
export async function realPathOf(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(await realPathOf(parent), basename(path));
  }
}

/** Whether a path, or a folder above it, is one of the paths that nobody may read (globs, or plain paths). */
export function isDenied(path: string, denyPaths: string[]): boolean {
  const tests = denyPaths.map(entry => toPattern(resolve('/', expandHome(entry)).replaceAll('\\', '/')));
  for (let at = path; ; at = dirname(at)) {
    if (tests.some(pattern => pattern.test(at.replaceAll('\\', '/')))) return true;
    if (dirname(at) === at) return false;
  }
}

// Letter case never opens a denied file: some file systems ignore it.
function toPattern(glob: string) {
  const source = glob.replace(/\*\*\/|\*\*|[*?]|\[[^\]]*\]|[.+^${}()|[\]\\]/g, piece => {
    if (piece === '**/') return '(?:.*/)?';
    if (piece === '**') return '.*';
    if (piece === '*') return '[^/]*';
    if (piece === '?') return '[^/]';
    return piece.length > 1 ? piece.replace('[!', '[^') : `\\${piece}`;
  });
  return new RegExp(`^${source}$`, 'i');
}
