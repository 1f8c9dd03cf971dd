import { closeSync, existsSync, fsyncSync, openSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';

/**
 * A small JSON file that holds state. It is written beside and renamed, so that it is never half written;
 * a file that can't be read is moved aside before the first write and never overwritten. `onFailure` hears a
 * sentence when that happens, and when writing begins to fail.
 */
export function openStateFile(path: string, onFailure: (message: string) => void) {
  let unreadable = false;
  let failing = false;
  return {
    /** The file's value; undefined when there is none or it can't be read. */
    read(isValid: (value: unknown) => boolean = () => true): unknown {
      if (!existsSync(path)) return undefined;
      try {
        const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
        if (isValid(value)) return value;
        unreadable = true;
        onFailure(`${path} 的内容不是预期的格式`);
      } catch (error) {
        unreadable = true;
        onFailure(`${path} 无法读取：${(error as Error).message}`);
      }
      return undefined;
    },

    /** False when the value could not be stored; the file then keeps what it held. */
    write(value: unknown): boolean {
      const beside = `${path}.new`;
      try {
        if (unreadable) renameSync(path, `${path}.damaged-${Date.now()}`);
        unreadable = false;
        writeFileSync(beside, JSON.stringify(value, null, 2), { mode: 0o600 });
        const file = openSync(beside, 'r+');
        try {
          fsyncSync(file);
        } finally {
          closeSync(file);
        }
        renameSync(beside, path);
        failing = false;
        return true;
      } catch (error) {
        if (!failing) onFailure(`${path} 无法写入：${(error as Error).message}`);
        failing = true;
        try {
          rmSync(beside, { force: true });
        } catch {
          // it lies in a folder that takes no changes
        }
        return false;
      }
    },
  };
}
