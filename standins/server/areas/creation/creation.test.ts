/*
 * Tests image and video creation through a running server, with most calls made by its clients.
 * `open` starts a server and adds helpers that measure the credits spent and end a job on demand.
 * The expected numbers depend on the seeded tasks and on the prices in the catalogue. The clock is
 * faked, so a test decides itself when a job finishes or fails.
 */
import { loadImage } from '@napi-rs/canvas';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { imageGenerationTable } from '../../../../common/api/creation';
import { openServer } from '../../../../tests/support/server';
import { credits } from '../../credits';
import { jobs } from '../../jobs';

// Jobs advance with the clock: on a busy machine, one would be over before the test ends it.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
// Just `Date` is faked; timers stay real, so requests and polling work as usual.
afterEach(() => void vi.useRealTimers());

/**
 * The balance is read once at the start, so `spent` gives the net amount since then: a refund
 * lowers it again.
 */
async function open() {
  const server = await openServer();
  const [team] = server.people.teams;
  const account = credits(server.kit);
  const before = account.balance(team);
  const owner = server.signedIn('林晓');
  return {
    ...server,
    api: owner.enterprise,
    images: owner.client(imageGenerationTable),
    spent: () => before - account.balance(team),
    // Consumption is entered as a negative amount. With a balance of 100, leaving 15 adds 15 - 100
    // = -85.
    leaveCredits: (left: number) => account.ledger.add(team, { type: 'consume', amount: left - account.balance(team), createdAt: '' }),
    /** Ends the running job of a task, as the operator page does. */
    async end(taskId: string, how: 'finish' | 'fail') {
      // A task that was retried can have several jobs whose ids contain its own, so the last one
      // is taken.
      const { id } = server.kit.records.list<{ id: string }>('jobs').findLast(job => job.id.includes(taskId))!;
      await fetch(`${server.origin}/operator/jobs/end`, { method: 'POST', body: new URLSearchParams({ id, how }) });
      // Makes the helper fail here if the job did not end, instead of leaving a later assertion to
      // fail for an unclear reason.
      expect(jobs(server.kit).find(id).status).not.toBe('running');
    },
  };
}

test('images have the requested size, a modification joins their record, and a failure is refunded', async () => {
  const { api, images, spent, end } = await open();
  const { task } = await images.createImageGenerationTask({ userPrompt: '龙井', count: 2, size: '16x9', resolution: '2K' });
  // No model is named, so the first applies: 2 images at 12 credits for 2K make 24.
  expect(spent()).toBe(24);
  await end(task.id, 'finish');
  const items = (await api.getTask(task.id)).task.taskItems!;
  const picture = await loadImage(Buffer.from(await (await fetch(items[1].resultImageUrl!)).arrayBuffer()));
  // The size `16x9` is read as a ratio; the picture comes out at 1200 by 675.
  expect([items.length, picture.width, picture.height]).toEqual([2, 1200, 675]);

  const change = { userPrompt: '换背景', count: 1, recordId: task.recordId };
  // The image exists among the seeded tasks but not in this record, and sources are looked up in
  // the record alone.
  await expect(images.createImageGenerationTask({ ...change, sourceItemIds: ['image-4-1'] })).rejects.toThrow('要修改的图片不存在');
  const { task: second } = await images.createImageGenerationTask({ ...change, sourceItemIds: items.map(({ id }) => id) });
  // One image for each of the two sources, at 8 credits since no resolution is given and 1K comes
  // first: 1 × 2 × 8 = 16.
  expect(spent()).toBe(24 + 16);
  await end(second.id, 'fail');
  expect(spent()).toBe(24);
  const { records } = await api.listRecords({ keyword: '换背景' });
  // The keyword occurs only in the second prompt, so this also shows that a record is found by its
  // latest task. Tasks within a record run from oldest to newest.
  expect(records).toMatchObject([{ tasks: [{ status: 'completed' }, { status: 'failed' }], latestTask: { id: second.id } }]);
});

