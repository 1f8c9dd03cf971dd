import { addDesktopNotice } from '../../../host/notices/store';

interface EndedTask {
  id: string;
  status: string;
  errorMessage?: string;
}

/** Adds the notice of a task that has just completed or failed. `work` names it in the title; `body` is that of a success. */
export function announceTaskEnd(appKey: string, { id, status, errorMessage }: EndedTask, work: string, body: string): void {
  const notice = { type: 'task', target: { section: 'apps', appKey, taskId: id } } as const;
  if (status === 'completed') addDesktopNotice({ ...notice, title: `${work}完成`, body });
  if (status === 'failed')
    addDesktopNotice({ ...notice, failed: true, title: `${work}失败`, body: errorMessage || '任务执行失败，可在结果页重试' });
}
