import { setTimeout as sleep } from 'node:timers/promises';
import type { WebContents } from 'electron';
import { type AgentProgressEvent, WebAgentError, type WebAgentOutcome, type WebAgentRun } from '../../common/webAgent';
import { type BrowserViewFacade, createTaskPage } from '../browser';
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
  /** Where the task begins; by default on the browser's active page. */
  page?: WebContents;
}

interface BrowserAgentDeps {
  /** The browser whose active page the agent works on. In the user's own browser, the task follows its page's new tabs by itself. */
  browser: Pick<BrowserViewFacade, 'tabsOpenedBy'> & { getActiveWebContents(): WebContents | null | undefined };
  routes: AgentRoutes;
  llmProxyBaseUrl(): string;
  getDeviceToken(): string;
  /** Shows progress in the main window. */
  broadcast(event: AgentProgressEvent): void;
  log(message: string): void;
  /** Set only by tests. */
  answerLimitMs?: number;
}

/** Keeps the server's idle timeout from ending a task that is still running. */
const heartbeatMs = 25_000;
const openLimitMs = 10_000;
const responseLimitMs = 60_000;
/** A document follows its response within this time. A download has none. */
const afterResponseMs = 200;

/** State of the running task. */
interface Task {
  token: symbol;
  goal: string;
  deviceToken: string;
  maxActions: number;
  heartbeat?: NodeJS.Timeout;
  controller: AbortController;
  report(event: AgentProgressEvent): void;
  broadcasts: boolean;
  /** The page that the agent works on; undefined while it moves to another tab. */
  page?: WebContents;
  taskPage: ReturnType<typeof createTaskPage>;
  /** The tab that the task should move to. */
  next?: WebContents;
  /** Settles once it is decided whether the agent moves to that tab. */
  decision?: Promise<void>;
  /** Deadline for the next page to show content. */
  openBy: number;
  /** What the model last noted about its progress, and the site it was working on. */
  noted?: { origin: string; progress: string };
}

const unusable = /^(about:|chrome:|devtools:|data:|file:)/i;
const continuationPrompt = '页面刚刚打开或切换到了新的标签页。请从当前页面继续完成原任务，不要重复已经完成的操作。';
const isUsable = (page: WebContents) => page.getURL() !== '' && !unusable.test(page.getURL());

/** Runs natural-language web tasks, one at a time, with the agent injected into the browser's active page. */
export function createBrowserAgent(deps: BrowserAgentDeps) {
  const { browser, routes, getDeviceToken, log } = deps;
  let current: Task | undefined;

  async function runTask(text: string, options: BrowserAgentTaskOptions = {}): Promise<string> {
    const goal = String(text ?? '').trim();
    if (!goal) throw new Error('任务内容为空');
    if (current) throw new Error('浏览器已有 AI 任务在执行，请稍候');
    const deviceToken = options.deviceToken || getDeviceToken();
    if (!deviceToken) throw new Error('设备未绑定，无法调用模型（请先在设置里绑定设备）');
    const first = options.page ?? browser.getActiveWebContents();
    if (!first || first.isDestroyed()) throw new Error('没有可操作的浏览器标签页，请先在浏览器里打开一个网页');
    if (!isUsable(first)) throw new Error('当前标签页是空白/内部页面，请先打开一个普通网页');

    const task = createTask(goal, deviceToken, options, log);
    current = task;
    const { signal } = task.controller;
    const abort = () => task.controller.abort();
    if (options.signal?.aborted) abort();
    options.signal?.addEventListener('abort', abort);
    signal.addEventListener('abort', () => void endAgent(task.page, true, log));
    try {
      return await followThroughPages(task, first, deps);
    } catch (error) {
      throw signal.aborted ? new Error('任务已停止') : error;
    } finally {
      task.taskPage.follow(undefined);
      clearInterval(task.heartbeat);
      options.signal?.removeEventListener('abort', abort);
      routes.unregisterToken(task.token);
      if (current === task) current = undefined;
    }
  }

  function stopTask(): boolean {
    const task = current;
    if (!task) return false;
    routes.markStopped(task.token);
    task.next = undefined;
    // A new task can start immediately; the agent in the page stops at its next step.
    current = undefined;
    task.controller.abort();
    return true;
  }

  /** Moves the running task to the tab that its window now shows. */
  function migrateToWebContents(target: WebContents | null | undefined, tab: Record<string, unknown> = {}): boolean {
    return current !== undefined && moveTo(current, target, tab, log);
  }

  return {
    runTask,
    stopTask,
    migrateToWebContents,
    isBusy: () => current !== undefined,
    isMainWindowProgressVisible: () => current?.broadcasts === true,
  };
}

