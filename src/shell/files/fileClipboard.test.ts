/*
 * Checks what is handed to the system for each platform, without touching a real clipboard. A fake
 * `execFile` records the program calls for macOS and Windows, and a fake clipboard records the
 * buffer written on Linux.
 */
import { expect, test } from 'vitest';
import { copyFilesToClipboard, MAC_COPY_FILES_SCRIPT } from './fileClipboard';

test('files are copied as files on every system', async () => {
  const calls: [string, string[]][] = [];
  const execFile = (program: string, args: string[], _options: object, done: (error: Error | null) => void) => {
    calls.push([program, args]);
    // Reports failure through the callback, as the real function does, so the test sees it become
    // a rejected promise.
    done(args.includes('/gone') ? new Error('找不到文件') : null);
  };
  const paths = ['/files/report.json', "/files/它's 1.png", '/files/report.json'];
  await copyFilesToClipboard(paths, { platform: 'darwin', execFile });
  await copyFilesToClipboard(paths, { platform: 'win32', execFile });
  expect(calls[0]).toEqual(['/usr/bin/osascript', ['-e', MAC_COPY_FILES_SCRIPT, ...paths.slice(0, 2)]]);
  // The script is the last argument. Its first quoted text is the base64 list, which must decode
  // to the two distinct paths.
  const command = calls[1][1].at(-1)!;
  expect(JSON.parse(Buffer.from(command.match(/'([^']*)'/)![1], 'base64').toString())).toEqual(paths.slice(0, 2));
  await expect(copyFilesToClipboard(['/gone'], { platform: 'darwin', execFile })).rejects.toThrow('找不到文件');

  const written: string[] = [];
  const clipboard = { writeBuffer: (format: string, data: Buffer) => void written.push(format, data.toString()) };
  await copyFilesToClipboard(['/files/a b.json'], { platform: 'linux', clipboard });
  expect(written).toEqual(['text/uri-list', 'file:///files/a%20b.json\r\n']);
  await expect(copyFilesToClipboard([''], { platform: 'linux', clipboard })).rejects.toThrow('没有可复制的文件');
  await expect(copyFilesToClipboard(['/a'], { platform: 'linux' })).rejects.toThrow('当前系统不支持复制文件');
});
