/*
 * Two people sign in one after the other on a single running application, and everything the first
 * one creates carries a common marker in its name. Text is gathered from the bridge, the window
 * titles, the hosted greeting and two screens, then searched for that marker: it has to be missing
 * for the second person and present again once the first returns. The steps share one page and one
 * stored state, so they work only in the order written.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect, onTestFinished, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { launchApp, type RunningApp } from './support/app';
import { removeFolder } from './support/removeFolder';
import { openServer } from './support/server';
import { signIn } from './support/signIn';
import { startSite } from './support/site';

/**
 * Exists for type checking only. The name is resolved inside callbacks that `page.evaluate` runs
 * in the page, never in the test process.
 */
declare const qiwu: Qiwu;

/** In the name of everything that the first user leaves on the computer. */
const mark = '林晓的';

/** What the bridge tells the signed-in user about this computer, as text. */
const answers = (page: Page) =>
  page.evaluate(async () =>
    JSON.stringify(
      await Promise.all([
        qiwu.getStatus(),
        qiwu.getSecurity(),
        qiwu.runningWork(),
        qiwu.browser.getState(),
        qiwu.browser.busyState(),
        qiwu.browser.executionTasks(),
        qiwu.browser.localRunHistory({ limit: 50 }),
        qiwu.browser.scheduleList(),
        qiwu.code.getTaskState('session'),
      ]),
    ),
  );

function controlsOf(app: RunningApp, page: Page, phoneOf: (name: string) => string) {
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
  const rail = (name: string) => page.getByRole('navigation', { name: '主导航' }).getByText(name, { exact: true }).click();
  return {
    press,
    rail,
    // After the sign-in form, either a choice of team or the main screen can appear. Waiting for
    // whichever comes first keeps the helper usable for both, and the team is clicked only if it
    // is offered.
    async enterAs(name: string) {
      await signIn(page, { phone: phoneOf(name) });
      const team = page.getByRole('button', { name: '杭州青岚茶业有限公司' });
      const menu = page.getByRole('button', { name: new RegExp(`^${name}，打开个人菜单`) });
      await team.or(menu).waitFor();
      if (await team.isVisible()) await team.click();
      await menu.waitFor();
      // A visible menu doesn't prove that the shell knows the user, so its own status is polled as
      // well before the test goes on.
      await expect.poll(() => page.evaluate(() => qiwu.getStatus())).toMatchObject({ online: true, userDisplayName: name });
    },
    async signOut() {
      // Returns right after the click, without waiting for the sign-out, because a question about
      // running work may have to be answered first.
      await page.getByRole('button', { name: /打开个人菜单/ }).click();
      await page.getByRole('menuitem', { name: '退出登录' }).click();
    },
    /** The hosted application's own greeting. */
    async greeting() {
      await rail('AI应用');
      await press('打开门店巡检');
      const { page: hosted } = await app.page('门店巡检');
      return hosted.getByText('，你好').first().innerText();
    },
    /** The history of runs, and whether a script can be continued. */
    async pages() {
      // Returns the text of both screens in one string, history first, so that a single pattern
      // can check them together.
      await rail('AI浏览器');
      await press('自动化技能');
      await page.getByRole('tab', { name: '执行历史' }).click();
      // The body is read only after the list shows its empty text or an entry. Read earlier, it
      // could lack another user's entries just because they hadn't loaded.
      await page
        .getByText(/还没有执行记录|此设备/)
        .first()
        .waitFor();
      const history = await page.locator('body').innerText();
      await page.keyboard.press('Escape');
      await page.getByRole('dialog').waitFor({ state: 'detached' });
      await rail('AI应用');
      await page.getByRole('tab', { name: 'AI应用', exact: true }).click();
      await press('打开AI 视频');
      await page.getByRole('dialog').first().waitFor();
      const application = await page.locator('body').innerText();
      await press('知道了');
      return `${history}\n${application}`;
    },
  };
}

