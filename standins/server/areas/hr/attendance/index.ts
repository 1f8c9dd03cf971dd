/*
 * Sets up the attendance area on one shared store, so a rule change, a clock record or a
 * correction made through one serve function is visible to the others. It also handles corrections
 * from request to decision: the operator form files a pending request, and a manager approves or
 * rejects it. Approval triggers a new summary if the month already has one. A settled month
 * refuses new clock records, new requests and decisions on pending ones.
 */
import { attendanceTable } from '../../../../../common/api/hr';
import { beijingDay } from '../../../beijingDay';
import { teamSeeds } from '../../../companySeed';
import { type Area, html, Refusal, type ServerKit } from '../../../kit';
import { matches, pageOf } from '../../../paging';
import { hrAccess } from '../access';
import { employeeArchives } from '../archiveStore';
import { staffOf } from '../staff';
import { instantOf } from './dailyResult';
import { serveDays, serveMonths } from './reports';
import { versionsOf } from './ruleHistory';
import { serveRules } from './rules';
import { type AttendanceStore, attendanceStore, beijingTimeOfDay, dayId, identityOf, ruleFinder } from './store';

/** Clock-in rules, the reports that follow from them, and corrections. */
export const hrAttendance: Area = kit => {
  const store = attendanceStore(kit);
  for (const serve of [serveRules, serveDays, serveMonths, serveCorrections, offerClocking]) serve(kit, store);
  // The callback finds today's rule for one employee. It yields undefined when the employee isn't
  // among the working staff or no rule applies. versionsOf gets no past rules here, so just the
  // current versions compete.
  employeeArchives(kit).nameAttendanceRules((team, archiveId) => {
    const staff = staffOf(kit, team);
    const employee = staff.working.find(({ id }) => id === archiveId);
    return employee && ruleFinder(staff, versionsOf(store.rules.all(team)))(employee, beijingDay(Date.now()))?.name;
  });
};

function serveCorrections(kit: ServerKit, { corrections, monthOf, summarize, refuseIfSettled }: AttendanceStore) {
  const access = hrAccess(kit);
  kit.serve(attendanceTable, {
    listHrAttendanceCorrections(call) {
      const { requestStatus, keyword } = call.filters;
      const all = corrections.all(access.enter(call, 'attendance').team);
      return pageOf(
        all.filter(
          entry => (!requestStatus || entry.requestStatus === requestStatus) && matches(keyword, entry.employeeName, entry.employeeNo),
        ),
        call,
      );
    },
    reviewHrAttendanceCorrection(call) {
      const { team } = access.manage(call);
      const { id, requestStatus, attendanceDate } = corrections.find(team, call.params.id);
      // The order of the checks matters. Repeating the same decision returns before the settled
      // check, so a retry succeeds even if the month was settled in between. The opposite decision
      // on a handled request gets the 409.
      const { decision, reviewComment } = call.body;
      const decided = decision === 'approve' ? 'approved' : 'rejected';
      // A review whose response was lost may be sent again.
      if (requestStatus === decided) return {};
      if (requestStatus !== 'pending') throw new Refusal(409, '该补卡申请已处理，请刷新后查看', 'ALREADY_REVIEWED');
      if (decision !== 'approve' && !reviewComment?.trim()) throw new Refusal(400, '请填写驳回原因', 'REASON_REQUIRED');
      refuseIfSettled(team, attendanceDate);
      corrections.change(team, id, { requestStatus: decided, reviewComment });
      // The month is '2024-05' for a correction of 2024-05-17. A month that has no summary yet
      // isn't given one here, and a rejection changes no times, so neither needs a recount.
      if (decision === 'approve' && monthOf(team, attendanceDate)) summarize(team, attendanceDate.slice(0, 7));
      return {};
    },
  });
}

/** Employees clock in and request corrections in the mini program, which this server doesn't include. */
function offerClocking(kit: ServerKit, { clocks, corrections, refuseIfSettled }: AttendanceStore) {
  const team = teamSeeds[0];
  kit.operator.section('考勤打卡', () => {
    const options = staffOf(kit, team).working.map(({ id, realName }) => html`<option value="${id}">${realName}</option>`);
    return html`<form method="post" action="/operator/attendance/clock"><select name="archiveId">${options}</select>
<input name="date" type="date" value="${beijingDay(Date.now())}"><input name="time" type="time" value="${beijingTimeOfDay(Date.now())}">
<button>打卡</button><input name="reason" placeholder="补卡原因"><button formaction="/operator/attendance/correct">申请补卡</button></form>`;
  });

  // Both actions go through here before they write. A missing field turns into the text
  // "undefined" in the joined string and fails the pattern.
  function read({ archiveId, date, time }: Record<string, string>) {
    const employee = staffOf(kit, team).find(archiveId);
    if (!employee || !/^\d{4}-\d\d-\d\d \d\d:\d\d$/.test(`${date} ${time}`)) throw new Refusal(400, '请选择员工、日期和时间');
    refuseIfSettled(team, date);
    return { employee, date, time };
  }
  kit.operator.action('attendance/clock', form => {
    const { employee, date, time } = read(form);
    const id = dayId(employee.id, date);
    // One entry holds an employee's times for a day. They are appended in order of arrival, since
    // the evaluation sorts them itself.
    const day = clocks.all(team).find(entry => entry.id === id);
    if (day) day.times.push(time);
    else clocks.all(team).push({ id, times: [time] });
    // The list and its entries are changed in place above, so saving is a separate step.
    kit.records.save();
    return `${employee.realName}已于 ${date} ${time} 打卡`;
  });
  kit.operator.action('attendance/correct', form => {
    const { employee, date, time } = read(form);
    // The form has no field for the side, so the time decides: 12:59 corrects the check-in, 13:00
    // the check-out.
    corrections.add(team, {
      ...identityOf(employee),
      attendanceDate: date,
      clockType: time < '13:00' ? 'check_in' : 'check_out',
      correctedAt: instantOf(date, time)!,
      reason: form.reason || '忘记打卡',
      requestStatus: 'pending',
    });
    return `已提交${employee.realName}的补卡申请`;
  });
}
