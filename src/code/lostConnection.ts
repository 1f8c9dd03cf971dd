/** For the `catch` of a request: replaces `fetch`'s connection error with a readable message. */
export function rethrowConnectionError(error: unknown): never {
  const isLost = error instanceof TypeError || (error as Error | undefined)?.name === 'TimeoutError';
  throw isLost ? new Error('网络连接失败，请检查网络后重试', { cause: error }) : error;
}
