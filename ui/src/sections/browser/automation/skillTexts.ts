/*
 * Turns skills, schedules and times into the short texts shown in the automation library. The
 * functions depend on nothing but their arguments, apart from the times, which use the computer's
 * time zone, and they answer missing or unreadable input with a fallback text or value instead of
 * throwing.
 */
import type { BrowserSkill } from '../../../../../common/api/browser';
import type { BrowserSkillSchedule } from '../../../../../common/bridge/browser';

/**
 * Sunday has the number 0, as in JavaScript dates, but stands last so that a week is shown from
 * Monday on.
 */
export const scheduleWeekdays = [
  [1, '一'],
  [2, '二'],
  [3, '三'],
  [4, '四'],
  [5, '五'],
  [6, '六'],
  [0, '日'],
] as const;

export function scheduleSummaryText(schedule?: BrowserSkillSchedule | null): string {
  if (!schedule) return '尚未设置';
  const { enabled, cadence, time, daysOfWeek, dayOfMonth, intervalHours, limitToTimeRange, windowStart, windowEnd } = schedule;
  if (!enabled) return '已停用';
  if (cadence === 'monthly') return `每月 ${dayOfMonth} 日 ${time}`;
  if (cadence === 'interval') return `每 ${intervalHours} 小时${limitToTimeRange ? ` · ${windowStart}–${windowEnd}` : ''}`;
  // Goes through the table and not the stored list, so the days [0, 1] read "一、日" in whatever
  // order they were chosen.
  const days = scheduleWeekdays.flatMap(([day, name]) => (daysOfWeek?.includes(day) ? name : []));
  // A weekly schedule without days is shown as Monday, and a cadence not handled above reads as
  // daily.
  return cadence === 'weekly' ? `每周${days.join('、') || '一'} ${time}` : `每天 ${time}`;
}

export function skillSourceLabel({ source, isCreator }: BrowserSkill, canManageAll: boolean): string {
  if (source === 'platform') return '栖梧AI 提供';
  if (isCreator) return '自建';
  return canManageAll ? '成员自建' : '来自共享';
}

/**
 * Counts of zero are left out: 2 departments and 3 members give "已共享 2 个部门、3 人". Users other than
 * the creator get an empty text.
 */
export function skillSharedLabel({ isCreator, sharedDepartmentCount: departments, sharedMemberCount: members }: BrowserSkill): string {
  const counts = [departments > 0 && `${departments} 个部门`, members > 0 && `${members} 人`].filter(Boolean);
  return isCreator && counts.length > 0 ? `已共享 ${counts.join('、')}` : '';
}

export function isRunnableSkill({ spec }: BrowserSkill): boolean {
  try {
    // A step without `enabled` counts as enabled. Broken JSON and a spec without steps both throw
    // here and mean not runnable.
    return JSON.parse(spec).steps.some((step?: { enabled?: boolean }) => step && step.enabled !== false);
  } catch {
    return false;
  }
}

/**
 * `URL.parse` returns null for an invalid address instead of throwing, and the given text is then
 * shown as it is.
 */
export const siteText = (siteOrigin: string) => URL.parse(siteOrigin)?.hostname || siteOrigin;

/** Schedules follow the computer's clock, so these times are shown in its time zone: `2025-03-05 09:07:00`. */
function localTime(time: string | undefined): string | undefined {
  const date = new Date(time ?? '');
  // The Swedish locale writes dates as year-month-day with a 24-hour time, and the two functions
  // below cut by position.
  return Number.isNaN(date.getTime()) ? undefined : date.toLocaleString('sv-SE');
}
/**
 * Drops the seconds: `2025-03-05 09:07`.
 */
export const formatSkillTime = (time?: string) => localTime(time)?.slice(0, 16) ?? '未知时间';
/**
 * Drops the year and keeps the seconds: `03-05 09:07:00`.
 */
export const formatRunTime = (time?: string) => localTime(time)?.slice(5) ?? '时间未知';
