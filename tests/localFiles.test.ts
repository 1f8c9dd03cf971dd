/*
 * Checks how a page reaches files through the `qiwu` bridge: cached remote pictures, pictures on
 * the disk, copies of files, stored conversations and the file dialog. A small site is both the
 * interface and the API address, and one temporary folder holds the application's data and the
 * test's files. The steps share one cache, so the counts at its clearing depend on what came
 * before.
 */
import { mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import { launchApp } from './support/app';
import { removeFolder } from './support/removeFolder';
import { startSite } from './support/site';

declare const qiwu: Qiwu;

/**
 * The temporary folder can be a symbolic link, as on macOS. The resolved path is needed because
 * the picked file's path is compared literally below.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'local-files-')));
afterAll(() => removeFolder(folder));

test('a page shows copies of remote pictures and pictures of a project, and gets the files that the user chooses', async () => {
  const picture = await readFile(join(import.meta.dirname, '../assets/icon-128.png'));
  const site = await startSite({
    '/': '<title>主界面</title>',
    '/remote.png': { body: picture, headers: { 'content-type': 'image/png' } },
  });
  await using app = await launchApp({
    data: join(folder, 'data'),
    env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin },
  });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('主界面');

  const remote = `${site.origin}/remote.png`;
  const cached = () => page.evaluate(async url => (await qiwu.cacheResolveMany([url]))[url], remote);
  // The first call must be this one: it still gets the remote address back, and later calls get
  // the copy's address once that is ready.
  expect(await cached()).toBe(remote);
  await expect.poll(cached).toMatch(/^qiwu-cache:/);
  // The space and the Chinese characters make the preview address depend on correct escaping.
  writeFileSync(join(folder, '截图 1.png'), picture);
  const local = await page.evaluate(url => qiwu.conversationLocalResource({ url }), join(folder, '截图 1.png'));
  if (!local.available) throw new Error('The picture was not found');
  for (const address of [await cached(), local.previewUrl]) {
    // `decode` rejects when the picture can't be shown, and `fetch` reads the same address as
    // data, so both ways of loading are covered. The equal length shows that the original file
    // arrives, not a converted one.
    const seen = await page.evaluate(async src => {
      const image = Object.assign(new Image(), { src });
      await image.decode();
      return { width: image.naturalWidth, bytes: (await (await fetch(src)).arrayBuffer()).byteLength };
    }, address);
    expect(seen, address).toEqual({ width: 128, bytes: picture.length });
  }
  expect(await page.evaluate(path => qiwu.copyLocalArtifacts([{ path }]), local.path)).toMatchObject({ copied: true });

  const key = { scope: 'team', sessionId: 's1' };
  await page.evaluate(input => qiwu.conversationCacheWrite(input), { ...key, messages: ['你好'] });
  expect(await page.evaluate(input => qiwu.conversationCacheRead(input), key)).toMatchObject({ messages: ['你好'] });
  // One remote picture and one conversation make 2. The local picture was shown too, but isn't
  // counted.
  expect(await page.evaluate(() => qiwu.cacheClear())).toMatchObject({ resourceCount: 1, conversationCount: 1, count: 2 });

  writeFileSync(join(folder, 'a.py'), 'print(1)');
  // This isn't awaited yet: the call ends when the dialog is answered, which happens further down,
  // so waiting here would block the test.
  const picked = page.evaluate(() => qiwu.pickTextFile({ extensions: ['.py'] }));
  const dialog = async () => (await app.desktop.desk()).dialogs[0];
  await expect.poll(async () => (await dialog())?.title).toBe('选择文本文件');
  await app.desktop.answerDialog((await dialog()).id, { paths: [join(folder, 'a.py')] });
  expect(await picked).toEqual({ path: join(folder, 'a.py'), content: 'print(1)' });
  await site.close();
});
