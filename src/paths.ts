import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The application's root folder, both from a bundle and from the sources. */
export const appRoot = findRoot(__dirname);

function findRoot(folder: string): string {
  return existsSync(join(folder, 'package.json')) || folder === dirname(folder) ? folder : findRoot(dirname(folder));
}
