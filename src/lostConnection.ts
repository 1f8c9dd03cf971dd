/** What the user reads when a server couldn't be reached. */
export const noConnection = '网络连接失败，请检查网络后重试';

/** Failures of a connection that was never made, as Node.js and Chromium name them. */
const neverSent =
  /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|CONNECT_TIMEOUT|ERR_(CONNECTION_REFUSED|NAME_NOT_RESOLVED|INTERNET_DISCONNECTED|ADDRESS_UNREACHABLE|PROXY_CONNECTION_FAILED|CERT_)/;

/** Whether a request that failed may have been carried out all the same: it was sent, and no answer of the server came back. */
export function mayHaveArrived(error: unknown): boolean {
  const { status, code, message, cause } = (error ?? {}) as { status?: number; code?: unknown; message?: unknown; cause?: unknown };
  if (status) return status === 502 || status === 504; // a gateway's own answer
  if (neverSent.test(`${code} ${message}`)) return false;
  return cause === undefined || mayHaveArrived(cause);
}

/** For the `catch` of a request: replaces `fetch`'s connection error with a readable message. */
export function rethrowConnectionError(error: unknown): never {
  const isLost = error instanceof TypeError || (error as Error | undefined)?.name === 'TimeoutError';
  throw isLost ? new Error(noConnection, { cause: error }) : error;
}
