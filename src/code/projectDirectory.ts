import { type Stats, statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { missingFolderText } from '../../common/codeTask';

/** The absolute path of an application's folder; throws a user-facing error if it doesn't exist. */
export function assertProjectDirectory(path: unknown): string {
  const given = String(path ?? '').trim();
  if (!given || !isAbsolute(given)) throw new Error('请选择有效的本地应用目录');
  const folder = resolve(given);
  let found: Stats;
  try {
    found = statSync(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') throw new Error(missingFolderText);
    throw error;
  }
  if (!found.isDirectory()) throw new Error('应用路径不是目录');
  return folder;
}

/** Creates an application's folder if it doesn't exist, and returns its absolute path. */
export async function createProjectDirectory(path: unknown): Promise<string> {
  const given = String(path ?? '').trim();
  if (!isAbsolute(given)) throw new Error('请填写完整的文件夹路径，或点“选择文件夹”');
  try {
    await mkdir(given, { recursive: true });
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== 'EEXIST') throw new Error(`无法创建这个文件夹，请换一个位置（${code}）`);
  }
  return assertProjectDirectory(given);
}
