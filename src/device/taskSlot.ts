import type { ServerRequest } from './accountTime';
import type { DownloadAttachment } from './context';

export interface SlotHolder {
  taskId: string;
  request: ServerRequest;
  controller: AbortController;
  /** Files that the task's browser downloads; absent for tasks whose result can't carry files. */
  downloads?: Promise<DownloadAttachment | undefined>[];
  /** Ends the wait for an executor that keeps running after a stop. */
  stopFallback?: NodeJS.Timeout;
}

/** The single slot for tasks that need exclusive use of the computer. Only its holder can free it. */
export function createTaskSlot(onChange: () => void) {
  let holder: SlotHolder | undefined;
  return {
    get holder() {
      return holder;
    },
    take(request: ServerRequest, downloads?: SlotHolder['downloads']): SlotHolder {
      if (holder) throw new Error('上一个任务仍在执行，请稍后再试');
      holder = { taskId: request.taskId, request, controller: new AbortController(), downloads };
      onChange();
      return holder;
    },
    release(ended: SlotHolder) {
      if (holder !== ended) return;
      clearTimeout(ended.stopFallback);
      holder = undefined;
      onChange();
    },
  };
}
export type TaskSlot = ReturnType<typeof createTaskSlot>;
