/*
 * Publishes a project through a coding task in the real application, then brings in a second
 * computer with its own folder. Both edit the same file, so the next pull conflicts, and a second
 * publication has to be refused. The steps depend on their order: the second computer pulls after
 * the first release, and pushes before the first computer pulls again.
 */
import { expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { deviceHub } from '../standins/server/areas/device/hub';
import { launchApp, signInPageOf } from './support/app';
import { makeFolder, openPlatform } from './support/codePlatform';

declare const qiwu: Qiwu;

test('a task publishes its application; a second computer’s changes are kept, and a conflict is reported', async () => {
  const { origin, kit, people, product, projectId, bindComputer } = await openPlatform();
  const releases = async () => (await product.listCodeReleases()).releases.filter(release => release.projectId === projectId);
  const { path: cwd, write, read } = makeFolder();
  const app = await launchApp({ env: { QIWU_API_DEV: origin } });
  const page = await signInPageOf(app);
  await page.evaluate(token => qiwu.syncAuth(token), people.signIn(people.accounts[0].id, people.teams[0].id).token);
  await expect.poll(() => deviceHub(kit).devices.some(({ id }) => deviceHub(kit).isOnline(id))).toBe(true);
  // A rejected task becomes an object with the same content field, so success and failure are
  // checked alike.
  const run = (task: string) =>
    page.evaluate(request => qiwu.code.runTask(request).catch((error: Error) => ({ content: error.message })), {
      cwd,
      projectId,
      task,
      sessionId: 's',
    });

  write({
    'package.json': '{"type":"module","scripts":{"build":"node --check app.js","start":"node app.js"}}',
    'package-lock.json': '{}',
    'app.js': "import { createServer } from 'node:http';\ncreateServer().listen(process.env.PORT, '0.0.0.0');\n",
  });
  expect((await run('把标题改成“巡店”，然后发布，说明：第一版')).content).toContain('正式发布任务已提交');
  await expect.poll(releases).toMatchObject([{ version: 1, status: 'active', releaseNotes: '第一版' }]);
  const [release] = await releases();
  expect(await (await fetch(release.deploymentUrl)).text()).toContain('<h1>巡店</h1>');

  const { repository } = bindComputer('other');
  const other = makeFolder();
  await repository.pull({ cwd: other.path, projectId });
  other.write({ 'public/index.html': '同事的首页', '新文件.txt': '新' });
  await repository.push({ cwd: other.path, projectId });
  // Changed without pulling first, so both sides now have their own version of this file, while
  // 新文件.txt exists on one side only.
  write({ 'public/index.html': '我的首页' });
  const pull = () => page.evaluate(place => qiwu.code.repositoryPull(place), { cwd, projectId });
  expect(await pull()).toMatchObject({ conflict: true, conflicts: ['public/index.html'] });
  // The conflicting file keeps both texts, the local one first, and the new file arrives despite
  // the conflict.
  expect([read('public/index.html'), read('新文件.txt')]).toEqual([expect.stringMatching(/我的首页.*同事的首页/s), '新']);
  expect((await run('发布，说明：第二版')).content).toContain('代码冲突');
  // Still one release: the task stopped at the conflict before publishing anything.
  expect(await releases()).toHaveLength(1);
  await app.close();
});
