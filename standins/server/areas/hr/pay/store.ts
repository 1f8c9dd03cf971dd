import { randomUUID } from 'node:crypto';
import type { HrPayrollCalculationRun, HrPayrollFormulaBody, PayrollCalculationDetail } from '../../../../../common/api/hr';
import type { Employee } from '../../../company';
import type { ServerKit } from '../../../kit';
import { teamRecords } from '../../../teamRecords';
import { employeeArchives } from '../archiveStore';
import { performanceStore, ratioOf } from '../performance/store';
import { workdayTime } from '../seedDays';
import { monthFromNow, staffOf, type Team } from '../staff';
import { calculate, checkMonth, draftFormula, monthRow, templateRows } from './formulas';

export type StoredFormula = HrPayrollFormulaBody & { id: string };
/** A run keeps the fields that it was calculated with. */
export type StoredRun = HrPayrollCalculationRun & PayrollCalculationDetail & { month: string };

const formulaSeeds = [
  {
    name: '正式员工薪资',
    note: '绩效系数取上月的考核结果，没有结果时为 1',
    status: 'active',
    rule: '应发工资 = 基本工资 + 绩效工资 × 绩效系数 + 补贴\n社保公积金 = 基本工资 × 17.5%\n个税 = max(0, 应发工资 - 社保公积金 - 5000) × 3%\n实发工资 = 应发工资 - 社保公积金 - 个税',
  },
  { name: '实习生津贴', note: '按实际出勤天数计发', status: 'intern', rule: '实发工资 = 日薪 × 出勤天数 + 补贴' },
];

export function payStore(kit: ServerKit) {
  const formulas = teamRecords<StoredFormula>(kit, 'hr-pay-formulas', '薪资公式', {
    seed: team =>
      formulaSeeds.map(({ name, note, status, rule }) => {
        const { inputFields, resultFields } = draftFormula(rule);
        const paid = staffOf(kit, team).all.filter(employee => employee.employmentStatus === status && employee.departmentId);
        return {
          id: `formula-${status}`,
          name,
          note,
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

  /** Returns whether an employee is still paid in a month: those who have left are, up to the month in which their pay ends. */
  function paidIn(team: Team, month: string) {
    const lastDays = employeeArchives(kit).lastDays(team);
    return ({ id }: Employee) => (lastDays.get(id)?.pay ?? month) >= month;
  }

  /** Last month counts too, since a month is usually paid in the next one. */
  const employeesOf = (team: Team, { archiveIds }: StoredFormula) => {
    const staff = staffOf(kit, team);
    return staff.chosen([], archiveIds, staff.all.filter(paidIn(team, monthFromNow(-1))));
  };

  function newRun(team: Team, formula: StoredFormula, month: string, sheet: string[][]): StoredRun {
    checkMonth(sheet, month);
    const results = calculate(formula, staffOf(kit, team), sheet, paidIn(team, month));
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

  /** Looks up the salaries in an employee's archive, under the names that formulas use for them. */
  function archiveSalaries(team: Team) {
    const byId = new Map(
      employeeArchives(kit)
        .all(team)
        .map(archive => [archive.id, archive.compensation]),
    );
    const amount = (text?: string) => (text ? Number(text) : undefined);
    return ({ id }: Employee) => ({ 基本工资: amount(byId.get(id)?.baseSalary), 绩效工资: amount(byId.get(id)?.performanceSalary) });
  }

  /** Returns an employee's performance ratio in the month before the given one. */
  function ratiosFor(team: Team, offset: number) {
    const cycle = performanceStore(kit)
      .cycles.all(team)
      .find(({ cycleMonth }) => cycleMonth === monthFromNow(offset - 1));
    return ({ id }: Employee) => ({ 绩效系数: ratioOf(cycle, id) ?? 1 });
  }

  /** This month and the last, each with the archives' salaries and the grades of the month before it. */
  function seedRuns(team: Team, formula: StoredFormula): StoredRun[] {
    const employees = employeesOf(team, formula);
    const salariesOf = archiveSalaries(team);
    return [0, -1].flatMap(offset => {
      const month = monthFromNow(offset);
      const ratioFor = ratiosFor(team, offset);
      const paid = employees.filter(paidIn(team, month));
      if (paid.length === 0) return [];
      const rows = templateRows(formula, paid, employee => ({
        ...salariesOf(employee),
        ...ratioFor(employee),
        补贴: 400,
        日薪: 150,
        出勤天数: 20 - offset,
      }));
      const sheet = rows.map(row => row.map(cell => String(cell || 0)));
      return { ...newRun(team, formula, month, sheet), completedAt: offset === 0 ? workdayTime(1, '16:20') : `${month}-28T09:10:00.000Z` };
    });
  }

  return {
    formulas,
    runs,
    employeesOf,
    newRun,
    /** The sheet for last month until that month has a result, then the one for this month. */
    templateOf(team: Team, formula: StoredFormula) {
      const isPaid = runs.all(team).some(run => run.formulaId === formula.id && run.month === monthFromNow(-1));
      const offset = isPaid ? 0 : -1;
      const month = monthFromNow(offset);
      const [salariesOf, ratioFor] = [archiveSalaries(team), ratiosFor(team, offset)];
      const employees = employeesOf(team, formula).filter(paidIn(team, month));
      return [monthRow(month), ...templateRows(formula, employees, employee => ({ ...salariesOf(employee), ...ratioFor(employee) }))];
    },
    /** The newest run of each formula in a month; earlier ones are kept. */
    newestRuns(team: Team, month: string) {
      const own = runs.all(team).filter(run => run.month === month);
      return own.filter((run, index) => own.findIndex(other => other.formulaId === run.formulaId) === index);
    },
  };
}
export type PayStore = ReturnType<typeof payStore>;
