/** For the `catch` of a request: what `fetch` says of a lost connection gives way to a sentence that people can read. */
export function tellLostConnection(error: unknown): never {
  const isLost = error instanceof TypeError || (error as Error | undefined)?.name === 'TimeoutError';
  throw isLost ? new Error('网络连接失败，请检查网络后重试', { cause: error }) : error;
}
