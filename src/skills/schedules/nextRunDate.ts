import type { BrowserSkillSchedule } from '../../../common/bridge/browser';

/** The fields that define when a skill runs; stored schedules may lack some. */
export type Plan = Partial<
  Pick<
    BrowserSkillSchedule,
    'cadence' | 'time' | 'daysOfWeek' | 'dayOfMonth' | 'intervalHours' | 'limitToTimeRange' | 'windowStart' | 'windowEnd'
  >
>;

export const isTime = (value: unknown): value is string => typeof value === 'string' && /^([01]\d|2[0-3]):[0-5]\d$/.test(value);

/** A date at a given time of day, in the computer's time zone. */
function at(day: Date, time: unknown, offsetDays = 0): Date {
  const [hour, minute] = String(time || '09:00')
    .split(':')
    .map(part => Number(part) || 0);
  const [hours, minutes] = [Math.min(23, Math.max(0, hour)), Math.min(59, Math.max(0, minute ?? 0))];
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + offsetDays, hours, minutes);
}

/** When a schedule falls due next. */
export function nextRunDate(plan: Plan, after = new Date()): Date {
  if (plan.cadence === 'weekly') return nextWeekly(plan, after);
  if (plan.cadence === 'monthly') return nextMonthly(plan, after);
  if (plan.cadence === 'interval') return nextInterval(plan, after);
  const today = at(after, plan.time);
  return today > after ? today : at(after, plan.time, 1);
}

function nextWeekly({ daysOfWeek = [], time }: Plan, after: Date): Date {
  const days = daysOfWeek.length > 0 ? daysOfWeek : [after.getDay()];
  const coming = Array.from({ length: 8 }, (_, offset) => at(after, time, offset));
  return coming.find(date => date > after && days.includes(date.getDay())) ?? at(after, time, 7);
}

function nextMonthly({ dayOfMonth = 1, time }: Plan, after: Date): Date {
  for (let month = after.getMonth(); ; month++) {
    // In a shorter month, run on the last day.
    const lastDay = new Date(after.getFullYear(), month + 1, 0).getDate();
    const date = at(new Date(after.getFullYear(), month, Math.min(dayOfMonth, lastDay)), time);
    if (date > after) return date;
  }
}

function nextInterval({ intervalHours = 1, limitToTimeRange, windowStart, windowEnd }: Plan, after: Date): Date {
  const date = new Date(after.getTime() + intervalHours * 3_600_000);
  const start = isTime(windowStart) ? windowStart : '09:00';
  const end = isTime(windowEnd) ? windowEnd : '18:00';
  if (!limitToTimeRange || start >= end) return date;
  if (date < at(date, start)) return at(date, start);
  return date > at(date, end) ? at(date, start, 1) : date;
}
