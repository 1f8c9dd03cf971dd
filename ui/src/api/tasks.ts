import { scheduledTasksTable } from '../../../common/api/tasks';
import type { Qiwu } from '../../../common/bridge';
import { createClient } from './client';
import { type PlainRequestOptions, plainRequest, plainTransport } from './plainRequest';

export * from '../../../common/api/tasks';

/** A request to the scheduled-task service. Refusals are also written to the application's log. */
function scheduledTaskRequest(path: string, options: PlainRequestOptions): Promise<unknown> {
  const headers = { 'Content-Type': 'application/json', ...options.headers };
  return plainRequest(path, { ...options, headers }, ({ status, answer }) => {
    try {
      const { qiwu } = window as Window & { qiwu?: Pick<Qiwu, 'log'> };
      qiwu?.log(`[scheduled-task-api ${status}] ${options.method} ${path} -> ${JSON.stringify(answer).slice(0, 500)}`);
    } catch {
      // the caller still gets the error
    }
    return undefined;
  });
}

export const scheduledTaskApi = createClient(scheduledTasksTable, plainTransport(scheduledTaskRequest));
