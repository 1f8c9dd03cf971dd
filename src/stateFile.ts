import { existsSync, readFileSync, renameSync } from 'node:fs';
import { replaceFile } from './replaceFile';

/**
 * A small JSON state file. It is written to a temporary file and renamed, so it is never half written. An unreadable file is moved aside
 * before the first write, never overwritten. `onFailure` gets a message when that happens, and when writes start to fail.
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

    /** Returns false if the value could not be stored; the file then keeps its old content. */
    write(value: unknown): boolean {
      try {
        if (unreadable) renameSync(path, `${path}.damaged-${Date.now()}`);
        unreadable = false;
        replaceFile(path, JSON.stringify(value, null, 2), { syncToDisk: true });
        failing = false;
        return true;
      } catch (error) {
        if (!failing) onFailure(`${path} 无法写入：${(error as Error).message}`);
        failing = true;
        return false;
      }
    },
  };
}
