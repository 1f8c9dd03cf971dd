import { type CollaborationTask, type CollaborationTaskFields, collaborationApi } from '../../api';
import { useSave } from '../../kit';

export type OnTaskSaved = (task: CollaborationTask, isNew: boolean) => void;

interface TaskSave {
  fields: Partial<CollaborationTaskFields>;
  /** Absent for a new task. */
  target?: CollaborationTask;
}

/**
 * Creates or updates a task; retrying after a lost response never creates a second one. A caller that saves several tasks distinguishes
 * them with `idOf`.
 */
export function useSaveTask(onSaved: OnTaskSaved, idOf?: (save: TaskSave) => string) {
  return useSave(
    'collaboration-counts',
    async ({ fields, target }: TaskSave, call) => {
      const task = await call.store(
        target,
        async key => (await collaborationApi.create(fields, key)).task,
        async ({ id }) => (await collaborationApi.update(id, fields)).task,
      );
      onSaved(task, !target);
    },
    { idOf, success: (_, { target }) => (target ? '任务已更新' : '任务已创建'), failure: '保存失败' },
  );
}
