/*
 * Exercises the file modules of this folder against real files in a temporary project, which is
 * created before each test and removed after it. System dialogs, the shell, the clipboard and
 * downloads are replaced by fakes that record their calls. Windows paths are tested on any system
 * by passing in `win32` and a fake `realpath`. Thumbnails are the exception: they are made by a
 * real hidden window, so these tests need Electron.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join, win32 } from 'node:path';
import { pathToFileURL } from 'node:url';
import { createCanvas } from '@napi-rs/canvas';
import type { OpenDialogOptions } from 'electron';
import { BrowserWindow, nativeImage } from 'electron';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createArtifacts } from './artifacts';
import { resolveConversationLocalResource } from './conversationLocalResource';
import { createPickers } from './pickers';
import { projectFileUrl, resolveProjectFile, serveProjectFile } from './projectFileProtocol';
import { createRemoteMaterials } from './remoteMaterials';
import { readThumbnail } from './thumbnails';

let folder: string;
let root: string;
beforeEach(() => {
  // The temporary folder can itself be reached through a link, as on macOS. The tested code
  // returns real paths, so the expected ones must be real too.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'files-')));
  // Merely a path at first; the project folder comes into being with the first `put`.
  root = join(folder, 'project');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Writes a file inside the project, or next to it. */
function put(path: string, content: string | Buffer = 'x') {
  const whole = join(root, path);
  // Creates missing parent folders, so a test can name a nested path directly.
  mkdirSync(join(whole, '..'), { recursive: true });
  writeFileSync(whole, content);
  return whole;
}

test('a project’s image is found however a text spells its path', async () => {
  const spaced = put('截图/第 1 张.png', 'picture');
  // Both "a%20b.png" and "a b.png" exist, which proves that the literal name wins over the decoded
  // one.
  const literal = put('a%20b.png');
  put('a b.png');
  const site = put('public/images/x y.png');
  // "%zz" is no valid escape, so decoding it fails; the file must still be found by its literal
  // name.
  const odd = put('100%zz.png');
  for (const [path, expected] of [
    [encodeURI('截图/第 1 张.png'), spaced],
    [encodeURI(spaced), spaced],
    ['a%20b.png', literal],
    ['/images/x%20y.png', site],
    ['100%zz.png', odd],
  ])
    expect(resolveProjectFile(root, path), path).toBe(expected);
  const answer = await serveProjectFile({ url: projectFileUrl(root, encodeURI('截图/第 1 张.png')) });
  expect([answer.status, answer.headers.get('content-type'), await answer.text()]).toEqual([200, 'image/png', 'picture']);
});

test('nothing outside a project is served, no other kind of file, and none that is too large', async () => {
  put('a.txt');
  // A folder whose name ends like a picture, so the extension alone can't be enough.
  put('folder.png/x');
  put('../outside.png');
  symlinkSync(join(folder, 'outside.png'), join(root, 'link.png'));
  // One byte over 30 MB. Extending the file by `truncateSync` avoids building that much data in
  // memory.
  truncateSync(put('large.png'), 30 * 1024 * 1024 + 1);
  const status = async (path: string) => (await serveProjectFile({ url: projectFileUrl(root, path) })).status;
  for (const path of ['../outside.png', '..%2Foutside.png', join(folder, 'outside.png'), 'link.png', 'a.txt', 'folder.png', ''])
    expect(await status(path), path).toBe(400);
  expect(await status('large.png')).toBe(404);
});

test('a file that a conversation names is located, and its preview address locates it again', () => {
  const file = put('.work/报告 1.pdf');
  // The last spelling has a query and a fragment. No file has that whole name, so it is found once
  // "?v=1#top" is cut off.
  for (const url of [file, pathToFileURL(file).href, '.work/报告 1.pdf', encodeURI('.work/报告 1.pdf'), `${file}?v=1#top`]) {
    const found = resolveConversationLocalResource({ url, projectRoot: root, deviceId: 'd1' }, 'd1');
    expect(found, url).toMatchObject({ available: true, path: file });
    // The preview address carries its own folder and file name, so it resolves without a
    // `projectRoot`.
    if (found.available) expect(resolveConversationLocalResource({ url: found.previewUrl }, 'd1')).toEqual(found);
  }
});

