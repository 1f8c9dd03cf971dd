import type { ServerMessageOf } from '../../common/device/messages';
import { unlessStopped } from '../unlessStopped';
import { messageOf } from './accountTime';
import type { BridgeContext, BrowserOutcome, DownloadAttachment } from './context';
import { delay } from './delay';
import { readPayload } from './structuredTasks';
import { createTaskWindow, wrapResult } from './taskResult';
import type { SlotHolder, TaskSlot } from './taskSlot';

type Execute = ServerMessageOf<'execute'>;

const lateDownloadsMs = 250;
const pageAnswerMs = 2000;
const stoppedPageAnswerMs = 300;

/** Runs the task that holds the slot, sends its result, and frees the slot. */
export function createExclusiveTasks(context: BridgeContext, slot: TaskSlot) {
  const { log, browserView, browserSkillRunner, browserAgent } = context;
  const window = createTaskWindow(context);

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
        if (isBrowser) window.progress({ ...(event as object), taskId });
      });
      outcome = context.browserExecutionOutcome(result, signal.aborted);
      await delay(lateDownloadsMs);
      const attachments: DownloadAttachment[] = [];
      // Sequential, because a page can add a download while an earlier one is awaited.
      for (const download of downloads) {
        const attachment = await download;
        if (attachment) attachments.push(attachment);
      }
      if (downloads.length) signal.throwIfAborted(); // a stop has cancelled the downloads
      // An abandoned task must not consume the flag, which now belongs to the next task.
      const wasBlocked = slot.holder === holder && browserView.consumeAiFileChooserBlockedResult();
      const data = wrapResult(result, attachments, wasBlocked);
      answer = () => request.result(data);
    } catch (error) {
      outcome = context.browserExecutionErrorOutcome(error, signal.aborted);
      answer = () => request.error(error);
    }
    try {
      if (slot.holder === holder) await blockFileChoosers(false, signal.aborted ? stoppedPageAnswerMs : pageAnswerMs);
      if (isBrowser) window.finish(taskId, outcome);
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
    const { userDataDir, confirmUrl = '', userWait } = context;
    const deviceToken = context.store.getState().deviceToken ?? '';
    switch (channel) {
      case 'browser':
        return browserAgent.runTask(task, { deviceToken, signal, onProgress });
      case 'browser-probe-locator':
        return JSON.stringify(await browserSkillRunner.probeLocator(JSON.parse(task)));
      case 'browser-pick-element':
        return JSON.stringify(await context.browserElementPicker.openPicker(readPayload(task)));
      default:
        return context.zaruRunner.runZaruTask(task, { deviceToken, userDataDir, confirmUrl, userWait, conversationId, signal, onProgress });
    }
  }

  /** Blocking takes effect as soon as it is requested; the wait is limited so that a hung page can't delay the task. */
  async function blockFileChoosers(blocked: boolean, limitMs = pageAnswerMs) {
    try {
      await Promise.race([browserView.setAiFileChooserBlocked(blocked), delay(limitMs)]);
    } catch (error) {
      log('warn', `[bridge] 切换文件选择拦截失败：${messageOf(error)}`);
    }
  }

  return { runExclusive, blockFileChoosers };
}
