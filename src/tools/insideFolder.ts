import { existsSync, realpathSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { isWithin } from '../pathKinds';

/** Resolves a path inside a folder; returns undefined if the path, or a link in it, leads outside. */
export function insideFolder(root: string, path: string): string | undefined {
  const asked = resolve(root, path);
  let existing = asked;
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
  return isWithin(resolve(root), asked) && existsSync(root) && isWithin(realpathSync(root), realpathSync(existing)) ? asked : undefined;
}
