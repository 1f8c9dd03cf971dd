import { existsSync, readFileSync, renameSync } from 'node:fs';
import { basename } from 'node:path';
import { messageOf } from '../common/looseValues';
import { fileErrorOf } from './fileErrors';
import { replaceFile } from './replaceFile';

interface Options {
  path: string;
  /** What the user loses with this file, as the subject of a sentence. */
  content: string;
  /** Called when the file can't be read, and when writes start to fail: with a sentence for the user and the details for the log. */
  onFailure(sentence: string, details: string): void;
}

/**
 * A small JSON state file. It is written to a temporary file and renamed, so it is never half written. An unreadable file is moved aside
 * before the first write, never overwritten.
 */
export function openStateFile({ path, content, onFailure }: Options) {
  let unreadable = false;
  let failing = false;
  function reset(reason: string) {
    unreadable = true;
    onFailure(`${content}已重置，因为保存它的文件损坏了`, `${path} 无法读取，会改名为 ${basename(path)}.damaged-…：${reason}`);
  }
  return {
    /** The file's value; undefined when there is none or it can't be read. */
    read(isValid: (value: unknown) => boolean = () => true): unknown {
      if (!existsSync(path)) return undefined;
      try {
        const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
        if (isValid(value)) return value;
        reset('内容不是预期的格式');
      } catch (error) {
        reset(messageOf(error));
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
        if (!failing) onFailure(`${content}没有保存：${fileErrorOf(error)}`, `${path} 无法写入：${messageOf(error)}`);
        failing = true;
        return false;
      }
    },
  };
}
