import { operation } from '../contract';

export type ScheduleType = 'once' | 'daily' | 'weekly' | 'monthly';

/** When a task fires. Times of day are Beijing time. */
export interface Schedule {
  scheduleType: ScheduleType;
  /** For `once`: an ISO date and time. */
  runAt?: string;
  /** For the repeating types: hours and minutes, such as 09:00. */
  timeOfDay?: string;
  /** 0 is Sunday. */
  weekday?: number;
  /** 1 to 31; a shorter month uses its last day. */
  dayOfMonth?: number;
}

export interface ScheduledTaskFields extends Schedule {
  title: string;
  description?: string;
  /** The message sent to the assistant when the task fires. */
  prompt: string;
}

export interface ScheduledTask extends ScheduledTaskFields {
  id: string;
  /** The chat session in which it runs. */
  sessionId?: string;
  status: 'active' | 'paused' | 'completed';
  nextRunAt?: string;
  lastRunStatus?: ScheduledRun['status'];
}

export interface ScheduledRun {
  id: string;
  taskId?: string;
  /** Absent when the task was deleted. */
  taskTitle?: string;
  status: 'running' | 'success' | 'failed' | 'skipped';
  /** `manual` for a run that the user started; any other value means a scheduled run. */
  triggerType?: string;
  /** The result, unless it has to be fetched with `getRunContent`. */
  summary?: string;
  sessionId?: string;
  createdAt: string;
  /** Empty while it runs. */
  finishedAt: string;
}

interface RunPage {
  runs: ScheduledRun[];
  total: number;
}

const paged = (page: number, pageSize: number) => ({ query: { page, pageSize } });

/** Tasks that the assistant runs on a schedule. */
export const scheduledTasksTable = {
  list: operation('GET /api/enterprise/scheduled-tasks', paged).returns<{ tasks: ScheduledTask[]; total: number }>(),
  listAllRuns: operation('GET /api/enterprise/scheduled-tasks/runs/all', paged).returns<RunPage>(),
  /** The runs since an ISO time, oldest first. */
  listRunsSince: operation('GET /api/enterprise/scheduled-tasks/runs/since', (since: string) => ({ query: { since } })).returns<{
    runs: ScheduledRun[];
  }>(),
  getRunContent: operation('GET /api/enterprise/scheduled-tasks/runs/:id/content').takes<undefined>().returns<{ content: string }>(),
  /** The runs of one task. */
  get: operation('GET /api/enterprise/scheduled-tasks/:id', (id: string, page: number, pageSize: number) => ({
    path: { id },
    ...paged(page, pageSize),
  })).returns<RunPage>(),
  create: operation('POST /api/enterprise/scheduled-tasks')
    .takes<ScheduledTaskFields & { sessionId?: string }>()
    .keyed()
    .returns<{ task: ScheduledTask }>(),
  update: operation('PATCH /api/enterprise/scheduled-tasks/:id')
    .takes<ScheduledTaskFields | { status: 'active' | 'paused' }>()
    .returns<{ task: ScheduledTask }>(),
  runNow: operation('POST /api/enterprise/scheduled-tasks/:id/run').takes<undefined>().keyed().returns<{ run: ScheduledRun }>(),
  /** Deletes the task together with its runs. */
  remove: operation('DELETE /api/enterprise/scheduled-tasks/:id').takes<undefined>().returns<object>(),
};
