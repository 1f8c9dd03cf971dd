import { useSyncExternalStore } from 'react';
import { authApi, isRenewing, isUnanswered, statusOf } from '../api';

/** A request that got no response at all; an error response doesn't count. */
const isConnectionFailure = (error: unknown): boolean => error instanceof TypeError;

/** Tracks whether the server is reachable, based on the page's regular requests. */
export function createConnection({ timeoutMs = 20_000 } = {}) {
  const callbacks = new Set<() => void>();
  let online = true;
  let recoveries = 0;
  const set = (next: boolean) => {
    if (next === online) return;
    online = next;
    if (online) recoveries += 1;
    for (const each of [...callbacks]) each();
  };
  return {
    isOnline: () => online,
    countRecoveries: () => recoveries,
    subscribe(callback: () => void) {
      callbacks.add(callback);
      return () => void callbacks.delete(callback);
    },
    /** Passes the response through and records whether there was one. A request that takes too long counts as no response. */
    async watch<Answer>(request: Promise<Answer>): Promise<Answer> {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const silence = new Promise<never>((_, reject) => {
        const expire = () => {
          // The server has responded: the request waits until the user has signed in again.
          if (isRenewing()) timer = setTimeout(expire, timeoutMs);
          else reject(new TypeError('The server keeps silent'));
        };
        timer = setTimeout(expire, timeoutMs);
      });
      try {
        const answer = await Promise.race([request, silence]);
        set(true);
        return answer;
      } catch (error) {
        set(!isConnectionFailure(error));
        throw error;
      } finally {
        clearTimeout(timer);
      }
    },
  };
}

export const connection = createConnection();
export const useOnline = (): boolean => useSyncExternalStore(connection.subscribe, connection.isOnline);
/** Incremented each time the server becomes reachable again, so that callers can reload what they missed. */
export const useRecoveries = (): number => useSyncExternalStore(connection.subscribe, connection.countRecoveries);

const retryPauseMs = 3000;

/** No response, or one from a gateway that didn't reach the server. A server that reports a fault would do so again. */
const isUnreached = (error: unknown) => isUnanswered(error) && [undefined, 502, 503, 504].includes(statusOf(error));

/** Repeats a request that doesn't reach the server until it answers, or until nobody waits for the answer any more. */
export async function untilAnswered<Answer>(send: () => Promise<Answer>, isClosed: () => boolean): Promise<Answer> {
  for (;;) {
    try {
      return await send();
    } catch (error) {
      if (isClosed() || !isUnreached(error)) throw error;
      await new Promise(done => setTimeout(done, retryPauseMs));
      if (isClosed()) throw error;
    }
  }
}

/** Waits until the server responds, also with a refusal. True if it didn't at first. */
export async function untilReachable(isClosed: () => boolean): Promise<boolean> {
  // Whoever has just signed out would be told that the sign-in has expired.
  if (isClosed()) return false;
  let requests = 0;
  function ask() {
    requests += 1;
    return connection.watch(authApi.getMe());
  }
  await untilAnswered(ask, isClosed).catch(() => {});
  return requests > 1;
}
