import { type Stats, statSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';

/** The absolute path of an application's folder; throws a user-facing error if it doesn't exist. */
export function assertProjectDirectory(path: unknown): string {
  const given = String(path ?? '').trim();
  if (!given || !isAbsolute(given)) throw new Error('请选择有效的本地应用目录');
  const folder = resolve(given);
  let found: Stats;
  try {
    found = statSync(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') throw new Error('本地应用目录不存在或已被移除，请重新选择应用目录');
    throw error;
  }
  if (!found.isDirectory()) throw new Error('应用路径不是目录');
  return folder;
}
