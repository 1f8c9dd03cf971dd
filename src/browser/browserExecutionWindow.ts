import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { BrowserWindow, screen, type WebContents } from 'electron';
import { browserBridge, type ExecutionTask } from '../../common/bridge/browser';
import { type ExecutionState, executionWindowBridge } from '../../common/browser/executionWindow';
import type { Ipc } from '../ipc';
import { appRoot } from '../paths';
import type { ExecutionWindowOptions, Log } from '../shell';
import type { BrowserView } from './browserView';
import { endChange, type ProgressEvent, progressChange, type TaskEnd, type TaskState } from './executionState';
import { type BrowserViewFacade, toAutomationTab, urlOf } from './facade';
import { homeAddress, isBrowserHomeUrl, isOpenable, normalizeAddress, windowPage } from './home';
import { createInspectionWindow } from './inspectionWindow';
import type { BrowsedPage, OpenPage } from './pages';
import { type ActivationReason, createTabs, type Tabs } from './tabs';
import { batched, loadWithin } from './waiting';
import { workWindowSize } from './windowSizes';
import { createZoom, toZoomFactor } from './zoom';

/** What the buttons of a task's window do. The task itself runs elsewhere. */
export interface TaskControls {
  pause(taskId: string): boolean;
  resume(taskId: string): boolean;
  stop(taskId: string): boolean;
  /** The user or a page has changed the tab: who works on the page goes along. */
  onTabActivated(taskId: string, page: WebContents, tab: { id: string; title: string; url: string; reason: string }): void;
  inspectDebugSession(): unknown;
  setDebugVariables(values: Record<string, unknown>): unknown;
  stepDebugSession(): unknown;
  continueDebugSession(): unknown;
  stopDebugSession(): unknown;
}

interface Options {
  ipc: Ipc;
  log: Log;
  iconPath: string;
  openPage: OpenPage;
  browserView: Pick<BrowserView, 'routeTo' | 'routeIsOver' | 'endRoute'>;
  userZoom(): unknown;
  showMainWindow(): void;
  controls: TaskControls;
  /** The toolbar is being worked on: it is loaded anew whenever its window opens again. */
  reloadsToolbar: boolean;
}

export interface ExecutionContext {
  taskId: string;
  webContents: WebContents;
  browserViewFacade: BrowserViewFacade;
}

interface Session {
  state: TaskState;
  window: BrowserWindow;
  tabs: Tabs;
  zoom: ReturnType<typeof createZoom>;
  facade: BrowserViewFacade;
  /** Browser tasks without a facade find their page through the built-in browser. */
  isRouted: boolean;
  returnsToConversation: boolean;
  tell: ReturnType<typeof batched>;
}

const toolbarPage = windowPage('browser-execution-window');
const toolbarHeight = { first: 84, most: 420 };
const loadMs = 10_000;
const missingTab = '指定标签页不存在';