test('a "#" or "?" can belong to the name', () => {
  const file = put('3#仓库.xlsx');
  // The first two are found as they stand, before anything after "#" is cut off. The third is
  // found after decoding "%23".
  for (const url of [file, '3#仓库.xlsx', '3%23仓库.xlsx'])
    expect(resolveConversationLocalResource({ url, projectRoot: root }, 'd1'), url).toMatchObject({ path: file });
});

test('files elsewhere are not available', () => {
  const file = put('a.pdf');
  put('../outside.pdf');
  // Exists below the project, so "/elsewhere/a.pdf" would be found if an absolute path were also
  // tried relative to the project.
  put('elsewhere/a.pdf');
  // The link lies inside the project but its target doesn't, and the target's real path is what
  // counts.
  symlinkSync(join(folder, 'outside.pdf'), join(root, 'link.pdf'));
  // "C:\a.pdf" passes the scheme check. Where paths have no drives it is then a relative name, and
  // no such file exists in the project.
  const unavailable = [
    ['another computer', { url: file, deviceId: 'd2' }],
    ['a missing file', { url: `${file}x` }],
    ['a folder', { url: root }],
    ['the web', { url: 'https://host/a.pdf' }],
    ['a drive', { url: 'C:\\a.pdf' }],
    ['a way out', { url: '../outside.pdf' }],
    ['a hidden way out', { url: '%2e%2e/outside.pdf' }],
    ['a link out', { url: 'link.pdf' }],
    ['an absolute path is not one of the project', { url: '/elsewhere/a.pdf' }],
    ['a relative path without a project', { url: 'a.pdf', projectRoot: '' }],
  ] as const;
  for (const [what, input] of unavailable)
    expect(resolveConversationLocalResource({ projectRoot: root, ...input }, 'd1'), what).toEqual({ available: false });
});

test('on Windows no path can trigger a network sign-in to another computer', () => {
  // Answers that nothing exists, with the error code the resolver takes for a missing file, and
  // records which paths were looked up.
  const realpath = vi.fn(() => {
    throw Object.assign(new Error('missing'), { code: 'ENOENT' });
  });
  const files = { path: win32, realpath };
  const project = 'C:\\project';
  // The host appears as a plain path, with forward slashes, in a file address, in the long UNC
  // form, in a preview address and as the project folder itself.
  for (const [url, projectRoot] of [
    ['\\\\host\\share\\a.png', project],
    ['//host/share/a.png', project],
    ['file://host/share/a.png', project],
    ['\\\\?\\UNC\\host\\share\\a.png', project],
    [projectFileUrl('\\\\host\\share', 'a.png'), ''],
    ['a.png', '\\\\host\\share'],
  ]) {
    expect(resolveConversationLocalResource({ url, projectRoot }, '', files), url).toEqual({ available: false });
    // The result alone would not be enough, because a lookup that fails has already contacted the
    // host.
    expect(realpath, url).not.toHaveBeenCalled();
  }
  expect(resolveProjectFile('\\\\host\\share', 'a.png', files)).toBe('');
  // A percent-encoded network path is treated as relative to the project; the remote host is still never contacted.
  resolveConversationLocalResource({ url: '%5C%5Chost%5Cshare%5Ca.png', projectRoot: project }, '', files);
  // The text starts with "%" and so counts as relative. Its decoded form "\\host\share\a.png" is
  // skipped as a network path, and "host\share\a.png" is looked up below C:\project instead.
  expect(realpath.mock.calls.flat().filter(path => /^[\\/]{2}/.test(path))).toEqual([]);
  // Shows that lookups did happen, so the check before it isn't met by an empty list.
  expect(realpath).toHaveBeenCalled();
});

