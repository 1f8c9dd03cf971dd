/*
 * Converts a scheduled task to the string values of its form and back to a request, and checks the
 * form in between. Times are shown and entered in Beijing time, whereas a one-time task is sent as
 * a UTC instant.
 */
import type { Schedule, ScheduledTask, ScheduledTaskFields } from '../../api/tasks';
import { formatBeijingMinute, fromBeijingValue, type Problems, toBeijingValue } from '../../kit';

/** By their numbers: 0 is Sunday. */
export const weekdayNames = ['周日', '周一', '周二', '周三', '周四', '周五', '周六'];

/**
 * `??` matters for the weekday: with `||` a stored 0, Sunday, would turn into 1, Monday.
 * `timeOfDay` comes as '09:00' and gets seconds to match the time inputs.
 */
export function toForm(task?: ScheduledTask) {
  return {
    title: task?.title ?? '',
    description: task?.description ?? '',
    prompt: task?.prompt ?? '',
    scheduleType: task?.scheduleType ?? 'daily',
    runDate: task?.runAt ? toBeijingValue(task.runAt, 'date') : '',
    runTime: task?.runAt ? toBeijingValue(task.runAt, 'time') : '09:00:00',
    timeOfDay: `${task?.timeOfDay || '09:00'}:00`,
    weekday: String(task?.weekday ?? 1),
    dayOfMonth: String(task?.dayOfMonth ?? 1),
  };
}
export type TaskForm = ReturnType<typeof toForm>;

const hoursAndMinutes = (time: string) => time.slice(0, 5);
/**
 * An empty time counts as 00:00. An impossible date such as 2025-02-30 gives undefined.
 */
const momentOf = ({ runDate, runTime }: TaskForm) => fromBeijingValue(`${runDate} ${hoursAndMinutes(runTime) || '00:00'}`);

/**
 * The order counts, as the missing date comes before the invalid time that may follow from it. A
 * moment equal to `now` is already too late.
 */
export function problemsOf(form: TaskForm, now = Date.now()): Problems<TaskForm> {
  const once = form.scheduleType === 'once';
  const moment = momentOf(form);
  return [
    !form.title.trim() && ['title', '请填写任务标题'],
    !form.prompt.trim() && ['prompt', '请填写任务提示词'],
    once && !form.runDate && ['runDate', '请选择执行日期'],
    once && !moment && ['runTime', '执行时间无效'],
    once && moment !== undefined && moment.getTime() <= now && ['runTime', '执行时间需晚于当前时间'],
  ];
}

/**
 * Run `problemsOf` first: without a valid moment, `runAt` would be undefined here.
 */
export function toPayload(form: TaskForm): ScheduledTaskFields {
  const { scheduleType } = form;
  const description = form.description.trim();
  return {
    title: form.title.trim(),
    ...(description && { description }),
    prompt: form.prompt.trim(),
    scheduleType,
    ...(scheduleType === 'once' ? { runAt: momentOf(form)?.toISOString() } : { timeOfDay: hoursAndMinutes(form.timeOfDay) || '09:00' }),
    ...(scheduleType === 'weekly' && { weekday: Number(form.weekday) }),
    ...(scheduleType === 'monthly' && { dayOfMonth: Number(form.dayOfMonth) }),
  };
}

/** A schedule in words: 每周一 09:00. */
export function scheduleText({ scheduleType, runAt = '', timeOfDay = '09:00', weekday = 1, dayOfMonth = 1 }: Schedule): string {
  // The trim removes the blank left over when there is no time to show.
  if (scheduleType === 'once') return `一次性 ${formatBeijingMinute(runAt, '')}`.trim();
  if (scheduleType === 'weekly') return `每${weekdayNames[weekday]} ${timeOfDay}`;
  return scheduleType === 'monthly' ? `每月 ${dayOfMonth} 日 ${timeOfDay}` : `每天 ${timeOfDay}`;
}
