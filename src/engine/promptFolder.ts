import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Log } from './types';

/** A private folder for passing a task's text to the engine, without a length limit and without exposing it in process lists. */
export function createPromptFolder(log: Log) {
  let folder: string | undefined;
  return {
    write(task: string) {
      folder = mkdtempSync(join(tmpdir(), 'qiwu-prompt-'));
      const file = join(folder, 'prompt.txt');
      writeFileSync(file, task, { flag: 'wx', mode: 0o600 });
      return file;
    },
    remove() {
      if (!folder) return;
      const path = folder;
      folder = undefined;
      try {
        rmSync(path, { recursive: true, force: true });
      } catch (error) {
        try {
          log('error', `[zaru] 清理任务临时文件失败：${(error as NodeJS.ErrnoException).code ?? 'unknown'}`);
        } catch {
          // a log that can't be written never changes a run's result
        }
      }
    },
  };
}
