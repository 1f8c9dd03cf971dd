/*
 * Shows a team's tasks and groups as one caller may see and change them. `openBoard` resolves the
 * caller, works out their departments and visible groups once, and returns functions that share
 * this state, so a board belongs to a single call. Visibility and permission are separate
 * questions: `find` first asks `sees`, then `permissionsOf`. Stored tasks carry private fields,
 * which `toTask` removes before sending.
 */
import type {
  CollaborationGroup,
  CollaborationTask,
  CollaborationTaskFields,
  TaskChangeLog,
  TaskPermissions,
  TaskUpdate,
} from '../../../../common/api/collaboration';
import { company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { notify } from '../notices';
import { seedGroups, seedTasks } from './seed';

export interface StoredTask extends CollaborationTaskFields, Pick<CollaborationTask, 'id' | 'createdByUserId' | 'createdAt'> {
  /**
   * Deletion only sets this mark; `find` can still reach the task with `evenDeleted`.
   */
  deleted: boolean;
  favoriteUserIds: string[];
  /** Newest first, as is the change log. */
  updates: Required<TaskUpdate>[];
  changeLogs: TaskChangeLog[];
}
/**
 * The omitted fields depend on the caller or on the current tasks, so they are computed when a
 * group is sent.
 */
export type StoredGroup = Omit<CollaborationGroup, 'canManage' | 'canDelete' | 'taskCount'>;

/** The members who may update a task's progress. */
export const participantsOf = (task: StoredTask) => [task.createdByUserId, task.assigneeUserId, ...task.collaboratorUserIds];

/** The tasks and groups of the caller's team, as that member may see and change them. */
export function openBoard(kit: ServerKit, call: { token: string }) {
  const people = company(kit);
  const { team, user, member, isManager } = people.caller(call);
  const tasks = teamRecords<StoredTask>(kit, 'collaboration-tasks', '任务', { seed: () => seedTasks(kit) });
  const groups = teamRecords<StoredGroup>(kit, 'collaboration-groups', '任务分组', { seed: seedGroups });

  /** The departments that a member is in, with all those above them. */
  function departmentsOf(userId: string | null): Set<string> {
    const all = people.departments.filter(department => department.teamId === team.id);
    const ids = new Set(all.filter(department => department.memberUserIds.includes(userId ?? '')).map(({ id }) => id));
    // A set's loop also visits ids added while it runs, so this climbs to the top: from C with
    // parent B and grandparent A it collects C, B and A. A department without a parent adds itself
    // again, which changes nothing and ends the climb.
    for (const id of ids) ids.add(all.find(department => department.id === id)?.parentId ?? id);
    return ids;
  }

  // Includes the departments above, so a group for a parent department also reaches the members of
  // its sub-departments.
  const ownDepartments = departmentsOf(user.id);
  const visibleGroups = groups
    .all(team)
    .filter(
      group =>
        group.visibilityMode === 'enterprise' ||
        [group.createdByUserId, ...group.managerUserIds, ...group.memberUserIds].includes(user.id) ||
        group.departmentIds.some(id => ownDepartments.has(id)),
    );
  const seesGroup = (id: string) => visibleGroups.some(group => group.id === id);
  const takesPart = (task: StoredTask) => participantsOf(task).includes(user.id);

  /** A task in a group is visible to the group's audience instead of its own. Managers get no extra visibility. */
  function sees(task: StoredTask): boolean {
    if (takesPart(task) || task.viewerUserIds.includes(user.id)) return true;
    // One visible group is enough. The task's own mode is ignored here: a task open to the
    // enterprise stays hidden from outsiders when its only group is restricted.
    return task.groupIds.length > 0 ? task.groupIds.some(seesGroup) : task.visibilityMode === 'enterprise';
  }

  function permissionsOf(task: StoredTask): TaskPermissions {
    // Managers own each task in this sense, but `find` still refuses them those they cannot see.
    // Collaborators may report progress without being able to edit.
    const owns = isManager || task.createdByUserId === user.id;
    return {
      canEdit: owns || task.assigneeUserId === user.id,
      canDelete: owns,
      canProgress: takesPart(task),
      canComment: true,
      canViewHistory: owns,
    };
  }

  return {
    team,
    user,
    isManager,
    tasks,
    groups,
    visibleGroups,
    seesGroup,
    takesPart,
    departmentsOf,
    permissionsOf,
    visibleTasks: () => tasks.all(team).filter(task => !task.deleted && sees(task)),
    isMember: (userId: string) => people.membershipsOf(userId).some(({ enterpriseId }) => enterpriseId === team.id),

    /** A task that is hidden from the caller is refused like one that does not exist. */
    find(id: string, { needs, evenDeleted = false }: { needs?: keyof TaskPermissions; evenDeleted?: boolean } = {}): StoredTask {
      const task = tasks.all(team).find(entry => entry.id === id);
      if (!task || !sees(task) || (task.deleted && !evenDeleted)) throw new Refusal(404, '任务不存在或无权查看', 'NOT_FOUND');
      if (needs && !permissionsOf(task)[needs]) throw new Refusal(403, '你没有权限对该任务进行此操作', 'FORBIDDEN');
      return task;
    },

    toTask(task: StoredTask): CollaborationTask {
      const { deleted: _deleted, favoriteUserIds: _favorites, changeLogs: _log, updates, ...shown } = task;
      // Updates are stored newest first, so the first one that is not a comment is the latest
      // progress.
      const latest = updates.find(update => update.updateType !== 'comment');
      const latestProgress = latest && {
        userId: latest.userId,
        content: latest.content,
        attachments: latest.attachments,
        createdAt: latest.createdAt,
      };
      return { ...shown, permissions: permissionsOf(task), latestProgress, lastProgressAt: latest?.createdAt };
    },

    /** Notifies the given members, except the caller, of the caller's action. */
    notifyMembers(userIds: (string | null)[], actionText: string, task: StoredTask): void {
      const notice = {
        type: 'task',
        title: `${member.displayName}${actionText}`,
        body: task.title,
        targetId: task.id,
        enterpriseId: team.id,
      };
      // The set gives one notice to a member who is named twice, such as a creator who is also the
      // assignee. A task without an assignee contributes null, which is skipped.
      for (const userId of new Set(userIds)) if (userId && userId !== user.id) notify(kit, userId, notice);
    },
  };
}
export type Board = ReturnType<typeof openBoard>;
