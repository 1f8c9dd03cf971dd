/*
 * Describes attendance rules, the daily and monthly figures kept for employees, and the calls that
 * manage both. A rule carries its working times together with its assignments, places and special
 * days, and is created or changed as one payload. Results come back as daily records, monthly
 * records and sums by department; a month can be settled, recalculated and unlocked. Corrections
 * are listed and then approved or rejected by id. Two factories hand out starting configs for the
 * two rule types, and a caller may change them freely because each call builds a new object.
 */
import { type ItemPage, operation, type PageQuery } from '../contract';

/**
 * The type decides which optional fields of the config are of use: set check-in and check-out
 * times for `fixed`, an arrival window and core hours for `flexible`. The interface does not
 * enforce this; the two factories show the usual sets.
 */
export type HrAttendanceRuleType = 'fixed' | 'flexible';
/**
 * A payload can carry `draft`, but the status call accepts just the other two, so it cannot turn a
 * rule back into a draft.
 */
export type HrAttendanceRuleStatus = 'draft' | 'active' | 'inactive';

/** Times of day are HH:mm in Beijing. */
export interface HrAttendanceRuleConfig {
  /**
   * Repeats the `ruleType` of the payload that holds this config. The types do not tie the two
   * together, so code that changes one must change the other.
   */
  ruleType: HrAttendanceRuleType;
  isWorkday: boolean;
  /** Monday is 1, Sunday 7. */
  workdays?: number[];
  checkInTime?: string;
  checkOutTime?: string;
  /**
   * The window for clocking in under a fixed rule. The defaults open it at 07:00 and close it at
   * 12:00, around a 09:00 start.
   */
  checkInOpenTime?: string;
  checkInCloseTime?: string;
  checkOutOpenTime?: string;
  /**
   * Required for both rule types, unlike the other clock times. Both factories set 23:59, the last
   * minute of the day.
   */
  checkOutCloseTime: string;
  /**
   * A length in minutes, not a time of day: with the fixed defaults, 5 minutes of grace on a 09:00
   * start reach to 09:05.
   */
  lateGraceMinutes?: number;
  seriousLateMinutes?: number;
  earlyLeaveGraceMinutes?: number;
  /**
   * Stated by hand and not derived from the times or breaks, so a change to those means adjusting
   * this too.
   */
  standardWorkMinutes: number;
  breakPeriods?: { startTime: string; endTime: string }[];
  /**
   * The arrival window of a flexible rule. In the defaults it ends at 10:00, the moment the core
   * hours begin, so even the latest arrival covers the core period in full.
   */
  earliestCheckInTime?: string;
  latestCheckInTime?: string;
  coreStartTime?: string;
  coreEndTime?: string;
}

export interface HrAttendanceAssignment {
  subjectType: 'department' | 'employee';
  subjectId: string;
}

export interface HrAttendanceLocation {
  /**
   * Optional, so a place can be sent before it has an id. The same holds for special days.
   */
  id?: string;
  name: string;
  address: string;
  longitude: number;
  latitude: number;
  /**
   * In metres, like `maxAccuracyMeters`, but a separate limit: this one is the distance from the
   * point, the other the imprecision allowed in the measured position.
   */
  radiusMeters: number;
  maxAccuracyMeters: number;
}

/** A day that overrides the weekly working days. */
export interface HrAttendanceSpecialDay {
  id?: string;
  date: string;
  /**
   * Works in both directions. With working days from Monday to Friday, `workday` on a Saturday
   * makes it count, and `rest` on a Tuesday frees it.
   */
  dayType: 'workday' | 'rest';
  sourceType: string;
  name: string;
}

export interface HrAttendanceRulePayload {
  name: string;
  ruleType: HrAttendanceRuleType;
  ruleStatus: HrAttendanceRuleStatus;
  /** When several active rules apply to an employee, the highest priority wins. */
  priority: number;
  effectiveFrom: string;
  /**
   * Null leaves the rule without an end. The key itself is required, so an open end must be passed
   * explicitly.
   */
  effectiveTo: string | null;
  timeZone: string;
  config: HrAttendanceRuleConfig;
  assignments: HrAttendanceAssignment[];
  locations: HrAttendanceLocation[];
  /**
   * `never[]` admits no elements, so a payload must carry this key with an empty array.
   */
  wifiNetworks: never[];
  specialDays: HrAttendanceSpecialDay[];
}
/**
 * Updating takes the whole payload, not a patch: read the rule, change what is needed and send the
 * rest back with it, assignments and places included.
 */
