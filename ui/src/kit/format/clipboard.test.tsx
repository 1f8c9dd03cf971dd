/*
 * Checks copying, downloading and sheet export by what they leave behind: toasts, the focus and
 * the file that a link would save. `saved` catches the click on a download link and hands back its
 * name and content, so nothing reaches the disk and an exported sheet can be read in again.
 */
import { expect, test, vi } from 'vitest';
import { page, render, until } from '../../testing/render';
import { setToastSink } from '../layout';
import { copyText } from './copyText';
import { downloadFile } from './downloadFile';
import { exportSheet, readSheet } from './sheets';

const collectToasts = () => {
  const messages: string[] = [];
  setToastSink((message, level) => messages.push(`${level}: ${message}`));
  return messages;
};

/** Captures what the page would download. */
async function saved(work: () => Promise<unknown>): Promise<{ name: string; content: Blob } | undefined> {
  // The content stays a promise because a click listener cannot wait; it is awaited once the work
  // is done.
  let file: { name: string; content: Promise<Blob> } | undefined;
  const catchDownload = (event: MouseEvent) => {
    // Clicks on anything but a link with a download name pass through untouched.
    if (!(event.target instanceof HTMLAnchorElement) || !event.target.download) return;
    event.preventDefault();
    // The fetch starts within the click, so an object URL may be revoked afterwards.
    file = { name: event.target.download, content: fetch(event.target.href).then(answer => answer.blob()) };
  };
  window.addEventListener('click', catchDownload, true);
  // The work must click its link before its promise resolves, since the listener is removed right
  // after.
  await work();
  window.removeEventListener('click', catchDownload, true);
  return file && { name: file.name, content: await file.content };
}

test('a copy restores the focus, and an empty one is reported', async () => {
  const copied = vi.fn();
  render(
    <button type="button" onClick={async () => copied(await copyText('提示词', '提示词已复制'), await copyText(undefined))}>
      复制
    </button>,
  );
  const button = page.getByRole('button', { name: '复制' });
  await expect.element(button).toBeVisible();
  const messages = collectToasts();
  await button.click();
  await until(() => copied.mock.calls.length);
  // One click gives one call with both results: true for the text, false for undefined.
  expect(copied.mock.calls).toEqual([[true, false]]);
  expect(document.activeElement).toBe(button.element());
  expect(document.querySelector('textarea')).toBeNull();
  expect(messages).toEqual(['success: 提示词已复制', 'error: 暂无可复制内容']);
});

test('a download is saved with the extension of its type; a refusal is reported', async () => {
  const messages = collectToasts();
  // The name passed below has no extension, so .png can only come from the type of the content.
  const address = URL.createObjectURL(new Blob(['x'], { type: 'image/png' }));
  expect((await saved(() => downloadFile(address, '现场照片')))?.name).toBe('现场照片.png');
  // Keeps errors logged by the expected failures out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await saved(() => downloadFile(`${location.origin}/__no_such_file__.bin`))).toBeUndefined();
  expect(await saved(() => downloadFile(''))).toBeUndefined();
  expect(messages[0]).toBe('success: 已开始下载');
  expect(messages[2]).toBe('error: 下载失败：缺少下载地址');
  // Only the start is compared, as the rest depends on how the request failed.
  expect(messages[1]).toMatch(/^error: 下载失败：/);
});

test('an exported sheet holds its texts as texts', async () => {
  // The zeros of 007 must survive and =1+1 must not be calculated; the number 12.5 is read back as
  // text.
  const rows = [
    ['编号', '金额'],
    ['007', '=1+1'],
    ['008', 12.5],
  ];
  const file = await saved(() => exportSheet('记账流水明细-2025-03', '2025-03', rows, [16, 12]));
  expect(file?.name).toBe('记账流水明细-2025-03.xlsx');
  expect(await readSheet(new File([file!.content], file!.name))).toEqual([
    ['编号', '金额'],
    ['007', '=1+1'],
    ['008', '12.5'],
  ]);
});
