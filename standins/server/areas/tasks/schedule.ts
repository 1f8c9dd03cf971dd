import type { Schedule } from '../../../../common/api/tasks';
import { beijingDay } from '../../beijingDay';
import { Refusal } from '../../kit';

const dayMs = 86_400_000;

/** The first moment after `after` at which a schedule fires; none for a one-time task whose moment has passed. */
export function nextRunAt({ scheduleType, runAt = '', timeOfDay, weekday, dayOfMonth = 1 }: Schedule, after: number): string | undefined {
  if (scheduleType === 'once') return Date.parse(runAt) > after ? new Date(runAt).toISOString() : undefined;
  for (let ahead = 0; ahead <= 32; ahead++) {
    const day = beijingDay(after + ahead * dayMs);
    const date = new Date(day);
    const lastOfMonth = new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0)).getUTCDate();
    if (scheduleType === 'weekly' && date.getUTCDay() !== weekday) continue;
    if (scheduleType === 'monthly' && date.getUTCDate() !== Math.min(dayOfMonth, lastOfMonth)) continue;
    const moment = new Date(`${day}T${timeOfDay}:00+08:00`);
    if (moment.getTime() > after) return moment.toISOString();
  }
  return undefined;
}

/** Keeps only the fields of the schedule's type, and refuses a schedule that would never fire. */
export function readSchedule({ scheduleType, runAt, timeOfDay = '09:00', weekday = 1, dayOfMonth = 1 }: Schedule): Schedule {
  const schedule: Schedule = {
    scheduleType,
    runAt: scheduleType === 'once' ? runAt : undefined,
    timeOfDay: scheduleType === 'once' ? undefined : timeOfDay,
    weekday: scheduleType === 'weekly' ? weekday : undefined,
    dayOfMonth: scheduleType === 'monthly' ? dayOfMonth : undefined,
  };
  if (['once', 'daily', 'weekly', 'monthly'].includes(scheduleType) && nextRunAt(schedule, Date.now())) return schedule;
  throw new Refusal(400, scheduleType === 'once' ? '执行时间需晚于当前时间' : '调度方式无效', 'INVALID_SCHEDULE');
}
