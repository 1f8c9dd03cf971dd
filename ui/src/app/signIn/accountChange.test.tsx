import '../../testing/desktop';

import { expect, test, vi } from 'vitest';
import { desktop } from '../../testing/desktop';
import { later, page, render } from '../../testing/render';
import { leavePages, signOut } from './accountChange';

test('signing out shows that running work is being stopped, until it has', async () => {
  desktop.answer({ runningWork: () => ['AI 编程任务'] });
  render(null);
  const stopped = later();
  const signedOut = signOut(() => stopped.promise);
  await page.getByRole('button', { name: '停止并退出' }).click();
  await expect.element(page.getByRole('button', { name: '正在停止…' })).toBeDisabled();
  stopped.resolve();
  await signedOut;
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('pages with something unsaved are left only after a question', async () => {
  const leave = vi.fn();
  desktop.answer({ unsavedPages: left => (left === 'account' ? ['会员登记'] : []) });
  render(null);
  for (const answer of ['取消', '放弃修改']) {
    const left = leavePages('account', leave);
    await expect.element(page.getByText('“会员登记”上填写的内容可能还没有保存，离开后会丢失。')).toBeVisible();
    expect(leave).not.toHaveBeenCalled();
    await page.getByRole('button', { name: answer }).click();
    await left;
  }
  expect(leave).toHaveBeenCalledOnce();
  await leavePages('team', leave);
  expect(leave).toHaveBeenCalledTimes(2);
});
