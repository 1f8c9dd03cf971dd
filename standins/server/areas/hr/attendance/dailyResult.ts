import {
  defaultWorkdays,
  type HrAttendanceException,
  type HrAttendanceRuleConfig,
  type HrAttendanceRulePayload,
} from '../../../../../common/api/hr';

/** An employee's clock times on one day. A correction replaces the clock records of its side (in or out). */
export interface DayEvidence {
  clocks: string[];
  correctedIn?: string;
  correctedOut?: string;
  /** The part of the day that approved leave covers, from 0 to 1. */
  leaveShare?: number;
}

const minutesOf = (time: string) => Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5));
const clockText = (minutes: number) => new Date(minutes * 60_000).toISOString().slice(11, 16);
export const instantOf = (date: string, time: string | undefined) => (time ? new Date(`${date}T${time}:00+08:00`).toISOString() : null);

export function isWorkingDay({ config, specialDays }: HrAttendanceRulePayload, date: string): boolean {
  const special = specialDays.find(day => day.date === date);
  if (special) return special.dayType === 'workday';
  return config.isWorkday && (config.workdays ?? defaultWorkdays()).includes(new Date(date).getUTCDay() || 7);
}

/** Normalizes both kinds of rule. With flexible hours, arriving before the core time ends counts as clocking in. */
function shiftOf(config: HrAttendanceRuleConfig) {
  const fixed = config.ruleType === 'fixed';
  const end = (fixed ? config.checkOutTime : config.coreEndTime)!;
  return {
    start: (fixed ? config.checkInTime : config.latestCheckInTime)!,
    end,
    inWindow: fixed ? [config.checkInOpenTime!, config.checkInCloseTime!] : [config.earliestCheckInTime!, end],
    outWindow: [(fixed ? config.checkOutOpenTime : config.coreStartTime)!, config.checkOutCloseTime],
  };
}

function workMinutes({ breakPeriods = [] }: HrAttendanceRuleConfig, from: string, to: string): number {
  const [start, end] = [minutesOf(from), minutesOf(to)];
  const overlap = ({ startTime, endTime }: (typeof breakPeriods)[number]) =>
    Math.max(0, Math.min(end, minutesOf(endTime)) - Math.max(start, minutesOf(startTime)));
  return Math.max(0, end - start - breakPeriods.reduce((sum, period) => sum + overlap(period), 0));
}

type Shift = ReturnType<typeof shiftOf>;

/**
 * The shifts that remain on a day of which a part is taken off: it may be the start or the end of the day. Half a day also covers all that
 * lies on one side of the break.
 */
function shiftsBeside(leaveShare: number, config: HrAttendanceRuleConfig, shift: Shift): Shift[] {
  if (leaveShare === 0) return [shift];
  const [start, end] = [minutesOf(shift.start), minutesOf(shift.end)];
  const leave = leaveShare * workMinutes(config, shift.start, shift.end);
  const [rest] = leaveShare >= 0.5 ? (config.breakPeriods ?? []) : [];
  const times = Array.from({ length: end - start + 1 }, (_, index) => clockText(start + index));
  const later = times.find(time => time >= (rest?.endTime ?? '') && workMinutes(config, shift.start, time) >= leave)!;
  const earlier = times.findLast(time => time <= (rest?.startTime ?? time) && workMinutes(config, time, shift.end) >= leave)!;
  const moved = (time: string, from: string, to: string) => clockText(minutesOf(time) + minutesOf(to) - minutesOf(from));
  return [
    { ...shift, start: later, inWindow: [shift.inWindow[0], moved(shift.inWindow[1], shift.start, later)] },
    { ...shift, end: earlier, outWindow: [moved(shift.outWindow[0], shift.end, earlier), shift.outWindow[1]] },
  ];
}

