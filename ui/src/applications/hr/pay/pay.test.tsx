/*
 * The tests work the payroll page and the labour cost report through the rendered interface, then
 * check the result on screen, through enterpriseApi or in the exported file. The formula tests
 * start from openFormulas; chooseSheet builds a workbook in memory and picks it, and upload also
 * submits it. Faults are set up just before the click whose request they should hit, so earlier
 * reads in the same test succeed.
 */
import { utils, write } from '@e965/xlsx';
import { expect, test, vi } from 'vitest';
import { enterpriseApi } from '../../../api';
import { currentBeijingValue, readSheet } from '../../../kit';
import { choose } from '../../../testing/files';
import { failOnce, loseAnswer, mayBeSaved } from '../../../testing/network';
import { button, page, see, until } from '../../../testing/render';
import { renderSignedIn } from '../../../testing/signedIn';
import { LabourCostReportPage } from './LabourCostReportPage';
import { PayrollPage } from './PayrollPage';

const openFormulas = () => renderSignedIn(<PayrollPage canManage activeTab="formula-management" onTabChange={() => {}} />);

/**
 * Makes a workbook of one heading row and one data row. The file is passed to choose before the
 * click on the upload hint, because that click is what asks for a file.
 */
async function chooseSheet(heads: string[], ...row: unknown[]) {
  const book = utils.book_new(utils.aoa_to_sheet([heads, row]));
  choose(new File([write(book, { type: 'array', bookType: 'xlsx' })], '薪资.xlsx'));
  await page.getByText('仅支持由当前公式下载的 .xlsx 模板').click();
}
/**
 * Picks and submits in one go. A test that has to look at the dialog between the two steps calls
 * chooseSheet itself.
 */
async function upload(heads: string[], ...row: unknown[]) {
  await chooseSheet(heads, ...row);
  await button('上传并核算').click();
}

test('the AI asks for missing details; the formula then accepts only a sheet without faulty rows', async () => {
  await openFormulas();
  await button('新建公式').click();
  await page.getByRole('textbox', { name: '公式名称' }).fill('顾问费');
  const rule = page.getByRole('textbox', { name: '计算规则描述' });
  // This rule doesn't say how net pay is computed, so the draft comes back with a question and the
  // dialog stays open for a better description.
  await rule.fill('按天给钱');
  await button('确定').click();
  await see('实发工资如何计算？');
  await rule.fill('实发工资 = 顾问天数 × 800');
  await button('选择员工').click();
  await expect.element(page.getByRole('checkbox', { name: '林晓' })).toBeDisabled();
  await page.getByRole('searchbox').fill('顾问');
  await page.getByRole('checkbox', { name: '汪海' }).click();
  // Three dialogs in a row: confirm the picked employees, save the formula, then go on to its
  // upload.
  for (const name of ['确认选择', '确定', '上传']) await button(name).click();

  const heads = ['员工姓名', '员工工号', '顾问天数'];
  await upload(heads, '汪海', 'QL0033', '三天');
  // The faulty row is named by its row in the sheet: row 1 holds the headings, so the only data
  // row is 2.
  await expect.element(page.getByRole('row', { name: '2 顾问天数 “三天”不是数字' })).toBeVisible();
  await chooseSheet(heads, '汪海', 'QL0033', 3);
  // Picking another file must clear the errors of the previous one before anything is submitted
  // again.
  await expect.element(page.getByText('数据校验未通过')).not.toBeInTheDocument();
  await button('上传并核算').click();
  await expect.element(page.getByRole('row', { name: '顾问费' })).toHaveTextContent('1 名员工');
  const { cards } = await enterpriseApi.getHrPayrollCostReport({ month: currentBeijingValue('month') });
  // 3 days × 800 gives ¥2,400.00 for the single employee in the sheet.
  expect(cards[0].cardTitle).toBe('1 人 · 实发工资合计 ¥2,400.00');
});

