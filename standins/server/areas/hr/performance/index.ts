/*
 * Runs performance appraisals from the cycle to the result. Creating a cycle makes an appraisal
 * for each participant, the operator's form fills these in and completes them, and completed ones
 * appear in the results until they are reset. Every handler here works on the same store, and
 * appraisals and grade rules are changed in place, so each such change is followed by a save. The
 * calls go through the manager check; the operator's form works on the first seeded team only.
 */
import {
  type HrPerformanceAssessment,
  type HrPerformanceCycle,
  type HrPerformanceGradeRule,
  isPerformanceRatio,
  performanceTable,
} from '../../../../../common/api/hr';
import { teamSeeds } from '../../../companySeed';
import { type Area, html, Refusal, type ServerKit } from '../../../kit';
import { matches, pageOf } from '../../../paging';
import { hrAccess } from '../access';
import { readMonth, type Staff, staffOf, type Team } from '../staff';
import { type Appraisal, complete, fillIn, type PerformanceStore, performanceStore, type StoredCycle } from './store';

/** Appraisal cycles, their results and the grade rules; all of it is for managers. */
export const hrPerformance: Area = kit => {
  const store = performanceStore(kit);
  for (const serve of [serveCycles, serveResults, serveGrades, offerAppraising]) serve(kit, store);
};

/**
 * Status and counts are derived on each call and never stored. With two of three appraisals
 * approved the cycle is active; the third approval completes it, and a reset makes it active
 * again. The appraisals and grades themselves are left out of the answer.
 */
function toCycle({ appraisals, grades: _grades, ...cycle }: StoredCycle): HrPerformanceCycle {
  const count = (status: Appraisal['status']) => appraisals.filter(entry => entry.status === status).length;
  return {
    ...cycle,
    status: count('approved') === appraisals.length ? 'completed' : 'active',
    participantCount: appraisals.length,
    pendingCount: count('pending'),
    submittedCount: count('submitted'),
    rejectedCount: count('rejected'),
    approvedCount: count('approved'),
  };
}

function serveCycles(kit: ServerKit, { cycles, grades, participants, newCycle }: PerformanceStore) {
  const access = hrAccess(kit);
  // Shared by the preview and the creation, so the names shown beforehand are the ones that
  // creation would refuse.
  const withoutSupervisor = (all: ReturnType<typeof participants>) =>
    all.filter(({ supervisor }) => !supervisor).map(({ employee }) => ({ realName: employee.realName }));
  kit.serve(performanceTable, {
    // Newest month first. The months are year-month text, which sorts correctly as strings, and
    // map has already made a new array, so the stored order is not touched.
    listHrPerformanceCycles: call => ({
      cycles: cycles
        .all(access.manage(call).team)
        .map(toCycle)
        .sort((one, other) => other.cycleMonth.localeCompare(one.cycleMonth)),
    }),
    previewHrPerformanceCycle(call) {
      const all = participants(access.manage(call).team, call.body);
      return { participantCount: all.length, missingSupervisors: withoutSupervisor(all) };
    },
    createHrPerformanceCycle(call) {
      const { team } = access.manage(call);
      const { departmentIds = [], archiveIds = [] } = call.body;
      // The month is read once here, so the duplicate check and the new cycle use the same value.
      // Missing lists become empty ones.
      const scope = { cycleMonth: readMonth(call.body.cycleMonth), departmentIds, archiveIds };
      if (cycles.all(team).some(cycle => cycle.cycleMonth === scope.cycleMonth))
        throw new Refusal(409, '该月份已有考核周期', 'CYCLE_EXISTS');
      // A rule without a status counts as enabled; only inactive ones are left out, as in
      // problemOf.
      if (!grades.all(team).some(rule => rule.status !== 'inactive')) throw new Refusal(400, '请先配置考核等级', 'NO_GRADES');
      const all = participants(team, scope);
      if (all.length === 0) throw new Refusal(400, '所选范围内没有在职员工', 'NO_PARTICIPANTS');
      // One missing supervisor refuses the whole cycle, and details names everyone concerned. All
      // refusals come before add, so no partial cycle is stored.
      const details = withoutSupervisor(all);
      if (details.length > 0) throw new Refusal(400, '部分员工未配置有效直属上级', 'PERFORMANCE_SUPERVISOR_MISSING', { details });
      return { cycle: toCycle(cycles.add(team, newCycle(team, scope))) };
    },
  });
}

