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

/** The model's server answers with JSON, a web page or nothing; only a sentence in the user's language is worth showing. */
function modelFailure(status: string, answer: string) {
  const reason = /"(?:error|message)"\s*:\s*"([^"\\]*\p{Script=Han}[^"\\]*)"/u.exec(answer)?.[1];
  return `模型服务返回错误（${status}）${reason ? `：${reason}` : '，请稍后重试'}`;
}

/** The same for a system error, or an error of the model's server, that the engine reported as text. */
export function readableFailure(text: string): string {
  const [, status, answer] = /API error \(status (\d+)\)(.*)/is.exec(text) ?? [];
  if (status) return modelFailure(status, answer);
  if (lostConnection.test(text)) return noConnection;
  if (/no space left on device/i.test(text)) return diskFull;
  const code = /\b(ENOSPC|EDQUOT|EACCES|EPERM|EROFS): /.exec(text)?.[1];
  return code ? sentences[code]('文件') : text;
}
