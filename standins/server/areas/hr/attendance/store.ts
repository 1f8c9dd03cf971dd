import type {
  HrAttendanceAssignment,
  HrAttendanceCorrection,
  HrAttendanceDailyRecord,
  HrAttendanceMonthlyRecord,
  HrAttendanceRule,
} from '../../../../../common/api/hr';
import { beijingDay } from '../../../beijingDay';
import type { Employee } from '../../../company';
import { Refusal, type ServerKit } from '../../../kit';
import { teamRecords } from '../../../teamRecords';
import { approvalDesk } from '../../approval/desk';
import { type ApprovedLeave, approvedLeaves } from '../../approval/leave/requests';
import { employeeArchives } from '../archiveStore';
import { monthFromNow, type Staff, staffOf, type Team } from '../staff';
import { dailyResult, isWorkingDay } from './dailyResult';
import { isCurrent, type PastRule, type RuleVersion, versionsOf } from './ruleHistory';
import { seedClocks, seedCorrections, seedRules } from './seed';

/** The times at which an employee clocked on a day; the id is `dayId`. */
export interface ClockDay {
  id: string;
  times: string[];
}

/** A month's summary; the month is its id. Settling freezes its days, which are too many to be compared at every save. */
interface StoredMonth {
  id: string;
  rows: Omit<HrAttendanceMonthlyRecord, 'summaryStatus' | 'pendingCorrectionCount'>[];
  settled?: boolean;
  unlockReason?: string;
  /** Earlier versions kept the frozen days here. */
  settledDays?: HrAttendanceDailyRecord[];
}

export const dayId = (archiveId: string, date: string) => `${archiveId}@${date}`;
export const beijingTimeOfDay = (moment: number | string) =>
  new Date(new Date(moment).getTime() + 8 * 3_600_000).toISOString().slice(11, 16);

/** From the first day to the last, but not beyond today. */
export function daysBetween(first: string, last: string): string[] {
  const end = Math.min(Date.parse(last), Date.parse(beijingDay(Date.now())));
  const count = Math.max(0, (end - Date.parse(first)) / 86_400_000 + 1);
  return Array.from({ length: count }, (_, index) => new Date(Date.parse(first) + index * 86_400_000).toISOString().slice(0, 10));
}

/** Returns a function that tells whether the assignments include an employee, by the departments of today or of an earlier day. */
function assignedBy(staff: Staff, assignments: HrAttendanceAssignment[]) {
  const idsOf = (type: string) => assignments.filter(entry => entry.subjectType === type).map(entry => entry.subjectId);
  const [departmentIds, archiveIds] = [idsOf('department'), new Set(idsOf('employee'))];
  return (employee: Employee, date?: string) => archiveIds.has(employee.id) || staff.isIn(employee, departmentIds, date);
}

export const coveredBy = (staff: Staff, assignments: HrAttendanceAssignment[]): Employee[] => {
  const isAssigned = assignedBy(staff, assignments);
  return staff.working.filter(employee => isAssigned(employee));
};

/**
 * Returns a function that finds an employee's rule for a day: the one with the highest priority of those that were active then. Somebody
 * who had none on a past day was forgotten, so today's rule also counts for that day.
 */
export function ruleFinder(staff: Staff, versions: RuleVersion[]) {
  const ranked = versions
    .filter(({ rule }) => rule.ruleStatus === 'active')
    .sort((one, other) => other.rule.priority - one.rule.priority)
    .map(version => ({ ...version, isAssigned: assignedBy(staff, version.rule.assignments) }));
  return (employee: Employee, date: string) => {
    const own = ranked.filter(
      ({ rule, isAssigned }) => rule.effectiveFrom <= date && date <= (rule.effectiveTo ?? date) && isAssigned(employee, date),
    );
    return (own.find(({ since, until }) => since <= date && date < until) ?? own.find(isCurrent))?.rule;
  };
}