export type HrAttendanceRule = HrAttendanceRulePayload & { id: string };

/**
 * Answered for a priority and a set of assignments, which need not be saved yet. The `ruleId` of
 * the request is optional, so the preview works for a new rule as well as for an existing one.
 */
export interface HrAttendanceRuleCoverage {
  employeeCount: number;
  /** Of those, the employees whom another active rule of the same priority covers. */
  conflictCount: number;
}

/**
 * A function and not a shared constant, so that each config owns its array and editing the days of
 * one rule cannot change another.
 */
export const defaultWorkdays = () => [1, 2, 3, 4, 5];

/**
 * The values have to agree with each other: 09:00 to 18:00 is 540 minutes, and taking off the 60
 * minutes of the break leaves the 480 of `standardWorkMinutes`.
 */
export const createFixedAttendanceRuleConfig = (): HrAttendanceRuleConfig => ({
  ruleType: 'fixed',
  isWorkday: true,
  workdays: defaultWorkdays(),
  checkInTime: '09:00',
  checkOutTime: '18:00',
  checkInOpenTime: '07:00',
  checkInCloseTime: '12:00',
  checkOutOpenTime: '17:00',
  checkOutCloseTime: '23:59',
  lateGraceMinutes: 5,
  seriousLateMinutes: 120,
  earlyLeaveGraceMinutes: 5,
  standardWorkMinutes: 480,
  breakPeriods: [{ startTime: '12:00', endTime: '13:00' }],
});

/**
 * Leaves out set times, grace minutes and breaks. Someone who arrives at the latest time, 10:00,
 * and stays 480 minutes is done at 18:00, well before clocking out closes.
 */
export const createFlexibleAttendanceRuleConfig = (): HrAttendanceRuleConfig => ({
  ruleType: 'flexible',
  isWorkday: true,
  workdays: defaultWorkdays(),
  earliestCheckInTime: '07:00',
  latestCheckInTime: '10:00',
  coreStartTime: '10:00',
  coreEndTime: '16:00',
  checkOutCloseTime: '23:59',
  standardWorkMinutes: 480,
});

export interface HrAttendanceOverview {
  expectedCount: number;
  clockedCount: number;
  normalCount: number;
  lateCount: number;
  missingCount: number;
  pendingCorrectionCount: number;
}

/**
 * A daily record holds a list of these, so one day can combine several, such as `late` with
 * `early_leave`.
 */
export type HrAttendanceException =
  'late' | 'serious_late' | 'early_leave' | 'missing_check_in' | 'missing_check_out' | 'insufficient_hours' | 'absent';

/**
 * The part shared by daily records, monthly records and corrections. `id` belongs to the row, and
 * for a correction it is what the review call takes in its path; `archiveId` points to the
 * employee.
 */
interface OfEmployee {
  id: string;
  archiveId: string;
  employeeName: string;
  employeeNo: string;
}

/** Times are instants, or null when absent. */
export interface HrAttendanceDailyRecord extends OfEmployee {
  attendanceDate: string;
  departmentName: string;
  ruleName: string;
  expectedCheckInAt: string | null;
  expectedCheckOutAt: string | null;
  effectiveCheckInAt: string | null;
  effectiveCheckOutAt: string | null;
  actualWorkMinutes: number;
  exceptionCodes: HrAttendanceException[];
  /** `pending`: the day is not over and nobody has clocked yet. */
  baseStatus: 'rest' | 'normal' | 'pending';
  calculationTrace: string[];
}

export interface HrAttendanceMonthlyRecord extends OfEmployee {
  departmentId: string;
  departmentName: string;
  expectedWorkDays: number;
  actualAttendanceDays: number;
  lateCount: number;
  seriousLateCount: number;
  earlyLeaveCount: number;
  missingCheckInCount: number;
  missingCheckOutCount: number;
  absentDays: number;
  actualWorkMinutes: number;
  /**
   * Settling, recalculating and unlocking take a month and no employee, so they cannot be aimed at
   * a single record.
   */
  summaryStatus: 'settled' | 'draft';
  pendingCorrectionCount: number;
}

/**
 * Coarser than the record of an employee: missing check-ins and check-outs share one count, and
 * serious lateness has no count of its own.
 */
export interface HrAttendanceMonthlyDepartmentSummary {
  departmentId: string;
  departmentName: string;
  employeeCount: number;
  expectedWorkDays: number;
  actualAttendanceDays: number;
  lateCount: number;
  earlyLeaveCount: number;
  missingCardCount: number;
  absentDays: number;
}

