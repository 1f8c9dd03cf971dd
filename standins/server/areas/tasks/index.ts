/*
 * Serves scheduled tasks over the API: members create, edit, pause, run and delete prompts, and
 * read the runs that come from them. The two lists, `tasks` and `runs`, are shared by reference
 * with the runner, which adds runs and advances tasks on its own clock, so handlers change them in
 * place and then save. Requests for existing rows pass through `mine` or `findOwn`, which limit
 * them to the caller. Rows are stripped of their owner ids before they are returned.
 */
import { randomUUID } from 'node:crypto';
import { type ScheduledRun, type ScheduledTask, type ScheduledTaskFields, scheduledTasksTable } from '../../../../common/api/tasks';
import { company } from '../../company';
import { type Area, type Call, Refusal } from '../../kit';
import { pageOf } from '../../paging';
import { type Owned, type StoredRun, type StoredTask, taskRunner } from './runner';
import { nextRunAt, readSchedule } from './schedule';
import { seedRuns, seedTasks } from './seed';

type TaskCall = Pick<Call, 'token' | 'params' | 'query'>;

/**
 * Drops `content` as well as the owner ids, so a page of runs stays small; `getRunContent` returns
 * the long text.
 */
const shownRun = ({ userId: _user, teamId: _team, content: _content, ...run }: StoredRun): ScheduledRun => run;

/**
 * Picks known fields one by one, so an id or owner in the request body can't reach the stored
 * task. `readSchedule` returns the unused schedule fields as explicit `undefined`, which lets
 * `Object.assign` in `update` clear them: changing weekly to daily removes the old `weekday`.
 */
function readFields(fields: ScheduledTaskFields): ScheduledTaskFields {
  const [title, prompt] = [fields.title?.trim(), fields.prompt?.trim()];
  if (!title || !prompt) throw new Refusal(400, title ? '请填写任务提示词' : '请填写任务标题', 'INVALID');
  return { title, prompt, description: fields.description?.trim(), ...readSchedule(fields) };
}

/** Prompts that are sent to the assistant on a schedule. Each member sees only their own tasks. */
export const scheduledTasks: Area = kit => {
  const people = company(kit);
  const tasks = kit.records.list<StoredTask>('scheduledTasks', seedTasks);
  const runs = kit.records.list<StoredRun>('scheduledRuns', seedRuns);
  const runner = taskRunner(kit, tasks, runs);

  function mine<Row extends Owned>(call: TaskCall, rows: Row[]): Row[] {
    const { user, team } = people.caller(call);
    return rows.filter(row => row.userId === user.id && row.teamId === team.id);
  }
  // A row of another member gives the same 404 as a missing one, so the reply doesn't reveal that
  // the id exists.
  function findOwn<Row extends Owned & { id: string }>(call: TaskCall, rows: Row[]): Row {
    const row = mine(call, rows).find(({ id }) => id === call.params.id);
    if (!row) throw new Refusal(404, '定时任务或执行记录不存在', 'NOT_FOUND');
    return row;
  }
  // The first match is the latest run because `runs` is kept newest first; a task without runs
  // gets `undefined`.
  const shownTask = ({ userId: _user, teamId: _team, ...task }: StoredTask): ScheduledTask => ({
    ...task,
    lastRunStatus: runs.find(run => run.taskId === task.id)?.status,
  });
  function runPage(call: TaskCall, taskId?: string) {
    const { items, total } = pageOf(
      mine(call, runs).filter(run => !taskId || run.taskId === taskId),
      call,
    );
    return { runs: items.map(shownRun), total };
  }
  function saved(task: StoredTask) {
    // Counts from now, so times that passed during a pause are not made up. A task that isn't
    // active loses its next time.
    task.nextRunAt = task.status === 'active' ? nextRunAt(task, Date.now()) : undefined;
    kit.records.save();
    return { task: shownTask(task) };
  }

  kit.serve(scheduledTasksTable, {
    list(call) {
      const { items, total } = pageOf(mine(call, tasks), call);
      return { tasks: items.map(shownTask), total };
    },
    listAllRuns: call => runPage(call),
    get: call => runPage(call, findOwn(call, tasks).id),
    listRunsSince(call) {
      // An absent or unreadable time becomes 0, which selects all of the caller's runs.
      const since = Date.parse(call.filters.since ?? '') || 0;
      return {
        runs: mine(call, runs)
          .filter(run => Date.parse(run.createdAt) > since)
          .reverse()
          .map(shownRun),
      };
    },
    getRunContent(call) {
      const { content, summary = '' } = findOwn(call, runs);
      return { content: content ?? summary };
    },
    create(call) {
      const { user, team } = people.caller(call);
      const task: StoredTask = {
        id: randomUUID(),
        userId: user.id,
        teamId: team.id,
        status: 'active',
        sessionId: call.body.sessionId,
        ...readFields(call.body),
      };
      tasks.unshift(task);
      return saved(task);
    },
    update(call) {
      const task = findOwn(call, tasks);
      // A body without `status` is an edit. Editing a completed task activates it again; otherwise
      // the last argument is `false`, which `Object.assign` ignores. `readFields` throws before
      // anything is assigned.
      if (!('status' in call.body))
        return saved(Object.assign(task, readFields(call.body), task.status === 'completed' && { status: 'active' }));
      const status = call.body.status === 'paused' ? 'paused' : 'active';
      // Stops a one-time task from becoming active after its moment, when it could not fire.
      if (status === 'active' && !nextRunAt(task, Date.now())) throw new Refusal(409, '执行时间已过，请先编辑任务', 'PAST');
      return saved(Object.assign(task, { status }));
    },
    runNow(call) {
      const task = findOwn(call, tasks);
      if (runner.isRunning(task)) throw new Refusal(409, '任务正在执行，请稍后再试', 'RUNNING');
      return { run: shownRun(runner.start(task, 'manual')) };
    },
    remove(call) {
      const task = findOwn(call, tasks);
      tasks.splice(tasks.indexOf(task), 1);
      // Refills the same array, since the runner holds a reference to it; a new array would leave
      // the two out of step.
      runs.splice(0, runs.length, ...runs.filter(run => run.taskId !== task.id));
      kit.records.save();
      return {};
    },
  });
};
