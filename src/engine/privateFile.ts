import { randomUUID } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';

/** Replaces a file atomically with one that only its owner can read, regardless of the old file's permissions. */
export function replacePrivateFile(file: string, text: string) {
  const temporary = `${file}.${randomUUID().slice(0, 8)}.new`;
  try {
    writeFileSync(temporary, text, { mode: 0o600, flag: 'wx' });
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
