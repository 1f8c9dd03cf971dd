import { realpath } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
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

/** Sanitizes an untrusted file name so that it can't escape its folder. */
export function safeBaseName(name: string | undefined, platform: string = process.platform): string {
  const plain = basename(name ?? '').replace(/[/\\]/g, '');
  // On Windows a colon selects an alternate data stream, and the other characters are invalid.
  const last = (platform === 'win32' ? plain.replace(/[<>:"|?*]/g, '_') : plain).trim();
  return last && last !== '.' && last !== '..' ? last : `file-${Date.now()}`;
}

/** The last segment of an address, as a fallback file name. */
export function nameFromAddress(address: string): string {
  try {
    return safeBaseName(decodeURIComponent(new URL(address).pathname.split('/').pop() ?? ''));
  } catch {
    return safeBaseName('');
  }
}

/** The user's folders as absolute paths, without duplicates. */
export function absoluteFolders(paths: unknown[]): string[] {
  const folders = paths.flatMap(path => (typeof path === 'string' && path.trim() ? [resolve(expandHome(path))] : []));
  return [...new Set(folders)];
}

/** Resolves symbolic links; for a missing path, resolves the part that exists. */
export async function realPathOf(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(await realPathOf(parent), basename(path));
  }
}
