/*
 * Turns task changes into readable text: what kind of change it was, which field it touched and
 * how a value of that field reads. Ids are resolved against the people, groups and tasks the
 * caller passes in, with a fixed text for those not found. The task editor uses the same field
 * labels and value texts for its stored task.
 */
import type { CollaborationGroup, CollaborationTask, TaskChangeLog, TaskRecurrenceRule } from '../../../api';
import { codeTable } from '../../../kit';
import { describeRecurrence, formatTaskTime, taskPriorities, taskStatuses, taskTypes } from '../taskTexts';
import type { People } from '../team';

export const changeTypes = codeTable<TaskChangeLog['changeType']>({
  created: ['创建了任务'],
  updated: ['修改了任务'],
  status_changed: ['更新了任务状态'],
  deleted: ['删除了任务'],
  restored: ['恢复了任务'],
});

export const taskFieldLabels = codeTable({
  title: ['任务标题'],
  description: ['任务说明'],
  assigneeUserId: ['负责人'],
  collaboratorUserIds: ['协作人'],
  viewerUserIds: ['补充可见人'],
  visibilityMode: ['可见范围'],
  groupIds: ['任务分组'],
  priority: ['优先级'],
  taskType: ['任务类型'],
  parentTaskId: ['上级任务'],
  startAt: ['开始时间'],
  dueAt: ['截止时间'],
  recurrenceRule: ['循环规则'],
  status: ['状态'],
  deleted: ['回收站'],
});

export function formatChangeLogValue(
  { field }: { field: string },
  value: unknown,
  people: People,
  groups: Pick<CollaborationGroup, 'id' | 'name'>[],
  tasks: Pick<CollaborationTask, 'id' | 'title'>[],
): string {
  // Only missing values and empty text end here. `false` and an empty list go on, so `deleted:
  // false` reads 正常 and an empty `groupIds` reads 未分组.
  if (value === undefined || value === null || value === '') return '未设置';
  const text = String(value);
  const personOf = (id: unknown) => people.get(String(id))?.displayName ?? '未知成员';
  // An empty list, or a value that is no list, gives an empty string, which lets the `||` at the
  // callers supply their own wording.
  const listed = (nameOf: (id: unknown) => string) => (Array.isArray(value) ? value.map(nameOf).join('、') : '');
  switch (field) {
    case 'assigneeUserId':
      return personOf(value);
    case 'collaboratorUserIds':
    case 'viewerUserIds':
      return listed(personOf) || '无';
    case 'groupIds':
      return listed(id => groups.find(group => group.id === id)?.name ?? '未知分组') || '未分组';
    case 'parentTaskId':
      // Finds only tasks in the list passed in; a caller with an empty list gets 未知任务 for any
      // parent.
      return tasks.find(task => task.id === value)?.title ?? '未知任务';
    case 'status':
      return taskStatuses.label(text);
    case 'priority':
      return `${taskPriorities.label(text)}优先级`;
    case 'taskType':
      return taskTypes.label(text);
    case 'visibilityMode':
      return value === 'participants' ? '仅任务参与人' : '团队全员';
    case 'startAt':
    case 'dueAt':
      return formatTaskTime(text);
    case 'recurrenceRule':
      // The cast checks nothing at run time, so the caller must pass a rule object for this field.
      return describeRecurrence(value as TaskRecurrenceRule);
    case 'deleted':
      return value ? '已移入回收站' : '正常';
    default:
      // Objects become JSON because `String` would give only "[object Object]".
      return typeof value === 'object' ? JSON.stringify(value) : text;
  }
}
