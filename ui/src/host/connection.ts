import { useSyncExternalStore } from 'react';
import { isRenewing } from '../api';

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
