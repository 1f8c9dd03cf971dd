import { existsSync, lstatSync, realpathSync } from 'node:fs';
import nodePath, { dirname, resolve } from 'node:path';

/**
 * Whether a path is the folder or lies below it, as the two are written: whoever opens the file resolves links first. On Windows letter case
 * doesn't matter.
 */
export function isWithin(folder: string, path: string, { relative, isAbsolute, sep } = nodePath): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way); // absolute: another drive
}

/** Resolves a path inside a folder; returns undefined if the path, or a link in it, leads outside. */
export function insideFolder(root: string, path: string): string | undefined {
  const asked = resolve(root, path);
  let existing = asked;
  while (!isThere(existing) && dirname(existing) !== existing) existing = dirname(existing);
  // A link to a missing file exists, but can't be resolved: writing to it would create the file outside.
  const isSafe = isWithin(resolve(root), asked) && existsSync(root) && existsSync(existing);
  return isSafe && isWithin(realpathSync(root), realpathSync(existing)) ? asked : undefined;
}

function isThere(path: string) {
  try {
    return !!lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return false; // a part of the path is a file, or inaccessible
  }
}

/** Whether a relative path with "/" separators consists of names alone, so that it can't lead out of its folder. */
export const hasOnlyNames = (path: string) => path.split('/').every(part => part !== '' && part !== '.' && part !== '..');
