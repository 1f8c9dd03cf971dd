/*
 * Drives the leave section of the approval page through its visible controls, with enterpriseApi
 * behind it. Each test renders the page afresh, and the balance tests narrow the list by employee
 * number before they read a row. Lost responses are simulated with loseAnswer, and changes by a
 * colleague are made by calling the API directly inside meanwhile. The expected numbers build on
 * the starting balances, so changed sample data breaks them.
 */
import { expect, test } from 'vitest';
import { enterpriseApi, newRequestKey } from '../../../api';
import { choose } from '../../../testing/files';
import { loseAnswer, mayBeSaved } from '../../../testing/network';
import { button, page, see } from '../../../testing/render';
import { meanwhile, renderSignedIn } from '../../../testing/signedIn';
import { ApprovalManagementPage } from '../ApprovalManagementPage';

// The first save has to stop at the missing scope and leave the form open, as the test carries on
// in it. The code is typed as Child_Care and listed as child_care. The row's text runs its cells
// together, so "版本 11 名员工" is version 1 followed by 1 employee.
test('a new type for chosen members is refused until somebody is chosen', async () => {
  await renderSignedIn(<ApprovalManagementPage canManage activeSection="leave" />);
  await button('添加类型').click();
  await page.getByRole('textbox', { name: '假期名称' }).fill('育儿假');
  await page.getByRole('textbox', { name: '假期编码' }).fill('Child_Care');
  await button('指定成员').click();
  await button('保存').click();
  await see('请至少选择一个适用范围');
  await button('选择指定员工').click();
  const picker = page.getByRole('dialog', { name: '选择适用员工' });
  await picker.getByText('周远').click();
  await picker.getByRole('button', { name: /^确/ }).click();
  await button('保存').click();
  await expect.element(page.getByRole('row', { name: '育儿假' })).toHaveTextContent('child_care · 版本 11 名员工');
});

test('an adjustment and an import are booked once although their first responses are lost', async () => {
  await renderSignedIn(<ApprovalManagementPage canManage activeSection="leave" leaveTab="balances" />);
  await see('林晓');
  await page.getByRole('searchbox').fill('QL0002');
  await button('查询').click();
  // Wait until the unfiltered rows are gone, otherwise the row lookups below could match another
  // employee's leave.
  await expect.element(page.getByRole('row', { name: '林晓' }).first()).not.toBeInTheDocument();
  await expect.element(page.getByRole('row', { name: '事假' })).toHaveTextContent('周远');
  // The index counts from zero, so this is the fourth cell. A locator is looked up again at each
  // use, so it also reads the balance after later reloads.
  const available = page.getByRole('row', { name: '病假' }).getByRole('cell').nth(3);
  await expect.element(page.getByRole('row', { name: '调休假' })).toHaveTextContent('小时');
  expect(page.getByRole('row', { name: '事假' }).getByRole('button').elements()).toHaveLength(1);
  await page.getByRole('row', { name: '病假' }).getByRole('button', { name: '人工调整' }).click();
  await page.getByRole('textbox', { name: '调整额度' }).fill('-1.5');
  await page.getByRole('textbox', { name: '调整原因' }).fill('补记病假');
  // Armed only after the form is filled in, right before the confirmation whose response is to be
  // lost.
  loseAnswer(enterpriseApi, 'adjustHrLeaveBalance');
  await button('确认调整').click();
  await see(mayBeSaved);
  // The dialog already shows 5 − 1.5 = 3.5, so the first attempt was booked although its response
  // never arrived.
  await see('当前可用 3.5 天');
  await button('确认调整').click();
  // A second booking would leave 2, so 3.5 proves that the repeated confirmation changed nothing.
  await expect.element(available).toHaveTextContent(/^3\.5 天$/);

  await button('导入余额').click();
  // Makes a new File at each call, so the second choice is a different object with the same
  // content.
  const sheet = () => new File(['\uFEFF工号,假期编码,额度\nQL0002,sick_leave,4'], '余额.xls');
  // Choosing a file again has to drop the earlier preview: the booking button is disabled until
  // the new choice has been checked too.
  for (const file of [sheet(), sheet()]) {
    choose(file);
    await button('选择 Excel').click();
    await expect.element(button('确认入账')).toBeDisabled();
    await button('校验预览').click();
    await see('1 行可识别');
    await expect.element(page.getByRole('region', { name: '校验结果' })).toHaveTextContent('4 天');
  }
  const apply = loseAnswer(enterpriseApi, 'applyHrLeaveBalanceImport');
  await button('确认入账').click();
  await see(mayBeSaved);
  await button('确认入账').click();
  // 3.5 + 4 = 7.5, whereas an import booked twice would give 11.5.
  await expect.element(available).toHaveTextContent(/^7\.5 天$/);
  // The retry has to send arguments equal to the first call's, so that it repeats the same request
  // and doesn't start a new one.
  expect(apply.mock.calls[1]).toEqual(apply.mock.calls[0]);
});

