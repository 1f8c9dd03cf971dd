/*
 * Drives the performance page in a rendered, signed-in app and checks what a user sees of cycles,
 * results and grade rules. Where a test needs a race or a failure, it replaces a single API call,
 * so that the moment in question happens at a known step. The tests for results and grades ask the
 * same API again at the end, which shows that a change was stored and not merely drawn.
 */
import { expect, test, vi } from 'vitest';
import { enterpriseApi } from '../../../api';
import { currentBeijingValue } from '../../../kit';
import { failOnce } from '../../../testing/network';
import { button, comeBackAfter, later, page, see, userEvent } from '../../../testing/render';
import { renderSignedIn, signInAs } from '../../../testing/signedIn';
import { PerformancePage } from './PerformancePage';

test('somebody without a supervisor blocks a cycle until they are taken out', async () => {
  await renderSignedIn(<PerformancePage canManage activeTab="cycles" />);
  await see('进行中');
  await button('添加考核周期').click();
  await button('选择人员（0）').click();
  const picker = page.getByRole('dialog', { name: '选择参与考核的员工' });
  // Two people are picked and one of them has no supervisor, so taking that one out must leave a
  // preview of 1 participant and a cycle for 1.
  for (const name of ['林晓', '周远']) await picker.getByText(name).click();
  await picker.getByRole('button', { name: /^确/ }).click();
  await see('未配置有效直属上级：林晓。');
  await expect.element(button('创建周期')).toBeDisabled();
  await button('人员 · 林晓').getByTestId('CancelIcon').click();
  await see('预计参与 1 人');
  await button('创建周期').click();
  await see('1 名指定员工');
  // The cycle just created now occupies its month, which the dialog has to say when it opens
  // again.
  await button('添加考核周期').click();
  await see('一个团队每月只能创建一个考核周期');
});

test('a month that has a cycle is not proposed, even if the dialog opens before the cycles are loaded', async () => {
  await signInAs('owner');
  // Read before the spy is set, because the first call after that gets the promise that is still
  // pending.
  const { cycles } = await enterpriseApi.listHrPerformanceCycles();
  const loaded = later<{ cycles: typeof cycles }>();
  vi.spyOn(enterpriseApi, 'listHrPerformanceCycles').mockReturnValueOnce(loaded.promise);
  await renderSignedIn(<PerformancePage canManage activeTab="cycles" />);
  await button('添加考核周期').click();
  const month = page.getByRole('dialog').getByRole('combobox', { name: /^考核月份/ });
  await expect.element(month).toBeVisible();
  // The month proposed while the list is unknown; the test needs it to see the proposal move once
  // the list arrives.
  const { value: thisMonth } = month.element() as HTMLInputElement;
  loaded.resolve({ cycles: [{ ...cycles[0], cycleMonth: currentBeijingValue('month') }] });
  await expect.element(month).not.toHaveValue(thisMonth);
  await see('一个团队每月只能创建一个考核周期');
});

test('a supervisor whom a colleague has added meanwhile allows the cycle when the user comes back', async () => {
  const preview = vi.spyOn(enterpriseApi, 'previewHrPerformanceCycle');
  // The canned answer serves one call. A later preview goes to the real method, which stands for
  // the colleague's change.
  preview.mockResolvedValueOnce({ participantCount: 1, missingSupervisors: [{ realName: '周远' }] });
  await renderSignedIn(<PerformancePage canManage activeTab="cycles" />);
  await button('添加考核周期').click();
  await button('选择人员（0）').click();
  const picker = page.getByRole('dialog', { name: '选择参与考核的员工' });
  await picker.getByText('周远').click();
  await picker.getByRole('button', { name: /^确/ }).click();
  await see('未配置有效直属上级：周远。');
  comeBackAfter(60_000);
  await expect.element(button('创建周期')).toBeEnabled();
});

test('a result is reset from its drawer and leaves the list', async () => {
  await renderSignedIn(<PerformancePage canManage activeTab="results" />);
  const { total } = await enterpriseApi.listHrPerformanceResults();
  await button('查看').first().click();
  await see('业绩目标');
  await button('重置考核').click();
  await button('确认重置').click();
  await expect.element(page.getByText('用户评定结果详情')).not.toBeInTheDocument();
  expect((await enterpriseApi.listHrPerformanceResults()).total).toBe(total - 1);
});

test('grade rules that failed to load cannot be saved over, and an empty ratio is refused', async () => {
  failOnce(enterpriseApi, 'listHrPerformanceGradeRules');
  await renderSignedIn(<PerformancePage canManage activeTab="grades" />);
  await see('绩效等级规则加载失败');
  // Asked at once and without retrying, which is sound here because the error text is already on
  // the screen.
  expect(button('保存规则').query()).toBeNull();
  await button('重新加载').click();
  const ratio = page.getByRole('group', { name: '等级 B' }).getByRole('textbox', { name: '绩效比例' });
  await ratio.clear();
  await button('保存规则').click();
  await see('绩效比例必须在0至99999.9999之间');
  // The full stop of a Chinese keyboard must count as a decimal point: 1。05 is expected below as
  // 1.05, third in the list.
  await ratio.fill('1。05');
  await userEvent.keyboard('{Enter}达标');
  await button('保存规则').click();
  await expect
    .poll(async () => (await enterpriseApi.listHrPerformanceGradeRules()).rules.map(rule => rule.performanceRatio))
    .toEqual([1.5, 1.2, 1.05, 0.8, 0]);
});
