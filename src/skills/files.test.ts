/*
 * Runs upload and download steps against a local site and real files on disk. makeFiles writes
 * folders with known sizes and times, the upload fields write what they received into the title of
 * the top page, and downloads are judged by the run's trace, its artifacts and the folder's
 * content. The tests share the site, and each opens its page through setup.
 */
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { type Site, startSite } from '../../tests/support/site';
import { setUpRunner } from './testing/run';

/**
 * Writing to top lets a field inside the frame report to the same title as one on the page. Name
 * and size are joined, as in 文件10.xlsx1.
 */
const reportFiles = `onchange="top.document.title = Array.from(this.files, file => file.name + file.size).join()"`;
let site: Site;
beforeAll(async () => {
  const attachment = {
    'content-type': 'text/csv',
    'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent('离职名单.csv')}`,
  };
  site = await startSite({
    '/upload': `<label id="area">选择附件<input type="file" multiple ${reportFiles}></label><iframe src="/inner"></iframe>`,
    '/inner': `<input id="inner" type="file" ${reportFiles}>`,
    '/downloads': '<a id="get" href="/list.csv">导出</a> <button id="idle">没有文件</button>',
    '/list.csv': { body: 'a,b\n', headers: attachment },
  });
});
afterAll(() => site.close());
const setup = setUpRunner();

function makeFiles(name: string, files: string[]): string {
  const folder = join(setup.folder, name);
  mkdirSync(folder, { recursive: true });
  // The first file is the shortest and the newest: 文件10.xlsx gets 1 byte and time 1000, 文件2.XLSX 2
  // bytes and 999, 说明.txt 3 bytes and 998.
  for (const [age, file] of files.entries()) {
    writeFileSync(join(folder, file), 'x'.repeat(age + 1));
    utimesSync(join(folder, file), 1000 - age, 1000 - age);
  }
  return folder;
}

test('files reach the intended field, including in a frame', async () => {
  const folder = makeFiles('附件', ['文件10.xlsx', '文件2.XLSX', '说明.txt']);
  const { run, browser } = await setup.open(`${site.origin}/upload`);
  const title = () => browser.see('document.title');
  const frame = { css: '#inner', frameUrl: `${site.origin}/inner`, inFrame: true };

  const source = { mode: 'folder', directory: '{{dir}}', pattern: '文件*', extensions: ['.xlsx'] };
  const wholeFolder = await run([{ id: 'a', action: 'upload', locator: { css: '#area' }, source, into: 'sent' }], {
    params: { dir: folder },
  });
  // The extension matches in either case, and 2 comes before 10 by number, where plain text order
  // would put 文件10 first.
  expect(wholeFolder.runTrace).toMatchObject([{ ok: true, reason: 'ok', uploadedFiles: 2, files: ['文件2.XLSX', '文件10.xlsx'] }]);
  expect(await title()).toBe('文件2.XLSX2,文件10.xlsx1');

  // 说明.txt now competes too, so it is the time that picks 文件10.xlsx.
  const newest = { ...source, extensions: [], pattern: '*', sortBy: 'modifiedTime', direction: 'desc', limit: 1 };
  expect((await run([{ id: 'b', action: 'upload', locator: frame, source: newest }], { params: { dir: folder } })).ok).toBe(true);
  expect(await title()).toBe('文件10.xlsx1');

  // The prefix and the 20 characters after it belong to the stored name; the page must see just
  // 主图.jpg.
  const stored = `qiwu-rpa-material-${'0a'.repeat(10)}-主图.jpg`;
  const material = { id: 'c', action: 'upload' as const, locator: { css: '#area' }, value: join(makeFiles('资料', [stored]), stored) };
  // The second run picks the file that the field already holds, and must succeed as well.
  for (const _time of ['first', 'again']) expect((await run([material])).runTrace).toMatchObject([{ ok: true, files: ['主图.jpg'] }]);
  expect(await title()).toBe('主图.jpg1');
});

// An unset placeholder is filled with nothing, which is why the first error ends at its colon.
test.each<[string, Partial<BrowserSkillStep>, string]>([
  ['a folder that was not given', { source: { mode: 'folder', directory: '{{unset}}' } }, '上传目录不存在：'],
  ['a missing file', { value: '/missing/a.txt' }, '上传文件不存在：/missing/a.txt'],
  ['a parameter that is empty, and a cancelled dialog', { source: { mode: 'parameter' } }, '已取消选择上传文件'],
  ['no file at all', { source: { mode: 'fixed' } }, '没有匹配到可上传的文件'],
])('nothing is uploaded: %s', async (_what, step, error) => {
  const { run } = await setup.open(`${site.origin}/upload`, {}, { choosePaths: async () => [] });
  expect(await run([{ id: 'a', action: 'upload', locator: { css: '#area' }, ...step }])).toMatchObject({ ok: false, error });
});

test('downloads are named and placed as the step says', async () => {
  const { run } = await setup.open(`${site.origin}/downloads`);
  const folder = makeFiles('下载', ['8月.csv']);
  // Going on after a failure lets the steps behind a skipped download still run. The spread of
  // more comes last so that it can replace the locator.
  const get = (id: string, destination: object, more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
    id,
    action: 'download',
    locator: { css: '#get' },
    destination: { mode: 'fixed', directory: folder, ...destination },
    failurePolicy: 'continue',
    ...more,
  });
  // The ../ is dropped and a name already taken gets a counter, giving 8月 (1).csv inside the
  // folder; the colon becomes an underscore. The .csv is added from the download, as no step gives
  // an extension.
  const { runTrace, artifacts, outputDirectory } = await run([
    get('renamed', { fileName: '../8月' }),
    get('timed', { fileName: '12:30 导出' }),
    get('skipped', { fileName: '8月', collision: 'skip' }),
    get('replaced', { fileName: '8月', collision: 'overwrite' }),
    get('usual', { mode: 'downloads' }),
    get('none', {}, { locator: { css: '#idle' }, timeoutMs: 1000 }),
  ]);
  expect(runTrace.map(({ ok, error }) => ok || error)).toEqual([
    true,
    true,
    '下载未完成：同名文件已存在，已按设置跳过',
    true,
    true,
    '下载未完成：点击后没有开始下载',
  ]);
  expect(artifacts.map(({ path }) => path)).toEqual([
    join(folder, '8月 (1).csv'),
    join(folder, '12_30 导出.csv'),
    join(folder, '8月.csv'),
    join(outputDirectory, '离职名单.csv'),
  ]);
  // The file held a single x before, so this content shows that it was replaced.
  expect(readFileSync(join(folder, '8月.csv'), 'utf8')).toBe('a,b\n');
  expect(readdirSync(folder).sort()).toEqual(['12_30 导出.csv', '8月 (1).csv', '8月.csv']);
  expect(basename(outputDirectory)).toMatch(/^\d{8}-\d{6}_网页任务_browser-run-/);
});
