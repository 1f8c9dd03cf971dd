import type { ServerMessageOf } from '../../common/device/messages';
import type { ExecutionContext } from '../browser';
import { unlessStopped } from '../unlessStopped';
import { type AccountTime, messageOf, type ServerRequest } from './accountTime';
import type { BridgeContext, BrowserOutcome, DownloadAttachment } from './context';
import { delay } from './delay';
import { createStructuredTasks, readPayload } from './structuredTasks';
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
const makeRoomMs = 6500;
const lateDownloadsMs = 250;
const pageAnswerMs = 2000;
const stoppedPageAnswerMs = 300;

const stoppedOutcome: BrowserOutcome = { success: false, status: 'stopped', message: '执行已停止，当前页面已保留' };

/** Chooses who carries out a task, decides what may run side by side, and stops tasks. */
export function createTasks({ context, account, slot, upload, pushStatus }: TasksOptions) {
  const { log, browserView, browserSkillRunner, browserAgent, scrapeRunner } = context;
  const structured = createStructuredTasks(context, upload);
  /** Skill runs beside the slot, each in a window of its own. */
  const skillRuns = new Map<string, AbortController>();
  /** Browser tasks that wait until the running task has stopped. */
  const waiting = new Set<{ taskId: string; isStopped: boolean }>();

  const tellWindow = (event: Record<string, unknown>) => context.onBrowserExecutionProgress?.(event);
  const finishWindow = (taskId: string, outcome: BrowserOutcome) => context.finishBrowserExecution?.({ ...outcome, taskId });

  async function execute(message: Execute) {
    const { taskId, channel, task } = message;
    if (!taskId) return;
    const request = account.request(taskId);
    if (structured.has(channel)) return structured.run(message, request);
    if (typeof task !== 'string') return;
    log('info', `[bridge] 收到任务 ${taskId}，通道：${channel || '默认'}`);
    if (channel === 'browser-skill') return runSkill(task, request);
    if (slot.holder && channel === 'browser') {
      const refusal = await makeRoom(slot.holder, taskId);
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

  async function runExclusive(message: Execute, task: string, holder: SlotHolder) {
    const { taskId, channel, browserExecution } = message;
    const { request, controller, downloads = [] } = holder;
    const { signal } = controller;
    const isBrowser = channel === 'browser';
    let outcome: BrowserOutcome;
    let answer: () => void;
    try {
      browserView.resetAiFileChooserBlockedResult();
      await blockFileChoosers(true);
      if (isBrowser) await unlessStopped(signal, context.ensureBrowserVisible?.({ taskId, channel, task, browserExecution }));
      signal.throwIfAborted();
      const result = await runExecutor(message, task, signal, event => {
        request.progress(event);
        if (isBrowser) tellWindow({ ...(event as object), taskId });
      });
      outcome = context.browserExecutionOutcome(result, signal.aborted);
      await delay(lateDownloadsMs);
      const attachments: DownloadAttachment[] = [];
      // One by one: a page can start a download while another one is waited for.
      for (const download of downloads) {
        const attachment = await download;
        if (attachment) attachments.push(attachment);
      }
      if (downloads.length) signal.throwIfAborted(); // the stop took its files
      // The flag of a task that was given up belongs to the task after it.
      const wasBlocked = slot.holder === holder && browserView.consumeAiFileChooserBlockedResult();
      const data = wrapResult(result, attachments, wasBlocked);
      answer = () => request.result(data);
    } catch (error) {
      outcome = context.browserExecutionErrorOutcome(error, signal.aborted);
      answer = () => request.error(error);
    }
    try {
      if (slot.holder === holder) await blockFileChoosers(false, signal.aborted ? stoppedPageAnswerMs : pageAnswerMs);
      if (isBrowser) finishWindow(taskId, outcome);
    } finally {
      slot.release(holder);
      // Last, so that the server's next task finds the slot free.
      answer();
    }
  }

  async function runExecutor(
    { channel, conversationId }: Execute,
    task: string,
    signal: AbortSignal,
    onProgress: (event: unknown) => void,
  ): Promise<unknown> {
    const { userDataDir, confirmUrl = '' } = context;
    const deviceToken = context.store.getState().deviceToken ?? '';
    switch (channel) {
      case 'browser':
        return browserAgent.runTask(task, { deviceToken, signal, onProgress });
      case 'browser-probe-locator':
        return JSON.stringify(await browserSkillRunner.probeLocator(JSON.parse(task)));
      case 'browser-pick-element':
        return JSON.stringify(await context.browserElementPicker.openPicker(readPayload(task)));
      default:
        return context.zaruRunner.runZaruTask(task, { deviceToken, userDataDir, confirmUrl, conversationId, signal, onProgress });
    }
  }

  /** The block holds from the call on; a page that hangs must not hold up the task. */
  async function blockFileChoosers(blocked: boolean, limitMs = pageAnswerMs) {
    try {
      await Promise.race([browserView.setAiFileChooserBlocked(blocked), delay(limitMs)]);
    } catch (error) {
      log('warn', `[bridge] 切换文件选择拦截失败：${messageOf(error)}`);
    }
  }

  async function runSkill(task: string, request: ServerRequest) {
    const { taskId } = request;
    if (skillRuns.has(taskId)) return request.error('该自动化任务已经在执行');
    const controller = new AbortController();
    const { signal } = controller;
    skillRuns.set(taskId, controller);
    pushStatus();
    let outcome: BrowserOutcome;
    try {
      const view = await unlessStopped(signal, context.ensureBrowserVisible?.({ taskId, channel: 'browser-skill', task }));
      signal.throwIfAborted();
      const { __only: only, ...spec } = readPayload(task);
      const result = await browserSkillRunner.run(spec, {
        taskId,
        browserViewFacade: (view as Partial<ExecutionContext> | undefined)?.browserViewFacade,
        only: only || null,
        signal,
        onProgress(event) {
          request.progress(event);
          tellWindow({ ...event, taskId });
        },
      });
      outcome = context.browserExecutionOutcome(result, signal.aborted);
      request.result(textOf(result));
    } catch (error) {
      outcome = context.browserExecutionErrorOutcome(error, signal.aborted);
      request.error(error);
    }
    skillRuns.delete(taskId);
    pushStatus();
    finishWindow(taskId, outcome);
  }

  /** Stops the running task for a new browser task. Gives the sentence that refuses the new one, if it can't go on. */
  async function makeRoom(running: SlotHolder, taskId: string): Promise<string | undefined> {
    stopHolder(running);
    const turn = { taskId, isStopped: false };
    waiting.add(turn);
    const deadline = Date.now() + makeRoomMs;
    try {
      while (!turn.isStopped) {
        if (!slot.holder && !browserSkillRunner.isBusy(running.taskId) && !browserAgent.isBusy()) return undefined;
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
    const skillRun = skillRuns.get(taskId);
    if (skillRun) {
      tellWindow({ stage: 'stopping', taskId });
      skillRun.abort(new Error('任务已停止'));
      attempt(() => browserSkillRunner.stop(taskId));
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
    tellWindow({ stage: 'stopping', taskId });
    holder.controller.abort(new Error('任务已停止'));
    attempt(() => browserSkillRunner.stop(taskId));
    attempt(() => browserAgent.stopTask());
    attempt(() => scrapeRunner.stopAll());
    attempt(() => browserView.lockFitWidth(0));
    clearTimeout(holder.stopFallback);
    holder.stopFallback = setTimeout(() => {
      if (slot.holder !== holder) return;
      log('warn', `[bridge] 任务 ${taskId} 停止后没有结束，已放弃等待`);
      void blockFileChoosers(false);
      holder.request.error('任务已停止');
      finishWindow(taskId, stoppedOutcome);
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

  /** As a `stop` message; without an id also every skill run. */
  function stopCurrentTask(taskId?: string): boolean {
    if (taskId) return stop(taskId);
    const ids = [...skillRuns.keys()];
    const stopped = stop();
    for (const id of ids) stop(id);
    return stopped || ids.length > 0;
  }

  return {
    execute,
    stop,
    stopCurrentTask,
    /** Ends everything that the server began here. */
    stopAll() {
      stopCurrentTask();
      attempt(structured.stop);
    },
    isRunning: () => Boolean(slot.holder) || skillRuns.size > 0,
  };
}

const textOf = (result: unknown) => (typeof result === 'string' ? result : JSON.stringify(result ?? null));

/** The result as it is, or with what the task's browser met on the way. */
function wrapResult(result: unknown, attachments: unknown[], wasBlocked: boolean): string {
  const text = textOf(result);
  if (!attachments.length && !wasBlocked) return text;
  return JSON.stringify({
    text,
    ...(attachments.length && { attachments }),
    ...(wasBlocked && {
      fileChooserBlocked: true,
      nextAction: '系统文件选择窗口已拦截；请改用 upload_file_to_page，并传入当前会话附件的 fileUrl。',
    }),
  });
}
