import { randomUUID } from 'node:crypto';
import { powerMonitor, type WebContents } from 'electron';
import type { Account } from '../../common/account';
import type { Ipc } from '../ipc';
import type { ExecutionWindowOptions, Log } from '../shell';
import type { BrowserView } from './browserView';
import { handleTaskList, handleToolbar, type TaskControls } from './executionBridge';
import { change, createSession, isDebugging, type Session, show } from './executionSession';
import { endChange, leftBehind, type ProgressEvent, progressChange, type TaskEnd } from './executionState';
import type { BrowserViewFacade } from './facade';
import { homeAddress, isBrowserHomeUrl, isOpenable, normalizeAddress } from './home';
import { createInspectionWindow } from './inspectionWindow';
import type { BrowsedPage, OpenPage } from './pages';
import type { ActivationReason } from './tabs';
import { loadWithin } from './waiting';

interface Options {
  ipc: Ipc;
  log: Log;
  iconPath: string;
  openPage: OpenPage;
  browserView: Pick<BrowserView, 'routeTo' | 'routeIsOver' | 'endRoute'>;
  userZoom(): unknown;
  showMainWindow(): void;
  controls: TaskControls;
  /** Who uses this computer; the tasks of others are not listed. */
  account(): Account | undefined;
  /** For development: reloads the toolbar whenever its window is reopened. */
  reloadsToolbar: boolean;
}

export interface ExecutionContext {
  taskId: string;
  webContents: WebContents;
  browserViewFacade: BrowserViewFacade;
}

const loadMs = 10_000;

/** Gives each browser task its own window, separate from the user's browser but with the same sign-ins. */
export function createBrowserExecutionWindow(options: Options) {
  const { ipc, log, iconPath, browserView, controls } = options;
  const sessions = new Map<string, Session>();
  const inspection = createInspectionWindow({ ipc, log, iconPath, browserView });
  let isDisposed = false;

  handleToolbar(ipc, sessions, controls, options.showMainWindow);
  handleTaskList(ipc, sessions, options.account);

  function create(given: Partial<ExecutionWindowOptions>, taskId: string): Session {
    const lastUsedAt = Date.now() - powerMonitor.getSystemIdleTime() * 1000;
    for (const { window } of leftBehind([...sessions.values()], lastUsedAt)) window.destroy();
    const session = createSession(given, taskId, {
      ...options,
      isDisposed: () => isDisposed,
      onTabSwitched: (page, reason) => reportSwitch(taskId, page, reason),
      onClosed() {
        if (sessions.get(taskId) === session) sessions.delete(taskId);
      },
    });
    sessions.set(taskId, session);
    return session;
  }

  function reportSwitch(taskId: string, page: BrowsedPage, reason: ActivationReason) {
    const tab = { id: String(page.id), title: page.title, url: page.url, reason: reason === 'popup' ? reason : 'switch' };
    try {
      controls.onTabActivated(taskId, page.contents, tab);
    } catch (error) {
      log('warn', `[browser] 切换执行标签页失败：${(error as Error).message}`);
    }
  }

  function closeAll() {
    browserView.endRoute();
    for (const { window } of [...sessions.values()]) if (!window.isDestroyed()) window.destroy();
    inspection.close();
  }

  return {
    closeAll,
    /** The names of the tasks that are running. */
    running: () => [...sessions.values()].filter(({ state }) => state.running).map(({ state }) => state.sourceLabel || state.skillName),
    /** Opens or reuses a task's window, and waits for its first page. */
    async openForTask(given: Partial<ExecutionWindowOptions>): Promise<ExecutionContext> {
      const taskId = given.taskId || `browser-task-${randomUUID()}`;
      const known = sessions.get(taskId);
      const session = known ?? create(given, taskId);
      if (known) {
        if (options.reloadsToolbar) known.window.webContents.reload();
        known.endedAt = undefined;
        change(known, { status: 'preparing', running: true, stepText: '正在打开技能页面…', result: undefined });
      }
      const address =
        isOpenable(given.initialUrl) && !isBrowserHomeUrl(given.initialUrl) ? normalizeAddress(given.initialUrl) : homeAddress;
      const page = session.tabs.active() ?? session.tabs.open(address);
      if (session.isRouted) browserView.routeTo(page.contents);
      show(session);
      await loadWithin(loadMs, page.contents, address);
      const webContents = session.facade.getActiveWebContents();
      if (!webContents) throw new Error('执行窗口已关闭');
      return { taskId, webContents, browserViewFacade: session.facade };
    },

    /** Events of unknown or finished tasks are ignored. */
    updateProgress(event: ProgressEvent) {
      const session = sessions.get(String(event?.taskId ?? ''));
      if (session?.state.running) change(session, progressChange(session.state, event));
    },

    /** Shows how the task ended and leaves its page open. Returns false for an unknown task. */
    finishTask(end: TaskEnd): boolean {
      const session = sessions.get(end.taskId);
      if (!session) return false;
      change(session, endChange(session.state, end));
      session.endedAt = Date.now();
      const page = session.tabs.active();
      // No follow-up task uses a debug session's page, so automation returns to the browser's own tabs immediately.
      if (page && isDebugging(end.taskId)) browserView.endRoute(page.contents);
      else if (session.isRouted && page) browserView.routeIsOver(page.contents);
      if (!session.window.isVisible() && !session.window.isMinimized()) session.window.destroy();
      return true;
    },

    openInspection: inspection.open,
    closeInspection: inspection.close,

    dispose() {
      isDisposed = true;
      closeAll();
    },
  };
}
export type BrowserExecutionWindow = ReturnType<typeof createBrowserExecutionWindow>;