test('查询 without a new text shows a balance that somebody else has changed meanwhile', async () => {
  await renderSignedIn(<ApprovalManagementPage canManage activeSection="leave" leaveTab="balances" />);
  await page.getByRole('searchbox').fill('QL0004');
  await button('查询').click();
  const available = page
    .getByRole('row', { name: /许文博.*病假/ })
    .getByRole('cell')
    .nth(3);
  // Wait for the old balance before changing it, otherwise the page might load the new one at once
  // and the second query would prove nothing.
  await expect.element(available).toHaveTextContent(/^5 天$/);
  const { items } = await enterpriseApi.listHrLeaveBalances({ keyword: 'QL0004', page: 1, pageSize: 20 });
  const { archiveId, leaveTypeId } = items.find(({ leaveTypeName }) => leaveTypeName === '病假')!;
  const adjustment = { archiveId, leaveTypeId, quantity: '-2', expiresAt: null, reason: '补记病假' };
  // A fresh request key makes this a booking of its own, separate from anything the page sends.
  await meanwhile(() => enterpriseApi.adjustHrLeaveBalance(adjustment, newRequestKey()));
  // The search text is still the same, yet the click has to fetch again: 5 − 2 = 3.
  await button('查询').click();
  await expect.element(available).toHaveTextContent(/^3 天$/);
});

test('an adjustment is not booked on a balance that a colleague has just adjusted', async () => {
  await renderSignedIn(<ApprovalManagementPage canManage activeSection="leave" leaveTab="balances" />);
  await page.getByRole('searchbox').fill('QL0006');
  await button('查询').click();
  await page
    .getByRole('row', { name: /蒋一诺.*病假/ })
    .getByRole('button', { name: '人工调整' })
    .click();
  await page.getByRole('textbox', { name: '调整额度' }).fill('-2');
  await page.getByRole('textbox', { name: '调整原因' }).fill('补记病假');
  // The dialog must have shown 5 before the colleague books, so that its confirmation rests on an
  // outdated balance.
  await see('当前可用 5 天');
  const { items: balances } = await enterpriseApi.listHrLeaveBalances({ keyword: 'QL0006' });
  const { archiveId, leaveTypeId } = balances.find(({ leaveTypeName }) => leaveTypeName === '病假')!;
  const adjustment = { archiveId, leaveTypeId, quantity: '-2', expiresAt: null, reason: '补记病假' };
  await meanwhile(() => enterpriseApi.adjustHrLeaveBalance(adjustment, newRequestKey()));
  await button('确认调整').click();
  await see('数据刚刚有变化，请核对后再确认');
  await see('当前可用 3 天');
  const { items } = await enterpriseApi.listHrLeaveBalanceLedger(archiveId, leaveTypeId, 1, 100);
  // Both adjustments carry the same reason, so exactly one ledger entry means that the one from
  // the page was turned down.
  expect(items.filter(({ reason }) => reason === '补记病假')).toHaveLength(1);
});
