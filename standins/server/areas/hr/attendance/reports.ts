/*
 * Answers the attendance reports. The daily side has the store evaluate the requested days and
 * then counts or filters the results. The monthly side reads rows that an earlier summing up has
 * stored, and the list, the department totals and the export share them through rowsOf. A month
 * goes from summed up to settled, which needs its pending corrections decided first, and an unlock
 * with a reason opens it again. Reading needs access to the menu, changing a month needs a
 * manager.
 */
import { attendanceTable, type HrAttendanceDailyRecord, type HrAttendanceMonthlyRecord } from '../../../../../common/api/hr';
import { beijingDay } from '../../../beijingDay';
import { Refusal, type ServerKit } from '../../../kit';
import { matches, pageOf } from '../../../paging';
import { makeSheet, sheetReply } from '../../../sheets';
import { hrAccess } from '../access';
import { readMonth, type Team } from '../staff';
import { type AttendanceStore, daysBetween } from './store';

/**
 * The limit applies to the difference between the two dates, so 0 to 365 passes: 2024-01-01 to
 * 2024-12-31 gives 365.
 */
const maxRangeDays = 366;

/**
 * A day is recorded as either late or seriously late, so adding the two counts no day twice.
 */
const lateOf = (row: HrAttendanceMonthlyRecord) => row.lateCount + row.seriousLateCount;
const missingOf = (row: HrAttendanceMonthlyRecord) => row.missingCheckInCount + row.missingCheckOutCount;
/**
 * The keys are the header row and the functions fill the cells below. Both are read in the order
 * written here, so moving an entry moves the whole column.
 */
const exportColumns: Record<string, (row: HrAttendanceMonthlyRecord) => string | number> = {
  员工: row => row.employeeName,
  工号: row => row.employeeNo,
  部门: row => row.departmentName || '未分配',
  '应出勤（天）': row => row.expectedWorkDays,
  '实出勤（天）': row => row.actualAttendanceDays,
  迟到: lateOf,
  早退: row => row.earlyLeaveCount,
  缺卡: missingOf,
  '缺勤（天）': row => row.absentDays,
  '有效工时（分钟）': row => row.actualWorkMinutes,
  状态: row => (row.summaryStatus === 'settled' ? '已结算' : '待核对'),
};

/**
 * Departments appear in the order in which the rows first mention them. Each id is taken from a
 * row, so a group has at least one member and own[0] exists.
 */
function byDepartment(rows: HrAttendanceMonthlyRecord[]) {
  return [...new Set(rows.map(row => row.departmentId))].map(departmentId => {
    const own = rows.filter(row => row.departmentId === departmentId);
    const sum = (of: (row: HrAttendanceMonthlyRecord) => number) => own.reduce((total, row) => total + of(row), 0);
    return {
      departmentId,
      departmentName: own[0].departmentName || '未分配',
      employeeCount: own.length,
      expectedWorkDays: sum(row => row.expectedWorkDays),
      actualAttendanceDays: sum(row => row.actualAttendanceDays),
      lateCount: sum(lateOf),
      earlyLeaveCount: sum(row => row.earlyLeaveCount),
      missingCardCount: sum(missingOf),
      absentDays: sum(row => row.absentDays),
    };
  });
}

