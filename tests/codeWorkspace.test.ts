/*
 * Takes one project through its life in the interface: it is created, previewed, published twice,
 * rolled back and merged with a second computer's change. The steps build on each other, because
 * release numbers, the project's id and the folder's contents carry over, so none can be moved or
 * dropped alone. Actions go through the page, while results are checked where they take effect: in
 * the platform's release list, on the deployed page and in the files of the two folders.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp } from './support/app';
import { makeFolder, openPlatform } from './support/codePlatform';
import { signIn } from './support/signIn';

test('without a model an application is made, previewed, published, rolled back and merged with a colleague’s change', async () => {
  const { origin, people, product, bindComputer } = await openPlatform({ ui: join(import.meta.dirname, '../build/ui') });
  const folder = makeFolder();
  await using app = await launchApp({ env: { QIWU_API_DEV: origin, QIWU_APP_DEV_URL: `${origin}/` } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  // More than one button can have the same name at a time, so the last one in the document is
  // taken. The exact match keeps a short name from finding a longer one that contains it.
  const click = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
  const see = (text: string) => page.getByText(text).first().waitFor();
  const enter = (section: string) => page.getByRole('navigation', { name: '主导航' }).getByText(section).click();
  async function say(text: string) {
    await page.getByPlaceholder('描述你想构建或修改的内容').fill(text);
    await page.keyboard.press('Enter');
  }

  await signIn(page, people.accounts[0]);
  await page.getByRole('button', { name: people.teams[0].name }).click();
  await enter('AI编程');
  await click('新建应用');
  await click('创建全新应用');
  await page.getByLabel('应用名称').fill('值班表');
  await page.getByLabel('本地文件夹').fill(folder.path);
  await click('创建应用');
  await page.getByRole('heading', { name: '值班表' }).waitFor();

  await say('做一个“值班”应用');
  await page.getByText('绿色').click();
  await page.getByRole('button', { name: /^提交/ }).click();
  await see('主题色是绿色');
  await click('预览');
  const preview = await app.page('值班');
  await preview.page.getByRole('heading', { name: '值班' }).waitFor();
  // The title is a mark on this very document. A second preview window, or a reload of this one,
  // would show the page's own title again.
  await preview.page.evaluate(() => {
    document.title = '还在';
  });
  await click('预览'); // brings the running preview to the front
  await expect.poll(async () => (await app.desktop.desk()).windows.find(({ focused }) => focused)?.title).toContain('AI编程预览');
  expect(await preview.page.title()).toBe('还在');

  const projectId = (await product.listCodeProjects()).projects.find(({ name }) => name === '值班表')!.id;
  // The list is asked for anew on each call, because publishing and rolling back change which
  // release is active.
  const live = async () =>
    (await product.listCodeReleases()).releases.find(entry => entry.projectId === projectId && entry.status === 'active');
  const livePage = async () => (await fetch((await live())!.deploymentUrl)).text();
  async function publish(note: string, version: number) {
    await click('发布');
    await page.getByLabel('版本更新说明').fill(note);
    await click('确认发布');
    // Earlier result cards stay in the conversation, so this waits for the card with index
    // `version - 1`: for version 2 that is the second one. The function must therefore be called
    // with 1, 2 and so on, in order.
    await page
      .getByText('发布结果')
      .nth(version - 1)
      .waitFor();
    await expect.poll(live).toMatchObject({ version, releaseNotes: note });
  }
  await publish('第一版', 1);
  await say('把标题改成“本周值班”');
  await publish('新标题', 2);
  expect(await livePage()).toContain('<h1>本周值班</h1>');
  await click('应用管理');
  await page.getByRole('menuitem', { name: '发布历史' }).click();
  await click('回滚到此版本');
  await click('确认回滚');
  // A rollback makes a further release instead of reviving the old one: after versions 1 and 2 the
  // live one is v3, with the first version's heading.
  await page.getByRole('article', { name: 'v3' }).getByText('当前线上').waitFor();
  expect(await livePage()).toContain('<h1>值班</h1>');
  await page
    .getByRole('button', { name: /^关闭(抽屉)?$/ })
    .last()
    .click();

  const { repository } = bindComputer('colleague');
  const theirs = makeFolder();
  await repository.pull({ cwd: theirs.path, projectId });
  theirs.write({ 'notes.txt': '同事写的\n' });
  await repository.push({ cwd: theirs.path, projectId });
  // The colleague's file has already been pushed and this folder hasn't pulled it, so both sides
  // have added the same file with different text when the pull begins.
  folder.write({ 'notes.txt': '我写的\n' });
  await click('协作');
  await click('拉取最新代码');
  await see('双方的修改都已保留');
  await repository.pull({ cwd: theirs.path, projectId });
  // Reading the colleague's folder shows that the merged text was also sent to the platform. The
  // pattern allows just white space around the two lines, so conflict markers would fail it.
  expect(theirs.read('notes.txt')).toMatch(/^\s*我写的\s+同事写的\s*$/);

  await enter('AI应用');
  await click('打开值班表');
  await (await app.page((await live())!.deploymentUrl)).page.getByRole('heading', { name: '值班' }).waitFor();
});
