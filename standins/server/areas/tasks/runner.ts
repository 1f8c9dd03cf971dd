/*
 * Turns tasks into runs and records how each ends. A timer or a request calls `start`, which
 * stores a run as `running` and returns it at once; `carryOut` then waits for the assistant, and
 * `end` writes the result into that same object. Whether a task is busy is read from the stored
 * runs, so leftovers of an earlier process must be closed before the timer starts.
 */
import { randomUUID } from 'node:crypto';
import type { ScheduledRun, ScheduledTask } from '../../../../common/api/tasks';
import { type Caller, company } from '../../company';
import type { ServerKit } from '../../kit';
import { askAssistant } from '../chat/askAssistant';
import { nextRunAt } from './schedule';

export interface Owned {
  userId: string;
  teamId: string;
}
export type StoredTask = ScheduledTask & Owned;
export type StoredRun = ScheduledRun & Owned & { content?: string };

/** Longer results are left out of run lists; clients fetch them with `getRunContent`. */
const maxSummaryLength = 2000;

/** Starts tasks when they are due or on request. Runs are stored newest first. */
export function taskRunner(kit: ServerKit, tasks: StoredTask[], runs: StoredRun[]) {
  function end(run: StoredRun, status: ScheduledRun['status'], content: string) {
    // Just one of the two fields is set: 2000 characters still go to `summary`, 2001 go to
    // `content`.
    Object.assign(
      run,
      { status, finishedAt: new Date().toISOString() },
      content.length > maxSummaryLength ? { content } : { summary: content },
    );
    kit.records.save();
  }

  function ownerOf({ userId, teamId }: Owned): Caller {
    const people = company(kit);
    const member = people.membershipsOf(userId).find(({ enterpriseId }) => enterpriseId === teamId);
    if (!member) throw new Error('任务的创建人已不在团队中。');
    return { user: people.accountOf(userId)!, team: people.teamOf(teamId)!, member, isManager: member.role !== 'member' };
  }

  // `ownerOf` is called inside the `try`, so a creator who has left the team gives a failed run
  // instead of an unhandled rejection. The session id is kept on the task and passed along at its
  // next run.
  async function carryOut(task: StoredTask, run: StoredRun) {
    try {
      const { sessionId, ended } = askAssistant(kit, ownerOf(task), { sessionId: task.sessionId, title: task.title, text: task.prompt });
      task.sessionId = sessionId;
      run.sessionId = sessionId;
      const { status, content, errorMessage } = await ended;
      if (status === 'completed') end(run, 'success', content);
      else end(run, 'failed', errorMessage || '助手的回复没有完成。');
    } catch (error) {
      end(run, 'failed', error instanceof Error ? error.message : '执行失败');
    }
  }

  const isRunning = (task: StoredTask) => runs.some(run => run.taskId === task.id && run.status === 'running');

  function start(task: StoredTask, triggerType: 'manual' | 'schedule'): StoredRun {
    // Must be read before the new run is added, because that run is itself `running` and would
    // count as an overlap.
    const overlaps = isRunning(task);
    const { id: taskId, title: taskTitle, userId, teamId } = task;
    const run: StoredRun = {
      id: randomUUID(),
      taskId,
      taskTitle,
      userId,
      teamId,
      triggerType,
      status: 'running',
      createdAt: new Date().toISOString(),
      finishedAt: '',
    };
    runs.unshift(run);
    kit.records.save();
    if (overlaps) end(run, 'skipped', '上一次执行还没有结束，本次已跳过。');
    else void carryOut(task, run);
    return run;
  }

  function fireDueTasks() {
    const now = Date.now();
    for (const task of tasks) {
      // A missing time parses to `NaN`, and no comparison with it holds, so the negated test skips
      // such tasks.
      if (task.status !== 'active' || !(Date.parse(task.nextRunAt ?? '') <= now)) continue;
      // Moved forward before the start, or the next tick, 500 ms later, would fire the task again.
      // Counting from now means a daily task that missed three days runs once, not three times.
      task.nextRunAt = nextRunAt(task, now);
      if (!task.nextRunAt) task.status = 'completed';
      start(task, 'schedule');
    }
  }

  // Nothing is carrying these runs out any more. Left as `running`, they would block `runNow` and
  // cause each later scheduled run to be skipped.
  for (const run of runs) if (run.status === 'running') end(run, 'failed', '服务重启，本次执行已中断。');
  const clock = setInterval(fireDueTasks, 500);
  kit.onClose(() => clearInterval(clock));
  return { start, isRunning };
}
