/*
 * Checks saving files from the name and content that reach the disk and from the messages shown to
 * the user. Toasts are caught by a replacement sink, and savedFile runs an action and returns the
 * file it saved, if there was one. Image content comes from object URLs, so no outside server is
 * needed.
 */
import { expect, test, vi } from 'vitest';
import { savedFile } from '../../testing/files';
import { setToastSink } from '../layout';
import { downloadFile, downloadFileName, downloadFiles } from './downloadFile';
import { exportSheet, readSheet } from './sheets';

const collectToasts = () => {
  const messages: string[] = [];
  // The level is put in front, so one comparison covers both the kind of message and its text.
  setToastSink((message, level) => messages.push(`${level}: ${message}`));
  return messages;
};

test('a download is saved with the extension of its type; a refusal is reported', async () => {
  const messages = collectToasts();
  const address = URL.createObjectURL(new Blob(['x'], { type: 'image/png' }));
  expect((await savedFile(() => downloadFile(address, '现场照片')))?.name).toBe('现场照片.png');
  // Failures are expected here, so their console output is silenced.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await savedFile(() => downloadFile(`${location.origin}/__no_such_file__.bin`))).toBeUndefined();
  expect(await savedFile(() => downloadFile(''))).toBeUndefined();
  // Messages keep the order of the three calls: success, missing file, empty address.
  expect(messages[0]).toBe('success: 已开始下载');
  expect(messages[2]).toBe('error: 下载失败：缺少下载地址');
  expect(messages[1]).toMatch(/^error: 下载失败：/);
});

test.each([
  ['3#仓库盘点.xlsx', '3#仓库盘点.xlsx'],
  ['报价 #1 最终?.pdf', '报价 #1 最终?.pdf'],
  ['3#楼现场', '3#楼现场.png'],
  ['报价.v2#1.xlsx', '报价.v2#1.xlsx'],
  ['报价.v2#1.xlsx?sign=a', '报价.v2#1.xlsx'],
  ['合同.pdf?sign=a#2', '合同.pdf'],
  ['合同.pdf?from=b.png', '合同.pdf'],
  ['', '9f3a.png'],
])('a file named “%s” is saved as “%s”', (name, saved) => {
  // The address has a slash and a dot in its query, which must not count: the empty name yields
  // “9f3a” and the extension of the type.
  expect(downloadFileName('https://files.example/2026/9f3a?sign=a/b.c', 'image/png', name)).toBe(saved);
});

test('a batch of downloads is reported once, with its failures', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const messages = collectToasts();
  const good = URL.createObjectURL(new Blob(['x'], { type: 'image/png' }));
  await savedFile(() => downloadFiles([good, good], '张图片'));
  await savedFile(() => downloadFiles([good, `${location.origin}/__no_such_file__.bin`], '张图片'));
  // One message for each batch, not for each file.
  expect(messages).toEqual(['success: 已开始下载 2 张图片', 'error: 已开始下载 1 张图片，另有 1 张图片下载失败']);
});

test('an exported sheet holds its texts as texts', async () => {
  const rows = [
    ['编号', '金额'],
    ['007', '=1+1'],
    ['008', 12.5],
  ];
  const file = await savedFile(() => exportSheet('记账流水明细-2025-03', '2025-03', rows, [16, 12]));
  expect(file?.name).toBe('记账流水明细-2025-03.xlsx');
  // Leading zeros survive and “=1+1” isn't calculated. The number 12.5 is read back as text.
  expect(await readSheet(new File([file!.content], file!.name))).toEqual([
    ['编号', '金额'],
    ['007', '=1+1'],
    ['008', '12.5'],
  ]);
});
