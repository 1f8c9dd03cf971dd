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
    set(key: string, queue: CodeQueuedMessage[]) {
      const entries = queue.map(entry => ({ ...entry, attachments: entry.attachments.map(({ attachment }) => ({ attachment })) }));
      stored.set(key, entries.length > 0 ? entries : undefined);
    },
  };
}
