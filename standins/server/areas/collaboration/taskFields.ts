/*
 * Supplies the default fields of a task and turns a request into a complete, checked set of
 * fields. `mergeTaskFields` lays the sent values over the former ones, and `scheduleOf` then keeps
 * just the dates or the rule that suit the task type. Bad input is thrown as a refusal with status
 * 400, and neither argument is modified.
 */
import type { CollaborationTaskFields, TaskRecurrenceRule } from '../../../../common/api/collaboration';
import { Refusal } from '../../kit';

/**
 * A function, so that each task gets arrays of its own. The defaults do not pass validation by
 * themselves: a title is missing, and `fixed_time` requires both dates.
 */
export const newTaskFields = (): CollaborationTaskFields => ({
  title: '',
  description: '',
  assigneeUserId: null,
  collaboratorUserIds: [],
  viewerUserIds: [],
  visibilityMode: 'participants',
  isConfidential: true,
  groupIds: [],
  priority: 'normal',
  taskType: 'fixed_time',
  parentTaskId: null,
  startAt: null,
  dueAt: null,
  recurrenceRule: null,
  status: 'todo',
});

const invalid = (message: string) => new Refusal(400, message, 'INVALID_TASK');

/** The task's fields after a request, validated and normalised so that they can be compared with the stored ones. */
export function mergeTaskFields(before: CollaborationTaskFields, sent: Partial<CollaborationTaskFields> = {}): CollaborationTaskFields {
  const next = { ...before, ...sent };
  const title = String(next.title ?? '').trim();
  // Measured after trimming: 300 passes, 301 is refused, and blanks alone count as empty.
  if (!title || title.length > 300) throw invalid('任务标题不能为空，且不超过 300 个字');
  if (!['low', 'normal', 'high', 'urgent'].includes(next.priority)) throw invalid('优先级无效');
  // Any value other than `enterprise` falls back to the narrower mode. A sent `isConfidential` is
  // ignored.
  const visibilityMode = next.visibilityMode === 'enterprise' ? 'enterprise' : 'participants';
  // Fields are listed one by one, so extra keys in the request, or those of a stored task passed
  // as `before`, do not get through. The parent comes from `before`, so a request cannot move a
  // task.
  return {
    title,
    description: String(next.description ?? ''),
    assigneeUserId: next.assigneeUserId || null,
    collaboratorUserIds: [...new Set(next.collaboratorUserIds)],
    viewerUserIds: [...new Set(next.viewerUserIds)],
    visibilityMode,
    isConfidential: visibilityMode === 'participants',
    groupIds: [...new Set(next.groupIds)],
    priority: next.priority,
    taskType: next.taskType,
    parentTaskId: before.parentTaskId,
    ...scheduleOf(next),
    status: next.status === 'done' ? 'done' : 'todo',
  };
}

function scheduleOf({ taskType, startAt, dueAt, recurrenceRule }: CollaborationTaskFields) {
  // Changing the type drops the other type's schedule: a dated task that becomes recurring loses
  // both dates.
  const none = { startAt: null, dueAt: null, recurrenceRule: null };
  if (taskType === 'long_term') return none;
  if (taskType === 'recurring') return { ...none, recurrenceRule: checkedRule(recurrenceRule) };
  if (taskType !== 'fixed_time') throw invalid('任务类型无效');
  const [start, due] = [instantOf(startAt, '请设置开始时间'), instantOf(dueAt, '请设置截止时间')];
  // Both are ISO strings in UTC from `instantOf`, so comparing text compares time. Equal instants
  // are accepted.
  if (due < start) throw invalid('截止时间不能早于开始时间');
  return { ...none, startAt: start, dueAt: due };
}

function checkedRule(rule: TaskRecurrenceRule | null): TaskRecurrenceRule {
  if (!rule || !['daily', 'weekly', 'monthly'].includes(rule.freq) || !/^\d\d:\d\d$/.test(rule.time))
    throw invalid('请设置循环频率和执行时间');
  // The interval is 1 whatever was sent. The fixed key order matters, because `changesBetween`
  // compares rules as JSON text.
  return { freq: rule.freq, interval: 1, time: rule.time, ...(rule.until && { until: instantOf(rule.until, '结束日期无效') }) };
}

function instantOf(text: string | null, problem: string): string {
  const time = Date.parse(text ?? '');
  if (Number.isNaN(time)) throw invalid(problem);
  return new Date(time).toISOString();
}