/** Compares a day's clock times with a shift. `now` is the time of day while the day is not over. */
function compare(config: HrAttendanceRuleConfig, shift: Shift, evidence: DayEvidence, now?: string) {
  const within = ([open, close]: string[]) => evidence.clocks.filter(time => time >= open && time <= close).sort();
  const checkIn = evidence.correctedIn ?? within(shift.inWindow).at(0);
  const checkOut = evidence.correctedOut ?? within(shift.outWindow).findLast(time => time > (checkIn ?? ''));
  const actualWorkMinutes = checkIn && checkOut ? workMinutes(config, checkIn, checkOut) : 0;
  const dueMinutes = Math.round(config.standardWorkMinutes * (1 - (evidence.leaveShare ?? 0)));

  const findings: [HrAttendanceException, string][] = [];
  const isOver = ([, close]: string[]) => now === undefined || now > close;
  const late = checkIn ? minutesOf(checkIn) - minutesOf(shift.start) : 0;
  const early = checkOut ? minutesOf(shift.end) - minutesOf(checkOut) : 0;
  if (!checkIn && !checkOut && isOver(shift.outWindow)) findings.push(['absent', '全天没有有效打卡，记为缺勤']);
  else {
    if (!checkIn && isOver(shift.inWindow)) findings.push(['missing_check_in', '缺少上班卡']);
    if (!checkOut && isOver(shift.outWindow)) findings.push(['missing_check_out', '缺少下班卡']);
  }
  if (late > (config.lateGraceMinutes ?? 0))
    findings.push([late >= (config.seriousLateMinutes ?? Infinity) ? 'serious_late' : 'late', `迟到 ${late} 分钟`]);
  if (early > (config.earlyLeaveGraceMinutes ?? 0)) findings.push(['early_leave', `早退 ${early} 分钟`]);
  if (config.ruleType === 'flexible' && checkIn && checkOut && actualWorkMinutes < dueMinutes)
    findings.push(['insufficient_hours', `比应出勤工时少 ${dueMinutes - actualWorkMinutes} 分钟`]);
  return { shift, checkIn, checkOut, actualWorkMinutes, findings };
}

/**
 * Evaluates one day of one employee. `now` is the time of day while the day is not over: a clock record that can still arrive is not
 * missing.
 */
export function dailyResult(rule: HrAttendanceRulePayload, date: string, evidence: DayEvidence, now?: string) {
  const { config } = rule;
  const { leaveShare = 0 } = evidence;
  const scheduled = isWorkingDay(rule, date);
  const ownShift = shiftOf(config);
  const partOff = leaveShare < 1 ? leaveShare : 0;
  const outcomes = shiftsBeside(partOff, config, ownShift).map(shift => compare(config, shift, { ...evidence, leaveShare: partOff }, now));
  const [{ shift, checkIn, checkOut, actualWorkMinutes, findings }] = outcomes.sort((a, b) => a.findings.length - b.findings.length);
  const excused = scheduled && leaveShare >= 1 && !checkIn && !checkOut;
  const working = scheduled && !excused;
  const special = rule.specialDays.find(day => day.date === date);
  const calculationTrace = [
    `命中规则“${rule.name}”（优先级 ${rule.priority}）`,
    `${special ? `特殊日“${special.name}”` : '按每周工作日'}：${scheduled ? `应于 ${ownShift.start} 上班，${ownShift.end} 下班` : '休息'}`,
    ...(working && partOff ? [`部分时间请假已通过审批：应于 ${shift.start} 上班，${shift.end} 下班`] : []),
    `上班卡：${checkIn ?? '无'}${evidence.correctedIn ? '（补卡）' : ''}；下班卡：${checkOut ?? '无'}${evidence.correctedOut ? '（补卡）' : ''}`,
    ...(excused ? ['全天请假已通过审批，无需打卡'] : []),
  ];
  const counted = working ? findings : [];

  return {
    ruleName: rule.name,
    expectedCheckInAt: working ? instantOf(date, shift.start) : null,
    expectedCheckOutAt: working ? instantOf(date, shift.end) : null,
    effectiveCheckInAt: instantOf(date, checkIn),
    effectiveCheckOutAt: instantOf(date, checkOut),
    actualWorkMinutes,
    exceptionCodes: counted.map(([code]) => code),
    baseStatus: !working ? ('rest' as const) : now !== undefined && !checkIn && !checkOut ? ('pending' as const) : ('normal' as const),
    calculationTrace: [...calculationTrace, ...counted.map(([, text]) => text), `有效工时 ${actualWorkMinutes} 分钟`],
  };
}