/** Today's counters and the daily report. */
export function serveDays(kit: ServerKit, { corrections, daily }: AttendanceStore) {
  const access = hrAccess(kit);
  kit.serve(attendanceTable, {
    getHrAttendanceOverview(call) {
      const { team } = access.enter(call, 'attendance');
      // The status 'rest' also covers approved leave for the whole day, so these employees aren't
      // expected. Somebody who clocks in on a day off isn't counted either.
      const due = daily(team, [beijingDay(Date.now())]).filter(day => day.baseStatus !== 'rest');
      const clocked = due.filter(day => day.effectiveCheckInAt || day.effectiveCheckOutAt);
      // Counts days, not codes: a day that is both late and missing a check-out adds one to each
      // counter. /late$/ takes late and serious_late but not early_leave; the other pattern takes
      // both missing codes and absent.
      const having = (pattern: RegExp) => due.filter(day => day.exceptionCodes.some(code => pattern.test(code))).length;
      const overview = {
        expectedCount: due.length,
        clockedCount: clocked.length,
        normalCount: clocked.filter(day => day.exceptionCodes.length === 0).length,
        lateCount: having(/late$/),
        missingCount: having(/^missing|absent/),
        pendingCorrectionCount: corrections.all(team).filter(entry => entry.requestStatus === 'pending').length,
      };
      return { overview };
    },
    listHrAttendanceDaily(call) {
      const { team } = access.enter(call, 'attendance');
      const { startDate = '', endDate = '', keyword, exceptionCode } = call.filters;
      // A missing or unreadable date makes this NaN. The negated test below refuses that too,
      // whereas asking for length < 0 or length >= maxRangeDays would let it through.
      const length = (Date.parse(endDate) - Date.parse(startDate)) / 86_400_000;
      if (!(length >= 0 && length < maxRangeDays)) throw new Refusal(400, '请选择不超过一年的日期范围', 'INVALID_RANGE');
      const fits = (day: HrAttendanceDailyRecord) =>
        matches(keyword, day.employeeName, day.employeeNo) && (!exceptionCode || day.exceptionCodes.some(code => code === exceptionCode));
      // Exception codes exist only once a day has been evaluated, so filtering comes after daily
      // and before paging.
      return pageOf(daily(team, daysBetween(startDate, endDate).reverse()).filter(fits), call);
    },
  });
}

/** The monthly report with its summing up, settling, unlocking and export. */
export function serveMonths(kit: ServerKit, { corrections, monthOf, summarize, unlock, refuseIfSettled }: AttendanceStore) {
  const access = hrAccess(kit);
  // Dates start with their month, so '2024-05' matches 2024-05-17.
  const waiting = (team: Team, month: string) =>
    corrections.all(team).filter(entry => entry.requestStatus === 'pending' && entry.attendanceDate.startsWith(month));

  function rowsOf(call: { token: string; filters: { month?: string } }): HrAttendanceMonthlyRecord[] {
    const { team } = access.enter(call, 'attendance');
    const month = readMonth(call.filters.month);
    // A month that was never summed up has no rows, and the report is then empty rather than
    // refused.
    const { rows = [], settled } = monthOf(team, month) ?? {};
    const pending = waiting(team, month);
    // Status and pending count are added on reading. A request filed after the summing up
    // therefore shows at once, without a recalculation.
    return rows.map(row => ({
      ...row,
      summaryStatus: settled ? 'settled' : 'draft',
      pendingCorrectionCount: pending.filter(entry => entry.archiveId === row.archiveId).length,
    }));
  }

  kit.serve(attendanceTable, {
    listHrAttendanceMonthly: call => pageOf(rowsOf(call), call),
    listHrAttendanceMonthlyDepartments: call => ({ items: byDepartment(rowsOf(call)) }),
    exportHrAttendanceMonth(call) {
      const cells = rowsOf(call).map(row => Object.values(exportColumns).map(of => of(row)));
      return sheetReply(makeSheet('考勤月报', [Object.keys(exportColumns), ...cells]));
    },
    recalculateHrAttendanceMonth(call) {
      const { team } = access.manage(call);
      const month = readMonth(call.body.month);
      // Settled figures stay as they are until the month is unlocked.
      refuseIfSettled(team, month);
      summarize(team, month);
      return {};
    },
    settleHrAttendanceMonth(call) {
      const { team } = access.manage(call);
      const month = readMonth(call.body.month);
      // A settlement whose response was lost may be sent again.
      if (monthOf(team, month)?.settled) return {};
      // Approving one of these later would change figures that are already settled, so a single
      // pending request blocks the settlement.
      const open = waiting(team, month).length;
      if (open > 0) throw new Refusal(409, `本月还有 ${open} 条待处理补卡，处理后才能结算`, 'PENDING_CORRECTIONS');
      // Sums up once more while settling, so the settled rows don't depend on when somebody last
      // recalculated.
      summarize(team, month, true);
      return {};
    },
    unlockHrAttendanceMonth(call) {
      const { team } = access.manage(call);
      const month = readMonth(call.body.month);
      // A reason of nothing but spaces counts as missing.
      if (!call.body.reason?.trim()) throw new Refusal(400, '请填写解锁原因', 'REASON_REQUIRED');
      unlock(team, month, call.body.reason);
      return {};
    },
  });
}
