/*
 * Checks payroll from the expression parser up to the cost report. The first two tables call the
 * parser and the draft function directly; the other tests each open a server, download a template,
 * fill it in and upload it as a user would. Months are counted from today because the seeded runs
 * are too, and the expected results depend on which months already have a run.
 */
import { describe, expect, test } from 'vitest';
import { openServer } from '../../../../../tests/support/server';
import { makeSheet, readUploadedSheet } from '../../../sheets';
import { monthFromNow } from '../staff';
import { parseExpression } from './expression';
import { draftFormula, toFen } from './formulas';

// Every name evaluates to 100 here. The second case shows that full-width signs and digits are
// read and that division goes from left to right: 120 ÷ 4 ÷ 2 is 15, whereas grouping from the
// right would give 60. In the third, max gives 0 and min gives 7, which the signed factor turns
// into -7.
test.each([
  ['底薪 + 2 × 3 - 1', 105],
  ['（底薪＋２０）÷ 4 ÷ 2', 15],
  ['max(0, 底薪 - 500) + min(底薪, 7) * -1', -7],
  ['底薪 * 17.5%', 17.5],
])('%s is %s', (text, value) => {
  expect(parseExpression(text).evaluate(() => 100)).toBe(value);
});

// Text that can't be used becomes exactly one question instead of an exception, and the draft is
// not ready. In the fourth case the vague rule is questioned although the one after the semicolon
// is complete; the last case lacks 实发工资.
test.each([
  ['实发工资 = process.exit(1)', '无法理解'],
  ['实发工资 = (底薪 + 1', '不完整'],
  ['实发工资 = 实发工资 + 1', '定义之前'],
  ['迟到要扣钱；实发工资 = 底薪', '具体怎么算'],
  ['奖金 = 底薪 × 2', '实发工资如何计算'],
])('the rule %s raises a question', (text, question) => {
  expect(draftFormula(text)).toMatchObject({ readyForConfirmation: false, questions: [{ question: expect.stringContaining(question) }] });
});

test('a template with bad rows is rejected without side effects, then calculated; the costs add up to the fen', async () => {
  const server = await openServer();
  const hr = server.signedIn('丁文静').enterprise;
  // Runs are seeded for this month and the last only, so a month three back starts empty and shows
  // whether a refused upload left anything.
  const [formulaId, payrollMonth] = ['formula-active', monthFromNow(-3)];
  // The first row of a template holds the month and is skipped. The uploads below start with the
  // headings, so a sheet without a month row is accepted too.
  const [, heads, ...people] = await readUploadedSheet(await hr.downloadHrPayrollFormulaTemplate(formulaId));
  expect([heads.slice(0, 5), people[0].slice(0, 5)]).toEqual([
    ['员工姓名', '员工工号', '基本工资', '绩效工资', '绩效系数'],
    ['林晓', 'QL0001', '18000', '4500', '1'],
  ]);
  const upload = (rows: unknown[][]) =>
    hr.importHrPayrollFormulaData({
      formulaId,
      payrollMonth,
      file: new File([new Uint8Array(makeSheet('薪资', [heads, ...rows]))], '薪资.xlsx'),
    });
  const filled = people.map(([name, number], index): unknown[] => [name, number, 8000.1 + index, 1000, 1.1, 0.2]);

  // Row numbers count the heading as row 1. The first person, in row 2, gets a salary in words,
  // and the third is replaced by a copy of the second, so row 4 is the duplicate. Both problems
  // are reported together.
  await expect(upload(filled.with(0, filled[0].with(2, '八千')).with(2, filled[1]))).rejects.toMatchObject({
    answer: {
      details: [
        { rowNumber: 2, fieldKey: '基本工资' },
        { rowNumber: 4, message: expect.stringContaining('重复') },
      ],
    },
  });
  expect((await hr.listHrPayrollCalculations({ month: payrollMonth })).runs).toEqual([]);

  // The smaller upload comes first so that the costs can show that only the newer run of a formula
  // counts: one card is expected, not two.
  await upload(filled.slice(0, 1));
  const { calculationRunId } = await upload(filled);
  const { results } = await hr.getHrPayrollCalculation(calculationRunId);
  // By hand: 8000.1 + 1000 × 1.1 + 0.2 = 9100.3; 17.5% of 8000.1 is 1400.0175, rounded to 1400.02;
  // 3% of 2700.28 is 81.01 after rounding; 9100.3 - 1400.02 - 81.01 = 7619.27.
  expect(results[0].values).toMatchObject({ 应发工资: 9100.3, 社保公积金: 1400.02, 个税: 81.01, net_salary: 7619.27 });
  const { cards } = await hr.getHrPayrollCostReport({ month: payrollMonth });
  const fen = cards.flatMap(card => card.list).map(row => toFen(Number(row.net_salary)));
  // pop runs before the sum on the right is formed. It takes the summary row off the end, so the
  // total is compared with the employees' rows alone.
  expect([cards.length, fen.pop()]).toEqual([1, fen.reduce((sum, one) => sum + one)]);
  await expect(server.signedIn('袁梦').enterprise.getHrPayrollCalculation(calculationRunId)).rejects.toMatchObject({
    answer: { status: 403 },
  });
});

