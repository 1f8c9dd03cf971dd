/*
 * Checks what a skill run leaves behind, first when it ends normally and then when the application
 * is killed in the middle of one. Both starts share a data folder, so what the second one reports
 * must have been on the disk at the moment of the kill. The site is started once for the whole
 * file, while `app` is replaced at each start and closed by the final hook.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import type { SkillRunResult } from '../common/skill/run';
import type { BrowserSkillStep } from '../common/skill/spec';
import { launchApp, type RunningApp } from './support/app';
import { removeFolder } from './support/removeFolder';
import { type Site, startSite } from './support/site';

declare const qiwu: Qiwu;

const data = mkdtempSync(join(tmpdir(), 'run-records-'));
let site: Site;
let app: RunningApp;
beforeAll(async () => {
  // The two links cover two kinds of download: one is answered by the site with a file name in its
  // header, the other is a blob made in the page, which causes no request.
  site = await startSite({
    '/': '<title>主界面</title>',
    '/list': `<title>名单</title><a id="get" href="/list.csv">导出</a><ul><li>张三</li><li>李四</li></ul>
      <a id="made" download="made.csv">导出表格</a><script>made.href = URL.createObjectURL(new Blob(['c,d']))</script>`,
    '/list.csv': { body: 'a,b\n', headers: { 'content-type': 'text/csv', 'content-disposition': 'attachment; filename="list.csv"' } },
  });
});
afterAll(async () => {
  // `app` is still unset if the first launch failed. The folder is removed last, when no
  // application uses it any more.
  await app?.close();
  await site.close();
  await removeFolder(data);
});

async function start() {
  app = await launchApp({ data, env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  return (await app.page('主界面')).page;
}

test('a run leaves its files, and the next start reports which run was interrupted by the application’s exit', async () => {
  const before = await start();
  const open: BrowserSkillStep = { id: 'open', action: 'navigate', url: `${site.origin}/list` };
  const code = 'def main(input, vars):\n    return input.upper()';
  const get = { action: 'download' as const, locator: { css: '#get' } };
  // The destination names have no extension, and the files get it from the download: `名单` ends up
  // as `名单.csv`. The script step reads the parameter `word`, which is `abc`, and puts `ABC` back
  // into it.
  const steps: BrowserSkillStep[] = [
    open,
    { id: 'get', ...get, destination: { fileName: '名单' } },
    { id: 'page', action: 'extract', sourceMode: 'page', fileName: '整页' },
    { id: 'path', action: 'script', script: { code }, input: 'word', into: 'word', timeoutMs: 60_000 },
    { id: 'again', action: 'download', locator: { css: '#made' }, destination: { fileName: '采集之后' } },
  ];
  const spec = JSON.stringify({ meta: { name: '导出名单' }, params: { word: 'abc' }, steps });
  await before.evaluate(async text => {
    await qiwu.browser.scheduleSetContext({ enterpriseId: 'team', userId: 'user' });
    await qiwu.browser.confirmEdits(text, '[]');
  }, spec);
  const answer = await before.evaluate(text => qiwu.browser.runSkillInWindow(text), spec);
  const result: SkillRunResult = JSON.parse(answer.result ?? '{}');
  // A failed step contributes its error text instead of `false`, so the comparison shows what went
  // wrong.
  expect(result.runTrace.map(({ ok, error }) => ok || error)).toEqual([true, true, true, true, true]);
  expect(result.runTrace[3].outputPreview).toBe('"ABC"');
  // The artifacts aren't in the order of the steps: the extracted page comes first, although the
  // download ran before it. The history below has the same order.
  const [collected, downloaded] = result.artifacts.map(({ path }) => readFileSync(path, 'utf8'));
  expect(downloaded).toBe('a,b\n');
  expect(JSON.parse(collected)).toMatchObject([{ lists: [['张三', '李四']] }]);

  const { page: toolbar } = await app.page('技能执行浏览器');
  await expect.poll(() => toolbar.locator('#names').innerText()).toMatch(/名单\.csv\s*采集之后\.csv/);
  await toolbar.getByRole('button', { name: '复制文件' }).click();
  // The extracted page is copied along with the two downloads, which makes three.
  await toolbar.getByText('已复制 3 个文件').waitFor();

  const long = JSON.stringify({ meta: { name: '长任务' }, steps: [open, { id: 'rest', action: 'wait', durationMs: 600_000 }] });
  // `void` drops the promise inside the page. Otherwise `evaluate` would wait for the run, whose
  // second step takes ten minutes.
  await before.evaluate(text => void qiwu.browser.runSkillInWindow(text), long);
  const progress = () => before.evaluate(() => qiwu.browser.executionTasks());
  // The index counts from 1, so 2 means that the page has been opened and the long wait has begun.
  // Killing earlier could leave no finished step to find.
  await expect.poll(progress).toContainEqual(expect.objectContaining({ skillName: '长任务', running: true, index: 2 }));
  // SIGKILL gives the process no chance to save anything on its way out.
  app.process.kill('SIGKILL');
  await app.close();

  const after = await start();
  // The newest run comes first. The interrupted one has a trace of its finished step alone.
  expect(await after.evaluate(() => qiwu.browser.localRunHistory())).toMatchObject([
    { name: '长任务', status: 'stopped', runTrace: [{ stepId: 'open', ok: true }] },
    { name: '导出名单', status: 'success', artifacts: [{ name: '整页.json' }, { name: '名单.csv' }, { name: '采集之后.csv' }] },
  ]);
  // The click needs the notification to exist, so it also proves that the start has shown it.
  await app.desktop.clickNotification('上次有自动化没有执行完');
});