function artifactsWith(copyFiles = vi.fn(async (_paths: string[]) => {})) {
  // An empty answer from `openPath` means success; any other text is the error message.
  const shell = { showItemInFolder: vi.fn(), openPath: vi.fn(async () => '') };
  return { shell, copyFiles, artifacts: createArtifacts({ shell, copyFiles }) };
}

test('hidden files are shown in their folder but never opened', async () => {
  const hidden = put('.hidden/a.txt');
  const { shell, artifacts } = artifactsWith();
  expect(await artifacts.open(hidden)).toEqual({ opened: false, error: '文件不存在或属于隐藏文件' });
  expect(artifacts.reveal(hidden)).toEqual({ revealed: true });
  expect(artifacts.reveal(root)).toEqual({ revealed: false, error: '文件不存在' });
  shell.openPath.mockResolvedValue('没有可用的程序');
  expect(await artifacts.open(put('a.txt'))).toEqual({ opened: false, error: '没有可用的程序' });
  // The hidden file never reached `openPath`, and the folder never reached `showItemInFolder`; the
  // single calls come from "a.txt" and from revealing the hidden file.
  expect([shell.openPath.mock.calls.length, shell.showItemInFolder.mock.calls.length]).toEqual([1, 1]);
});

test('a program that a task has made or downloaded is shown in its folder, not run', async () => {
  const { shell, artifacts } = artifactsWith();
  // Covers upper case, a double extension where the last one counts, and trailing dots and spaces:
  // "y.exe. ." is judged as "y.exe".
  const programs = ['a.BAT', 'b.exe', '发票.pdf.lnk', 'c.desktop', 'd.xll', 'e.settingcontent-ms', 'f.iso', 'x.bat.', 'y.exe. .'].map(
    name => put(name),
  );
  // Showing the file in its folder also counts as opened, so the page reports no error.
  for (const program of programs) expect(await artifacts.open(program)).toEqual({ opened: true });
  expect(shell.showItemInFolder.mock.calls.flat()).toEqual(programs);
  expect(shell.openPath).not.toHaveBeenCalled();
});

test('artifacts are checked and copied within their limits', async () => {
  const file = put('a.txt');
  const { copyFiles, artifacts } = artifactsWith();
  // 600 entries, of which the first 500 are checked. The hidden ".b" shows up in `checked` but not
  // in `existing`.
  const asked = [file, `${file}x`, ...Array(598).fill(put('.b'))];
  expect(artifacts.status(asked)).toEqual({ existing: [file], checked: asked.slice(0, 500) });
  // The null entry, the duplicate and the missing file all drop out, so four entries yield a count
  // of 1.
  expect(await artifacts.copy([{ path: file }, null, { path: file }, { path: `${file}x` }])).toEqual({
    copied: true,
    count: 1,
    copiedAs: 'files',
  });
  expect(copyFiles.mock.calls).toEqual([[[file]]]);
  expect(await artifacts.copy([{ path: `${file}x` }])).toEqual({ copied: false, count: 0, error: '没有可复制的产出物' });
  // From here on the clipboard fails; its message must come back as a result, not as a rejection.
  copyFiles.mockRejectedValue(new Error('剪贴板被占用'));
  expect(await artifacts.copy([{ path: file }])).toEqual({ copied: false, count: 0, error: '剪贴板被占用' });
});

