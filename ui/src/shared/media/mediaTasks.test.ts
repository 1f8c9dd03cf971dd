import { expect, test, vi } from 'vitest';
import { type ChatMediaTask, normalizeMediaTask } from './chatMediaTasks';
import { aspectRatioFromSize, countRecordImages } from './generationRecords';
import { createImageTaskQueue } from './imageTaskQueue';

const sibling = { taskId: '7', mediaType: 'image', source: 'velin' };

// An entry without an id is no task. A numeric id becomes text, and an unknown status or values of
// the wrong type drop out. In the third case one of three outputs is usable, so the count is 1
// instead of the stated 4.
test.each([
  [{ status: 'running' }, undefined],
  [{ id: 7, status: 'odd', progress: 'x', retryable: 'true' }, sibling],
  [
    { id: 7, outputCount: 4, outputs: [' ', { resultImageUrl: 'a' }, 3] },
    { ...sibling, status: 'completed', outputCount: 1, outputs: [{ url: 'a' }] },
  ],
  [
    { taskId: 'v', mediaType: 'video', source: 'qiwu', progress: 0, retryable: true },
    { taskId: 'v', mediaType: 'video', source: 'qiwu', progress: 0, retryable: true },
  ],
])('the task in %o', (entry, task) => expect(normalizeMediaTask(entry)).toEqual(task));

test('records count their pictures, and sizes become ratios', () => {
  const task = { id: 't', status: 'completed' as const, resultImages: ['a', 'b'] };
  // The first record adds 2, the second 2 and 0 for its empty items, the third nothing.
  expect(countRecordImages([{ id: '1', latestTask: task }, { id: '2', tasks: [task, { ...task, taskItems: [] }] }, { id: '3' }])).toBe(4);
  expect(['1920X1080', '0x0', '2K'].map(aspectRatioFromSize)).toEqual(['16:9', '0:0', '']);
});

const taskOf = (taskId: string): ChatMediaTask => ({ taskId, mediaType: 'image', source: 'qiwu' });

test('cards of one task share a request and its result, and the newest message goes first', async () => {
  const read = vi.fn(async (id: string) => ({ task: { id, status: 'completed' as const, resultImages: [id] } }));
  const fetchResults = createImageTaskQueue(read);
  // The index is the priority. The requests for a, b and c take the three places, so old waits
  // with 4 and new with 5, and new goes first.
  await Promise.all(['a', 'a', 'b', 'c', 'old', 'new'].map((id, priority) => fetchResults(taskOf(id), 's', priority)));
  expect(await fetchResults(taskOf('a'), 's')).toEqual({ urls: ['a'], timedOut: false });
  expect(read.mock.calls.map(([id]) => id)).toEqual(['a', 'b', 'c', 'new', 'old']);
});

test('a request that takes too long reports a timeout', async () => {
  // This reader settles only when its signal aborts, here after one millisecond.
  const fetchResults = createImageTaskQueue((_id, _query, signal) => new Promise((_, fail) => signal.addEventListener('abort', fail)), 1);
  expect(await fetchResults(taskOf('a'), 's')).toEqual({ urls: [], timedOut: true });
});
