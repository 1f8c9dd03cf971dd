import { randomUUID } from 'node:crypto';
import { type ScheduledRun, scheduledTasksTable } from '../../../../common/api/tasks';
import { company } from '../../company';
import { type Area, html } from '../../kit';

type StoredRun = ScheduledRun & { userId: string };

/** Runs of scheduled tasks; the operator ends one at once. */
export const scheduledTasks: Area = kit => {
  const people = company(kit);
  const runs = kit.records.list<StoredRun>('scheduledRuns');

  kit.serve(scheduledTasksTable, {
    listRunsSince(call) {
      const { user } = people.caller(call);
      const since = Date.parse(call.filters.since ?? '') || 0;
      const mine = runs.filter(run => run.userId === user.id && Date.parse(run.createdAt) > since);
      return { runs: mine.map(({ userId: _owner, ...run }) => run) };
    },
  });

  kit.operator.section('定时任务', () => {
    const options = people.accounts.map(({ id, displayName }) => html`<option value="${id}">${displayName}</option>`);
    return html`<form method="post" action="/operator/scheduled-runs"><select name="userId">${options}</select>
<input name="taskTitle" placeholder="任务名称" required><select name="status"><option value="success">成功</option>
<option value="failed">失败</option><option value="skipped">跳过</option></select><button>结束一次执行</button></form>`;
  });
  kit.operator.action('scheduled-runs', ({ userId, taskTitle, status }) => {
    const now = new Date().toISOString();
    runs.push({ id: randomUUID(), userId, taskTitle, status: status as ScheduledRun['status'], createdAt: now, finishedAt: now });
    kit.records.save();
    return '已记录这次执行，桌面端会在一分钟内提醒';
  });
};
