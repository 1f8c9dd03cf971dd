import { fileErrorOf } from '../fileErrors';
import { noConnection } from '../lostConnection';

/** Replaces a system error with a sentence for the user, keeping it as the cause. Other errors are returned unchanged. */
export function readableFileError(error: unknown, place: string): unknown {
  const { code, syscall = '' } = (error ?? {}) as NodeJS.ErrnoException;
  if (!code || !syscall) return error;
  if (syscall.startsWith('spawn') && code === 'ENOENT') return new Error('找不到引擎程序，请重新安装桌面端', { cause: error });
  return new Error(`无法写入${place}：${fileErrorOf(error)}`, { cause: error });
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
  const code = /no space left on device/i.test(text) ? 'ENOSPC' : /\b(ENOSPC|EDQUOT|EACCES|EPERM|EROFS): /.exec(text)?.[1];
  return code ? fileErrorOf({ code }) : text;
}
