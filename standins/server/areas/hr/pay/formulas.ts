/*
 * Carries a pay formula from text to results: a draft is parsed into input and result fields, the
 * fields are checked, a template is laid out for the employees, and the filled sheet is
 * calculated. Expressions refer to fields by name, while finished values are stored by key. The
 * order of the result fields matters throughout, because a result may use only inputs and results
 * before it. The month row is checked separately; the calculation merely skips it.
 */
import {
  type HrPayrollField,
  type HrPayrollFormulaBody,
  netPayField,
  type PayrollFormulaDraftSnapshot,
  type PayrollImportRowError,
  type PayrollResult,
} from '../../../../../common/api/hr';
import type { Employee } from '../../../company';
import { Refusal } from '../../../kit';
import type { Staff } from '../staff';
import { ExpressionError, isFieldName, parseExpression } from './expression';

type Fields = Pick<HrPayrollFormulaBody, 'inputFields' | 'resultFields'>;

const identityHeads = ['员工姓名', '员工工号'];
/** The names that a template or a cost row uses besides its fields. */
const reserved = [...identityHeads, 'archiveId', 'employeeName', 'employeeNo', 'departmentName', 'isSummary'];

/**
 * Rounds halves away from zero. The 15 digits remove binary noise: 1.005 × 100 is
 * 100.49999999999999, which becomes 100.5 and then 101 instead of 100. The sign is set aside
 * because Math.round would take -100.5 to -100.
 */
export const toFen = (yuan: number) => Math.sign(yuan) * Math.round(Number((Math.abs(yuan) * 100).toPrecision(15)));

/**
 * Parses lines of the form "name = expression"; a name that no line defines is an input. A line that can't be parsed becomes a question.
 */
export function draftFormula(text: string): PayrollFormulaDraftSnapshot {
  const questions: string[] = [];
  const results = new Map<string, string>();
  const inputs = new Set<string>();
  // The ASCII full stop is no separator, since it occurs in decimals.
  for (const line of text
    .split(/[\n;；。]/)
    .map(part => part.trim())
    .filter(Boolean)) {
    // Normalizing turns a full-width equals sign into a plain one. A second equals sign fills
    // `more`, and the line becomes a question.
    const [name, expression, more] = line
      .normalize('NFKC')
      .split('=')
      .map(part => part.trim());
    if (expression === undefined || more !== undefined || !isFieldName(name)) {
      questions.push(`“${line}”具体怎么算？请写成“项目 = 算式”，例如：加班费 = 加班小时 × 30`);
      continue;
    }
    try {
      // A name counts as an input only if no earlier line defined it: after “加班费 = 加班小时 × 30”, a
      // later use of 加班费 adds no input.
      for (const used of parseExpression(expression).names) if (!results.has(used)) inputs.add(used);
    } catch (error) {
      if (!(error instanceof ExpressionError)) throw error;
      questions.push(`“${name}”的算式有误：${error.message}`);
    }
    // This comes after the expression's own names are collected, so a line that uses the name it
    // defines is caught too.
    if (inputs.has(name) || results.has(name)) questions.push(`“${name}”在定义之前已经出现过，请先写出它的算式，且只写一次`);
    // Also kept when the expression is faulty, so that later lines don't mistake the name for an
    // input.
    results.set(name, expression);
  }
  if (!results.has(netPayField.name)) questions.push('实发工资如何计算？');
  const field = (kind: HrPayrollField['kind'], name: string, sortOrder: number) => ({
    key: name === netPayField.name ? netPayField.key : name,
    name,
    kind,
    sortOrder,
  });
  return {
    readyForConfirmation: questions.length === 0,
    questions: questions.map(question => ({ question })),
    inputFields: [...inputs].map((name, index) => field('input', name, index)),
    resultFields: [...results].map(([name, expression], index) => ({ ...field('result', name, index), expression })),
  };
}

/** Refuses fields that can't be calculated in their order. */
export function checkFields({ inputFields = [], resultFields = [] }: Fields) {
  const refuse = (sentence: string) => new Refusal(400, sentence, 'INVALID_FORMULA');
  // A field whose key equals its name gives one word, so it doesn't clash with itself. Any other
  // repetition, also with a reserved name, makes the set smaller than the sum of the lengths.
  const words = [...inputFields, ...resultFields].flatMap(({ key, name }) => [...new Set([key, name])]);
  if (new Set([...reserved, ...words]).size < reserved.length + words.length) throw refuse('字段名称不能重复，也不能与员工信息列同名');
  if (!resultFields.some(field => field.key === netPayField.key)) throw refuse('公式缺少实发工资');
  const known = inputFields.map(field => field.name);
  for (const { name, expression = '' } of resultFields) {
    try {
      const unknown = parseExpression(expression).names.find(used => !known.includes(used));
      if (unknown) throw new ExpressionError(`没有“${unknown}”这个字段`);
    } catch (error) {
      throw error instanceof ExpressionError ? refuse(`“${name}”无法计算：${error.message}`) : error;
    }
    // Added only after its own check, so an expression can't refer to itself or to a later result.
    known.push(name);
  }
}

const headsOf = ({ inputFields }: Fields) => [...identityHeads, ...inputFields.map(field => field.name)];

const monthHead = '薪资月份';

/** The first row of a template: it names the month that the known values belong to. */
export const monthRow = (month: string) => [monthHead, month];

