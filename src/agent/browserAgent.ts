import { setTimeout as sleep } from 'node:timers/promises';
import type { WebContents } from 'electron';
import type { AgentProgressEvent, WebAgentOutcome, WebAgentRun } from '../../common/webAgent';
import { callInAllFrames, callInPage, DocumentGoneError } from '../callInPage';
import { pageCall } from '../pageScript';
import { unlessStopped } from '../unlessStopped';
import { withTimeout } from '../withTimeout';
import type { AgentRoutes } from './routes';

interface BrowserAgentTaskOptions {
  deviceToken?: string;
  signal?: AbortSignal;
  onProgress?(event: AgentProgressEvent): void;
  broadcastProgressToMainWindow?: boolean;
  maxActions?: number;
}

interface BrowserAgentDeps {
  /** The browser whose active page the agent works on. */
  browser: { getActiveWebContents(): WebContents | null | undefined };
  routes: AgentRoutes;
  llmProxyBaseUrl(): string;
  getDeviceToken(): string;
  /** Shows progress in the main window. */
  broadcast(event: AgentProgressEvent): void;
  log(message: string): void;
  /** Only tests give this. */
  answerLimitMs?: number;
}

/** So that the server's limit for idle tasks doesn't end one at work. */
const heartbeatMs = 25_000;
const openLimitMs = 10_000;

/** What the running task of one driver is doing. */
interface Task {
  token: symbol;
  goal: string;
  deviceToken: string;
  maxActions: number;
  heartbeat?: NodeJS.Timeout;
  controller: AbortController;
  tell(event: AgentProgressEvent): void;
  broadcasts: boolean;
  /** The page that the agent works on; none while it changes to another tab. */
  page?: WebContents;
  /** Where a change of tabs sends the task. */
  next?: WebContents;
  /** Settles once it is clear whether the agent leaves its page for that tab. */
  decision?: Promise<void>;
  /** Until when the next page must show something. */
  openBy: number;
}

const unusable = /^(about:|chrome:|devtools:|data:|file:)/i;
const goOn = '页面刚刚打开或切换到了新的标签页。请从当前页面继续完成原任务，不要重复已经完成的操作。';
const isUsable = (page: WebContents) => page.getURL() !== '' && !unusable.test(page.getURL());

