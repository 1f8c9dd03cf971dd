/*
 * Checks the questions asked before an account or a team is left, in a rendered page with a
 * simulated desktop. The desktop's answers decide what is running or unsaved, and each test then
 * presses the buttons of the dialog and observes whether and when the leaving function runs.
 */
import '../../testing/desktop';

import { expect, test, vi } from 'vitest';
import { questionBeforeLeaving, useUnsavedEdits } from '../../kit';
import { desktop } from '../../testing/desktop';
import { later, page, render } from '../../testing/render';
import { mayLeaveTeam, signOut } from './accountChange';

test('signing out shows that running work is being stopped, until it has', async () => {
  desktop.answer({ runningWork: () => ['AI 编程任务'] });
  render(null);
  // Keeps the leaving function pending, so the busy state can be observed before it is resolved by
  // hand.
  const stopped = later();
  const signedOut = signOut(() => stopped.promise);
  await page.getByRole('button', { name: '停止并退出' }).click();
  await expect.element(page.getByRole('button', { name: '正在停止…' })).toBeDisabled();
  stopped.resolve();
  await signedOut;
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('signing out asks one question about running work and everything unsaved', async () => {
  desktop.answer({ runningWork: () => ['AI 编程任务'], unsavedPages: () => ['会员登记'] });
  function Editor() {
    useUnsavedEdits({ message: '审批模板还没有保存。' });
    return null;
  }
  render(<Editor />);
  // The edit is registered by a rendered component, so signing out must wait until it is known.
  await expect.poll(questionBeforeLeaving).toBeDefined();
  const leave = vi.fn(async () => {});
  const done = signOut(leave);
  const lost = '审批模板还没有保存。“会员登记”上填写的内容可能还没有保存，离开后会丢失。';
  await expect.element(page.getByText(`正在进行：AI 编程任务。退出登录后会停止。${lost}`)).toBeVisible();
  await page.getByRole('button', { name: '停止并退出' }).click();
  await done;
  expect(leave).toHaveBeenCalledOnce();
});

/**
 * Gives the team question the same shape as signing out, so that both fit the table below.
 */
async function enterTeam(enter: () => Promise<void>) {
  if (await mayLeaveTeam()) await enter();
}

test.each([
  ['signing out', 'account', signOut],
  ['entering another team', 'team', enterTeam],
] as const)('%s asks before pages with something unsaved are closed', async (_way, left, leaveBy) => {
  const leave = vi.fn(async () => {});
  // Only the list under test has a title. Asking the desktop about the wrong kind of leaving would
  // find nothing, and the expected question would not appear.
  const titles = { account: [] as string[], team: [] as string[], [left]: ['会员登记'] };
  desktop.answer({ runningWork: () => [], unsavedPages: (left: 'account' | 'team') => titles[left] });
  render(null);
  // The second round also proves that cancelling in the first did not leave, as the check comes
  // before its click.
  for (const answer of ['取消', '放弃修改']) {
    const done = leaveBy(leave);
    await expect.element(page.getByText('“会员登记”上填写的内容可能还没有保存，离开后会丢失。')).toBeVisible();
    expect(leave).not.toHaveBeenCalled();
    await page.getByRole('button', { name: answer }).click();
    await done;
  }
  expect(leave).toHaveBeenCalledOnce();
  // With nothing unsaved there is no question to answer, so leaving goes ahead at once.
  titles[left] = [];
  await leaveBy(leave);
  expect(leave).toHaveBeenCalledTimes(2);
});
