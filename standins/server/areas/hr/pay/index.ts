/*
 * Answers the payroll calls for one team at a time: formulas, the monthly runs made from uploaded
 * sheets, and the cost cards summed from those runs. All handlers share one store, so a run added
 * by an import is what the calculation list and the cost report read next. Each handler passes the
 * access check first and takes its team from it. Formulas are checked before they are stored, and
 * cost cards are worked out anew from the newest runs on each call.
 */
import {
  type HrPayrollCostCard,
  type HrPayrollFormulaBody,
  type PayrollResult,
  payTable,
  shownPayrollFields,
} from '../../../../../common/api/hr';
import { teamSeeds } from '../../../companySeed';
import { type Area, Refusal, type ServerKit } from '../../../kit';
import { askModel } from '../../../model';
import { makeSheet, readUploadedSheet, sheetReply } from '../../../sheets';
import { hrAccess } from '../access';
import { employeeArchives } from '../archiveStore';
import { readMonth, staffOf, type Team } from '../staff';
import { checkFields, draftFormula, toFen } from './formulas';
import { type PayStore, payStore, type StoredFormula, type StoredRun } from './store';

/** Pay formulas, the monthly runs calculated with them, and the labour costs that these add up to. */
export const hrPay: Area = kit => {
  const store = payStore(kit);
  // Calculated now: the months that are already paid must not depend on what is changed before payroll is first opened.
  store.runs.all(teamSeeds[0]);
  for (const serve of [serveFormulas, serveRuns, serveCosts]) serve(kit, store);
};

/**
 * The format asked for here is the one that draftFormula parses, so the two have to change
 * together. Vague rules stay on a line of their own because draftFormula turns such text into a
 * question for the user instead of dropping it.
 */
const draftTask =
  '把用户的薪资规则改写成算式，每行一条“项目 = 算式”，先定义后使用，必须包含“实发工资”。算式只能用数字、百分数、项目名称、+ - * / 括号、min、max。说不清的规则原样单独写一行。不要写别的内容。';

function serveFormulas(kit: ServerKit, { formulas, employeesOf, templateOf }: PayStore) {
  const access = hrAccess(kit);
  const teamOf = (call: { token: string }) => access.enter(call, 'payroll').team;
  /** Without the employees whose archives were deleted. */
  function present(team: Team, formula: StoredFormula) {
    const existing = new Set(staffOf(kit, team).all.map(({ id }) => id));
    const archiveIds = formula.archiveIds.filter(id => existing.has(id));
    // The count can be lower than the number of archiveIds: employeesOf also leaves out people
    // whose pay ended before last month.
    return { ...formula, archiveIds, assignmentCount: employeesOf(team, formula).length };
  }
  const formulaOf = (team: Team, archiveId: string) => formulas.all(team).find(formula => formula.archiveIds.includes(archiveId));

  // Returns the body cleaned for storage, or refuses it. It runs as an argument of add or change,
  // so a refusal comes before anything is stored. The id is given for updates only.
  function checked(
    team: Team,
    { name, note, naturalLanguageDescription, inputFields, resultFields, archiveIds = [] }: HrPayrollFormulaBody,
    id?: string,
  ) {
    if (!name?.trim()) throw new Refusal(400, '请填写公式名称', 'FIELD_REQUIRED');
    checkFields({ inputFields, resultFields });
    // Filtering the staff list drops unknown ids and counts a repeated id once. A body without
    // archiveIds yields an empty list, which leaves the formula with nobody assigned.
    const employees = staffOf(kit, team).all.filter(employee => archiveIds.includes(employee.id));
    // Keeps each employee in at most one formula. Someone without a formula falls back to id and
    // so compares equal. While formula-active is updated, its own people pass and those of
    // formula-intern are taken; on creation id is undefined, so anyone who has a formula is taken.
    const taken = employees.find(employee => (formulaOf(team, employee.id)?.id ?? id) !== id);
    if (taken) throw new Refusal(409, `${taken.realName}已关联其他薪资公式`, 'EMPLOYEE_TAKEN');
    return {
      name: name.trim(),
      note,
      naturalLanguageDescription,
      inputFields,
      resultFields,
      archiveIds: employees.map(employee => employee.id),
    };
  }

  kit.serve(payTable, {
    listHrPayrollFormulas(call) {
      const team = teamOf(call);
      return { formulas: formulas.all(team).map(formula => present(team, formula)) };
    },
    getHrPayrollFormula(call) {
      const team = teamOf(call);
      return { formula: present(team, formulas.find(team, call.params.id)) };
    },
    createHrPayrollFormula(call) {
      const team = teamOf(call);
      return { formula: present(team, formulas.add(team, checked(team, call.body))) };
    },
    updateHrPayrollFormula(call) {
      const team = teamOf(call);
      return { formula: present(team, formulas.change(team, call.params.id, checked(team, call.body, call.params.id))) };
    },
    deleteHrPayrollFormula(call) {
      formulas.remove(teamOf(call), call.params.id);
      return {};
    },
    async assistHrPayrollFormulaDraft(call) {
      // Called for its access check alone; the draft needs no team data.
      teamOf(call);
      const text = call.body.messages?.at(-1)?.content ?? '';
      // Both callbacks end in draftFormula, one for the model's answer and one for the user's own
      // text, so the snapshot has the same shape either way.
      return { snapshot: await askModel({ task: draftTask, text, read: draftFormula, rules: () => draftFormula(text) }, call.signal) };
    },
    listHrPayrollFormulaAssignmentOptions(call) {
      const team = teamOf(call);
      const staff = staffOf(kit, team);
      const employees = staff.all.map(employee => {
        const { id, realName, employeeNo, positionName, employmentStatus } = employee;
        const formula = formulaOf(team, id);
        // Mirrors the rule in checked: people of the formula being edited stay selectable, and
        // without a formulaId only unassigned ones are.
        const selectable = !formula || formula.id === call.filters.formulaId;
        return {
          id,
          realName,
          employeeNo,
          positionName,
          employmentStatus,
          departmentName: staff.departmentNameOf(employee),
          selectable,
          assignedFormulaName: formula?.name,
        };
      });
      return { employees };
    },
    downloadHrPayrollFormulaTemplate(call) {
      const team = teamOf(call);
      const formula = formulas.find(team, call.params.id);
      return sheetReply(makeSheet('薪资数据', templateOf(team, formula)));
    },
  });
}