/** The part of a working day that a leave covers, from 0 to 1. */
function shareOf({ startDate, days, calendarDays }: ApprovedLeave, rule: HrAttendanceRule, date: string): number {
  if (date < startDate) return 0;
  const earlier = daysBetween(startDate, date).filter(day => calendarDays || isWorkingDay(rule, day)).length - 1;
  return Math.min(1, Math.max(0, days - earlier));
}

/** Rules, clock records and corrections. Daily results are calculated from them on each request. */
export function attendanceStore(kit: ServerKit) {
  const rules = teamRecords<HrAttendanceRule>(kit, 'hr-attendance-rules', '打卡规则', { seed: seedRules });
  const pastRules = teamRecords<PastRule>(kit, 'hr-attendance-past-rules', '打卡规则');
  const clocks = teamRecords<ClockDay>(kit, 'hr-clocks', '打卡记录', { seed: team => seedClocks(staffOf(kit, team)) });
  const corrections = teamRecords<HrAttendanceCorrection>(kit, 'hr-corrections', '补卡申请', {
    seed: team => seedCorrections(staffOf(kit, team), clocks.all(team)),
  });
  const months = teamRecords<StoredMonth>(kit, 'hr-attendance-months', '考勤月报', {
    seed: team =>
      [monthFromNow(-1), monthFromNow(0)].map(id => ({ id, rows: monthRows(staffOf(kit, team), id, calculateDays(team, daysOf(id))) })),
  });
  const settledDaysName = (team: Team, month: string) => `hr-attendance-settled-days/${team.id}/${month}`;

  function monthOf(team: Team, date: string): StoredMonth | undefined {
    const all = months.all(team);
    for (const { id, settledDays } of all) if (settledDays) keepSettled(team, id, settledDays);
    return all.find(({ id }) => date.startsWith(id));
  }

  function keepSettled(team: Team, id: string, days: HrAttendanceDailyRecord[]) {
    kit.records.replaceFixed(settledDaysName(team, id), days);
    delete months.change(team, id, { settled: true }).settledDays;
  }

  function calculateDays(team: Team, dates: string[]): HrAttendanceDailyRecord[] {
    const staff = staffOf(kit, team);
    // A deleted archive keeps the days of an employee who has worked; one that was made by mistake leaves none.
    const hasWorked = ({ id }: Employee) => clocks.all(team).some(day => day.id.startsWith(dayId(id, '')));
    const employees = [...staff.all, ...staff.deleted.filter(hasWorked)];
    const ruleOf = ruleFinder(staff, versionsOf(rules.all(team), pastRules.all(team)));
    const lastDays = employeeArchives(kit).lastDays(team);
    const clocked = new Map(clocks.all(team).map(({ id, times }) => [id, times]));
    const approved = corrections.all(team).filter(({ requestStatus }) => requestStatus === 'approved');
    const leaves = approvedLeaves(approvalDesk(kit).instances.all(team));
    const today = beijingDay(Date.now());

    /** An employee who has left counts as employed up to their last day. */
    const isEmployed = ({ id, hiredAt }: Employee, date: string) => hiredAt <= date && date <= (lastDays.get(id)?.work ?? date);

    function dayOf(employee: Employee, date: string): HrAttendanceDailyRecord[] {
      const rule = isEmployed(employee, date) && ruleOf(employee, date);
      if (!rule) return [];
      const id = dayId(employee.id, date);
      const corrected = (type: string) => {
        const found = approved.find(entry => entry.archiveId === employee.id && entry.attendanceDate === date && entry.clockType === type);
        return found && beijingTimeOfDay(found.correctedAt);
      };
      const evidence = { clocks: clocked.get(id) ?? [], correctedIn: corrected('check_in'), correctedOut: corrected('check_out') };
      const own = leaves.filter(leave => leave.archiveId === employee.id);
      const leaveShare = own.reduce((sum, leave) => sum + shareOf(leave, rule, date), 0);
      const result = dailyResult(rule, date, { ...evidence, leaveShare }, date === today ? beijingTimeOfDay(Date.now()) : undefined);
      return [{ id, attendanceDate: date, ...identityOf(employee), departmentName: staff.departmentNameOf(employee, date), ...result }];
    }
    return dates.flatMap(date => employees.flatMap(employee => dayOf(employee, date)));
  }

  /** The daily results of the dates, in their order. A settled month keeps the results that it was settled with. */
  function daily(team: Team, dates: string[]): HrAttendanceDailyRecord[] {
    const isSettled = (date: string) => monthOf(team, date)?.settled;
    const calculated = calculateDays(
      team,
      dates.filter(date => !isSettled(date)),
    );
    const settledDays = (date: string) => kit.records.listFixed<HrAttendanceDailyRecord>(settledDaysName(team, date.slice(0, 7)));
    return dates.flatMap(date => (isSettled(date) ? settledDays(date) : calculated).filter(day => day.attendanceDate === date));
  }

  /** Recalculates a month's summary from its days. */
  function summarize(team: Team, month: string, settle = false) {
    const days = daily(team, daysOf(month));
    const rows = monthRows(staffOf(kit, team), month, days);
    if (monthOf(team, month)) months.change(team, month, { rows });
    else months.all(team).push({ id: month, rows });
    if (settle) keepSettled(team, month, days);
    kit.records.save();
  }

  function unlock(team: Team, month: string, unlockReason: string) {
    if (monthOf(team, month)?.settled) kit.records.replaceFixed(settledDaysName(team, month), []);
    months.change(team, month, { settled: false, unlockReason });
  }

  function refuseIfSettled(team: Team, date: string) {
    if (monthOf(team, date)?.settled) throw new Refusal(409, '该月考勤已结算，请先解锁', 'MONTH_SETTLED');
  }

  return { rules, pastRules, clocks, corrections, monthOf, daily, summarize, unlock, refuseIfSettled };
}
export type AttendanceStore = ReturnType<typeof attendanceStore>;

