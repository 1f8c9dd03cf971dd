import type { ServerMessageOf } from '../../common/device/messages';
import { type AccountTime, messageOf } from './accountTime';
import type { BridgeContext, BrowserOutcome } from './context';
import { delay } from './delay';
import { createExclusiveTasks } from './exclusiveTasks';
import { createSkillRuns } from './skillRuns';
import { createStructuredTasks } from './structuredTasks';
import { createTaskWindow } from './taskResult';
import type { SlotHolder, TaskSlot } from './taskSlot';
import type { Upload } from './upload';

type Execute = ServerMessageOf<'execute'>;

interface TasksOptions {
  context: BridgeContext;
  account: Pick<AccountTime, 'request'>;
  slot: TaskSlot;
  upload: Upload;
  pushStatus(): void;
}

const stopGraceMs = 5000;
const stopForNewTaskMs = 6500;

const stoppedOutcome: BrowserOutcome = { success: false, status: 'stopped', message: '执行已停止，当前页面已保留' };

/** Chooses each task's executor, decides which tasks may run concurrently, and stops tasks. */
export function createTasks({ context, account, slot, upload, pushStatus }: TasksOptions) {
  const { log, browserView, browserSkillRunner, browserAgent, scrapeRunner } = context;
  const structured = createStructuredTasks(context, upload);
  const window = createTaskWindow(context);
  const { runExclusive, blockFileChoosers } = createExclusiveTasks(context, slot);
  const skillRuns = createSkillRuns(context, pushStatus);
  /** The ids of all tasks, also of those that have ended. */
  const known = new Set<string>();
  /** Browser tasks that wait until the running task has stopped. */
  const waiting = new Set<{ taskId: string; isStopped: boolean }>();

  async function execute(message: Execute) {
    const { taskId, channel, task } = message;
    if (!taskId) return;
    known.add(taskId);
    const request = account.request(taskId);
    if (structured.has(channel)) return structured.run(message, request);
    if (typeof task !== 'string') return;
    log('info', `[bridge] 收到任务 ${taskId}，通道：${channel || '默认'}`);
    if (channel === 'browser-skill') return skillRuns.run(task, request);
    if (slot.holder && channel === 'browser') {
      const refusal = await stopForNewTask(slot.holder, taskId);
      if (refusal) return request.error(refusal);
    }
    let holder: SlotHolder;
    try {
      holder = slot.take(request, []);
    } catch (error) {
      return request.error(error);
    }
    await runExclusive(message, task, holder);
  }

  /** Stops the running task to make way for a new browser task. Returns an error message if the new one can't start. */
  async function stopForNewTask(running: SlotHolder, taskId: string): Promise<string | undefined> {
    stopHolder(running);
    const turn = { taskId, isStopped: false };
    waiting.add(turn);
    const deadline = Date.now() + stopForNewTaskMs;
    try {
      while (!turn.isStopped) {
        if (!slot.holder && !browserAgent.isBusy()) return undefined;
        if (Date.now() >= deadline) return '上一个浏览器任务仍在停止中，请稍后重试';
        await delay(50);
      }
      return '任务已停止';
    } finally {
      waiting.delete(turn);
    }
  }

  /** Stops the named task, or the one that holds the slot. */
  function stop(taskId = ''): boolean {
    if (skillRuns.abort(taskId)) {
      // The runner takes an id that it doesn't know for the run in the user's own browser.
      if (skillRuns.hasBegun(taskId)) attempt(() => browserSkillRunner.stop(taskId));
      return true;
    }
    const turns = [...waiting].filter(turn => !taskId || turn.taskId === taskId);
    for (const turn of turns) turn.isStopped = true;
    const { holder } = slot;
    const isHolder = holder && (!taskId || taskId === holder.taskId);
    if (isHolder) stopHolder(holder);
    return isHolder || turns.length > 0;
  }

  function stopHolder(holder: SlotHolder) {
    const { taskId } = holder;
    window.progress({ stage: 'stopping', taskId });
    holder.controller.abort(new Error('任务已停止'));
    attempt(() => browserAgent.stopTask());
    attempt(() => scrapeRunner.stopAll());
    attempt(() => browserView.lockFitWidth(0));
    clearTimeout(holder.stopFallback);
    holder.stopFallback = setTimeout(() => {
      if (slot.holder !== holder) return;
      log('warn', `[bridge] 任务 ${taskId} 停止后没有结束，已放弃等待`);
      void blockFileChoosers(false);
      holder.request.error('任务已停止');
      window.finish(taskId, stoppedOutcome);
      slot.release(holder);
    }, stopGraceMs);
    holder.stopFallback.unref();
  }

  function attempt(action: () => unknown) {
    const failed = (error: unknown) => log('warn', `[bridge] 停止执行器失败：${messageOf(error)}`);
    try {
      void Promise.resolve(action()).catch(failed);
    } catch (error) {
      failed(error);
    }
  }

  /** Like a `stop` message; without an id it also stops every skill run. */
  function stopCurrentTask(taskId?: string): boolean {
    if (taskId) return stop(taskId);
    const ids = skillRuns.ids();
    const stopped = stop();
    for (const id of ids) stop(id);
    return stopped || ids.length > 0;
  }

  return {
    execute,
    stop,
    stopCurrentTask,
    /** Whether an id is that of a task of the server, which may have ended. */
    isKnown: (taskId: string) => known.has(taskId),
    /** Stops everything that the server started here. */
    stopAll() {
      stopCurrentTask();
      attempt(structured.stop);
    },
    isRunning: () => Boolean(slot.holder) || skillRuns.ids().length > 0,
  };
}
