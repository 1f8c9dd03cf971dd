/*
 * Checks the attendance rule validator and the attendance management page. The first test calls
 * the validator directly; the other two render the page signed in, work it through its visible
 * labels and read stored results back through `enterpriseApi`. Lost or failed answers are provoked
 * on single API methods. Within a test the steps build on one another, so an action relies on the
 * state left by the ones before it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { enterpriseApi } from '../../../api';
import { failOnce, loseAnswer, mayBeSaved, sendAnyway } from '../../../testing/network';
import { button, page, see } from '../../../testing/render';
import { renderSignedIn } from '../../../testing/signedIn';
import { AttendanceManagementPage } from './AttendanceManagementPage';
import { newLocation, ruleProblem, toAttendanceRuleForm } from './ruleForm';

// One test below stubs an environment variable; undoing that here keeps it from reaching later
// tests.
afterEach(() => void vi.unstubAllEnvs());

test('a rule is validated in order', () => {
  const day = { date: '2025-10-01', dayType: 'rest' as const, sourceType: 'statutory', name: '国庆节' };
  // Starts with all the faults at once: a blank name, no assignments, no locations and the same
  // date twice.
  let form = { ...toAttendanceRuleForm(), name: ' ', specialDays: [day, day] };
  // Only the list is emptied. The fourth message also needs `isWorkday` to be true, which the
  // default config supplies.
  form.config.workdays = [];
  const mends: [string, Partial<typeof form>][] = [
    ['请填写规则名称', { name: '夜班' }],
    ['请至少选择一名员工', { assignments: [{ subjectType: 'employee', subjectId: 'e' }] }],
    ['请至少配置一个 GPS 打卡地点', { locations: [newLocation()] }],
    ['请至少选择一个每周工作日', { config: { ...form.config, isWorkday: false } }],
    ['该规则已配置此日期', { specialDays: [day] }],
  ];
  // Each round expects the message for the first fault left and then mends just that one, so the
  // order of `mends` has to match the order of the checks in `ruleProblem`.
  for (const [problem, mend] of mends) {
    expect(ruleProblem(form, false)).toBe(problem);
    form = { ...form, ...mend };
  }
  expect(ruleProblem(form, false)).toBeUndefined();
});

test('an active rule with a priority already in use is rejected; with another it is stored once although a response is lost', async () => {
  await renderSignedIn(<AttendanceManagementPage canManage activeTab="rules" />);
  await button('新建规则').click();
  await page.getByRole('textbox', { name: '规则名称' }).fill('法务专用班');
  await page.getByRole('combobox', { name: '保存状态' }).click();
  await page.getByRole('option', { name: '保存并启用' }).click();
  // The only employee can be taken out again.
  for (const count of ['员工 1', '员工 0', '员工 1']) {
    // Clicking the same person toggles the choice, so the count goes 1, 0, 1 and the rule ends
    // with one employee.
    await button('选择员工').click();
    const picker = page.getByRole('dialog', { name: '选择适用员工' });
    await picker.getByText('林晓').first().click();
    await picker.getByRole('button', { name: /^确/ }).click();
    await see(count);
  }
  await button('添加地点').click();
  // The new location has an empty name. `ruleProblem` only counts locations, so this message comes
  // from a different check.
  await button('保存规则').click();
  await see('请填写打卡地点的名称');

  // A save that the server refused doesn't switch the conflict check off.
  const refused = vi.spyOn(enterpriseApi, 'createHrAttendanceRule');
  await page.getByRole('textbox', { name: '地点名称' }).fill('总部');
  await page.getByRole('textbox', { name: '优先级' }).fill('10');
  await button('保存规则').click();
  await see('存在 1 名员工命中同优先级规则');
  await see('预计覆盖 1 名员工');
  expect(refused).not.toHaveBeenCalled();
  refused.mockRestore();

  await page.getByRole('textbox', { name: '优先级' }).fill('40');
  const create = loseAnswer(enterpriseApi, 'createHrAttendanceRule');
  await button('保存规则').click();
  // Waits until the first save has settled; clicking earlier could hit the button while that save
  // is still running.
  await expect.poll(() => create.mock.settledResults.at(0)?.type).toBe('rejected');
  await button('保存规则').click();
  await sendAnyway();
  await expect.element(page.getByRole('row', { name: '法务专用班' })).toHaveTextContent('已启用');
  // A second copy from the repeated save would make five.
  expect((await enterpriseApi.listHrAttendanceRules()).rules).toHaveLength(4);
});

test('a failed rejection keeps its reason; once no correction waits the month is settled and unlocked', async () => {
  // Set before the first render; the monthly table is later expected to show no department text.
  vi.stubEnv('VITE_HR_FEATURES_OFF', 'department');
  const corrections = await renderSignedIn(<AttendanceManagementPage canManage activeTab="corrections" />);
  await button('驳回').first().click();
  await expect.element(button('确认驳回')).toBeDisabled();
  await page.getByRole('textbox', { name: '驳回原因' }).fill('当天请假');
  // The first submit fails and the reason isn't typed again, so the second one can only succeed
  // with the text that was kept.
  failOnce(enterpriseApi, 'reviewHrAttendanceCorrection');
  await button('确认驳回').click();
  await see(mayBeSaved);
  await button('确认驳回').click();
  await expect.element(button('确认驳回')).not.toBeInTheDocument();
  const { items } = await enterpriseApi.listHrAttendanceCorrections();
  expect(items[0]).toMatchObject({ requestStatus: 'rejected', reviewComment: '当天请假' });
  for (const { id } of items.filter(entry => entry.requestStatus === 'pending'))
    await enterpriseApi.reviewHrAttendanceCorrection(id, { decision: 'approve' });
  // Removes the first page, so that the next render is the only one the queries can find.
  corrections.unmount();

  // Only the first monthly query is answered with an empty list; later ones reach the real method
  // again, which is how the recalculated month appears.
  vi.spyOn(enterpriseApi, 'listHrAttendanceMonthly').mockResolvedValueOnce({ items: [], total: 0 });
  await renderSignedIn(<AttendanceManagementPage canManage activeTab="monthly" />);
  await see('暂无月报');
  await expect.element(button('结算')).toBeDisabled();
  for (const name of ['重新汇总', '确认汇总', '结算']) await button(name).click();
  await see('本月还没有结束');
  await button('确认结算').click();
  await expect.element(button('解锁')).toBeVisible();
  await expect.element(button('重新汇总')).toBeDisabled();
  expect(document.querySelector('[data-attendance-monthly]')?.textContent).not.toContain('部门');
  await button('解锁').click();
  await page.getByRole('textbox', { name: '解锁原因' }).fill('漏了一条补卡');
  await button('确认解锁').click();
  await see('待核对');
});
