/*
 * Drives the rendered browser workspace with scripted skill runs in place of real ones. Each test
 * sets up its script before rendering, because mounting already subscribes to bridge events and
 * reads run history, then clicks, chats or pushes events and compares cards, dialogs and what the
 * API has stored. The tests work on API data and browser storage, so the setup before each one
 * signs in and empties the chat.
 */
import { prepared } from '../../testing/prepared';
import '../../testing/desktop';

import { beforeEach, expect, test, vi } from 'vitest';
import { browserBridge } from '../../../../common/bridge/browser';
import { automationApi } from '../../api/browser';
import { assistantApi } from '../../api/chat';
import { desktop } from '../../testing/desktop';
import { button, eventually, page, until, userEvent } from '../../testing/render';
import { scriptSkillRuns } from '../../testing/scriptedSkills';
import { renderSignedIn, signInAs } from '../../testing/signedIn';
import BrowserWorkspace from './BrowserWorkspace';

const review = { id: 'browser-skill-review-orders', name: '复核大额批发订单' };
const text = (shown: string | RegExp) => page.getByText(shown);
const dialog = page.getByRole('dialog');
/**
 * Reads the cards in document order, so comparing the array checks their number and order as well
 * as their states.
 */
const cardStates = () => [...document.querySelectorAll<HTMLElement>('[data-browser-run-card]')].map(card => card.dataset.browserRunCard);
const closeResult = () => dialog.getByRole('button', { name: '关闭执行结果' }).click();

async function say(message: string) {
  await page.getByPlaceholder('给梧宝发消息').fill(message);
  await userEvent.keyboard('{Enter}');
}
/**
 * The result's `open` sends a further prompt to the workspace that is already rendered, without
 * mounting it again.
 */
function openWorkspace(options?: Parameters<typeof renderSignedIn>[1]) {
  const workspace = (
    <div style={{ height: 800 }}>
      <BrowserWorkspace section="browser" shown />
    </div>
  );
  return renderSignedIn(workspace, options);
}

// Cards left in an earlier chat would be counted by `cardStates`, whose exact arrays the tests
// compare.
beforeEach(async () => {
  await signInAs();
  for (const { id } of (await assistantApi.listSessions({ scene: 'browser' })).sessions) await assistantApi.deleteSession(id);
});

test('a card starts, follows, pauses and stops its run; a second start fails only its own card', async () => {
  const { runs } = scriptSkillRuns();
  await openWorkspace();
  await button('打开 AI 助手会话').click();
  await say(`执行${review.name}`);
  await page.getByLabelText('需要复核的金额').fill('900');
  await button('开始执行').click();
  const run = await until(() => runs[0]);
  // The number typed into the card reaches the run as the string '900', not as a number.
  expect(run.spec.params).toEqual({ limit: '900' });
  run.progress({ stage: 'step', index: 1, total: 2, intent: '打开商家后台' });
  await button('暂停').click();
  await expect.element(text('已暂停')).toBeVisible();
  await expect.element(page.getByRole('log').getByText('第 1/2 步 · 正在执行：打开商家后台')).toBeVisible();

  // The first run is only paused here and still occupies the browser, which is why the second
  // start is refused.
  await say('执行导出订单列表');
  await button('填写并执行').click();
  await button('开始执行 1 次').click();
  await expect.element(page.getByRole('alert').getByText('已有技能在执行，请稍候')).toBeVisible();
  // Pausing changes the card's text but not its state, so the first card still counts as
  // 'running'. The refusal marks only the second.
  await eventually(() => expect(cardStates()).toEqual(['running', 'failed']));

  await page.getByRole('log').getByRole('button', { name: '停止并让 AI 分析' }).click();
  await expect.element(text(`「${review.name}」的执行轨迹共`)).toBeVisible();
  // The analysis exchange brings a third card, while the first one turns from 'running' to
  // 'stopped' and the refused one stays as it was.
  expect(cardStates()).toEqual(['stopped', 'failed', 'stopped']);
  // A run stopped for analysis continues in the chat, so no result panel may open over it.
  await expect.element(dialog).not.toBeInTheDocument();
});