test('pictures get small previews, other files none', async () => {
  // `readThumbnail` works with the contents of a page, so a hidden window with an empty page is
  // loaded for it.
  const window = new BrowserWindow({ show: false });
  await window.loadURL('about:blank');
  const canvas = createCanvas(30, 20);
  const pictures = Object.entries({
    'b.png': canvas.toBuffer('image/png'),
    'b.jpg': canvas.toBuffer('image/jpeg'),
    'b.webp': canvas.toBuffer('image/webp'),
    'b.gif': Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64'),
    'b.bmp': Buffer.from('Qk0eAAAAAAAAABoAAAAMAAAAAQABAAEAGAAAAP8A', 'base64'),
  }).map(([name, bytes]) => {
    writeFileSync(put(name), bytes);
    return join(root, name);
  });
  // The first two have a picture's extension but contain just "x", the third is no picture type,
  // and the last doesn't exist. Each still gets an entry, with an empty preview.
  const others = [put('a.png'), put('a.heic'), put('a.txt'), join(root, 'none.png')];
  const previews = await artifactsWith().artifacts.previews([...pictures, ...others], path => readThumbnail(path, window.webContents));
  window.destroy();
  // Passes an empty preview through, so it stays distinguishable from a picture's size.
  const sizeOf = (dataUrl: string) => dataUrl && nativeImage.createFromDataURL(dataUrl).getSize();
  expect(previews.map(({ dataUrl }) => sizeOf(dataUrl))).toEqual([...pictures.map(() => ({ width: 96, height: 96 })), '', '', '', '']);
});

function pickersFor(...chosen: string[]) {
  // No chosen path stands for a cancelled dialog.
  const pickPaths = vi.fn(async (_options: OpenDialogOptions) => chosen);
  return { pickPaths, ...createPickers({ pickPaths }) };
}

// Sizes sit at a limit or one byte above it. A larger `maxBytes` doesn't lift the 512 KB ceiling,
// a negative one counts as 0, and 50,000 bytes, about 48.8 KB, are reported as 49 KB. Extensions
// are compared and reported in lower case.
test.each([
  ['pickTextFile', 64 * 1024, {}, undefined],
  ['pickTextFile', 64 * 1024 + 1, {}, '文件不能超过 64KB'],
  ['pickTextFile', 50_001, { maxBytes: 50_000 }, '文件不能超过 49KB'],
  ['pickTextFile', 512 * 1024 + 1, { maxBytes: 10_000_000 }, '文件不能超过 512KB'],
  ['pickTextFile', 2, { maxBytes: -5 }, '文件不能超过 0KB'],
  ['pickTextFile', 1, { extensions: ['.js', '.SH'] }, '只支持 .js、.sh 文件'],
  ['pickDataFile', 20 * 1024 * 1024, {}, undefined],
  ['pickDataFile', 20 * 1024 * 1024 + 1, {}, '文件不能超过 20MB'],
] as const)('%s with a file of %i bytes and %o: %s', async (method, bytes, options, failure) => {
  const file = put('script.PY');
  // `put` wrote a single byte; this sets the exact size of the row, padding with zero bytes.
  truncateSync(file, bytes);
  // The two methods take different options, so the cast lets one table serve both.
  const picked = pickersFor(file)[method]({ ...options } as never);
  if (failure) await expect(picked).rejects.toThrow(failure);
  else expect(await picked).toMatchObject({ path: file });
});

test('a chosen file comes with its content, a cancelled dialog with nothing', async () => {
  const file = put('表.py', '一');
  const { pickTextFile, pickPaths } = pickersFor(file);
  expect(await pickTextFile({ extensions: ['.py'] })).toEqual({ path: file, content: '一' });
  // The system dialog wants extensions without the dot, so ".py" is passed on as "py".
  expect(pickPaths).toHaveBeenCalledWith({
    title: '选择文本文件',
    properties: ['openFile'],
    filters: [{ name: '支持的脚本', extensions: ['py'] }],
  });
  expect(await pickersFor(file).pickDataFile()).toEqual({ path: file, contentBase64: '5LiA' });
  const cancelled = pickersFor();
  // The pickers of one file or folder answer null, but `pickFiles` an empty list.
  expect([await cancelled.pickDataFile(), await cancelled.pickFolderFiles(), await cancelled.pickFiles()]).toEqual([null, null, []]);
});

