/*
 * Serves single tasks: reading, creating, updating, deleting, restoring and marking as favourite.
 * A create or update runs through `settle`, which validates the fields and adds automatic groups,
 * and then `changesBetween` works out what to log. Notices go out last, after the task has been
 * stored and logged. Permissions are requested through the `needs` option of `board.find`.
 */
import { randomUUID } from 'node:crypto';
import { type CollaborationTaskFields, collaborationTable, type TaskChangeLog } from '../../../../common/api/collaboration';
import { Refusal, type ServerKit } from '../../kit';
import { type Board, openBoard, participantsOf, type StoredTask } from './board';
import { mergeTaskFields, newTaskFields } from './taskFields';

type Fields = CollaborationTaskFields;

export function serveTasks(kit: ServerKit): void {
  // Puts the newest entry first and saves the records, so `update` needs no save call of its own.
  function log({ user }: Board, task: StoredTask, changeType: TaskChangeLog['changeType'], changes: TaskChangeLog['changes']): void {
    task.changeLogs.unshift({ id: randomUUID(), operatorUserId: user.id, changeType, changes, createdAt: new Date().toISOString() });
    kit.records.save();
  }

  kit.serve(collaborationTable, {
    get(call) {
      const board = openBoard(kit, call);
      return { task: board.toTask(board.find(call.params.id)) };
    },
    shareLink(call) {
      const { id } = openBoard(kit, call).find(call.params.id);
      return { taskId: id, url: `${kit.origin()}/?app=task-collaboration&taskId=${encodeURIComponent(id)}` };
    },
    changeLogs: call => ({ changeLogs: openBoard(kit, call).find(call.params.id, { needs: 'canViewHistory' }).changeLogs }),

    create(call) {
      const board = openBoard(kit, call);
      // Adding a sub-task counts as progress on its parent, so the caller needs that permission
      // there.
      const parent = call.body?.parentTaskId ? board.find(call.body.parentTaskId, { needs: 'canProgress' }) : undefined;
      // The parent must be put in here, because `mergeTaskFields` takes it from `before` and
      // ignores the one in the request.
      const before = { ...newTaskFields(), parentTaskId: parent?.id ?? null };
      const fields = settle(board, before, call.body);
      const origin = { createdByUserId: board.user.id, createdAt: new Date().toISOString() };
      const task = board.tasks.add(board.team, { ...fields, ...origin, deleted: false, favoriteUserIds: [], updates: [], changeLogs: [] });
      // Logs the fields that differ from the defaults, with the default replaced by null as the
      // old value. A task left at normal priority therefore gets no entry for its priority.
      log(
        board,
        task,
        'created',
        changesBetween(before, fields).map(change => ({ ...change, oldValue: null })),
      );
      tellNewPeople(board, task, before);
      return { task: board.toTask(task) };
    },

    update(call) {
      const board = openBoard(kit, call);
      const task = board.find(call.params.id);
      const fields = settle(board, task, call.body);
      const changes = changesBetween(task, fields);
      // Checked per changed field and before anything is assigned, so a refusal leaves the task
      // untouched. Marking a task done takes `canProgress`, while marking it done and renaming it
      // takes `canEdit` as well.
      for (const { field } of changes) board.find(task.id, { needs: field === 'status' ? 'canProgress' : 'canEdit' });
      // A repeated request changes nothing, so it writes no log entry and sends no notice.
      if (changes.length === 0) return { task: board.toTask(task) };
      // A shallow copy is enough: `Object.assign` replaces the id arrays on the task and does not
      // alter the old ones, which `tellNewPeople` still reads.
      const before = { ...task };
      Object.assign(task, fields);
      log(board, task, changes.every(({ field }) => field === 'status') ? 'status_changed' : 'updated', changes);
      tellNewPeople(board, task, before);
      // Sent on the step to done, not when a finished task is edited or reopened. The participants
      // are those after the update, including people it has just added.
      if (before.status !== 'done' && task.status === 'done') board.notifyMembers(participantsOf(task), '完成了任务', task);
      return { task: board.toTask(task) };
    },

    deleted(call) {
      const board = openBoard(kit, call);
      // `evenDeleted` is needed for restoring, where the task to find is a deleted one.
      const task = board.find(call.params.id, { needs: 'canDelete', evenDeleted: true });
      // Deleting takes a literal `true`; a missing body or another value restores the task.
      const deleted = call.body?.deleted === true;
      if (deleted !== task.deleted)
        log(board, task, deleted ? 'deleted' : 'restored', [{ field: 'deleted', oldValue: !deleted, newValue: deleted }]);
      task.deleted = deleted;
      return {};
    },

    favorite(call) {
      const board = openBoard(kit, call);
      const task = board.find(call.params.id);
      const favorite = call.body?.favorite === true;
      // The caller's id is removed before it is added, so repeating the request does not list them
      // twice. Other users' marks stay.
      task.favoriteUserIds = [...task.favoriteUserIds.filter(id => id !== board.user.id), ...(favorite ? [board.user.id] : [])];
      kit.records.save();
      return { favorite };
    },
  });
}

