/*
 * Connects the shared task list with the detail stack, so that an edit, status change, completion
 * or deletion reaches both. Opening a task shows the known copy at once and then fetches the
 * current one. The editor and the completion dialog open when their state holds a task or draft
 * and close when it is undefined. The caller must render the returned `overlays`, or none of the
 * dialogs and no drawer appears.
 */
import { useCallback, useEffect, useState } from 'react';
import { type CollaborationGroup, type CollaborationTask, collaborationApi, type TaskCounts } from '../../api';
import { confirm, statusOf, toast, useLatest, useReadOnReturn, useSave } from '../../kit';
import { TaskDetailDrawer } from './detail/TaskDetailDrawer';
import { TaskEditorDialog } from './editor/TaskEditorDialog';
import type { TaskDraft } from './editor/taskForm';
import { TaskCompletionDialog } from './updates/TaskCompletionDialog';
import { emptyPaging } from './usePagedList';
import { type OnTaskSaved, useSaveTask } from './useSaveTask';
import { type TaskRequest, useTaskDetail } from './useTaskDetail';
import type { TaskList } from './useTaskList';

/**
 * What the surrounding page owns. `counts.children` gives the drawer its number of sub-tasks by
 * task id, with 0 for a missing entry.
 */
interface Surroundings {
  list: TaskList;
  groups: CollaborationGroup[];
  /** The groups of a new task. */
  currentGroupIds: string[];
  counts: TaskCounts;
  request: TaskRequest;
}

/** The operations on the listed tasks, with their dialogs and the detail drawer. */
export function useTaskOperations({ list, groups, currentGroupIds, counts, request }: Surroundings) {
  const detail = useTaskDetail(request);
  const [editing, setEditing] = useState<TaskDraft>();
  const [completing, setCompleting] = useState<CollaborationTask>();

  // List and detail stack hold separate copies of a task, so both are patched. An id that one of
  // them doesn't contain changes nothing there.
  function change(id: string, changes: Partial<CollaborationTask>) {
    list.change(id, changes);
    detail.change(id, changes);
  }
  // The list may be old by the time one of its tasks is opened.
  const latest = useLatest({ change, list, detail });
  const openedId = detail.task?.id;
  useEffect(() => {
    if (!openedId) return;
    // Remembered to compare object identity later. Every change to the task creates a new object,
    // so an answer requested before an edit is dropped instead of overwriting that edit.
    const { task: opened } = latest.current.detail;
    collaborationApi.get(openedId).then(
      ({ task }) => latest.current.detail.task === opened && latest.current.change(openedId, task),
      error => {
        // Other failures leave the known copy on screen without a message.
        if (statusOf(error) !== 404) return;
        toast.error('该任务已被删除');
        latest.current.list.remove(openedId);
        // Empties the whole stack, not just its top, and only if the deleted task is still the one
        // on top.
        latest.current.detail.closeIfShowing(openedId);
      },
    );
  }, [openedId, latest]);

  useReadOnReturn(async () => {
    if (!openedId) return;
    const { task } = await collaborationApi.get(openedId);
    // Patches by the id that was asked for, so a different task opened meanwhile isn't
    // overwritten.
    latest.current.change(openedId, task);
  });

  const onSaved: OnTaskSaved = (task, isNew) => (isNew ? list.add(task) : change(task.id, task));

  // Keeps the saves of different tasks apart by id. `setStatus` always passes a target, so the
  // empty id isn't used here.
  const { run: saveStatus } = useSaveTask(onSaved, ({ target }) => target?.id ?? '');
  /** Finishing a task first asks for its summary. */
  const setStatus = useCallback(
    (task: CollaborationTask, status: CollaborationTask['status']) => {
      // Only the step into `done` opens the dialog. Reopening a finished task, or setting `done`
      // again, is saved directly.
      if (status === 'done' && task.status !== 'done') setCompleting(task);
      else void saveStatus({ fields: { status }, target: task });
    },
    [saveStatus],
  );

  function afterCompletion({ id }: CollaborationTask) {
    setCompleting(undefined);
    detail.closeIfShowing(id);
    // Reads the first page anew instead of patching the task, which also collapses the expanded
    // rows.
    void list.reload();
  }

  const recycle = useSave('collaboration-counts', (id: string) => collaborationApi.deleted(id, true), {
    success: '任务已移入回收站',
    failure: '删除任务失败',
  });
  async function moveTaskToRecycleBin({ id, title }: CollaborationTask) {
    const message = `确认将“${title}”移入回收站吗？它的可见子任务会继续按虚拟根节点展示。`;
    // The deletion runs as the dialog's action. Without a confirmed result, the task stays in the
    // list and the drawer stays open.
    if (!(await confirm({ title: '删除任务', message, confirmText: '移入回收站', danger: true }, () => recycle.run(id)))) return;
    // Removes only this task; its loaded sub-tasks stay in the list, as the message announces.
    list.remove(id);
    detail.closeIfShowing(id);
  }

  const { task } = detail;
  const overlays = (
    <>
      {task && (
        <TaskDetailDrawer
          task={task}
          tasks={list.items}
          groups={groups}
          childCount={counts.children[task.id] ?? 0}
          subtaskPaging={list.childPaging.get(task.id) ?? emptyPaging}
          onClose={detail.back}
          onOpenTask={detail.push}
          onEdit={() => setEditing(task)}
          onDelete={() => moveTaskToRecycleBin(task)}
          onAddSubtask={() =>
            setEditing({
              parentTaskId: task.id,
              groupIds: task.groupIds.filter(id => groups.some(group => group.id === id)),
              visibilityMode: task.visibilityMode,
            })
          }
          onLoadSubtasks={() => list.loadChildren(task.id)}
          onStatus={status => setStatus(task, status)}
          onProgress={latestProgress => change(task.id, { latestProgress, lastProgressAt: latestProgress.createdAt })}
        />
      )}
      {editing && (
        <TaskEditorDialog
          task={editing}
          initialGroupIds={currentGroupIds}
          groups={groups}
          onSaved={onSaved}
          onClose={() => setEditing(undefined)}
        />
      )}
      {completing && (
        <TaskCompletionDialog task={completing} onCompleted={() => afterCompletion(completing)} onClose={() => setCompleting(undefined)} />
      )}
    </>
  );

  // An empty draft is still truthy, so it opens the editor, for a task without a parent.
  return { overlays, onSaved, setStatus, openTask: detail.open, editNewTask: () => setEditing({}) };
}
