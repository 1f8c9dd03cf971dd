/*
 * Converts between a task as the API gives it and the flat values a form edits. `toTaskForm`
 * splits instants into Beijing dates and times and fills gaps with defaults; `toTaskFields` joins
 * them again and clears what doesn't fit the task type. The form type is derived from
 * `toTaskForm`, so a field added there also reaches `toTaskFields`, which passes on whatever it
 * doesn't take out.
 */
import type { CollaborationTask, CollaborationTaskFields } from '../../../api';
import { toBeijingValue } from '../../../kit';

/** A stored task, or without an `id` what a new one starts from. */
export type TaskDraft = Partial<CollaborationTask>;
/**
 * Tests only the id, yet narrows to the full type, so a draft must not carry an `id` unless it is
 * a complete task.
 */
export const isStored = (task: TaskDraft): task is CollaborationTask => task.id !== undefined;

const weekMs = 7 * 86_400_000;

/**
 * The first ten characters are the date; the one after is a separator, and 11 to 15 are hours and
 * minutes.
 */
function dateAndTime(instant: string | number): [date: string, time: string] {
  const text = toBeijingValue(instant, 'datetime');
  return [text.slice(0, 10), text.slice(11, 16)];
}

/** Starts now and ends in seven days, in Beijing time. */
export function defaultTaskSchedule(now: number) {
  const [[startDate, startTime], [dueDate, dueTime]] = [dateAndTime(now), dateAndTime(now + weekMs)];
  return { startDate, startTime, dueDate, dueTime };
}

/** The instant of a Beijing date and time; null without a date. */
export const toInstant = (date: string, time: string) => (date ? `${date}T${time || '00:00'}:00+08:00` : null);

/**
 * `??` replaces only null and undefined, so an empty `groupIds` on a task stays empty and doesn't
 * pick up `initialGroupIds`.
 */
export function toTaskForm(task: TaskDraft, initialGroupIds: string[], now = Date.now()) {
  const rule = task.recurrenceRule;
  const [[startDate, startTime], [dueDate, dueTime]] = [dateAndTime(task.startAt ?? now), dateAndTime(task.dueAt ?? now + weekMs)];
  return {
    title: task.title ?? '',
    description: task.description ?? '',
    assigneeIds: task.assigneeUserId ? [task.assigneeUserId] : [],
    collaboratorUserIds: task.collaboratorUserIds ?? [],
    viewerUserIds: task.viewerUserIds ?? [],
    groupIds: task.groupIds ?? initialGroupIds,
    priority: task.priority ?? 'normal',
    taskType: task.taskType ?? 'fixed_time',
    visibilityMode: task.visibilityMode ?? 'participants',
    parentTaskId: task.parentTaskId ?? null,
    startDate,
    startTime,
    dueDate,
    /** Also the execution time of a recurring task, which has no `dueAt`. */
    dueTime: rule?.time || dueTime,
    frequency: rule?.freq ?? 'weekly',
    untilDate: rule?.until ? dateAndTime(rule.until)[0] : '',
  };
}
export type TaskForm = ReturnType<typeof toTaskForm>;

export function toTaskFields(form: TaskForm): Omit<CollaborationTaskFields, 'status'> {
  // Takes out the fields that exist only in the form; `same` holds those the API knows by the same
  // name.
  const { assigneeIds, startDate, startTime, dueDate, dueTime, frequency, untilDate, ...same } = form;
  const isFixed = form.taskType === 'fixed_time';
  // The end date gets the execution time: with 18:00 it becomes that day's T18:00:00+08:00.
  // Without a date it is null, and the spread below then adds no `until` at all.
  const until = toInstant(untilDate, dueTime);
  return {
    ...same,
    assigneeUserId: assigneeIds[0] ?? null,
    isConfidential: form.visibilityMode === 'participants',
    startAt: isFixed ? toInstant(startDate, startTime) : null,
    dueAt: isFixed ? toInstant(dueDate, dueTime) : null,
    recurrenceRule: form.taskType === 'recurring' ? { freq: frequency, interval: 1, time: dueTime, ...(until && { until }) } : null,
  };
}
