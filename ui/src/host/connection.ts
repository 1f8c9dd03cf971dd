import { useSyncExternalStore } from 'react';

/** A request that got no answer at all; whatever the server says is no such failure. */
const isConnectionFailure = (error: unknown): boolean => error instanceof TypeError;

/** Whether the server answers, as the page's regular requests find out. */
export function createConnection({ patienceMs = 20_000 } = {}) {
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
    /** Hands the answer through and remembers whether there was one. Waiting for ever counts as none. */
    async watch<Answer>(request: Promise<Answer>): Promise<Answer> {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const silence = new Promise<never>((_, reject) => {
        timer = setTimeout(() => reject(new TypeError('The server keeps silent')), patienceMs);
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
/** Rises each time the server answers again: what was missed meanwhile is then read. */
export const useRecoveries = (): number => useSyncExternalStore(connection.subscribe, connection.countRecoveries);