/**
 * Pairs each appraisal with its cycle, since callers need the month or the grades as well. The
 * appraisals are the stored objects, not copies; the reset and the operator's action rely on that
 * when they change one and save.
 */
export const appraisalsOf = ({ cycles }: PerformanceStore, team: Team) =>
  cycles.all(team).flatMap(cycle => cycle.appraisals.map(appraisal => ({ cycle, appraisal })));

function findAppraisal(store: PerformanceStore, team: Team, id: string) {
  const found = appraisalsOf(store, team).find(({ appraisal }) => appraisal.id === id);
  if (!found) throw new Refusal(404, '考核记录不存在', 'NOT_FOUND');
  return found;
}

/**
 * Someone no longer on the staff list gives empty texts, or no supervisor, instead of an error. An
 * appraisal without a result adds no fields from the last spread.
 */
function toAssessment(staff: Staff, { cycle, appraisal }: { cycle: StoredCycle; appraisal: Appraisal }): HrPerformanceAssessment {
  const [employee, supervisor] = [staff.find(appraisal.archiveId), staff.find(appraisal.supervisorId)];
  return {
    id: appraisal.id,
    employee: {
      realName: employee?.realName ?? '',
      employeeNo: employee?.employeeNo ?? '',
      departmentName: employee ? staff.departmentNameOf(employee) : '',
    },
    cycle: { cycleMonth: cycle.cycleMonth },
    supervisor: supervisor && { realName: supervisor.realName },
    items: appraisal.items,
    ...appraisal.result,
  };
}

function serveResults(kit: ServerKit, store: PerformanceStore) {
  const access = hrAccess(kit);
  kit.serve(performanceTable, {
    listHrPerformanceResults(call) {
      const { team } = access.manage(call);
      const { cycleMonth, departmentId, query } = call.filters;
      const staff = staffOf(kit, team);
      // A person who is no longer found belongs to no department, so a department filter leaves
      // out their results.
      const isInDepartment = (archiveId: string) => {
        const employee = staff.find(archiveId);
        return !!employee && staff.isIn(employee, [departmentId!]);
      };
      // Unfinished appraisals are dropped first, which the sort below depends on: it reads
      // approvedAt, and that comes with the result. The text search comes last because it needs
      // the names that toAssessment looks up.
      const results = appraisalsOf(store, team)
        .filter(({ cycle, appraisal }) => appraisal.result && (!cycleMonth || cycle.cycleMonth === cycleMonth))
        .filter(({ appraisal }) => !departmentId || isInDepartment(appraisal.archiveId))
        .map(found => toAssessment(staff, found))
        .filter(({ employee }) => matches(query, employee.realName, employee.employeeNo));
      return pageOf(
        results.sort((one, other) => other.approvedAt!.localeCompare(one.approvedAt!)),
        call,
      );
    },
    getHrPerformanceAssessment(call) {
      const { team } = access.manage(call);
      return { assessment: toAssessment(staffOf(kit, team), findAppraisal(store, team, call.params.id)) };
    },
    resetHrPerformanceAssessment(call) {
      const { appraisal } = findAppraisal(store, access.manage(call).team, call.params.id);
      // Without a result the appraisal leaves the results list and can be chosen in the operator's
      // form again.
      Object.assign(appraisal, { status: 'pending', items: [], result: undefined });
      kit.records.save();
      return {};
    },
  });
}

/**
 * Returns the first problem as a message for the user, or undefined if the rules can be stored.
 * Ratios are checked for inactive rules too; score ranges matter only for enabled ones.
 */