/** Returns false if the task is on that page already, or has ended. */
function moveTo(task: Task, target: WebContents | null | undefined, tab: Record<string, unknown>, log: BrowserAgentDeps['log']): boolean {
  if (task.controller.signal.aborted || !target || target.isDestroyed()) return false;
  task.next = target === task.page ? undefined : target;
  if (!task.next) return false;
  const { id = '', title = '', url = target.getURL(), reason = 'switch' } = tab;
  task.report({ stage: 'tab-migrate', tabId: id, tabTitle: title, tabUrl: url, reason });
  log(`检测到活动标签页变化，准备迁移任务：${task.page?.id ?? 'none'} -> ${target.id}`);
  task.openBy = Date.now() + openLimitMs;
  task.decision = leaveFor(task, target, log);
  return true;
}

/** Restarts the agent in each new document or tab until it returns a result. */
async function followThroughPages(task: Task, first: WebContents, deps: BrowserAgentDeps): Promise<string> {
  const { signal } = task.controller;
  let page = first;
  for (let migrationCount = 0; ; migrationCount++) {
    if (migrationCount > 0) await untilUsable(page, task);
    signal.throwIfAborted();
    routeTo(task, page, deps);
    task.report({ stage: 'inject', tabUrl: page.getURL(), migrationCount });
    const outcome = await unlessStopped(signal, workInDocument(task, page, migrationCount, deps).catch(ignoreUnloadedDocument));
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
    if (outcome.status === 'failed') throw new WebAgentError(outcome);
    return outcome.text;
  }
}

/** From now on only this page may call the model and report progress for the task. */
function routeTo(task: Task, page: WebContents, { browser, routes, broadcast, log }: BrowserAgentDeps) {
  task.page = page;
  task.taskPage.follow(page);
  const known = new Set(browser.tabsOpenedBy?.(page));
  const { origin } = new URL(page.getURL());
  routes.unregisterToken(task.token);
  routes.register(page.id, {
    token: task.token,
    deviceToken: task.deviceToken,
    onProgress(event) {
      task.report(event);
      if (task.broadcasts) broadcast(event);
    },
    onReply(body) {
      const progress = progressIn(body);
      if (progress) task.noted = { origin, progress };
    },
    async staysOnPage() {
      const opened = browser.tabsOpenedBy?.(page).findLast(tab => !known.has(tab));
      if (opened) {
        known.add(opened);
        moveTo(task, opened, { id: String(opened.id), reason: 'popup' }, log);
      }
      await task.decision;
      return !(await isReplaced(page, task.controller.signal)) && task.page === page;
    },
  });
}

/** The model's notes in its reply; none if they can't be read. */
function progressIn(reply: string): string | undefined {
  try {
    const { memory, next_goal } = JSON.parse(JSON.parse(reply).choices[0].message.tool_calls[0].function.arguments);
    const notes = [memory && `前一个页面上的进展：${memory}`, next_goal && `最后执行的操作：${next_goal}`].filter(Boolean);
    return notes.length > 0 ? [...notes, '结果以当前页面为准'].join('；') : undefined;
  } catch {
    return undefined; // the agent reports what it can't read
  }
}

