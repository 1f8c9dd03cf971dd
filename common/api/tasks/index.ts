import { operation } from '../contract';

export interface ScheduledRun {
  id: string;
  taskTitle: string;
  status: 'running' | 'success' | 'failed' | 'skipped';
  createdAt: string;
  /** Empty while it runs. */
  finishedAt: string;
}

/** Tasks that the assistant carries out by the clock. */
export const scheduledTasksTable = {
  /** The runs since an ISO time, oldest first. */
  listRunsSince: operation('GET /api/enterprise/scheduled-tasks/runs/since', (since: string) => ({ query: { since } })).returns<{
    runs: ScheduledRun[];
  }>(),
};