test('the files of a folder are listed level by level, without hidden ones and links', async () => {
  // The deepest file is created first, so the expected order can't come from the order of
  // creation.
  for (const path of ['deep/deeper/d.jpg', 'deep/c.PNG', 'b.txt', 'a.jpg', '.hidden/x.jpg', '.x.jpg']) put(path);
  symlinkSync(join(root, 'a.jpg'), join(root, 'link.jpg'));
  mkdirSync(join(root, 'closed'));
  // A folder that may not be read must not end the listing.
  chmodSync(join(root, 'closed'), 0);
  const { pickFolderFiles } = pickersFor(root);
  const names = async (options: object) => (await pickFolderFiles(options))?.files.map(file => basename(file));
  // Extensions are accepted with or without a dot and in any case; "b.txt" is left out by type.
  expect(await names({ extensions: ['JPG', '.png'] })).toEqual(['a.jpg', 'c.PNG', 'd.jpg']);
  // Without a type filter there are four visible files, so the maximum really cuts the list.
  expect(await names({ maxFiles: 3 })).toHaveLength(3);
});

test('server documents are saved as local files, and a repeated request reuses them', async () => {
  // Builds a new response per call, because a body can be read only once.
  const answers = vi.fn(async (_url: string) => new Response('内容'));
  const materials = createRemoteMaterials({ userDataDir: folder, fetch: answers });
  // The ftp address is dropped, so three items give two files. The spaces around the second
  // address are tolerated, "a/b:c.pdf" loses its separators, and "//" leaves nothing, so a
  // substitute name is used.
  const items = [{ url: 'ftp://host/x' }, { url: ' https://host/a ', name: 'a/b:c.pdf' }, { url: 'https://host/b', name: '//' }];
  const [named, unnamed] = await materials.materialize(items);
  expect(basename(named)).toMatch(/^qiwu-rpa-material-[0-9a-f]{20}-abc\.pdf$/);
  expect(basename(unnamed)).toMatch(/-资料-\d+$/);
  expect([readFileSync(named, 'utf8'), statSync(named).mode & 0o777]).toEqual(['内容', 0o600]);
  // The same item leads to the same path. The failures further down show that the server is asked
  // again all the same.
  expect(await materials.materialize([items[1]])).toEqual([named]);
  // The name of 240 characters before its extension must be shortened without losing ".pdf"; the
  // cut may fall between the two characters of a pair.
  const [long] = await materials.materialize([{ ...items[1], name: `${'春茶'.repeat(60)}.pdf` }]);
  expect(basename(long)).toMatch(/-(春茶)+春?\.pdf$/);

  answers.mockResolvedValueOnce(new Response('', { status: 403 }));
  await expect(materials.materialize([items[1]])).rejects.toThrow('资料“abc.pdf”下载失败（403）');
  // Never ends and announces no length. At 8 MB a piece, the seventh brings 56 MB, so the download
  // has to stop while receiving or the test would hang.
  const endless = new ReadableStream({ pull: controller => controller.enqueue(new Uint8Array(8 * 1024 * 1024)) });
  answers.mockResolvedValueOnce(new Response(endless));
  await expect(materials.materialize([items[1]])).rejects.toThrow('资料“abc.pdf”超过 50MB');
  const broken = new ReadableStream({ pull: controller => controller.error(new Error('net::ERR_CONNECTION_RESET')) });
  // Queues two failures: the first breaks while the body is read, the second before there is a
  // response. Both must give the same message, without the network's error code.
  answers.mockResolvedValueOnce(new Response(broken)).mockRejectedValueOnce(new Error('net::ERR_NAME_NOT_RESOLVED'));
  for (const _lost of ['while it is received', 'before'])
    await expect(materials.materialize([items[1]])).rejects.toThrow('资料“abc.pdf”下载失败，请检查网络后重试');
  // None of the failed downloads may damage the copy saved earlier.
  expect(readFileSync(named, 'utf8')).toBe('内容');
});
