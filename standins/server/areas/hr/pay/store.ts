import { randomUUID } from 'node:crypto';
import type { HrPayrollCalculationRun, HrPayrollFormulaBody, PayrollCalculationDetail } from '../../../../../common/api/hr';
import type { ServerKit } from '../../../kit';
import { teamRecords } from '../../../teamRecords';
import { employeeArchives } from '../archiveStore';
import { monthFromNow, staffOf, type Team } from '../staff';
import { calculate, draftFormula, templateRows } from './formulas';

export type StoredFormula = HrPayrollFormulaBody & { id: string };
/** A run keeps the fields that it was calculated with. */
export type StoredRun = HrPayrollCalculationRun & PayrollCalculationDetail & { month: string };

const formulaSeeds = [
  {
    name: '正式员工薪资',
    status: 'active',
    rule: '应发工资 = 基本工资 + 绩效工资 × 绩效系数 + 补贴\n社保公积金 = 基本工资 × 17.5%\n个税 = max(0, 应发工资 - 社保公积金 - 5000) × 3%\n实发工资 = 应发工资 - 社保公积金 - 个税',
  },
  { name: '实习生津贴', status: 'intern', rule: '实发工资 = 日薪 × 出勤天数 + 补贴' },
];

export function payStore(kit: ServerKit) {
  const formulas = teamRecords<StoredFormula>(kit, 'hr-pay-formulas', '薪资公式', {
    seed: team =>
      formulaSeeds.map(({ name, status, rule }) => {
        const { inputFields, resultFields } = draftFormula(rule);
        const paid = staffOf(kit, team).all.filter(employee => employee.employmentStatus === status && employee.departmentId);
        return {
          id: `formula-${status}`,
          name,
          note: null,
          naturalLanguageDescription: rule,
          inputFields,
          resultFields,
          archiveIds: paid.map(({ id }) => id),
        };
      }),
  });
  const runs = teamRecords<StoredRun>(kit, 'hr-pay-runs', '核算结果', {
    seed: team =>
      formulas
        .all(team)
        .filter(({ id }) => id.startsWith('formula-'))
        .flatMap(formula => seedRuns(team, formula)),
  });

  const employeesOf = (team: Team, { archiveIds }: StoredFormula) => staffOf(kit, team).chosen([], archiveIds);

  function newRun(team: Team, formula: StoredFormula, month: string, sheet: string[][]): StoredRun {
    const results = calculate(formula, staffOf(kit, team), sheet);
    const { id: formulaId, name: formulaName, inputFields, resultFields } = formula;
    const completedAt = new Date().toISOString();
    return {
      id: randomUUID(),
      month,
      formulaId,
      formulaName,
      status: 'succeeded',
      totalEmployees: results.length,
      completedAt,
      inputFields,
      resultFields,
      results,
    };
  }

  /** Last month and this one, from the salaries in the archives. */
  function seedRuns(team: Team, formula: StoredFormula): StoredRun[] {
    const salaries = new Map(
      employeeArchives(kit)
        .all(team)
        .map(archive => [archive.id, archive.compensation]),
    );
    const employees = employeesOf(team, formula);
    if (employees.length === 0) return [];
    return [0, -1].map(offset => {
      const [heads, ...rows] = templateRows(formula, employees);
      const filled = rows.map((row, index) => {
        const { baseSalary, performanceSalary } = salaries.get(employees[index].id) ?? {};
        const cells: Record<string, unknown> = {
          基本工资: baseSalary,
          绩效工资: performanceSalary,
          绩效系数: [1, 1.2, 0.8][(index - offset) % 3],
          补贴: 400,
          日薪: 150,
          出勤天数: 20 - offset,
        };
        return [...row, ...formula.inputFields.map(({ name }) => String(cells[name] || 0))];
      });
      return newRun(team, formula, monthFromNow(offset), [heads, ...filled]);
    });
  }

  return { formulas, runs, employeesOf, newRun };
}
export type PayStore = ReturnType<typeof payStore>;