function problemOf(rules: HrPerformanceGradeRule[]): string | undefined {
  if (!rules.every(rule => isPerformanceRatio(rule.performanceRatio))) return '绩效比例必须在0至99999.9999之间';
  const used = rules.filter(rule => rule.status !== 'inactive');
  if (used.length === 0) return '请至少启用一个等级';
  for (const [index, { grade, minScore, maxScore }] of used.entries()) {
    // Later steps need this maximum: the overlap check reads it from the rules already passed, and
    // the operator's form takes its upper limit from it. A missing minimum is allowed and means
    // open downwards.
    if (maxScore === null) return `启用的等级 ${grade} 必须填写最高分`;
    if (minScore !== null && minScore > maxScore) return `等级 ${grade} 的最低分不能高于最高分`;
    // Both ends belong to a range, so 80–90 and 90–100 overlap at 90, while 80–89 and 90–100
    // don't. Two rules without a minimum always overlap. Comparing with earlier rules is enough to
    // cover each pair once.
    const rival = used
      .slice(0, index)
      .find(other => (other.minScore ?? -Infinity) <= maxScore && (minScore ?? -Infinity) <= other.maxScore!);
    if (rival) return `等级 ${rival.grade} 与 ${grade} 的分数范围重叠`;
  }
}

function serveGrades(kit: ServerKit, { grades }: PerformanceStore) {
  const access = hrAccess(kit);
  kit.serve(performanceTable, {
    listHrPerformanceGradeRules: call => ({ rules: grades.all(access.manage(call).team) }),
    saveHrPerformanceGradeRules(call) {
      const stored = grades.all(access.manage(call).team);
      // A body without rules is checked as an empty list and refused for having no enabled grade,
      // so the map below always has a list to work on.
      const problem = problemOf(call.body.rules ?? []);
      if (problem) throw new Refusal(400, problem, 'INVALID_GRADES');
      // Replaces the contents of the stored array, because assigning a new array to the variable
      // would leave the store as it was. The grade serves as the id, whatever id was sent.
      stored.splice(0, stored.length, ...call.body.rules.map(rule => ({ ...rule, id: rule.grade })));
      kit.records.save();
      return { rules: stored };
    },
  });
}

/** Employees and supervisors appraise in the mini program, which this server doesn't include. */
function offerAppraising(kit: ServerKit, store: PerformanceStore) {
  const team = teamSeeds[0];
  kit.operator.section('绩效考核', () => {
    const staff = staffOf(kit, team);
    // Only appraisals without a result are offered, matching the action, which turns down finished
    // ones.
    const options = appraisalsOf(store, team)
      .filter(({ appraisal }) => !appraisal.result)
      .map(
        ({ cycle, appraisal }) =>
          html`<option value="${appraisal.id}">${cycle.cycleMonth} ${staff.find(appraisal.archiveId)?.realName}</option>`,
      );
    return html`<form method="post" action="/operator/performance/appraise"><select name="id">${options}</select>
<input name="score" type="number" value="88" min="0"><input name="comment" placeholder="考核评语"><button name="step" value="submit">员工提交</button>
<button name="step" value="reject">主管驳回</button><button name="step" value="complete">主管完成评定</button></form>`;
  });
  kit.operator.action('performance/appraise', ({ id, score, comment, step }) => {
    const { cycle, appraisal } = findAppraisal(store, team, id);
    // The limit comes from the grades kept in the cycle, not from the current rules. Enabled
    // grades ending at 59, 79 and 100 allow scores up to 100.
    const max = Math.max(...cycle.grades.filter(rule => rule.status !== 'inactive').map(rule => rule.maxScore ?? 0));
    if (appraisal.result) return '该考核已经完成';
    // Written as a negated range so that text that isn't a number is turned down as well: NaN
    // fails both comparisons.
    if (!(Number(score) >= 0 && Number(score) <= max)) return `分数应在 0 到 ${max} 之间`;
    // All three buttons fill in the score first. Submitting stops there, while rejecting and
    // completing build on the filled-in appraisal, so this has to stay ahead of them.
    fillIn(appraisal, Number(score));
    if (step === 'reject') appraisal.status = 'rejected';
    if (step === 'complete') complete(cycle, appraisal, comment ?? '');
    kit.records.save();
    return '考核已更新';
  });
}
