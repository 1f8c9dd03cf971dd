import { noConnection } from '../lostConnection';

const diskFull = '磁盘空间不足，请清理后重试';
const noPermission = (place: string) => `没有权限写入${place}，请检查文件夹权限`;

const sentences: Record<string, (place: string) => string> = {
  ENOSPC: () => diskFull,
  EDQUOT: () => diskFull,
  EACCES: noPermission,
  EPERM: noPermission,
  EROFS: noPermission,
};

/** Replaces a system error with a sentence that tells the user what to do, keeping it as the cause. Other errors are returned unchanged. */
export function readableFileError(error: unknown, place: string): unknown {
  const { code, syscall = '' } = (error ?? {}) as NodeJS.ErrnoException;
  if (!code || !syscall) return error;
  if (syscall.startsWith('spawn') && code === 'ENOENT') return new Error('找不到引擎程序，请重新安装桌面端', { cause: error });
  return new Error(sentences[code]?.(place) ?? `无法写入${place}，请检查这个文件夹后重试`, { cause: error });
}

const lostConnection =
  /\bfetch failed\b|error sending request|connection (?:refused|reset)|\b(?:ECONNREFUSED|ECONNRESET|ENOTFOUND|ETIMEDOUT|EAI_AGAIN|ENETUNREACH)\b/i;

/** The same for a system error that the engine reported as text. An error of the model's server is kept: it was reached. */
export function readableFailure(text: string): string {
  if (lostConnection.test(text) && !/API error \(status/i.test(text)) return noConnection;
  if (/no space left on device/i.test(text)) return diskFull;
  const code = /\b(ENOSPC|EDQUOT|EACCES|EPERM|EROFS): /.exec(text)?.[1];
  return code ? sentences[code]('文件') : text;
}
