import { useCallback, useEffect, useState } from 'react';
import { type CollaborationTask, collaborationApi } from '../../api';
import { useLatest } from '../../kit';

/** A link into the application, as the host hands it over. */
export interface TaskRequest {
  requestedTaskId?: string;
  /** Raised for every new link, also for one to the same task. */
  taskRequestVersion?: number;
  onTaskAccessDenied?(): void;
}

const taskIdInAddress = () => new URLSearchParams(location.search).get('taskId')?.trim() ?? '';

/** The task shown in the detail, on top of those that closing it returns to. */
export function useTaskDetail({ requestedTaskId, taskRequestVersion = 0, onTaskAccessDenied }: TaskRequest) {
  const [stack, setStack] = useState<CollaborationTask[]>([]);
  const task = stack.at(-1);
  const open = useCallback((next: CollaborationTask) => setStack([next]), []);
  const deny = useLatest(onTaskAccessDenied);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version asks for the same task again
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
