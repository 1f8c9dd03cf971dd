/*
 * Plays the desktop app's part in downloads: the code under test waits for a download-end event,
 * and these tests push that event with a chosen outcome. Events are matched by object URL, so
 * `createObjectURL` is spied on to learn the addresses. This first import is evaluated before the
 * modules below it.
 */
import '../../testing/desktop';

import { expect, test, vi } from 'vitest';
import { qiwuBridge } from '../../../../common/bridge';
import { desktop } from '../../testing/desktop';
import { renderHook, until } from '../../testing/render';
import { useSave } from '../data/useSave';
import { setToastSink } from '../layout';
import { downloadFiles } from './downloadFile';
import { saveContentAsFile } from './saveContentAsFile';

const toasts = () => [...document.querySelectorAll('[data-global-toast] .MuiAlert-message')].map(item => item.textContent);

test('an export is reported once its file is on the disk, and not if the user chooses no place for it', async () => {
  const addresses = vi.spyOn(URL, 'createObjectURL');
  const save = await renderHook(() => useSave([], () => saveContentAsFile(new Blob(['1']), '月报.txt'), { success: '已导出' }));
  const end = (state: 'completed' | 'cancelled' | 'interrupted') =>
    desktop.push(qiwuBridge.onDownloadEnd, { url: addresses.mock.results.at(-1)!.value, state });

  const cancelled = save.current.run(undefined);
  // The listener is registered in the same run that creates the address, so an event pushed after
  // this wait can't be missed.
  await until(() => save.current.busy && addresses.mock.calls.length === 1);
  // Another download's end is ignored; otherwise the run would succeed here instead of being
  // cancelled.
  desktop.push(qiwuBridge.onDownloadEnd, { url: 'blob:another', state: 'completed' });
  end('cancelled');
  expect(await cancelled).toMatchObject({ ok: false, reported: true });
  expect(toasts()).toEqual([]);

  const failed = save.current.run(undefined);
  await until(() => addresses.mock.calls.length === 2);
  end('interrupted');
  expect(await failed).toMatchObject({ ok: false, error: '文件没有保存成功，请重试' });

  const saved = save.current.run(undefined);
  await until(() => addresses.mock.calls.length === 3);
  end('completed');
  expect((await saved).ok).toBe(true);
});

test('a batch of downloads counts only the files for which the user has chosen a place', async () => {
  desktop.answer({ resolveServerUrl: url => url });
  // Created before the spy, so that only the addresses made for saving are counted.
  const picture = URL.createObjectURL(new Blob(['x'], { type: 'image/png' }));
  const addresses = vi.spyOn(URL, 'createObjectURL');
  const messages: string[] = [];
  setToastSink(message => message && messages.push(message));
  for (const states of [
    ['cancelled', 'completed'],
    ['cancelled', 'cancelled'],
  ] as const) {
    // Makes results 0 and 1 belong to this batch.
    addresses.mockClear();
    const batch = downloadFiles([picture, picture], '张图片');
    await until(() => addresses.mock.calls.length === 2);
    for (const [index, state] of states.entries())
      desktop.push(qiwuBridge.onDownloadEnd, { url: addresses.mock.results[index].value, state });
    await batch;
  }
  // The first batch saves one of two files; the second saves none and gives no message.
  expect(messages).toEqual(['已开始下载 1 张图片']);
});