test('whoever leaves is paid up to the last month, and a new upload keeps the earlier result', async () => {
  const hr = (await openServer()).signedIn('丁文静').enterprise;
  const formulaId = 'formula-active';
  const [month, before] = [monthFromNow(-1), monthFromNow(-2)];
  const [, heads, ...people] = await readUploadedSheet(await hr.downloadHrPayrollFormulaTemplate(formulaId));
  // Returns the archive as it was before the change, whose id and tags are needed further down.
  const leave = async (number: string, lastPay: string) => {
    const { items } = await hr.listHrEmployeeArchives({ keyword: number });
    const { archive } = await hr.getHrEmployeeArchive(items[0].id);
    const dates = { resignationDate: `${before}-10`, resignationReason: '个人发展', finalPayrollDate: lastPay };
    await hr.updateHrEmployeeArchive(archive.id, {
      ...archive,
      employment: { ...archive.employment, employmentStatus: 'resigned', ...dates },
    });
    return archive;
  };
  const [first, second] = people;
  // The first person's pay runs into last month. The second has no final pay date, so the
  // resignation date, a month earlier, decides.
  await leave(first[1], `${month}-10`);
  const gone = await leave(second[1], '');
  const rows = await readUploadedSheet(await hr.downloadHrPayrollFormulaTemplate(formulaId));
  // Last month has a seeded run, so the template is for this month and lists neither leaver. The
  // count below still includes the first one, because assignments look back to last month.
  expect(rows.slice(2).map(row => row[1])).toEqual(people.slice(2).map(row => row[1]));
  expect((await hr.getHrPayrollFormula(formulaId)).formula.assignmentCount).toBe(people.length - 1);

  const upload = (payrollMonth: string, ...sent: unknown[][]) => {
    const file = new File(
      [new Uint8Array(makeSheet('薪资', [heads, ...sent.map(([name, number]) => [name, number, 8000, 0, 1, 0])]))],
      '薪资.xlsx',
    );
    return hr.importHrPayrollFormulaData({ formulaId, payrollMonth, file });
  };
  // Only the second person, in row 3, is refused: that pay ended the month before.
  await expect(upload(month, first, second)).rejects.toMatchObject({
    answer: { details: [{ rowNumber: 3, message: expect.stringContaining(second[0]) }] },
  });
  const earlier = await upload(before, first, second);
  const newest = await upload(before, first);
  expect((await hr.listHrPayrollCalculations({ month: before })).runs).toMatchObject([{ id: newest.calculationRunId, totalEmployees: 1 }]);
  expect((await hr.getHrPayrollCalculation(earlier.calculationRunId)).results).toHaveLength(2);

  // The costs of a category keep those whose archive was deleted.
  await upload(before, second);
  // Has to follow the upload above, since the run must already hold this person when the archive
  // goes.
  await hr.deleteHrEmployeeArchive(gone.id);
  expect((await hr.getHrPayrollFormula(formulaId)).formula.archiveIds).not.toContain(gone.id);
  const { cards } = await hr.getHrPayrollCostReport({ month: before, tagId: gone.tagIds[0] });
  expect(cards[0].list.map(row => row.employeeName)).toEqual([second[0], '合计']);
});

