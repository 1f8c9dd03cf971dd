/*
 * Runs the server over real HTTP requests, with a fake `ask` that collects the dialogs instead of
 * showing them. The test thus decides when and in which order the questions are answered. Requests
 * stay pending meanwhile, so their promises are kept and read after the button presses.
 */
import type { MessageBoxOptions } from 'electron';
import { expect, test } from 'vitest';
import { startConfirmServer } from './confirmationServer';

const options = { mainWindow: () => undefined, log() {} };

test('each action gets its own dialog, the answer goes to its caller, and a disconnected caller gets no dialog', async () => {
  const dialogs: { question: MessageBoxOptions; press(button: number): void }[] = [];
  const { url, userWait, close } = await startConfirmServer({
    ...options,
    enabled: true,
    // Keeps the promise open until `press` is called with a button index: 0 approves, 1 refuses.
    ask: question => new Promise(done => dialogs.push({ question, press: response => done({ response }) })),
  });
  const post = (body: string, address = url) => fetch(address, { method: 'POST', body });
  expect((await fetch(url)).status).toBe(405);
  // Token and path are broken one at a time, so both checks are shown to refuse without a dialog.
  expect((await post('{}', url.replace(/token=.*/, 'token=wrong'))).status).toBe(403);
  expect((await post('{}', url.replace('/confirm', '/other'))).status).toBe(403);
  expect(dialogs).toHaveLength(0);

  const waits: boolean[] = [];
  userWait.onChange(() => waits.push(userWait.isWaiting()));
  const click = post('{"action":"点击","detail":"(10, 20)，左键"}');
  await expect.poll(() => dialogs.length).toBe(1);
  const unknown = post('not json');
  await expect.poll(() => dialogs.length).toBe(2);
  expect(dialogs.map(({ question }) => [question.message, question.detail])).toEqual([
    ['AI 助手要「点击」', '(10, 20)，左键\n\n允许后将在你的电脑上执行该动作。'],
    ['AI 助手要「操作」', '允许后将在你的电脑上执行该动作。'],
  ]);
  const gone = new AbortController();
  const stopped = fetch(url, { method: 'POST', body: '{}', signal: gone.signal }).catch(() => 'stopped');
  await expect.poll(() => dialogs.length).toBe(3);
  gone.abort();
  expect(await stopped).toBe('stopped');
  await expect.poll(() => dialogs.map(({ question }) => question.signal?.aborted)).toEqual([false, false, true]);
  // Answered in reverse order, so a mix-up of callers would swap the two results.
  dialogs[1].press(1);
  dialogs[0].press(0);
  expect(await (await unknown).json()).toEqual({ approved: false });
  expect(await (await click).json()).toEqual({ approved: true });
  expect(userWait.isWaiting()).toBe(true);
  dialogs[2].press(1);
  // One entry per change of the count: 1, 2, 3 while asking, then 2, 1, 0. The hung-up caller's
  // question counts as open until its dialog ends.
  await expect.poll(() => waits).toEqual([true, true, true, true, true, false]);
  close();
});

test('without the setting nobody is asked', async () => {
  expect((await startConfirmServer({ ...options, enabled: false })).url).toBe('');
});