/** Refuses a sheet for another month, since its performance ratios are those of that month. A sheet without the month is accepted. */
export function checkMonth(sheet: string[][], month: string): void {
  const [title, written] = sheet[0] ?? [];
  if (title !== monthHead || !written) return;
  // Accepts one optional separator and a month of one or two digits: 2024/3 and 2024年3月 both
  // become 2024-03. Text that doesn't match is compared as written.
  const [, year, number] = /^(\d{4})\D?(\d{1,2})/.exec(written) ?? [];
  const named = year ? `${year}-${number.padStart(2, '0')}` : written;
  if (named === month) return;
  const advice = `请核对表格中的数据，再把表格第一行的“${monthHead}”改为 ${month} 后重新上传`;
  throw new Refusal(400, `这份表格是 ${named} 的薪资数据，所选月份是 ${month}。${advice}`, 'WRONG_MONTH');
}

/** A formula's sheet, with a row for each employee. `knownValues` fills the inputs that it has, by their names. */
export function templateRows(
  formula: Fields,
  employees: Employee[],
  knownValues: (employee: Employee) => Record<string, number | undefined>,
) {
  const rows = employees.map(employee => {
    // In a Map, a field called `constructor` doesn't find a property inherited from Object. Below,
    // ?? leaves unknown values blank but keeps a 0.
    const known = new Map(Object.entries(knownValues(employee)));
    return [employee.realName, employee.employeeNo, ...formula.inputFields.map(({ name }) => known.get(name) ?? '')];
  });
  return [headsOf(formula), ...rows];
}

/** One employee's values by field key, or the errors of the cells. Each result is rounded to the fen before the next one uses it. */
function valuesOf({ inputFields, resultFields }: Fields, cellOf: (name: string) => string) {
  const byName = new Map(inputFields.map(({ name }) => [name, Number(cellOf(name))]));
  // Plain decimals only: -3.5 passes, while 1,200 and 1e3 are reported.
  const problems = inputFields
    .filter(({ name }) => !/^-?\d+(\.\d+)?$/.test(cellOf(name)))
    .map(({ key, name }) => ({ fieldKey: key, message: cellOf(name) ? `“${cellOf(name)}”不是数字` : `请填写${name}` }));
  // Stops at the first problem, so a faulty input doesn't cause further errors in the results that
  // use it.
  for (const { key, name, expression } of resultFields) {
    if (problems.length > 0) break;
    const value = parseExpression(expression!).evaluate(used => byName.get(used)!);
    // With 100 ÷ 3, the next result sees 33.33, so three times that is 99.99. Division by zero
    // gives an infinity or NaN, and neither is finite.
    if (Number.isFinite(value)) byName.set(name, toFen(value) / 100);
    else problems.push({ fieldKey: key, message: `${name}无法计算：除数为 0` });
  }
  // After a problem some values are undefined; `calculate` then throws, so they never leave it.
  return { problems, values: Object.fromEntries([...inputFields, ...resultFields].map(({ key, name }) => [key, byName.get(name)!])) };
}

/** Calculates a filled template. One faulty row refuses the whole sheet, with all its faults. */
export function calculate(
  formula: HrPayrollFormulaBody,
  staff: Staff,
  sheet: string[][],
  isPaid: (employee: Employee) => boolean,
): PayrollResult[] {
  const headsAt = sheet[0]?.[0] === monthHead ? 1 : 0;
  const [heads = [], ...rows] = sheet.slice(headsAt);
  // Columns are found by their heading, so their order is free and extra ones do no harm.
  const missing = headsOf(formula).filter(head => !heads.includes(head));
  if (missing.length > 0) throw new Refusal(400, `文件与当前公式的模板不一致，缺少：${missing.join('、')}`, 'WRONG_TEMPLATE');
  const assigned = new Set(formula.archiveIds);
  // The line break keeps the parts apart: 王1 with number 2 differs from 王 with number 12.
  const identity = (name: string, number: string) => `${name}\n${number}`;
  const employees = new Map(staff.all.filter(({ id }) => assigned.has(id)).map(one => [identity(one.realName, one.employeeNo), one]));
  const details: PayrollImportRowError[] = [];
  const results = new Map<string, PayrollResult>();
  for (const [index, row] of rows.entries()) {
    if (!row.some(Boolean)) continue;
    // The row as a spreadsheet counts it: the first employee is in row 3 below a month row,
    // otherwise in row 2. Skipped blank rows still count.
    const rowNumber = headsAt + index + 2;
    const cellOf = (head: string) => row[heads.indexOf(head)] ?? '';
    const employee = employees.get(identity(cellOf('员工姓名'), cellOf('员工工号')));
    // Checked before the employee is known to be valid, so one upload reports the faults of both
    // the person and the cells.
    const { problems, values } = valuesOf(formula, cellOf);
    if (!employee) details.push({ rowNumber, message: '姓名与工号不属于该公式的适用员工' });
    else if (!isPaid(employee)) details.push({ rowNumber, message: `${employee.realName}在该月之前已停止计薪，请删除此行` });
    else if (results.has(employee.id)) details.push({ rowNumber, message: `${employee.realName}重复出现` });
    else {
      const { id, realName: name, employeeNo } = employee;
      results.set(id, {
        id,
        employeeIdentity: { archiveId: id, name, employeeNo, departmentName: staff.departmentNameOf(employee) },
        values,
      });
    }
    details.push(...problems.map(problem => ({ rowNumber, ...problem })));
  }
  if (details.length > 0) throw new Refusal(422, '数据校验未通过', 'PAYROLL_ROWS_INVALID', { details });
  if (results.size === 0) throw new Refusal(400, '文件中没有员工数据', 'EMPTY_SHEET');
  return [...results.values()];
}