test('the template is for last month, with its employees, until that month has a result', async () => {
  const hr = (await openServer()).signedIn('丁文静').enterprise;
  const { formula } = await hr.getHrPayrollFormula('formula-intern');
  const archiveIds = formula.archiveIds!;
  // Deleting first frees the employees, who would otherwise be refused as taken. The new formula
  // has a new id, so the seeded runs don't count as its own and last month is still open.
  await hr.deleteHrPayrollFormula(formula.id);
  const { formula: renewed } = await hr.createHrPayrollFormula({ ...formula, archiveIds });
  const [month, before] = [monthFromNow(0), monthFromNow(-1)];
  const { archive } = await hr.getHrEmployeeArchive(archiveIds[0]);
  const leaving = { resignationDate: `${before}-10`, resignationReason: '个人发展', finalPayrollDate: `${before}-10` };
  await hr.updateHrEmployeeArchive(archive.id, {
    ...archive,
    employment: { ...archive.employment, employmentStatus: 'resigned', ...leaving },
  });
  const download = async () => readUploadedSheet(await hr.downloadHrPayrollFormulaTemplate(renewed.id));
  const [title, heads, ...people] = await download();
  // Someone whose pay ends last month still belongs in last month's sheet; after the import the
  // next template moves on to this month and has one person fewer.
  expect([title[1], people.length]).toEqual([before, archiveIds.length]);
  const filled = people.map(([name, employeeNo]) => [name, employeeNo, ...heads.slice(2).map(() => 1)]);
  const file = new File([new Uint8Array(makeSheet('薪资', [title, heads, ...filled]))], '薪资.xlsx');
  await hr.importHrPayrollFormulaData({ formulaId: renewed.id, payrollMonth: before, file });
  const [next, , ...others] = await download();
  expect([next[1], others.length]).toEqual([month, archiveIds.length - 1]);
});

// The seeded formula already has a run for last month, so its template carries this month. A month
// written in the sheet must agree with the chosen one, in digits or in words, while an empty cell
// is not compared.
describe('the month of a sheet', () => {
  const [month, before] = [monthFromNow(0), monthFromNow(-1)];
  const [year, number] = before.split('-');
  test.each([
    ['as downloaded, for its own month', month, undefined, true],
    ['as downloaded, for the month before', before, undefined, false],
    ['changed to the month before', before, before, true],
    ['changed in words', before, `${year}年${Number(number)}月`, true],
    ['left empty', before, '', true],
    ['changed to something else', month, '上个月', false],
  ])('%s', async (_case, payrollMonth, written, isAccepted) => {
    const hr = (await openServer()).signedIn('丁文静').enterprise;
    const formulaId = 'formula-intern';
    const [[title, own], heads, ...people] = await readUploadedSheet(await hr.downloadHrPayrollFormulaTemplate(formulaId));
    const filled = people.map(([name, employeeNo]) => [name, employeeNo, ...heads.slice(2).map(() => 1)]);
    // Only undefined keeps the downloaded month; an empty string is written into the cell as it
    // is.
    const file = new File([new Uint8Array(makeSheet('薪资', [[title, written ?? own], heads, ...filled]))], '薪资.xlsx');
    const upload = hr.importHrPayrollFormulaData({ formulaId, payrollMonth, file });
    if (isAccepted) await expect(upload).resolves.toBeTruthy();
    else await expect(upload).rejects.toThrow(`这份表格是 ${written ?? own} 的薪资数据，所选月份是 ${payrollMonth}`);
  });
});