function serveRuns(kit: ServerKit, { formulas, runs, newRun, newestRuns }: PayStore) {
  const access = hrAccess(kit);
  const teamOf = (call: { token: string }) => access.enter(call, 'payroll').team;
  kit.serve(payTable, {
    async importHrPayrollFormulaData(call) {
      const team = teamOf(call);
      const month = readMonth(call.form?.get('payrollMonth'));
      const sheet = await readUploadedSheet(call.form?.get('file'));
      // newRun throws on a wrong month or bad rows before add is reached, so a refused sheet
      // leaves no run behind.
      return { calculationRunId: runs.add(team, newRun(team, formulas.find(team, call.params.formulaId), month, sheet)).id };
    },
    listHrPayrollCalculations(call) {
      const newest = newestRuns(teamOf(call), readMonth(call.filters.month));
      // The list leaves out the fields and the results per employee; getHrPayrollCalculation
      // returns them for a single run.
      return { runs: newest.map(({ inputFields: _inputs, resultFields: _outputs, results: _results, ...run }) => run) };
    },
    getHrPayrollCalculation: call => runs.find(teamOf(call), call.params.id),
    downloadHrPayrollCalculation(call) {
      const run = runs.find(teamOf(call), call.params.id);
      // The heading row and the value rows are both built from this one array, which keeps the
      // columns aligned.
      const fields = shownPayrollFields(run);
      const rows = run.results.map(({ employeeIdentity: { name, employeeNo }, values }) => [
        name,
        employeeNo,
        ...fields.map(({ key }) => values[key]),
      ]);
      return sheetReply(makeSheet('薪资明细', [['员工姓名', '员工工号', ...fields.map(({ name }) => name)], ...rows]));
    },
  });
}

function costCard(run: StoredRun, results: PayrollResult[]): HrPayrollCostCard {
  const columns = shownPayrollFields(run).map(({ key, name, kind }) => ({ key, name, kind }));
  // Sums whole fen and divides once at the end, since adding yuan drifts: 0.1 + 0.2 gives
  // 0.30000000000000004, but (10 + 20) / 100 gives 0.3.
  const totals = run.resultFields.map(({ key, name }) => ({
    key,
    name,
    yuan: results.reduce((sum, { values }) => sum + toFen(values[key]), 0) / 100,
  }));
  // Later spreads win: the raw values come first, then the result fields replace theirs with
  // two-decimal text, such as 400 becoming 400.00. Input fields keep their raw values.
  const rows = results.map(({ employeeIdentity: { name, ...identity }, values }) => ({
    ...values,
    ...Object.fromEntries(run.resultFields.map(({ key }) => [key, values[key].toFixed(2)])),
    ...identity,
    employeeName: name,
    isSummary: false,
  }));
  // Holds totals for the result fields only, so input columns have no value in this row. It goes
  // last in the list.
  const summary = {
    ...Object.fromEntries(totals.map(({ key, yuan }) => [key, yuan.toFixed(2)])),
    archiveId: 'summary',
    employeeName: '合计',
    isSummary: true,
  };
  // The yuan total has at most two decimals, and the minimum pads it: 12345.5 is shown as
  // 12,345.50.
  const segments = totals.map(({ name, yuan }) => `${name}合计 ¥${yuan.toLocaleString('zh-CN', { minimumFractionDigits: 2 })}`);
  return {
    cardKey: run.formulaId,
    cardName: run.formulaName,
    cardTitle: [`${results.length} 人`, ...segments].join(' · '),
    columns,
    list: [...rows, summary],
  };
}

function serveCosts(kit: ServerKit, { newestRuns }: PayStore) {
  const access = hrAccess(kit);
  const archives = employeeArchives(kit);
  kit.serve(payTable, {
    getHrPayrollCostReport(call) {
      const { team } = access.enter(call, 'costs');
      const { month, tagId } = call.filters;
      // Without a tagId the set is empty and counts lets everyone through. With one, people are
      // matched by the archive id kept in the run.
      const tagged = new Set(tagId && archives.idsInCategory(team, tagId));
      const counts = (result: PayrollResult) => !tagId || tagged.has(result.employeeIdentity.archiveId);
      // A run with nobody in the chosen category still gives a card, with 0 人, zero totals and
      // just the summary row.
      return {
        categories: archives.tags.all(team).map(({ id, name }) => ({ id, name })),
        cards: newestRuns(team, readMonth(month)).map(run => costCard(run, run.results.filter(counts))),
      };
    },
  });
}
