import { noConnection } from '../noConnection';

/** For the `catch` of a request: replaces `fetch`'s connection error with a readable message. */
export function rethrowConnectionError(error: unknown): never {
  const isLost = error instanceof TypeError || (error as Error | undefined)?.name === 'TimeoutError';
  throw isLost ? new Error(noConnection, { cause: error }) : error;
}
