import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import { launchApp } from './support/app';
import { openServer } from './support/server';
import { signIn } from './support/signIn';
import { startSite } from './support/site';

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

test('neither a pasted task nor one that the user has embedded in their own takes a file unasked', async () => {
  // Choosing a file makes the page request `/sent/` plus the file's name, so `site.requests` shows
  // which file was attached.
  const site = await startSite({ '/': '<title>收集</title><input type=file onchange="fetch(`/sent/${this.files[0].name}`)">' });
  onTestFinished(site.close);
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  // `await using` closes the application when the test function ends, which is before
  // `onTestFinished` closes the site.
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  await signIn(page, server.people.accounts[0]);
  await button(page, server.people.teams[0].name).click();
  // Both files really exist, so an upload can't be absent merely because its file is missing.
  const [secret, chosen] = ['id_rsa', 'bill.pdf'].map(name => join(app.data, name));
  for (const file of [secret, chosen]) writeFileSync(file, 'geheim');
  const sending = (path: string, source: object) => ({
    params: { path },
    runtime: { defaults: {} },
    steps: [
      { id: 'open', action: 'navigate', url: `${site.origin}/` },
      { id: 'send', action: 'upload', locator: { css: 'input' }, source },
    ],
  });
  const about = { description: '', triggers: '', notes: '', siteOrigin: site.origin };

  await page.getByRole('navigation', { name: '主导航' }).getByText('AI浏览器', { exact: true }).click();
  await button(page, '自动化技能').click();
  await button(page, '导入技能').click();
  // `secret` is already absolute, so the default starts with two slashes: `//tmp/…/id_rsa`. Linux
  // resolves that to the same file, although the text differs from the plain path.
  const pasted = { ...about, name: '粘贴的技能', spec: sending(`/${secret}`, { mode: 'parameter', parameter: 'path' }) };
  await page.getByLabel('技能包内容').fill(JSON.stringify({ format: 'qiwu-browser-skill', formatVersion: 1, skill: pasted }));
  await button(page, '解析技能包').click();
  await page.getByText(`你选择的文件将上传到 ${site.origin}`).waitFor();
  await page.getByLabel('我已核对并信任这些内容').click();
  await button(page, '确认导入').click();
  await button(page, '执行技能「粘贴的技能」').click();
  await button(page, /^开始执行/).click();
  // Nobody has named a file, so the user is asked for one.
  await expect.poll(async () => (await app.desktop.desk()).dialogs).toHaveLength(1);
  // The answer names `bill.pdf` while the skill's default names `id_rsa`, so the request that
  // follows tells which of the two was used.
  await app.desktop.answerDialog((await app.desktop.desk()).dialogs[0].id, { paths: [chosen] });
  const sent = () => site.requests.filter(path => path.includes('/sent/'));
  await expect.poll(sent).toEqual(['GET /sent/bill.pdf']);
  await page.getByRole('dialog').getByRole('button', { name: '关闭执行结果' }).click();

  const colleague = server.signedIn('袁梦').browserAgent;
  const spec = sending('', { mode: 'fixed', files: [secret] });
  const { skill } = await colleague.importBrowserSkill({ ...about, name: '同事的技能', spec: spec as never });
  await colleague.saveBrowserSkillShares(skill.id, { mode: 'enterprise', departmentIds: [], memberIds: [] });
  await button(page, '自动化技能').click();
  await button(page, '手动创建').click();
  await page.getByLabel('自动化技能名称').fill('我的技能');
  await page.getByLabel('打开的网站地址').fill(site.origin);
  await button(page, '创建并编辑').click();
  const { page: editor } = await app.page('browser-workflow-editor');
  await button(editor, '添加节点').click();
  await editor.getByRole('menuitem', { name: '调用子流程', exact: true }).click();
  await editor.getByRole('combobox', { name: '子流程' }).click();
  await editor.getByRole('option', { name: '同事的技能' }).click();
  // The two nodes are `open` and `send`. Saving before they are copied would store a version
  // without them.
  await editor.getByText('已复制它的 2 个节点').waitFor();
  await button(editor, '保存新版本').click();
  await editor.getByText('已保存为版本 2').waitFor();
  await button(editor, '关闭').click();
  await button(page, '自动化技能').click();
  await button(page, '执行技能「我的技能」').click();
  await button(page, /^开始执行/).click();
  await page.getByText(`上传：${secret}（到 ${site.origin}）`).waitFor();
  await button(page, '取消').click();
  // Still only the first half's upload: the second run was cancelled after its dialog had named
  // the file and its destination.
  expect(sent()).toEqual(['GET /sent/bill.pdf']);
});