export interface HrAttendanceCorrection extends OfEmployee {
  attendanceDate: string;
  clockType: 'check_in' | 'check_out';
  correctedAt: string;
  reason: string;
  requestStatus: 'pending' | 'approved' | 'rejected' | 'withdrawn';
  /**
   * Optional in the review call for both decisions, so a rejected correction may come without one.
   */
  reviewComment?: string;
}

/** `month` is YYYY-MM. */
type MonthQuery = { month: string };
type RuleAnswer = { rule: HrAttendanceRule };

/**
 * Daily records need both a start and an end date, while the monthly calls work on one month at a
 * time. Unlocking requires a reason, which settling and recalculating do not take. The export ends
 * in `returnsFile`, so it declares no answer shape.
 */
export const attendanceTable = {
  getHrAttendanceOverview: operation('GET /api/enterprise/hr/attendance/overview').returns<{ overview: HrAttendanceOverview }>(),
  listHrAttendanceRules: operation('GET /api/enterprise/hr/attendance/rules').returns<{ rules: HrAttendanceRule[] }>(),
  createHrAttendanceRule: operation('POST /api/enterprise/hr/attendance/rules')
    .takes<HrAttendanceRulePayload>()
    .keyed()
    .returns<RuleAnswer>(),
  updateHrAttendanceRule: operation('PUT /api/enterprise/hr/attendance/rules/:id').takes<HrAttendanceRulePayload>().returns<RuleAnswer>(),
  copyHrAttendanceRule: operation('POST /api/enterprise/hr/attendance/rules/:id/copy', (id: string) => ({ path: { id } }))
    .keyed()
    .returns<RuleAnswer>(),
  deleteHrAttendanceRule: operation('DELETE /api/enterprise/hr/attendance/rules/:id').returns<object>(),
  setHrAttendanceRuleStatus: operation(
    'PATCH /api/enterprise/hr/attendance/rules/:id/status',
    (id: string, status: 'active' | 'inactive') => ({
      path: { id },
      body: { status },
    }),
  ).returns<RuleAnswer>(),
  previewHrAttendanceRuleCoverage: operation('POST /api/enterprise/hr/attendance/rules/coverage')
    .takes<{ ruleId?: string } & Pick<HrAttendanceRulePayload, 'priority' | 'assignments'>>()
    .unkeyed()
    .returns<HrAttendanceRuleCoverage>(),
  listHrAttendanceDaily: operation('GET /api/enterprise/hr/attendance/daily')
    .takes<PageQuery & { startDate: string; endDate: string; keyword?: string; exceptionCode?: string }>()
    .returns<ItemPage<HrAttendanceDailyRecord>>(),
  listHrAttendanceMonthly: operation('GET /api/enterprise/hr/attendance/monthly')
    .takes<MonthQuery & PageQuery>()
    .returns<ItemPage<HrAttendanceMonthlyRecord>>(),
  listHrAttendanceMonthlyDepartments: operation('GET /api/enterprise/hr/attendance/monthly/departments')
    .takes<MonthQuery>()
    .returns<{ items: HrAttendanceMonthlyDepartmentSummary[] }>(),
  settleHrAttendanceMonth: operation('POST /api/enterprise/hr/attendance/monthly/settle').takes<MonthQuery>().unkeyed().returns<object>(),
  recalculateHrAttendanceMonth: operation('POST /api/enterprise/hr/attendance/monthly/recalculate')
    .takes<MonthQuery>()
    .unkeyed()
    .returns<object>(),
  unlockHrAttendanceMonth: operation('POST /api/enterprise/hr/attendance/monthly/unlock')
    .takes<MonthQuery & { reason: string }>()
    .unkeyed()
    .returns<object>(),
  exportHrAttendanceMonth: operation('GET /api/enterprise/hr/attendance/monthly/export').takes<MonthQuery>().returnsFile(),
  listHrAttendanceCorrections: operation('GET /api/enterprise/hr/attendance/corrections')
    .takes<PageQuery & { requestStatus?: string; keyword?: string }>()
    .returns<ItemPage<HrAttendanceCorrection>>(),
  reviewHrAttendanceCorrection: operation('POST /api/enterprise/hr/attendance/corrections/:id/review')
    .takes<{ decision: 'approve' | 'reject'; reviewComment?: string }>()
    .unkeyed()
    .returns<object>(),
};