test('a skill that brings a script starts after the user has read and confirmed it', async () => {
  const confirmAccess = vi.fn();
  const access = [
    { kind: 'script' as const, text: 'import os' },
    { kind: 'upload' as const, text: '/reports' },
  ];
  const { runs } = scriptSkillRuns({ unconfirmedAccess: () => access, confirmAccess });
  const spec = { steps: [{ id: 's', action: 'script' as const, code: 'import os' }] };
  await prepared(automationApi).importBrowserSkill({ name: '报表汇总', description: '', triggers: '', siteOrigin: '', notes: '', spec });
  await openWorkspace();
  // Cancelling comes first: the second pass then shows that the question is asked again, with its
  // box unticked.
  for (const answer of ['取消', '继续执行']) {
    await button('自动化技能').click();
    await button('执行技能「报表汇总」').click();
    await button('开始执行 1 次').click();
    await expect.element(text('import os')).toBeVisible();
    await expect.element(text('上传：/reports')).toBeVisible();
    await expect.element(button('继续执行')).toBeDisabled();
    await page.getByLabelText('我已核对并信任这些内容').click();
    // Checked before the answer in both passes, so neither ticking the box nor the earlier cancel
    // can have started a run.
    expect(runs).toHaveLength(0);
    await button(answer).click();
  }
  await until(() => runs[0]);
  // Two passes but one call: the cancelled pass must not record a confirmation.
  expect(confirmAccess).toHaveBeenCalledTimes(1);
});

test('the runs of a page that was reloaded are reported once, without the values of their rows', async () => {
  const session = await signInAs();
  const startedAt = new Date().toISOString();
  // One hour (3,600,000 ms) before `startedAt`. The two runs share their skill and owner, so the
  // start time is what tells them apart.
  const storedAt = new Date(Date.now() - 3_600_000).toISOString();
  // This run is already on the server but is also put in the local list below, like a report whose
  // local entry was never cleared. Reporting it again must not add a second one.
  await automationApi.reportBrowserSkillRun(review.id, { ok: true, status: 'success', startedAt: storedAt });
  const owner = `${session.user.id}:${session.enterpriseId}`;
  // Has to be written before the workspace is rendered, since mounting starts the first attempt to
  // report what is left.
  localStorage.setItem(
    'qiwu-unreported-runs',
    JSON.stringify([storedAt, startedAt].map(startedAt => ({ owner, skillId: review.id, startedAt }))),
  );
  // The value '秘密' is a marker that the last assertion looks for in what was reported.
  const batch = { total: 1, succeeded: 0, failed: 1, items: [{ index: 1, ok: false, label: '甲', values: { limit: '秘密' } }] };
  const record = {
    localRunId: 'r',
    skillId: review.id,
    status: 'stopped',
    startedAt,
    error: '应用退出了',
    summary: { outcome: {} },
    batch,
  };
  scriptSkillRuns({ localRunHistory: () => [record, { ...record, startedAt: storedAt }] as never });
  await openWorkspace();
  // Keeps only the runs with these two start times, so that other runs of the account don't
  // disturb the count.
  const reported = async () =>
    (await automationApi.listBrowserSkillRuns()).runs.filter(run => [storedAt, startedAt].includes(run.startedAt!));
  await eventually(async () => expect(await reported()).toHaveLength(2));
  // A finished run sets off another round of reporting. The count below must still be 2 after it.
  desktop.push(browserBridge.onSkillProgress, { stage: 'done' });
  await eventually(() => expect(localStorage.getItem('qiwu-unreported-runs')).toBe('[]'));
  expect([(await reported()).length, JSON.stringify(await reported())]).toEqual([2, expect.not.stringContaining('秘密')]);
});

test("the server's prompts open their dialogs; a failed run goes to the assistant, which saves a new version", async () => {
  const { runs } = scriptSkillRuns();
  const { open } = await openWorkspace({ at: { section: 'browser', prompt: { kind: 'teach', reason: '', intentHint: '导出订单' } } });
  await expect.element(page.getByLabelText('这次想教 AI 做什么')).toHaveValue('导出订单');
  await button('取消').click();

  open({ section: 'browser', prompt: { kind: 'dryRun', name: review.name } });
  await button('开始执行').click();
  // Waits for the run to exist first, as the start goes through asynchronous steps after the
  // click.
  (await until(() => runs[0])).finish({ status: 'failed', error: '没有找到下一页' });
  await button('发给AI修改').click();
  await expect.element(text('最后的错误是：没有找到下一页')).toBeVisible();
  await expect.element(text('想改哪里？')).toBeVisible();
  await say('把“下一页”改成“后一页”');
  await expect.element(text('保存为版本 2')).toBeVisible();
  // The spec is stored as a JSON string, so the edit is checked as a fragment of that text.
  expect((await automationApi.getBrowserSkill(review.id)).spec).toContain('"next":{"text":"后一页"}');
  // The first card stands for the failed run sent to the assistant, the second proposes a run that
  // the user has yet to confirm.
  await eventually(() => expect(cardStates()).toEqual(['failed', 'awaiting_confirmation']));
});