/** Each browser task works in a window of its own, beside the user's browser and with the same sign-ins. */
export function createBrowserExecutionWindow(options: Options) {
  const { ipc, log, iconPath, openPage, browserView, controls } = options;
  const sessions = new Map<string, Session>();
  const inspection = createInspectionWindow({ ipc, log, iconPath, browserView });
  let isDisposed = false;

  function create(given: Partial<ExecutionWindowOptions>, taskId: string): Session {
    const state: TaskState = {
      taskId,
      skillName: given.skillName || '浏览器技能',
      skillId: given.skillId ?? '',
      canManageSkill: given.canManageSkill === true,
      sourceKind: given.sourceKind ?? '',
      sourceLabel: given.sourceLabel ?? '',
      privacyMode: given.privacyMode ?? '',
      status: 'preparing',
      running: true,
      stepText: '正在打开技能页面…',
      index: 0,
      total: Math.max(0, Number(given.total) || 0),
      startedAt: new Date().toISOString(),
    };
    const title = state.sourceKind === 'application' ? `应用浏览器执行 · ${state.sourceLabel}` : `技能执行浏览器 · ${state.skillName}`;
    const window = new BrowserWindow({
      ...windowSize(Number(given.recordedViewportWidth) || 0, toZoomFactor(given.recordedZoomFactor) ?? 1),
      show: false,
      title,
      icon: iconPath,
      backgroundColor: '#F7F5F2',
      autoHideMenuBar: true,
      webPreferences: { preload: join(appRoot, 'build/bridges/executionWindow.js'), contextIsolation: true, sandbox: true },
    });
    window.on('page-title-updated', event => event.preventDefault());
    ipc.admit(window.webContents, 'execution', [toolbarPage]);

    let top = toolbarHeight.first;
    let shown: BrowsedPage | undefined;
    const area = () => {
      const [width, height] = window.getContentSize();
      return { x: 0, y: top, width, height: Math.max(0, height - top) };
    };
    function arrange() {
      if (window.isDestroyed()) return;
      const before = shown;
      shown = tabs.active();
      shown?.view.setBounds(area());
      if (shown && shown !== before) window.contentView.addChildView(shown.view);
      if (before && before !== shown) window.contentView.removeChildView(before.view);
      zoom.applyAll();
    }
    const tabs = createTabs({
      openPage,
      onChange: () => tell(),
      onNavigate: page => zoom.apply(page.contents),
      onOpened: page => page.view.setBounds(area()),
      onActivated(page, reason) {
        const isFirst = !shown;
        arrange();
        if (session.isRouted && state.running) browserView.routeTo(page.contents);
        if (!isFirst) reportSwitch(session, page, reason);
      },
      onEmpty() {
        if (!isDisposed && !window.isDestroyed())
          tabs
            .open(homeAddress)
            .contents.loadURL(homeAddress)
            .catch(() => {});
      },
    });
    const zoom = createZoom({
      pages: () => tabs.all().map(({ contents }) => contents),
      ownZoom: () => toZoomFactor(options.userZoom()) ?? 1,
      areaWidth: () => area().width,
    });
    const tell = batched(() => ipc.push(window.webContents, executionWindowBridge.onState, toolbarState(session)));
    const session: Session = {
      state,
      window,
      tabs,
      zoom,
      facade: createFacade(window, tabs, zoom, state),
      isRouted: given.actsThroughBrowser === true,
      returnsToConversation: given.returnFocusToConversation ?? state.sourceKind !== 'application',
      tell,
    };
    window.on('resize', arrange);
    window.on('close', event => {
      if (session.returnsToConversation && !isDisposed) options.showMainWindow();
      if (isDisposed || !state.running) return;
      event.preventDefault(); // the task goes on
      window.hide();
    });
    window.once('closed', () => {
      tell.cancel();
      const pages = tabs.all().map(({ contents }) => contents);
      if (session.isRouted) for (const page of pages) browserView.endRoute(page);
      tabs.dispose();
      if (sessions.get(taskId) === session) sessions.delete(taskId);
    });
    setTop.set(window.webContents, height => {
      top = height;
      arrange();
    });
    sessions.set(taskId, session);
    void window.loadURL(toolbarPage).catch(error => log('error', `[browser] 执行窗口工具栏加载失败：${error.message}`));
    zoom.lock(Number(given.recordedViewportWidth) || 0);
    return session;
  }
  const setTop = new WeakMap<WebContents, (height: number) => void>();

  function reportSwitch({ state }: Session, page: BrowsedPage, reason: ActivationReason) {
    if (!state.running) return;
    const tab = { id: String(page.id), title: page.title, url: page.url, reason: reason === 'popup' ? reason : 'switch' };
    try {
      controls.onTabActivated(state.taskId, page.contents, tab);
    } catch (error) {
      log('warn', `[browser] 切换执行标签页失败：${(error as Error).message}`);
    }
  }

  function change(session: Session, changed: Partial<TaskState> | undefined) {
    if (!changed) return;
    Object.assign(session.state, changed);
    session.tell();
  }

  function show({ window, tell }: Session) {
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
    tell();
  }

  // ---- the toolbar's buttons

  const ofCaller = (caller: WebContents) =>
    [...sessions.values()].find(({ window }) => !window.isDestroyed() && window.webContents === caller);
  const table = executionWindowBridge;
  const forTask = (act: (taskId: string) => boolean) => (caller: WebContents) => {
    const session = ofCaller(caller);
    return Boolean(session?.state.running && act(session.state.taskId));
  };
  ipc.handleFrom(table.getState, caller => {
    const session = ofCaller(caller);
    return session ? toolbarState(session) : null;
  });
  ipc.handleFrom(table.pause, forTask(controls.pause));
  ipc.handleFrom(table.resume, forTask(controls.resume));
  ipc.handleFrom(
    table.stop,
    forTask(taskId => {
      const session = sessions.get(taskId);
      if (session) change(session, { status: 'stopping', stepText: '正在停止…' });
      if (!isDebugging(taskId)) return controls.stop(taskId);
      controls.stopDebugSession();
      return true;
    }),
  );
  ipc.handleFrom(table.edit, caller => {
    const session = ofCaller(caller);
    if (!session || !canEdit(session.state)) return;
    const { taskId, skillId, skillName, result } = session.state;
    options.showMainWindow();
    ipc.push('main', browserBridge.onSeparateRunAiEdit, { taskId, skillId, skillName, result });
  });
  ipc.handleFrom(table.activateTab, (caller, id) => {
    const session = ofCaller(caller);
    const page = session?.tabs.find(id);
    if (page) session?.tabs.activate(page);
  });
  ipc.handleFrom(table.closeTab, async (caller, id) => {
    await ofCaller(caller)?.facade.closeAutomationTab(id);
  });
  ipc.listenFrom(table.setHeight, (caller, height) => {
    if (height > 0) setTop.get(caller)?.(Math.min(toolbarHeight.most, Math.round(height)));
  });
  ipc.handle(table.debugInspect, controls.inspectDebugSession);
  ipc.handle(table.debugStep, controls.stepDebugSession);
  ipc.handle(table.debugContinue, controls.continueDebugSession);
  ipc.handle(table.debugSetVariables, controls.setDebugVariables);

  // ---- the product UI

  ipc.handle(browserBridge.showExecutionWindow, taskId => {
    const session = sessions.get(taskId ?? '');
    if (session) show(session);
    return { shown: Boolean(session) };
  });
  ipc.handle(browserBridge.executionTasks, () =>
    [...sessions.values()]
      .map(({ state, window, facade }): ExecutionTask => {
        const { taskId, running, status, skillName, skillId, stepText, index, total, startedAt, result } = state;
        const task = { taskId, running, status, skillName, skillId, stepText, index, total, startedAt, result };
        return { ...task, visible: window.isVisible(), tabs: state.privacyMode === 'status-only' ? [] : facade.listAutomationTabs() };
      })
      .toSorted((one, other) => other.startedAt.localeCompare(one.startedAt)),
  );

  return {
    /** Opens a task's window, or takes the one it has, and waits for its first page. */
    async openForTask(given: Partial<ExecutionWindowOptions>): Promise<ExecutionContext> {
      const taskId = given.taskId || `browser-task-${randomUUID()}`;
      const known = sessions.get(taskId);
      const session = known ?? create(given, taskId);
      if (known) {
        if (options.reloadsToolbar) known.window.webContents.reload();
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

    /** Events of unknown and of finished tasks change nothing. */
    updateProgress(event: ProgressEvent) {
      const session = sessions.get(String(event?.taskId ?? ''));
      if (session?.state.running) change(session, progressChange(session.state, event));
    },

    /** Shows how the task ended; its page stays as it is. False for an unknown task. */
    finishTask(end: TaskEnd): boolean {
      const session = sessions.get(end.taskId);
      if (!session) return false;
      change(session, endChange(session.state, end));
      const page = session.tabs.active();
      if (session.isRouted && page) browserView.routeIsOver(page.contents);
      if (!session.window.isVisible() && !session.window.isMinimized()) session.window.destroy();
      return true;
    },

    openInspection: inspection.open,
    closeInspection: inspection.close,

    dispose() {
      isDisposed = true;
      browserView.endRoute();
      for (const { window } of [...sessions.values()]) if (!window.isDestroyed()) window.destroy();
      inspection.close();
    },
  };
}
export type BrowserExecutionWindow = ReturnType<typeof createBrowserExecutionWindow>;

const canEdit = ({ canManageSkill, running, skillId }: TaskState) => canManageSkill && !running && skillId !== '';

const isDebugging = (taskId: string) => taskId.startsWith('local-debug-');

function toolbarState({ state, tabs, isRouted }: Session): ExecutionState {
  const { taskId, skillName, status, running, stepText, index, total } = state;
  const isQuiet = state.privacyMode === 'status-only';
  return {
    taskId,
    skillName: state.sourceKind === 'application' ? state.sourceLabel : skillName,
    status,
    running,
    stepText,
    index,
    total,
    canEdit: canEdit(state),
    canPause: !isRouted && !isDebugging(taskId),
    isDebugging: isDebugging(taskId),
    tabs: tabs.all().map((page, place) => ({
      id: String(page.id),
      title: isQuiet ? `标签页 ${place + 1}` : page.title || '新标签页',
      favicon: isQuiet ? '' : page.favicon,
      loading: page.loading,
      active: page === tabs.active(),
    })),
  };
}

/** The window takes the width at which the skill was recorded, where the screen has it: the zoom is then the recorded one. */
function windowSize(recordedWidth: number, recordedZoom: number) {
  const size = workWindowSize();
  const width = Math.round(recordedWidth * recordedZoom);
  if (width <= 0 || width > screen.getPrimaryDisplay().workAreaSize.width) return size;
  return { ...size, width, minWidth: Math.min(size.minWidth, width), useContentSize: true };
}

function createFacade(window: BrowserWindow, tabs: Tabs, zoom: Session['zoom'], state: TaskState): BrowserViewFacade {
  const listAutomationTabs = () =>
    tabs.all().map((page, index) => ({
      ...toAutomationTab(page, index, tabs.active()),
      title: page.title || '新标签页',
      favicon: page.favicon,
      executing: state.running && page === tabs.active(),
    }));
  const activeRecord = () => listAutomationTabs().find(({ active }) => active);
  const required = (id: string) => {
    const page = tabs.find(id);
    if (!page) throw new Error(missingTab);
    return page;
  };
  const getActiveWebContents = () => tabs.active()?.contents ?? null;
  return {
    getActiveWebContents,
    getActiveTabUrl: () => urlOf(getActiveWebContents()),
    getOwnerWindow: () => window,
    listAutomationTabs,
    async openAutomationTab(url = '') {
      const page = tabs.open(url);
      if (isOpenable(url)) await loadWithin(loadMs, page.contents, isBrowserHomeUrl(url) ? homeAddress : normalizeAddress(url));
      return listAutomationTabs().find(({ id }) => id === String(page.id));
    },
    async switchAutomationTab(id) {
      const page = required(id);
      tabs.activate(page);
      page.contents.focus();
      return activeRecord();
    },
    async closeAutomationTab(id) {
      const page = required(id);
      if (tabs.all().length === 1) throw new Error('执行浏览器至少保留一个标签页');
      tabs.close(page);
      return activeRecord();
    },
    async navigateActiveOrNew(url) {
      const address = normalizeAddress(url);
      const page = tabs.active() ?? tabs.open(address);
      await loadWithin(loadMs, page.contents, isBrowserHomeUrl(address) ? homeAddress : address);
      return urlOf(page.contents) || address;
    },
    lockFitWidth(width) {
      zoom.lock(width);
      return true;
    },
  };
}
