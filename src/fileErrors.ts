import { messageOf } from '../common/looseValues';

const sentences: Record<string, string> = {
  ENOENT: '文件夹不存在',
  ENOTDIR: '保存位置不是文件夹',
  EEXIST: '保存位置已有同名文件',
  EACCES: '没有写入权限',
  EPERM: '没有写入权限',
  EROFS: '磁盘是只读的',
  ENOSPC: '磁盘已满',
  EDQUOT: '磁盘已满',
  EBUSY: '文件正被其他程序使用',
  ENAMETOOLONG: '文件名太长',
};

/** What the user reads about a failed access to a file. The application's own messages stay as they are. */
export function fileErrorOf(error: unknown): string {
  const { code } = error as NodeJS.ErrnoException;
  if (!code) return messageOf(error);
  return Object.hasOwn(sentences, code) ? sentences[code] : '系统没有允许写入文件';
}
