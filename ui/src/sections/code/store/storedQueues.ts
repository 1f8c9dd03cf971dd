import { accountStorage } from '../../../kit';
import { storedMap } from './localState';
import type { CodeQueuedMessage } from './workspace';

/** What the user has sent and the server doesn't have yet, by draft key, so that it outlives the page. */
export function createStoredQueues() {
  const stored = storedMap<CodeQueuedMessage[]>('qiwu-code-queues-v1', accountStorage());
  // Nobody knows how the task before them ended, or whether the user still expects them to be sent.
  const held = (entry: CodeQueuedMessage) => ({ ...entry, delivery: undefined, held: 'reloaded' as const });
  return {
    read: () =>
      Object.entries(stored.all())
        .filter(([, queue]) => Array.isArray(queue) && queue.length > 0)
        .map(([key, queue]) => [key, queue.map(held)] as const),
    /** Returns how many of the last messages found no room. */
    set(key: string, queue: CodeQueuedMessage[]): number {
      const entries = queue.map(entry => ({ ...entry, attachments: entry.attachments.map(({ attachment }) => ({ attachment })) }));
      // A failed write leaves an older list, which may hold what has been sent since.
      while (entries.length > 0 && !stored.set(key, entries)) entries.pop();
      if (entries.length === 0) stored.set(key, undefined);
      return queue.length - entries.length;
    },
  };
}