/** Returns no outcome if the task left the page before the agent started. */
async function workInDocument(
  task: Task,
  page: WebContents,
  migrationCount: number,
  { llmProxyBaseUrl, answerLimitMs = 60_000 }: BrowserAgentDeps,
): Promise<WebAgentOutcome | undefined> {
  // A dialog that is already open blocks the page from responding.
  const protocol = await withTimeout(callInPage(page, 'location.protocol'), answerLimitMs, {
    sentence: '网页没有响应，可能有提示框等待处理，无法开始浏览器任务',
  });
  if (protocol === 'chrome-error:') throw new Error('网页打开失败，无法继续浏览器任务');
  await task.decision;
  if (task.next || task.controller.signal.aborted) return undefined;
  task.report({ stage: 'execute', task: task.goal, migrationCount });
  task.heartbeat ??= setInterval(() => task.report({ stage: 'thinking' }), heartbeatMs);
  const { noted } = task;
  const run: WebAgentRun = {
    task: migrationCount ? `${task.goal}\n\n${continuationPrompt}` : task.goal,
    // The page can read this, so another site doesn't get it.
    progress: noted?.origin === new URL(page.getURL()).origin ? noted.progress : undefined,
    config: { baseURL: llmProxyBaseUrl(), model: 'qwen3.5-plus', language: 'zh-CN' },
    maxActions: task.maxActions,
  };
  return callInPage<WebAgentOutcome>(page, pageCall('runWebAgent', run, 'tendril'), true);
}

/** Stops the agent on its page once the new tab shows content. A download-only tab closes before that, and the agent continues. */
async function leaveFor(task: Task, target: WebContents, log: BrowserAgentDeps['log']) {
  await untilUsable(target, task).catch(() => {}); // the task reports this error when it moves to the tab
  if (task.next !== target) return;
  if (target.isDestroyed()) {
    task.next = undefined;
    return;
  }
  const { page } = task;
  task.page = undefined;
  void endAgent(page, false, log);
}

async function endAgent(page: WebContents | undefined, stopped: boolean, log: BrowserAgentDeps['log']) {
  if (!page) return;
  const results = await callInAllFrames(page, pageCall('endWebAgent', { stopped }));
  for (const result of results) if (result.status === 'rejected') log(`停止页内 agent 失败：${result.reason?.message ?? result.reason}`);
}

/**
 * Whether the page was waiting for another document, and got it. Until then a form that was just saved is still there, and the agent would
 * save it again.
 */
async function isReplaced(page: WebContents, signal: AbortSignal): Promise<boolean> {
  const isWaiting = () => !signal.aborted && !page.isDestroyed() && page.isWaitingForResponse();
  if (!isWaiting()) return false;
  let replaced = false;
  const note = () => {
    replaced = true;
  };
  page.once('did-navigate', note);
  for (const since = Date.now(); isWaiting() && Date.now() - since < responseLimitMs; ) await sleep(50);
  if (!replaced) await sleep(afterResponseMs);
  page.off('did-navigate', note);
  return replaced;
}

async function untilUsable(page: WebContents, task: Task) {
  for (; Date.now() < task.openBy; await sleep(50)) {
    task.controller.signal.throwIfAborted();
    if (page.isDestroyed()) throw new Error('新标签页已关闭，无法继续浏览器任务');
    if (isUsable(page) && !page.isLoadingMainFrame()) return;
  }
  if (page.isDestroyed() || !isUsable(page)) throw new Error('新标签页未能打开有效网页，无法继续浏览器任务');
}

function createTask(goal: string, deviceToken: string, options: BrowserAgentTaskOptions, log: BrowserAgentDeps['log']): Task {
  return {
    token: Symbol('browser agent task'),
    goal,
    taskPage: createTaskPage(),
    deviceToken,
    maxActions: options.maxActions ?? 0,
    controller: new AbortController(),
    broadcasts: options.broadcastProgressToMainWindow !== false,
    openBy: 0,
    report(event) {
      try {
        options.onProgress?.(event);
      } catch (error) {
        log(`进度回调失败：${(error as Error).message}`);
      }
    },
  };
}

/** Losing the document is expected: the task continues in the next one. Only a crash is an error. */
function ignoreUnloadedDocument(error: unknown): undefined {
  if (!(error instanceof DocumentGoneError)) throw error;
  if (error.reason === 'crashed') throw new Error('网页已崩溃，无法继续浏览器任务');
}
