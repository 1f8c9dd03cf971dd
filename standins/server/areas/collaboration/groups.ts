/*
 * Lists, orders and changes the groups that tasks are collected in. Each call opens a board for
 * its caller, and changes to an existing group go through `findGroup`, which checks visibility
 * before rights. Groups are sent through `toGroup`, which adds what this caller may do.
 */
import { type CollaborationGroup, type CollaborationGroupFields, collaborationTable } from '../../../../common/api/collaboration';
import { Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { type Board, openBoard, type StoredGroup } from './board';

export function serveTaskGroups(kit: ServerKit): void {
  /** Each member has their own group order; groups missing from it follow, oldest first. */
  const orderOf = ({ team, user }: Board) => kit.records.list<string>(`collaboration-group-order/${team.id}/${user.id}`);

  kit.serve(collaborationTable, {
    groups(call) {
      const board = openBoard(kit, call);
      const oldestFirst = [...board.visibleGroups].reverse();
      // The set keeps the first occurrence, so the member's order wins and the rest follow. Ids of
      // deleted or hidden groups are dropped: order C, X with groups A, B, C gives C, A, B.
      const ordered = new Set([...orderOf(board).flatMap(id => oldestFirst.find(group => group.id === id) ?? []), ...oldestFirst]);
      const { items, page, pagination } = pageOf([...ordered], call);
      return { groups: items.map(group => toGroup(board, group)), page, hasMore: pagination.hasMore };
    },
    reorderGroups(call) {
      const order = orderOf(openBoard(kit, call));
      // Ids that were not sent keep their place behind the sent ones: stored A, B, C and sent C, A
      // become C, A, B.
      order.splice(0, order.length, ...new Set([...(call.body?.groupIds ?? []), ...order]));
      kit.records.save();
      return {};
    },
    createGroup(call) {
      const board = openBoard(kit, call);
      const { color = '', sortOrder = 0 } = call.body ?? {};
      return {
        group: toGroup(board, board.groups.add(board.team, { ...checked(call.body), color, sortOrder, createdByUserId: board.user.id })),
      };
    },
    updateGroup(call) {
      const board = openBoard(kit, call);
      const group = findGroup(board, call.params.id, 'canManage');
      // Merging over the stored group keeps fields that were not sent. `checked` then passes on
      // only the editable ones, so a request cannot change the creator.
      return { group: toGroup(board, board.groups.change(board.team, group.id, checked({ ...group, ...call.body }))) };
    },
    deleteGroup(call) {
      const board = openBoard(kit, call);
      const { id } = board.groups.remove(board.team, findGroup(board, call.params.id, 'canDelete').id);
      // Runs over deleted tasks too, so that no task keeps the id of a removed group.
      for (const task of board.tasks.all(board.team)) task.groupIds = task.groupIds.filter(other => other !== id);
      return {};
    },
  });
}

function toGroup(board: Board, group: StoredGroup): CollaborationGroup {
  const canDelete = board.isManager || group.createdByUserId === board.user.id;
  const taskCount = board.tasks.all(board.team).filter(task => !task.deleted && task.groupIds.includes(group.id)).length;
  // Whoever may delete a group may also manage it; its appointed managers may change it but not
  // delete it.
  return { ...group, canDelete, canManage: canDelete || group.managerUserIds.includes(board.user.id), taskCount };
}

function findGroup(board: Board, id: string, needs: 'canManage' | 'canDelete'): StoredGroup {
  const group = board.visibleGroups.find(entry => entry.id === id);
  if (!group) throw new Refusal(404, '任务分组不存在或无权查看', 'NOT_FOUND');
  if (!toGroup(board, group)[needs]) throw new Refusal(403, '你没有权限对该分组进行此操作', 'FORBIDDEN');
  return group;
}

/**
 * Any mode other than restricted becomes enterprise, and automatic assignment is switched off when
 * no department is given.
 */
function checked(sent: Partial<CollaborationGroupFields> = {}): CollaborationGroupFields {
  const { name = '', memberUserIds = [], departmentIds = [], managerUserIds = [] } = sent;
  if (!name.trim()) throw new Refusal(400, '请填写分组名称', 'FIELD_REQUIRED');
  return {
    name: name.trim(),
    visibilityMode: sent.visibilityMode === 'restricted' ? 'restricted' : 'enterprise',
    memberUserIds,
    departmentIds,
    managerUserIds,
    autoAssignDepartmentTasks: sent.autoAssignDepartmentTasks === true && departmentIds.length > 0,
  };
}
