import { readFileSync, statSync } from 'node:fs';
import { join, resolve, sep } from 'node:path';
import { typeOf } from './fileTypes';
import { Reply } from './kit';

/** A file of the built product UI; `/` is its page. */
export function findUiFile(folder: string, path: string): Reply | undefined {
  const root = resolve(folder);
  let file: string;
  try {
    file = resolve(join(root, decodeURIComponent(path), path.endsWith('/') ? 'index.html' : ''));
    if (!file.startsWith(root + sep) || !statSync(file).isFile()) return undefined;
  } catch {
    return undefined; // missing, or not a valid path
  }
  // Names below `assets` change with their content.
  const cache = path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache';
  return new Reply(readFileSync(file), { headers: { 'content-type': typeOf(file), 'cache-control': cache } });
}