test('the library and an execution window hand a skill to the assistant', async () => {
  scriptSkillRuns();
  const { open } = await openWorkspace();
  await button('自动化技能').click();
  await button(`管理技能「${review.name}」`).click();
  await page.getByRole('menuitem', { name: '让AI帮你修改' }).click();
  await expect.element(text('想改哪里？')).toBeVisible();
  await expect.element(dialog).not.toBeInTheDocument();

  const result = { status: 'failed', error: '窗口里的错误' };
  // The result travels with the request, so the error shows up although nothing ran in this
  // workspace.
  open({ section: 'browser', aiEdit: { taskId: 't', skillId: review.id, skillName: review.name, result } });
  await expect.element(text('最后的错误是：窗口里的错误')).toBeVisible();
});

test('the assistant proposes no run of a skill that it may not use', async () => {
  scriptSkillRuns();
  const { id } = await prepared(automationApi).createManualBrowserSkill('停用的技能', 'shop.example');
  await automationApi.updateBrowserSkill(id, { isEnabled: false });
  await openWorkspace();
  await button('打开 AI 助手会话').click();
  await say('执行停用的技能');
  await expect.element(text('没有开启“允许梧宝使用”')).toBeVisible();
  // Checked after the refusal is visible. Before the reply arrives the list would be empty anyway.
  expect(cardStates()).toEqual([]);
});

test('quick create records at once, and the first successful run of the new skill is its trial', async () => {
  const { runs } = scriptSkillRuns({ recordStart: () => ({ ok: true }) });
  await openWorkspace();
  await button('自动化技能').click();
  await button('快速创建').click();
  await button('去录制').click();
  await button('知道了').click();
  const steps = [{ type: 'navigate', ts: 0, url: 'https://shop.example/' }];
  desktop.push(browserBridge.onRecordFinished, { version: 2, intent: '看板', steps } as never);

  // The order matters: the first two ends must leave the wait for a trial in place, so that the
  // third run, the first successful one, gets the title of a saved skill.
  const ends = { failed: '执行失败', needs_confirmation: '成果待确认', success: '自动化技能已保存' };
  // `index` also numbers the runs: pass 0 ends `runs[0]` as failed, pass 2 ends `runs[2]` as
  // success.
  for (const [index, [status, title]] of Object.entries(ends).entries()) {
    await button('执行看板').click();
    await button('开始执行 1 次').click();
    (await until(() => runs[index])).finish({ status, summary: { outcome: { goal: '', reached: 'likely', note: '跳过了 1 条' } } });
    await expect.element(dialog.getByText(title)).toBeVisible();
    await expect.element(dialog.getByText('跳过了 1 条')).toBeVisible();
    // Closes the panel so that the title seen in the next pass belongs to that pass's own run.
    await closeResult();
  }
});

test('the line of a web agent disappears when its task ends', async () => {
  // An idle browser would also take the line away, after some seconds.
  scriptSkillRuns({ busyState: () => ({ skill: false, agent: true, busy: true, progress: null }) });
  await openWorkspace();
  await expect.element(button('商家后台')).toBeVisible(); // the page listens before it asks for its tabs
  const report = (stage: string) => desktop.push(browserBridge.onAiProgress, { stage });
  // 'inject' opens the line for a new task. 'execute' has no text of its own and falls back to the
  // general one.
  for (const stage of ['inject', 'execute']) report(stage);
  await expect.element(text('正在操作浏览器…')).toBeVisible();
  report('end');
  // Without the memory that the task has ended, this stage would bring the general text back.
  report('task-done'); // sent by the page, and late
  await expect.element(text('正在操作浏览器…')).not.toBeInTheDocument();
});
