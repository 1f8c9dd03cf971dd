/*
 * Answers the task list, the counts beside it and the list of attached files. Each handler opens a
 * board for the calling user and starts from that board's visible tasks. The list and the counts
 * then share `filtered`, while the list and the files share `inView`. Nothing is stored or changed
 * here.
 */
import { collaborationTable, isTaskOverdue, type TaskCounts } from '../../../../common/api/collaboration';
import { company } from '../../company';
import type { ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { type Board, openBoard, participantsOf, type StoredTask } from './board';

export function serveTaskLists(kit: ServerKit): void {
  /** Lists and counts go through this one filter, so they agree. */
  function filtered(board: Board, { statusScope, keyword }: { statusScope?: string; keyword?: string }): StoredTask[] {
    // A keyword also finds tasks through people: a task matches when its title or description
    // does, or when a participant's display name does. The names come from members of the board's
    // team.
    const members = company(kit).members.filter(member => member.enterpriseId === board.team.id);
    const named = new Set<string | null>(members.filter(member => matches(keyword, member.displayName)).map(member => member.userId));
    // `overdue` and `active` narrow the result. Another value, or none, lets finished tasks
    // through too.
    return board
      .visibleTasks()
      .filter(task => (statusScope === 'overdue' ? isTaskOverdue(task) : statusScope !== 'active' || task.status !== 'done'))
      .filter(task => matches(keyword, task.title, task.description) || participantsOf(task).some(userId => named.has(userId)));
  }

  kit.serve(collaborationTable, {
    list(call) {
      const board = openBoard(kit, call);
      const { parentTaskId } = call.filters;
      const found = filtered(board, call.filters);
      const viewed = found.filter(inView(board, call.filters));
      // Holds the tasks that pass the view, so that a sub-task whose parent was filtered out can
      // still surface as a root.
      const ids = new Set<string | null>(viewed.map(task => task.id));
      // Taken from `found` and not from `viewed`, so `hasChildren` agrees with `counts.children`,
      // which is also built without the view.
      const parents = new Set(found.map(task => task.parentTaskId));
      // The view filters only the root tasks. Sub-tasks are all listed, so that they match their parent's count.
      const isRoot = (task: StoredTask) => !parentTaskId || !ids.has(task.parentTaskId);
      // There are three cases. An id lists that task's direct children; `root` lists viewed tasks
      // whose parent is not itself in view; no value gives a flat list of everything in view.
      const level =
        parentTaskId && parentTaskId !== 'root' ? found.filter(task => task.parentTaskId === parentTaskId) : viewed.filter(isRoot);
      const { items, page, pagination } = pageOf(level, call);
      return {
        tasks: items.map(task => ({ ...board.toTask(task), hasChildren: parents.has(task.id) })),
        page,
        hasMore: pagination.hasMore,
      };
    },

    counts(call) {
      const board = openBoard(kit, call);
      const found = filtered(board, call.filters);
      const counts: TaskCounts = { all: found.length, mine: found.filter(board.takesPart).length, groups: {}, children: {} };
      for (const { groupIds, parentTaskId } of found) {
        // A task in two groups adds one to both, so the group counts may sum to more than `all`.
        // Groups the caller cannot see are left out, and a group without matching tasks has no
        // key.
        for (const id of groupIds.filter(board.seesGroup)) counts.groups[id] = (counts.groups[id] ?? 0) + 1;
        if (parentTaskId) counts.children[parentTaskId] = (counts.children[parentTaskId] ?? 0) + 1;
      }
      return { counts };
    },

    artifacts(call) {
      const board = openBoard(kit, call);
      // Starts from the visible tasks without `filtered`, because the keyword is matched against
      // the update's own text and file names here, and the status scope plays no part.
      const all = board
        .visibleTasks()
        .filter(inView(board, call.filters))
        .flatMap(({ title: taskTitle, isConfidential, updates }) =>
          updates
            .filter(update => update.updateType !== 'comment' && update.attachments.length > 0)
            .map(({ id, userId, content, createdAt, attachments }) => ({
              id,
              userId,
              content,
              createdAt,
              attachments,
              taskTitle,
              isConfidential,
            })),
        )
        // Link targets inside the text are not searched.
        .filter(entry =>
          matches(
            call.filters.keyword,
            entry.taskTitle,
            entry.content.replace(/\(<[^>]*>\)/g, ''),
            ...entry.attachments.map(file => file.name),
          ),
        )
        .sort((one, other) => other.createdAt.localeCompare(one.createdAt));
      const { items, page, pagination } = pageOf(all, call);
      return { artifacts: items, page, hasMore: pagination.hasMore };
    },
  });
}

/**
 * Asking for a group the caller cannot see gives an empty result, not an error, even when visible
 * tasks belong to it.
 */
function inView(board: Board, { view, groupId }: { view?: string; groupId?: string }) {
  return (task: StoredTask) =>
    (view !== 'mine' || board.takesPart(task)) && (!groupId || (board.seesGroup(groupId) && task.groupIds.includes(groupId)));
}
