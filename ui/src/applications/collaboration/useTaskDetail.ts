import { useCallback, useEffect, useState } from 'react';
import { type CollaborationTask, collaborationApi } from '../../api';
import { useLatest } from '../../kit';

/** A link into the application, as passed by the host. */
export interface TaskRequest {
  requestedTaskId?: string;
  /** Incremented for every new link, even one to the same task. */
  taskRequestVersion?: number;
  onTaskAccessDenied?(): void;
}

const taskIdInAddress = () => new URLSearchParams(location.search).get('taskId')?.trim() ?? '';

/** The stack of tasks opened in the detail view; closing the top one returns to the previous one. */
export function useTaskDetail({ requestedTaskId, taskRequestVersion = 0, onTaskAccessDenied }: TaskRequest) {
  const [stack, setStack] = useState<CollaborationTask[]>([]);
  const task = stack.at(-1);
  const open = useCallback((next: CollaborationTask) => setStack([next]), []);
  const deny = useLatest(onTaskAccessDenied);

  // A new version reopens the same task.
  useEffect(() => {
    const id = requestedTaskId?.trim() || taskIdInAddress();
    if (!id) return;
    let wanted = true;
    collaborationApi.get(id).then(
      answer => wanted && open(answer.task),
      () => wanted && deny.current?.(),
    );
    return () => {
      wanted = false;
    };
  }, [requestedTaskId, taskRequestVersion, open, deny]);

  return {
    task,
    open,
    push: (next: CollaborationTask) => next.id !== task?.id && setStack([...stack, next]),
    back() {
      if (stack.length === 1 && taskIdInAddress() === task?.id) {
        const address = new URL(location.href);
        address.searchParams.delete('taskId');
        history.replaceState(history.state, '', address);
      }
      setStack(stack.slice(0, -1));
    },
    closeIfShowing: (id: string) => setStack(now => (now.at(-1)?.id === id ? [] : now)),
    change: (id: string, changes: Partial<CollaborationTask>) =>
      setStack(now => now.map(other => (other.id === id ? { ...other, ...changes } : other))),
  };
}