/**
 * A missing assignee becomes an empty array, which `flat` drops, so the result holds no null.
 */
const namedIn = (fields: Fields) => [fields.assigneeUserId ?? [], fields.collaboratorUserIds, fields.viewerUserIds].flat();

/** The task's updated fields. Added people and groups must be visible to the caller; a new assignee adds the automatic groups. */
function settle(board: Board, before: Fields, sent: Partial<Fields> | undefined): Fields {
  const next = mergeTaskFields(before, sent);
  // Compares across all three roles, so moving someone from viewer to assignee needs no new check,
  // and a person who has left the team does not block later edits.
  if (namedIn(next).some(id => !namedIn(before).includes(id) && !board.isMember(id)))
    throw new Refusal(400, '所选成员不在当前团队中', 'MEMBER_NOT_FOUND');
  if (next.groupIds.some(id => !before.groupIds.includes(id) && !board.seesGroup(id)))
    throw new Refusal(400, '任务分组不存在或无权使用', 'GROUP_NOT_FOUND');
  // Automatic groups are added when the assignee changes and at no other time. A group that was
  // removed by hand is thus not put back by the next edit.
  if (next.assigneeUserId === before.assigneeUserId) return next;
  const departments = board.departmentsOf(next.assigneeUserId);
  const automatic = board.groups
    .all(board.team)
    .filter(group => group.autoAssignDepartmentTasks && group.departmentIds.some(id => departments.has(id)));
  // The automatic groups join after the visibility check above, so the caller need not see them.
  // Groups of the former assignee are kept.
  return { ...next, groupIds: [...new Set([...next.groupIds, ...automatic.map(group => group.id)])] };
}

function changesBetween(before: Fields, after: Fields): TaskChangeLog['changes'] {
  // The order of id lists is irrelevant, and `isConfidential` is derived from the visibility.
  const comparable = (value: unknown) => JSON.stringify(Array.isArray(value) ? [...value].sort() : value);
  // The keys come from `after`, since `before` may be a stored task with further fields such as
  // its logs. `['b', 'a']` against `['a', 'b']` is no change, yet a logged list keeps its own
  // order.
  return (Object.keys(after) as (keyof Fields)[])
    .filter(field => field !== 'isConfidential' && comparable(before[field]) !== comparable(after[field]))
    .map(field => ({ field, oldValue: before[field], newValue: after[field] }));
}

function tellNewPeople(board: Board, task: StoredTask, before: Fields): void {
  if (task.assigneeUserId !== before.assigneeUserId) board.notifyMembers([task.assigneeUserId], '给你分配了任务', task);
  // An assignee who is also a collaborator is left out here and so gets one notice, not two. New
  // viewers get none.
  const joined = task.collaboratorUserIds.filter(id => id !== task.assigneeUserId && !before.collaboratorUserIds.includes(id));
  board.notifyMembers(joined, '邀请你协作任务', task);
}
