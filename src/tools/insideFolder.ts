import { existsSync, realpathSync } from 'node:fs';
import { dirname, resolve, sep } from 'node:path';

/** Resolves a path inside a folder; returns undefined if the path, or a link in it, leads outside. */
export function insideFolder(root: string, path: string): string | undefined {
  const asked = resolve(root, path);
  let existing = asked;
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
  const isWithin = (folder: string, file: string) => file === folder || file.startsWith(folder.endsWith(sep) ? folder : folder + sep);
  return isWithin(resolve(root), asked) && existsSync(root) && isWithin(realpathSync(root), realpathSync(existing)) ? asked : undefined;
}
