import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';

/**
 * Replaces a file with one that only its owner can read. It is never half written: when this throws, the file still has its old content. With
 * `syncToDisk` the new content survives a power loss.
 */
export function replaceFile(path: string, text: string, { syncToDisk = false } = {}) {
  const temporary = `${path}.new`;
  try {
    rmSync(temporary, { force: true }); // left by a crash, perhaps readable by others
    const file = openSync(temporary, 'wx', 0o600);
    try {
      writeFileSync(file, text);
      if (syncToDisk) fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    try {
      rmSync(temporary, { force: true });
    } catch {
      // the folder is not writable
    }
    throw error;
  }
}

/**
 * For content that arrives over time: `write` fills a temporary file from its start, which replaces the file once it is complete. Returns
 * false if the content is no longer wanted by then.
 */
export async function replaceFileWhenComplete(path: string, write: (part: string) => Promise<unknown>, isWanted = () => true) {
  const part = `${path}.part`;
  try {
    await write(part);
    if (isWanted()) {
      renameSync(part, path);
      return true;
    }
  } catch (error) {
    await rm(part, { force: true }).catch(() => {}); // the next write removes it
    throw error;
  }
  await rm(part, { force: true });
  return false;
}