export const identityOf = ({ id, realName, employeeNo }: Employee) => ({ archiveId: id, employeeName: realName, employeeNo });

const daysOf = (month: string) => daysBetween(`${month}-01`, `${month}-31`).filter(date => date.startsWith(month));

function monthRows(staff: Staff, month: string, days: HrAttendanceDailyRecord[]): StoredMonth['rows'] {
  const byEmployee = new Map<string, HrAttendanceDailyRecord[]>();
  for (const day of days) {
    const own = byEmployee.get(day.archiveId) ?? [];
    own.push(day);
    byEmployee.set(day.archiveId, own);
  }
  return [...staff.all, ...staff.deleted].flatMap(employee => {
    const own = byEmployee.get(employee.id);
    if (!own) return [];
    const { id = '', name = '' } = staff.departmentsOf(employee, own.at(-1)!.attendanceDate).at(-1) ?? {};
    return { id: `${employee.id}@${month}`, ...identityOf(employee), departmentId: id, departmentName: name, ...totalsOf(own) };
  });
}

function totalsOf(days: HrAttendanceDailyRecord[]) {
  const working = days.filter(day => day.baseStatus !== 'rest');
  const count = (code: HrAttendanceDailyRecord['exceptionCodes'][number]) => days.filter(day => day.exceptionCodes.includes(code)).length;
  return {
    expectedWorkDays: working.length,
    actualAttendanceDays: working.filter(day => day.effectiveCheckInAt || day.effectiveCheckOutAt).length,
    lateCount: count('late'),
    seriousLateCount: count('serious_late'),
    earlyLeaveCount: count('early_leave'),
    missingCheckInCount: count('missing_check_in'),
    missingCheckOutCount: count('missing_check_out'),
    absentDays: count('absent'),
    actualWorkMinutes: days.reduce((sum, day) => sum + day.actualWorkMinutes, 0),
  };
}