test('of two users on one computer, each finds only what is theirs, and what the first has running ends with the sign-out', async () => {
  // Page titles carry the marker too, so an open tab or window that survives the sign-out gives
  // itself away.
  const site = await startSite({ '/': `<title>${mark}网页</title>`, '/mail': `<title>${mark}邮件</title>` });
  onTestFinished(site.close);
  const folder = mkdtempSync(join(tmpdir(), 'accounts-'));
  onTestFinished(() => removeFolder(folder));
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  const phoneOf = (name: string) => server.people.accounts.find(({ displayName }) => displayName === name)!.phone;
  const { enterAs, signOut, press, greeting, pages } = controlsOf(app, page, phoneOf);
  // Stored by an older version, which didn't keep users apart.
  await page.evaluate(() => localStorage.setItem('qiwu-video-creation-draft-v1', '{"conversationId":"begun"}'));

  await enterAs('林晓');
  expect(await greeting()).toContain('林晓，你好');
  // The duration decides the fate of a run: with 1 ms it completes, with 600,000 ms (ten minutes)
  // it is still going when the user signs out.
  const skill = (name: string, durationMs: number) =>
    JSON.stringify({
      meta: { name: mark + name },
      steps: [
        { id: 'open', action: 'navigate', url: `${site.origin}/` },
        { id: 'rest', action: 'wait', durationMs },
      ],
    });
  await page.evaluate(spec => qiwu.browser.runSkillInWindow(spec), skill('对账', 1));
  const { skills } = await server.signedIn('林晓').browserAgent.listBrowserSkills({ page: 1, pageSize: 1, source: 'enterprise' });
  // The callback can't reach the test's variables from inside the page, so they go in as one
  // argument. Both runs are started without `await`; waiting for the long one would hold up the
  // test until it ended.
  await page.evaluate(
    async ({ spec, mark, cwd, url, skillId }) => {
      void qiwu.browser.runSkillInWindow(spec);
      void qiwu.code.runTask({ cwd, sessionId: 'session', executionId: 'e', task: `zaru-scene:deaf ${mark}` }).catch(() => {});
      await qiwu.browser.newTab(url);
      await qiwu.browser.scheduleSave({ skillId, skillName: `${mark}定时` });
    },
    { spec: skill('长任务', 600_000), mark, cwd: folder, url: `${site.origin}/`, skillId: skills[0].id },
  );
  // The state and the name come from different answers in the joined text, so either order is
  // accepted.
  await expect.poll(() => answers(page)).toMatch(/"running":true.*长任务|长任务.*"running":true/);
  await expect.poll(() => answers(page)).toContain(`${mark}网页`);

  // Another team closes only the applications of this one.
  await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/mail`);
  // A `beforeunload` listener that prevents the default makes each page claim unsaved input, which
  // the questions below have to list.
  for (const title of ['门店巡检', `${mark}邮件`]) {
    const { page: written } = await app.page(title);
    await written.evaluate(() => addEventListener('beforeunload', event => event.preventDefault()));
  }
  const unsaved = (titles: string) => `${titles}上填写的内容可能还没有保存，离开后会丢失。`;
  await page.getByRole('button', { name: /打开个人菜单/ }).click();
  await page.getByRole('menuitem', { name: '青岚茶文化工作室' }).click();
  // The exact text names the hosted application alone, although the mail tab objects to being
  // closed too.
  await page.getByText(unsaved('“门店巡检”'), { exact: true }).waitFor();
  await press('取消');
  await page.keyboard.press('Escape');

  await signOut();
  const running = `正在进行：自动化「${mark}长任务」、AI 编程任务。退出登录后会停止。`;
  // Signing out affects more than changing teams: the running work is listed, and now both pages
  // are.
  await page.getByText(running + unsaved(`“门店巡检”、“${mark}邮件”`), { exact: true }).waitFor();
  await press('停止并退出');
  await enterAs('陈思雨');
  const seen = await answers(page);
  expect(seen).toContain('"userDisplayName":"陈思雨"');
  expect(seen).not.toMatch(new RegExp(`${mark}|林晓`));
  expect((await app.desktop.desk()).windows.map(({ title }) => title).join()).not.toContain(mark);
  expect(await greeting()).toContain('陈思雨，你好');
  expect(await pages()).not.toMatch(new RegExp(`${mark}|继续上次创作`));

  await signOut();
  await enterAs('林晓');
  expect(await greeting()).toContain('林晓，你好');
  // What has to come back: the finished run, the long one, the tab and the schedule. The aborted
  // status shows that the long run was stopped and not lost.
  const own = [...['对账', '长任务', '网页', '定时'].map(name => mark + name), '"status":"aborted"'];
  // The poll yields the texts still missing, so a failure names them instead of printing the whole
  // answer.
  await expect
    .poll(async () => {
      const found = await answers(page);
      return own.filter(text => !found.includes(text));
    })
    .toEqual([]);
  // `[^]*` also matches line breaks, which lets the pattern reach from the history into the
  // application's text after it.
  expect(await pages()).toMatch(new RegExp(`${mark}对账[^]*继续上次创作`));
});
