import type { Connection } from './connection';

/** One request from the server. Its response is sent only while the account that received it is still signed in. */
export interface ServerRequest {
  taskId: string;
  /** Aborted when the account is signed out or unbound. */
  accountEnded: AbortSignal;
  /** Events are dropped while the connection is down. */
  progress(event: unknown): void;
  result(data: string): void;
  error(error: unknown): void;
}

/** Tracks one account's time on this computer. It survives lost connections and a repeated sign-in by the same user. */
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

/** A user-facing error message; the runtime's own text for a network failure is not meaningful to users. */
export function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { name, message, cause } = error as Error & { cause?: { code?: string } };
  if (name === 'TimeoutError') return '请求超时，请稍后重试';
  if (message === 'fetch failed') return `网络连接失败${cause?.code ? `（${cause.code}）` : ''}`;
  return message || String(error);
}