test('a member sees only their own tasks, whatever scope they ask for', async () => {
  const { signedIn, api } = await open();
  const member = signedIn('陈思雨').enterprise;
  // The owner sees all 4 seeded image records of the team, 2 of them their own. The member below
  // asks for the same scope and gets just their one.
  expect((await api.listRecords({ scope: 'enterprise' })).total).toBe(4);
  expect((await api.listRecords({ scope: 'mine' })).total).toBe(2);
  expect((await member.listRecords({ scope: 'enterprise' })).total).toBe(1);
  expect((await member.listVideoGenerationTasksPaged({ scope: 'enterprise' })).tasks).toMatchObject([{ id: 'video-2' }]);
  for (const asked of [() => member.getTask('image-4'), () => member.retryVideoGenerationTask('video-1')])
    await expect(asked()).rejects.toMatchObject({ answer: { status: 403 } });
});

test('a retry is charged once and refunded when it fails again', async () => {
  const { api, spent, end } = await open();
  expect((await api.getVideoGenerationTask('video-1')).task.retryable).toBe(true);
  await api.retryVideoGenerationTask('video-1');
  // The first retry is still running, because the clock stands still, so the second is refused as
  // a conflict and not charged.
  await expect(api.retryVideoGenerationTask('video-1')).rejects.toMatchObject({ answer: { status: 409 } });
  expect(spent()).toBe(100);
  await end('video-1', 'fail');
  expect(spent()).toBe(0);
});

test('a script that is confirmed again without its idempotency key is charged once', async () => {
  const { api, spent } = await open();
  const { conversation } = await api.createVideoCreationConversation({ prompt: '龙井' });
  const confirm = async (prompt: string) =>
    (await api.createVideoGenerationTask({ prompt, creationConversationId: conversation.id })).task.id;
  const first = await confirm('第一稿');
  // Elements are evaluated from left to right, so `spent` is read after the repeated confirmation
  // has been answered.
  expect([await confirm('第一稿'), spent()]).toEqual([first, 100]);
  // A changed prompt in the same conversation is a new order, so repeats are recognised by the
  // text as well as by the conversation.
  expect(await confirm('第二稿')).not.toBe(first);
});

test('a script is written to its end although its reader has left', async () => {
  const { api, origin, people } = await open();
  const { id } = (await api.createVideoCreationConversation({ prompt: '龙井' })).conversation;
  const leaving = new AbortController();
  const { body } = await fetch(`${origin}/api/enterprise/video-generation/conversations/${id}/messages/stream`, {
    method: 'POST',
    headers: {
      authorization: `Bearer ${people.signIn(people.accounts[0].id, people.teams[0].id).token}`,
      'content-type': 'application/json',
    },
    body: JSON.stringify({ content: '加上雪景' }),
    signal: leaving.signal,
  });
  // Waits for the first piece of the reply, so that the reader leaves while the script is being
  // written and not before it has begun.
  await body!.getReader().read();
  leaving.abort();
  // Polls because the server goes on writing after the connection is gone, and nothing tells the
  // test when it is done.
  await expect
    .poll(() => api.getVideoCreationConversation(id))
    .toMatchObject({ replying: false, conversation: { status: 'prompt_ready', finalPrompt: expect.stringContaining('加上雪景') } });
});

test('too few credits leave no task behind, also in a batch that could be paid in part', async () => {
  const { api, images, leaveCredits } = await open();
  leaveCredits(15);
  // Two images at 8 credits need 16, one more than the balance.
  await expect(images.createImageGenerationTask({ userPrompt: '龙井', count: 2 })).rejects.toThrow('算力不足');
  await expect(api.createVideoSubtitleEraseTasks(['video-2', 'video-3'])).rejects.toThrow('算力不足');
  // The same totals as in the seed: neither refused request has stored a task.
  expect((await api.listRecords({ scope: 'enterprise' })).total).toBe(4);
  expect((await api.listVideoGenerationTasksPaged({ scope: 'enterprise' })).tasks).toHaveLength(3);
});
