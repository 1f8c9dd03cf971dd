import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/** Puts a folder in place whole, as `fill` makes it, or leaves what was there. */
export function replaceFolder(folder: string, fill: (beside: string) => void) {
  const beside = join(dirname(folder), `.${basename(folder)}.${randomUUID().slice(0, 8)}.new`);
  try {
    mkdirSync(beside, { recursive: true });
    fill(beside);
    rmSync(folder, { recursive: true, force: true });
    renameSync(beside, folder);
  } catch (error) {
    rmSync(beside, { recursive: true, force: true });
    throw error;
  }
}