/** Carries out web tasks in natural language with the agent inside the browser's active page, one at a time. */
export function createBrowserAgent({
  browser,
  routes,
  llmProxyBaseUrl,
  getDeviceToken,
  broadcast,
  log,
  answerLimitMs = 60_000,
}: BrowserAgentDeps) {
  let current: Task | undefined;

  async function runTask(text: string, options: BrowserAgentTaskOptions = {}): Promise<string> {
    const goal = String(text ?? '').trim();
    if (!goal) throw new Error('任务内容为空');
    if (current) throw new Error('浏览器已有 AI 任务在执行，请稍候');
    const deviceToken = options.deviceToken || getDeviceToken();
    if (!deviceToken) throw new Error('设备未绑定，无法调用模型（请先在设置里绑定设备）');
    const first = browser.getActiveWebContents();
    if (!first || first.isDestroyed()) throw new Error('没有可操作的浏览器标签页，请先在浏览器里打开一个网页');
    if (!isUsable(first)) throw new Error('当前标签页是空白/内部页面，请先打开一个普通网页');

    const task = createTask(goal, deviceToken, options, log);
    current = task;
    const { signal } = task.controller;
    const abort = () => task.controller.abort();
    if (options.signal?.aborted) abort();
    options.signal?.addEventListener('abort', abort);
    signal.addEventListener('abort', () => void endAgent(task.page, true));
    try {
      return await followThroughPages(task, first);
    } catch (error) {
      throw signal.aborted ? new Error('任务已停止') : error;
    } finally {
      clearInterval(task.heartbeat);
      options.signal?.removeEventListener('abort', abort);
      routes.unregisterToken(task.token);
      if (current === task) current = undefined;
    }
  }

  /** Starts the agent anew in each document and each tab that the task comes to, until one has the outcome. */
  async function followThroughPages(task: Task, first: WebContents): Promise<string> {
    const { signal } = task.controller;
    let page = first;
    for (let migrationCount = 0; ; migrationCount++) {
      if (migrationCount > 0) await untilUsable(page, task);
      signal.throwIfAborted();
      routeTo(task, page);
      task.tell({ stage: 'inject', tabUrl: page.getURL(), migrationCount });
      const outcome = await unlessStopped(signal, workInDocument(task, page, migrationCount).catch(whenDocumentGoes));
      await task.decision;
      signal.throwIfAborted();
      const { next } = task;
      task.next = undefined;
      if (next || !outcome) {
        if (!next) task.openBy = Date.now() + openLimitMs;
        page = next ?? page;
        continue;
      }
      if (outcome.status === 'stopped') throw new Error('任务已停止');
      if (outcome.status === 'failed') throw new Error(outcome.text || '浏览器 AI 任务未完成');
      return outcome.text;
    }
  }

  /** From now on this page, and no other, may call the model and report progress for the task. */
  function routeTo(task: Task, page: WebContents) {
    task.page = page;
    routes.unregisterToken(task.token);
    routes.register(page.id, {
      token: task.token,
      deviceToken: task.deviceToken,
      onProgress(event) {
        task.tell(event);
        if (task.broadcasts) broadcast(event);
      },
      async goesOn() {
        await task.decision;
        return task.page === page;
      },
    });
  }

  /** No outcome when the task has left the page before the agent began. */
  async function workInDocument(task: Task, page: WebContents, migrationCount: number): Promise<WebAgentOutcome | undefined> {
    // A dialog that was open before the agent came keeps the page from answering.
    const protocol = await withTimeout(callInPage(page, 'location.protocol'), answerLimitMs, {
      sentence: '网页没有响应，可能有提示框等待处理，无法开始浏览器任务',
    });
    if (protocol === 'chrome-error:') throw new Error('网页打开失败，无法继续浏览器任务');
    await task.decision;
    if (task.next || task.controller.signal.aborted) return undefined;
    task.tell({ stage: 'execute', task: task.goal, migrationCount });
    task.heartbeat ??= setInterval(() => task.tell({ stage: 'thinking' }), heartbeatMs);
    const run: WebAgentRun = {
      task: migrationCount ? `${task.goal}\n\n${goOn}` : task.goal,
      config: { baseURL: llmProxyBaseUrl(), model: 'qwen3.5-plus', language: 'zh-CN' },
      maxActions: task.maxActions,
    };
    return callInPage<WebAgentOutcome>(page, pageCall('runWebAgent', run, 'tendril'), true);
  }

  function stopTask(): boolean {
    const task = current;
    if (!task) return false;
    routes.markStopped(task.token);
    task.next = undefined;
    // The driver is free at once; the agent in the page ends at its next step.
    current = undefined;
    task.controller.abort();
    return true;
  }

  /** The running task goes along when its window shows another tab. */
  function migrateToWebContents(target: WebContents | null | undefined, tab: Record<string, unknown> = {}): boolean {
    const task = current;
    if (!task || task.controller.signal.aborted || !target || target.isDestroyed()) return false;
    task.next = target === task.page ? undefined : target;
    if (!task.next) return false;
    const { id = '', title = '', url = target.getURL(), reason = 'switch' } = tab;
    task.tell({ stage: 'tab-migrate', tabId: id, tabTitle: title, tabUrl: url, reason });
    log(`检测到活动标签页变化，准备迁移任务：${task.page?.id ?? 'none'} -> ${target.id}`);
    task.openBy = Date.now() + openLimitMs;
    task.decision = leaveFor(task, target);
    return true;
  }

  /** Ends the agent where it is once the new tab shows a page. A tab that only brings a file closes before that: the agent then goes on. */
  async function leaveFor(task: Task, target: WebContents) {
    await untilUsable(target, task).catch(() => {}); // the task fails with it when it goes there
    if (task.next !== target) return;
    if (target.isDestroyed()) {
      task.next = undefined;
      return;
    }
    const { page } = task;
    task.page = undefined;
    void endAgent(page, false);
  }

  async function endAgent(page: WebContents | undefined, stopped: boolean) {
    if (!page) return;
    const results = await callInAllFrames(page, pageCall('endWebAgent', { stopped }));
    for (const result of results) if (result.status === 'rejected') log(`停止页内 agent 失败：${result.reason?.message ?? result.reason}`);
  }

  async function untilUsable(page: WebContents, task: Task) {
    for (; Date.now() < task.openBy; await sleep(50)) {
      task.controller.signal.throwIfAborted();
      if (page.isDestroyed()) throw new Error('新标签页已关闭，无法继续浏览器任务');
      if (isUsable(page) && !page.isLoadingMainFrame()) return;
    }
    if (page.isDestroyed() || !isUsable(page)) throw new Error('新标签页未能打开有效网页，无法继续浏览器任务');
  }

  return {
    runTask,
    stopTask,
    migrateToWebContents,
    isBusy: () => current !== undefined,
    isMainWindowProgressVisible: () => current?.broadcasts === true,
  };
}

function createTask(goal: string, deviceToken: string, options: BrowserAgentTaskOptions, log: BrowserAgentDeps['log']): Task {
  return {
    token: Symbol('browser agent task'),
    goal,
    deviceToken,
    maxActions: options.maxActions ?? 0,
    controller: new AbortController(),
    broadcasts: options.broadcastProgressToMainWindow !== false,
    openBy: 0,
    tell(event) {
      try {
        options.onProgress?.(event);
      } catch (error) {
        log(`进度回调失败：${(error as Error).message}`);
      }
    },
  };
}

/** The agent ends with its document, and the task goes on in the next one. Only a crash leaves none. */
function whenDocumentGoes(error: unknown): undefined {
  if (!(error instanceof DocumentGoneError)) throw error;
  if (error.reason === 'crashed') throw new Error('网页已崩溃，无法继续浏览器任务');
}