test('the upload names the result that the month already has, also one whose response was lost', async () => {
  await openFormulas();
  const sheet = await enterpriseApi.downloadHrPayrollFormulaTemplate('formula-intern');
  // The template's first row is skipped; the second holds the headings and the third starts with
  // an employee's name and number.
  const [, heads, [name, number]] = await readSheet(new File([sheet], '模板.xlsx'));
  await page.getByRole('row', { name: '实习生津贴' }).getByRole('button', { name: '上传核算' }).click();
  await see('该月已有核算结果（2 人');
  // Set only now, so that the template download and the notice about the existing result above
  // work normally.
  loseAnswer(enterpriseApi, 'importHrPayrollFormulaData');
  // Name and number take the first two columns, and each remaining column gets a 1, so the row
  // fits whatever inputs the formula has.
  await upload(heads, name, number, ...heads.slice(2).map(() => 1));
  await see(mayBeSaved);
  // The count falls from 2 to 1, which shows that the import took effect although its answer never
  // arrived.
  await see('该月已有核算结果（1 人');
});

test('a formula is not saved without its detail, and an unchanged rule is not drafted again', async () => {
  await openFormulas();
  const { formula } = await enterpriseApi.getHrPayrollFormula('formula-intern');
  // The spy has no replacement, so a call would still go through; it only records whether a draft
  // was requested.
  const draft = vi.spyOn(enterpriseApi, 'assistHrPayrollFormulaDraft');
  // Placed after the read above, so that the one failure hits the read made by the edit dialog.
  failOnce(enterpriseApi, 'getHrPayrollFormula');
  await page.getByRole('row', { name: '实习生津贴' }).getByRole('button', { name: '编辑' }).click();
  await see('公式加载失败');
  // Without the loaded detail there is no confirm button at all, so a half-known formula can't be
  // sent.
  expect(button('确定').query()).toBeNull();
  await button('重新加载').click();
  await page.getByRole('textbox', { name: '公式名称' }).fill('实习津贴');
  await button('确定').click();
  await see('公式已更新');
  // Compared with the formula read at the start: every field but the name must have survived the
  // edit.
  expect((await enterpriseApi.getHrPayrollFormula(formula.id)).formula).toMatchObject({ ...formula, name: '实习津贴' });
  expect(draft).not.toHaveBeenCalled();
});

test('a formula for thousands of employees opens with the first of them and their number', async () => {
  const archiveIds = Array.from({ length: 3000 }, (_, index) => `archive-${index + 1}`);
  await openFormulas();
  const { formula } = await enterpriseApi.getHrPayrollFormula('formula-active');
  // Only the detail read is replaced, and it reuses the real formula, so the list row that opens
  // the dialog is still the stored one.
  vi.spyOn(enterpriseApi, 'getHrPayrollFormula').mockResolvedValue({ formula: { ...formula, archiveIds } });
  await page.getByRole('row', { name: '正式员工薪资' }).getByRole('button', { name: '编辑' }).click();
  await see('等 3000 人');
  await see('archive-50');
  // The list stops after 50 ids, so archive-51 is the first that must be missing.
  expect(page.getByText('archive-51', { exact: true }).elements()).toEqual([]);
});

test('a cost card exports exactly the cells that it shows', async () => {
  // Catches the Blob that the export hands to the browser; its content is read back below.
  const saved = vi.spyOn(URL, 'createObjectURL');
  // Keeps the download link from starting a real download in the test browser.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  await renderSignedIn(<LabourCostReportPage />);
  await see('正式员工薪资');
  const card = page.getByRole('table', { name: '正式员工薪资' }).element().closest('[data-formula-cost-card]')!;
  await page.elementLocator(card).getByRole('button', { name: '导出' }).click();
  // The export runs asynchronously after the click, so the test waits for the first recorded call.
  const [content] = await until(() => saved.mock.calls.at(0));
  const shown = [...card.querySelectorAll('tr')].map(row => [...row.cells].map(cell => cell.textContent));
  // Makes sure that the total row is part of what the next line compares.
  expect(shown.at(-1)?.[0]).toBe('合计');
  expect(await readSheet(new File([content as Blob], '成本.xlsx'))).toEqual(shown);
});
