import type { Connection } from './connection';

/** One request of the server: it is answered only while the account lasts that it came in for. */
export interface ServerRequest {
  taskId: string;
  /** Aborted when the account has left this computer. */
  accountEnded: AbortSignal;
  /** Lost while the connection is down. */
  progress(event: unknown): void;
  result(data: string): void;
  error(error: unknown): void;
}

/** The time that one account has on this computer. It outlasts lost connections and a renewed sign-in of the same user. */
export function createAccountTime(connection: Pick<Connection, 'send' | 'deliver' | 'forgetKept'>) {
  let current = new AbortController();
  return {
    request(taskId: string): ServerRequest {
      const accountEnded = current.signal;
      return {
        taskId,
        accountEnded,
        progress(event) {
          if (!accountEnded.aborted) connection.send({ type: 'progress', taskId, event: event as Record<string, unknown> });
        },
        result(data) {
          if (!accountEnded.aborted) connection.deliver({ type: 'result', taskId, success: true, data });
        },
        error(error) {
          if (!accountEnded.aborted) connection.deliver({ type: 'error', taskId, message: messageOf(error) });
        },
      };
    },
    end() {
      current.abort(new Error('任务已停止'));
      current = new AbortController();
      connection.forgetKept();
    },
  };
}
export type AccountTime = ReturnType<typeof createAccountTime>;

/** The sentence for the user; the runtime's own words for a request without an answer would tell nobody anything. */
export function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { name, message, cause } = error as Error & { cause?: { code?: string } };
  if (name === 'TimeoutError') return '请求超时，请稍后重试';
  if (message === 'fetch failed') return `网络连接失败${cause?.code ? `（${cause.code}）` : ''}`;
  return message || String(error);
}
