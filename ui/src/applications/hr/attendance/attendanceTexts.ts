/*
 * Gives attendance codes their labels and tones and turns clock times, durations and working hours
 * into display text.
 */
import type { HrAttendanceException, HrAttendanceRuleConfig } from '../../../../../common/api/hr';
import { codeTable, toBeijingValue } from '../../../kit';

export const attendanceExceptions = codeTable<HrAttendanceException>({
  late: ['迟到', 'warning'],
  serious_late: ['严重迟到', 'danger'],
  early_leave: ['早退', 'warning'],
  missing_check_in: ['上班缺卡', 'danger'],
  missing_check_out: ['下班缺卡', 'danger'],
  insufficient_hours: ['工时不足', 'warning'],
  absent: ['缺勤', 'danger'],
});

export const ruleStatuses = codeTable({ draft: ['草稿'], active: ['已启用'], inactive: ['已停用'] });

export const correctionStatuses = codeTable({
  pending: ['待处理'],
  approved: ['已通过'],
  rejected: ['已驳回'],
  withdrawn: ['已撤销'],
});

/**
 * Null and an empty text give a dash; otherwise the first five characters of the Beijing time are
 * kept.
 */
export const clockTime = (instant: string | null) => (instant ? toBeijingValue(instant, 'time').slice(0, 5) : '—');

/**
 * A zero part is left out unless both are zero: 125 gives "2 小时 5 分钟", 120 gives "2 小时" and 0
 * gives "0 分钟".
 */
export function workDuration(minutes: number): string {
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60];
  return [hours > 0 && `${hours} 小时`, (rest > 0 || hours === 0) && `${rest} 分钟`].filter(Boolean).join(' ');
}

/**
 * Any type other than `fixed` is described by its core hours.
 */
export const workingTimeText = (config: HrAttendanceRuleConfig) =>
  config.ruleType === 'fixed' ? `${config.checkInTime}–${config.checkOutTime}` : `核心 ${config.coreStartTime}–${config.coreEndTime}`;
