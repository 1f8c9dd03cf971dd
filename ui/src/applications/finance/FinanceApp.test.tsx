/*
 * Plays the finance application through its rendered pages, from signing in to what the books hold
 * afterwards. Most tests open a page by its menu name, work in its table and dialogs, and compare
 * the outcome with what the API then returns. Requests are made to fail, or to lose their answer
 * after the server has done the work, to check that nothing is booked twice and that failures are
 * shown as such. Data is prepared through the same API objects that the pages call, so a spy on
 * such an object also changes what the page receives.
 */
import { expect, test, vi } from 'vitest';
import { bookkeepingApi, financeAccessApi, financeApi } from '../../api';
import { currentBeijingValue } from '../../kit';
import { failOnce, loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { button, page, row, see, until, userEvent } from '../../testing/render';
import { meanwhile, renderSignedIn, signInAs } from '../../testing/signedIn';
import { FinanceApp } from './FinanceApp';

/**
 * The exact name matters: 核销 would otherwise also match a button called 核销记录.
 */
const inRow = (name: string | RegExp, command: string) => row(name).getByRole('button', { name: command, exact: true });
const go = (menu: string) => page.getByRole('navigation').getByText(menu, { exact: true }).click();
const tab = (name: string) => page.getByRole('tab', { name }).click();

/**
 * The field is looked up inside the dialog but the option on the whole page, so the list of
 * options need not be rendered within the dialog.
 */
async function pick(field: string, option: string) {
  await page.getByRole('dialog').getByRole('combobox', { name: field }).click();
  await page.getByRole('option', { name: option }).click();
}

async function open(menu: string, as?: string) {
  const shown = await renderSignedIn(<FinanceApp />, { as });
  await go(menu);
  return shown;
}

// The amounts trace one document of 1000: settling 300.10 leaves 699.90, settling 699.90 closes
// it, and reversing the 300.10 opens exactly that much again.
test('a receivable is settled in two parts, once each, and a reversal opens the first again', async () => {
  await open('应收账款');
  await prepared(financeApi).createAccrual({ direction: 'receivable', period: '2025-03', amount: 1000, accrualItem: '样品款' });
  await page.getByRole('searchbox').fill('样品款');
  const amount = page.getByPlaceholder('请输入核销金额');

  await inRow('样品款', '核销').click();
  await pick('收款账户', '招行基本户');
  await amount.fill('300.10');
  await page.getByPlaceholder('请输入备注').fill('首付');
  // Enter in the remark must not send the form. The lost answer is arranged only afterwards, so a
  // settlement sent by this key would be answered normally and the message expected below would
  // not appear.
  await userEvent.keyboard('{Enter}');
  loseAnswer(financeApi, 'createSettlement');
  await button('确定').click();
  await see(mayBeSaved);
  // The settlement was saved although its answer was lost, so the dialog has to show the new rest:
  // 1000 − 300.10 = 699.90.
  await see('剩余可核销：¥699.90');
  await button('取消').click();
  await button('放弃修改').click();
  await expect.element(row(/样品款.*1,000.00 300.10 699.90/)).toBeVisible();
  // A document with a settlement on it no longer offers deletion.
  await expect.element(inRow('样品款', '删除')).not.toBeInTheDocument();

  await inRow('样品款', '核销').click();
  await pick('收款账户', '招行基本户');
  // One cent more than the rest, the smallest excess that must be refused.
  await amount.fill('699.91');
  await button('确定').click();
  await see('核销金额超出剩余可核销余额 699.90');
  await amount.fill('699.90');
  await button('确定').click();
  await sendAnyway();
  // The document is now fully settled and has left the pending tab, so the search for it finds
  // nothing there.
  await see('没有找到匹配的单据');

  await tab('已处理');
  await inRow('样品款', '核销记录').click();
  failOnce(financeApi, 'deleteSettlement');
  await inRow('300.10', '冲销').click();
  await button('确定').click();
  await see(mayBeSaved);
  await button('确定').click();
  await expect.element(row('300.10')).not.toBeInTheDocument();
  await page.getByRole('dialog').getByRole('button', { name: '关闭', exact: true }).click();
  await tab('待处理');
  // Settled and remaining amounts have changed places compared with the row after the first
  // settlement, because the 699.90 stays and the 300.10 is reversed.
  await expect.element(row(/样品款.*1,000.00 699.90 300.10/)).toBeVisible();
  await go('记账记录');
  await expect.element(row(/\+699.90.*核销生成/)).toBeVisible();
  // Reversing a settlement also takes away the ledger entry that it had generated.
  await expect.element(row('+300.10')).not.toBeInTheDocument();
});

test('a settlement stops at what a colleague has settled meanwhile, and proposes the rest', async () => {
  await open('应收账款');
  const { data } = await prepared(financeApi).createAccrual({
    direction: 'receivable',
    period: '2025-03',
    amount: 1000,
    accrualItem: '包装款',
  });
  await page.getByRole('searchbox').fill('包装款');
  await inRow('包装款', '核销').click();
  await pick('收款账户', '招行基本户');
  const amount = page.getByPlaceholder('请输入核销金额');
  const settled = {
    sourceType: 'accrual',
    sourceId: data.id,
    settleDate: '2025-03-05',
    accountId: 1,
    subjectCode: '',
    remark: '',
  } as const;
  // Settles the same document behind the back of the open dialog, which still counts on the rest
  // it was opened with.
  const colleagueSettles = (settleAmount: number) => meanwhile(() => prepared(financeApi).createSettlement({ ...settled, settleAmount }));
  await colleagueSettles(400);
  await button('确定').click();
  await see('剩余可核销：¥600.00');
  // Confirming sent nothing, since the amount no longer fitted: the dialog read the document again
  // and put the new rest, 1000 − 400, into the field.
  await expect.element(amount).toHaveValue('600');

  await amount.fill('200');
  await colleagueSettles(200);
  await button('确定').click();
  await see('剩余可核销：¥400.00');
  // The 600 is the colleague's 400 + 200. The 200 entered here would still have fitted, yet it was
  // not sent, because the rest had changed since it was last shown.
  expect((await financeApi.listAccruals({ search: '包装款' })).data).toMatchObject([{ settledAmount: 600 }]);
  await amount.fill('400');
  await button('确定').click();
  await see('没有找到匹配的单据');
});

test('an advance keeps its number and the direction of its page, and a lost response does not double it', async () => {
  await open('预付款');
  await button('新增预付').click();
  await button('确定').click();
  await see('此字段为必填');
  await page.getByPlaceholder('请选择日期').click();
  // Matches the month with or without a year before it, such as 3月 or 2025年3月.
  await page.getByRole('button', { name: /^(\d+年)?3月$/ }).click();
  await button('确认').click();
  await page.getByPlaceholder('请输入金额').fill('88');
  await page.getByPlaceholder('请输入摘要').fill('茶样定金');
  await page.getByPlaceholder('请输入单号').fill('YF-88');
  loseAnswer(financeApi, 'createAdvance');
  await button('确定').click();
  await see(mayBeSaved);
  await button('确定').click();
  await sendAnyway();
  await expect.element(row('茶样定金')).toBeVisible();
  // The array must match in length too, so a second copy of the advance would fail here. The
  // direction was not entered in the form; it comes from the page.
  expect((await financeApi.listAdvances({ search: 'YF-88' })).data).toMatchObject([
    { direction: 'payment', businessNo: 'YF-88', amount: 88 },
  ]);
});

test('a failed load is reported as a failure, never as missing permission or empty books', async () => {
  failOnce(financeAccessApi, 'getAccess');
  await renderSignedIn(<FinanceApp />);
  await button('重新加载').click();
  const loads = [
    ['记账记录', () => failOnce(bookkeepingApi, 'listLedgerEntries')],
    ['月度收支', () => failOnce(bookkeepingApi, 'getMonthlyLedger')],
    ['账户余额', () => failOnce(bookkeepingApi, 'getAccountBalanceReport')],
    ['预收预付款', () => failOnce(financeApi, 'listAdvances')],
    ['基础设置', () => failOnce(financeApi, 'listCompanies')],
  ] as const;
  for (const [menu, fail] of loads) {
    // Arranged just before the page is opened, so that the failure hits the load of this page and
    // not an earlier request.
    fail();
    await go(menu);
    await expect.element(button('重新加载')).toBeVisible();
    await expect.element(page.getByText(/^还没有|还没有任何/)).not.toBeInTheDocument();
    await button('重新加载').click();
    await expect.element(button('重新加载')).not.toBeInTheDocument();
  }
});

test('the exported month holds all its entries, with amounts as numbers', async () => {
  await signInAs('owner');
  await prepared(bookkeepingApi).createEntry({
    entryType: 'expense',
    amount: 0.3,
    entryDate: '2025-01-02',
    accountId: 1,
    summary: '曲别针',
    voucherUrls: [],
  });
  const month = currentBeijingValue('month');
  const { rows } = await bookkeepingApi.getMonthlyLedger(month);
  await open('月度收支');
  await expect.element(row('曲别针')).toBeVisible();
  const saved = vi.spyOn(URL, 'createObjectURL');
  // Keeps the browser from really downloading the file; its content is taken from the call to
  // createObjectURL instead.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  await button('导出').click();
  const file = (await until(() => saved.mock.calls[0]?.[0])) as Blob;
  const { read, utils } = await import('@e965/xlsx');
  const lines = utils.sheet_to_json<Record<string, unknown>>(read(await file.arrayBuffer()).Sheets[month]);
  // Amounts written as text would fail this comparison, as would a missing row or another order.
  expect(lines.map(line => line.金额)).toEqual(rows.map(({ amount }) => amount));
  expect(lines[0]).toMatchObject({ 摘要: '曲别针', 业务日期: '2025-01-02', 金额: 0.3 });
  // By default sheet_to_json leaves out empty cells, so this holds for an empty cell as well as
  // for a missing column.
  expect(lines[0]).not.toHaveProperty('未核销');
});

test('a monthly total in the millions is never broken inside the number', async () => {
  // Taken before the spy replaces the method; calling it through bookkeepingApi inside the mock
  // would call the mock itself without end.
  const read = bookkeepingApi.getMonthlyLedger;
  vi.spyOn(bookkeepingApi, 'getMonthlyLedger').mockImplementation(async month => {
    const report = await read(month);
    return { ...report, totals: { ...report.totals, income: 12_420_056.13, expense: 12_420_056.13 } };
  });
  await page.viewport(1280, 800);
  await open('月度收支');
  const total = page.getByText('+¥12,420,056.13', { exact: true });
  await expect.element(total).toBeVisible();
  const text = document.createRange();
  text.selectNodeContents(total.element());
  // A range has one rectangle for each line its text occupies, so a number that wraps would give
  // two or more.
  expect(text.getClientRects()).toHaveLength(1);
});

test('a company is not offered its own branch as parent, also beyond the first 500, and a refused deletion says why', async () => {
  await signInAs('owner');
  const { data: seeded } = await financeApi.listCompanies();
  const others = Array.from({ length: 500 }, (_, index) => ({
    id: 100 + index,
    code: `X${index}`,
    parentCode: 'C001',
    name: `分号${index}`,
    type: 'other',
  }));
  // The 500 generated companies push this one beyond index 499, so it arrives only with the second
  // page of the mock.
  const all = [...seeded, ...others, { id: 99, code: 'LAST', parentCode: '', name: '末尾集团', type: 'group' }];
  vi.spyOn(financeApi, 'listCompanies').mockImplementation(async query => ({
    data: query?.page === 1 ? all.slice(0, 500) : all.slice(500),
    total: all.length,
  }));
  await open('基础设置');
  await page.getByRole('searchbox').fill('门店管理');
  await inRow('青岚茶业', '编辑').click();
  await page.getByRole('combobox', { name: '上级公司' }).click();
  // The pattern is anchored at both ends, so the list may hold this single company: the edited
  // one, its branches and the generated children of C001 must all be absent.
  await expect.element(page.getByRole('listbox')).toHaveTextContent(/^末尾集团$/);
  // Moves to another field first, so that the open list of options does not get in the way of the
  // cancel button.
  await page.getByPlaceholder('请输入公司名称').click();
  await button('取消').click();
  await inRow('青岚门店管理', '删除').click();
  await button('确定').click();
  await expect.element(page.getByRole('dialog').getByText('该公司已有账目，不能删除')).toBeVisible();
});

test('a failed removal of a member shows the reason in its confirmation dialog', async () => {
  await renderSignedIn(<FinanceApp />);
  await go('基础设置');
  await page.getByRole('tab', { name: '账号权限' }).click();
  await button('移除：袁梦').click();
  failOnce(financeAccessApi, 'remove');
  await page.getByRole('dialog').getByRole('button', { name: '移除' }).click();
  // Looked up within the dialog, because the confirmation has to stay open and carry the reason
  // itself.
  await expect.element(page.getByRole('dialog').getByText(mayBeSaved)).toBeVisible();
});

test('a member gets the granted pages only, and a page that crashes does not hide the next one', async () => {
  // Signing in as the member first yields the user id that the owner needs below to grant the
  // pages.
  const { user } = await signInAs('潘晓彤');
  const refused = await renderSignedIn(<FinanceApp />, { as: '潘晓彤' });
  await button('知道了').click();
  await see('你还没有财务管理的使用权限');
  refused.unmount();

  await signInAs('owner');
  await financeAccessApi.save({ userId: user.id, displayName: '潘晓彤', menuKeys: ['dashboard', 'settings'] });
  const empty = { totalBalance: -1500, receivable: 0, payable: 0, advanceReceipt: 0, advancePayment: 0, accounts: [] };
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The first report lacks its fields and makes the dashboard throw while rendering; later calls
  // get a complete one, so returning to the page shows that it has recovered.
  vi.spyOn(bookkeepingApi, 'getAccountBalanceReport')
    .mockResolvedValueOnce({} as never)
    .mockResolvedValue(empty);
  await renderSignedIn(<FinanceApp />, { as: '潘晓彤' });
  await see('页面出错了');
  await expect.element(page.getByRole('navigation').getByText('记一笔')).not.toBeInTheDocument();
  await go('基础设置');
  await expect.element(row('青岚茶业')).toBeVisible();
  await go('账户余额');
  // The sign is a real minus character, not a hyphen, and it stands before the currency symbol.
  await see('−¥1,500.00');
  await button('去添加银行账户').click();
  await expect.element(row('招行基本户')).toBeVisible();
});
