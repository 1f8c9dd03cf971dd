/*
 * Fetches the pictures of image tasks through a queue with a limit. A call is answered from a kept
 * result, joins the request in flight for the same task, or queues a new one. The maps, the
 * waiting list and the counter belong to one created function, so two queues share nothing.
 */
import type { ImageGenerationTask, SiblingTaskQuery } from '../../../../common/api/creation';
import type { ChatMediaTask } from './chatMediaTasks';
import { taskResultImageUrls } from './generationRecords';

interface ImageTaskResults {
  urls: string[];
  /**
   * Tells a timeout from other failures, which also give no addresses.
   */
  timedOut: boolean;
}

type ReadTask = (taskId: string, query: SiblingTaskQuery, signal: AbortSignal) => Promise<{ task: ImageGenerationTask }>;

const maxConcurrent = 3;
const nothing: ImageTaskResults = { urls: [], timedOut: false };

/** Makes the function that fetches an image task's results: a few requests at once, the newest message's first, each task only once. */
export function createImageTaskQueue(readTask: ReadTask, timeLimitMs = 15_000) {
  const found = new Map<string, ImageTaskResults>();
  const inFlight = new Map<string, Promise<ImageTaskResults>>();
  const waiting: { priority: number; start(): void }[] = [];
  let running = 0;

  function startNext() {
    if (running >= maxConcurrent || waiting.length === 0) return;
    running++;
    // The sort is stable, so equal priorities start in order of arrival.
    waiting
      .sort((one, other) => other.priority - one.priority)
      .shift()!
      .start();
  }

  async function request({ taskId, ownerUserId, agentId }: ChatMediaTask, sessionId: string, priority: number): Promise<ImageTaskResults> {
    await new Promise<void>(start => {
      waiting.push({ priority, start });
      startNext();
    });
    // Set after the wait for a place, so time spent queueing does not count.
    const limit = AbortSignal.timeout(timeLimitMs);
    try {
      const { task } = await readTask(taskId, { velinOwnerId: ownerUserId, velinAgentId: agentId, velinSessionId: sessionId }, limit);
      const results = { urls: taskResultImageUrls(task), timedOut: false };
      // A result without pictures is not kept, so a later call asks again.
      if (results.urls.length > 0) found.set(taskId, results);
      return results;
    } catch {
      return { urls: [], timedOut: limit.aborted }; // the card shows that there is no result yet
    } finally {
      // Runs after failures too; otherwise the place would stay taken and the waiting requests
      // could stall.
      inFlight.delete(taskId);
      running--;
      startNext();
    }
  }

  /** Never rejects. The signal ends only this caller's wait, not the shared request. */
  return async (task: ChatMediaTask, sessionId: string, priority = 0, signal?: AbortSignal): Promise<ImageTaskResults> => {
    const { taskId } = task;
    if (!taskId || found.has(taskId)) return found.get(taskId) ?? nothing;
    if (!inFlight.has(taskId)) inFlight.set(taskId, request(task, sessionId, priority));
    const givenUp = new Promise<ImageTaskResults>(end => signal?.addEventListener('abort', () => end(nothing)));
    return Promise.race([inFlight.get(taskId)!, givenUp]);
  };
}
