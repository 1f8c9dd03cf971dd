import { expect, test } from 'vitest';
import { scheduledTaskApi } from '../../api/tasks';
import { loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { button, page, see } from '../../testing/render';
import { renderSignedIn } from '../../testing/signedIn';
import TasksSection from './tasks.section';

test('a task is made once although a response was lost, runs, and leads to its chat session', async () => {
  const { opened } = await renderSignedIn(<TasksSection />, { as: 'member' });
  await expect.element(page.getByText('还没有执行记录')).toBeVisible();
  await button('新建任务').click();
  await page.getByRole('textbox', { name: '任务标题' }).fill('早间问候');
  await page.getByRole('textbox', { name: '执行提示词' }).fill('你好');
  loseAnswer(scheduledTaskApi, 'create');
  await button('保存').click();
  await see(mayBeSaved);
  await button('保存').click();
  await sendAnyway();
  await expect.element(page.getByRole('row', { name: /早间问候/ })).toHaveTextContent(/每天 09:00.*未执行.*启用中/);

  await button('早间问候的更多操作').click();
  await page.getByRole('menuitem', { name: '立即执行' }).click();
  await see('已开始执行，完成后会通知你');
  await page.getByRole('tab', { name: '执行记录' }).click();
  await page.getByRole('button', { name: /早间问候.*手动/ }).click();
  await expect.element(page.getByRole('dialog').getByText('成功', { exact: true })).toBeVisible();
  await button('查看 AI 会话').click();
  const { tasks } = await scheduledTaskApi.list(1, 10);
  expect(opened).toEqual(tasks.map(({ sessionId }) => ({ section: 'wubao', sessionId })));
});
