import { expect, test, vi } from 'vitest';
import { createUploadQueue, type UploadServer } from './uploadQueue';

const target = { knowledgeBaseId: 'base', spaceId: 'space', title: '共同标题' };
/**
 * The queue reads just the name, size and type, so a plain object can claim 50 MB without holding
 * any data.
 */
const file = (name: string, size = 1) => ({ name, size, type: '' }) as File;

/** A queue whose uploads end when the test says so. */
function openQueue() {
  // One entry per started upload, in order of starting. Calling an entry with true rejects that
  // upload, otherwise it succeeds. A file refused for its size adds no entry.
  const uploads: ((isLost?: boolean) => void)[] = [];
  // False means that the server responded at once, so by default a failed upload counts as the
  // file's own fault.
  const untilReachable = vi.fn(async () => false);
  const create = vi.fn<UploadServer['create']>(async () => ({}));
  const queue = createUploadQueue({
    upload: ({ name }) =>
      new Promise((resolve, reject) =>
        uploads.push(isLost =>
          isLost ? reject(new Error('网络错误')) : resolve({ fileUrl: name, originalName: name, fileSize: 1, mimeType: '' }),
        ),
      ),
    create,
    untilReachable,
  });
  // Polls because the queue moves on in later microtasks. An error text takes the place of the
  // status, so one list shows both.
  const expectStatuses = (...statuses: string[]) =>
    expect.poll(() => queue.getState().uploadQueue.map(task => task.error ?? task.status)).toEqual(statuses);
  return { queue, uploads, create, untilReachable, expectStatuses };
}

test('files are uploaded one by one, each under its own name, continuing after one that is too large', async () => {
  const { queue, uploads, create, expectStatuses } = openQueue();
  // One byte over the limit is refused, while exactly 50 MB passes.
  queue.addFilesToUploadQueue([file('大.zip', 50 * 1024 * 1024 + 1), file('甲.pdf', 50 * 1024 * 1024)], target);
  queue.addFilesToUploadQueue([file('乙.pdf')], target);
  await expectStatuses('超过50MB限制', 'uploading', 'waiting');
  // Index 0 is 甲, because the file that was too large never reached the server.
  uploads[0]();
  await expectStatuses('超过50MB限制', 'done', 'uploading');
  uploads[1]();
  await expectStatuses('超过50MB限制', 'done', 'done');
  // 甲 came in a call with two files and is titled by its name; 乙 came alone and keeps the shared
  // title.
  expect(create.mock.calls.map(([{ title }]) => title)).toEqual(['甲', '共同标题']);
  queue.clearCompletedUploads();
  await expectStatuses('超过50MB限制');
});

test('an item whose response was lost may be in the library: it is not called failed, and the library is read again', async () => {
  const { queue, uploads, create, expectStatuses } = openQueue();
  const onComplete = vi.fn();
  queue.onUploadComplete(onComplete);
  create.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  queue.addFilesToUploadQueue([file('甲.pdf')], target);
  uploads[0]();
  await expectStatuses('没有收到答复，操作可能已生效，请先核对');
  expect(onComplete.mock.calls).toEqual([['space']]);
});

test('without a connection the files wait; only a file that fails although the server responds is called failed', async () => {
  const { queue, uploads, untilReachable, expectStatuses } = openQueue();
  let reconnect = (_wasAway: boolean) => {};
  // The first check of the connection hangs until the test calls reconnect; later checks answer
  // false again.
  untilReachable.mockReturnValueOnce(new Promise(resolve => (reconnect = resolve)));
  queue.addFilesToUploadQueue([file('甲.pdf'), file('乙.pdf')], target);
  uploads[0](true);
  await expectStatuses('waiting', 'waiting');
  // True says that the server had been away, so 甲 keeps waiting and is uploaded afresh as
  // uploads[1].
  reconnect(true);
  await expectStatuses('uploading', 'waiting');
  uploads[1](true);
  await expectStatuses('网络错误', 'uploading');
  uploads[2]();
  await expectStatuses('网络错误', 'done');
});

test('a stopped queue creates nothing more, not even the file that was being uploaded', async () => {
  const { queue, uploads, create, expectStatuses } = openQueue();
  queue.addFilesToUploadQueue([file('甲.pdf'), file('乙.pdf')], target);
  queue.stop();
  // This upload ignores the abort signal and succeeds, so it is the check after the upload that
  // keeps 甲 out of the library.
  uploads[0]();
  // The old loop is still running here and picks up 丙 with the new signal.
  queue.addFilesToUploadQueue([file('丙.pdf')], { knowledgeBaseId: 'other' });
  await expectStatuses('uploading');
  uploads[1]();
  await expectStatuses('done');
  expect(create.mock.calls.map(([{ title }]) => title)).toEqual(['丙']);
});
