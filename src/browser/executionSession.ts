/*
 * Builds the window of one task, with a toolbar page on top and the task's tabs below, and holds
 * the functions that change, show and report its state. Window, tabs, zoom and facade share one
 * state object, which is changed in place and sent to the toolbar through `pushState`. Opening or
 * activating a tab, resizing the window and a new toolbar height all lead to `arrange`, which
 * places the active page and reapplies the zoom. While the task runs, closing the window merely
 * hides it; the real `closed` event ends routes and disposes of the tabs.
 */
import { join } from 'node:path';
import { BrowserWindow, screen } from 'electron';
import type { Account } from '../../common/account';
import { type ExecutionState, executionWindowBridge } from '../../common/browser/executionWindow';
import { listOf, recordOf } from '../../common/looseValues';
import type { RunArtifact } from '../../common/skill/run';
import type { Ipc } from '../ipc';
import { appRoot } from '../paths';
import type { ExecutionWindowOptions, Log } from '../shell';
import type { BrowserView } from './browserView';
import type { TaskState } from './executionState';
import { automateTabs, type BrowserViewFacade, unknownTab, urlOf } from './facade';
import { homeAddress, isBrowserHomeUrl, isOpenable, normalizeAddress, windowPage } from './home';
import { createPageStack } from './pageStack';
import type { BrowsedPage, OpenPage } from './pages';
import { type ActivationReason, createTabs, type Tabs } from './tabs';
import { batched, loadWithin } from './waiting';
import { workWindowSize } from './windowSizes';
import { createZoom, toZoomFactor } from './zoom';

/** A task's window with its tabs. */
export interface Session {
  /**
   * The facade holds the same object, so change its fields and never replace it.
   */
  state: TaskState;
  /** Who was signed in when the task began. */
  owner?: Account;
  window: BrowserWindow;
  tabs: Tabs;
  zoom: ReturnType<typeof createZoom>;
  facade: BrowserViewFacade;
  /** Browser tasks without a facade find their page through the built-in browser. */
  isRouted: boolean;
  /**
   * Whether closing the window, or hiding it by its close button, brings up the main window.
   */
  returnsToConversation: boolean;
  /** Milliseconds since the epoch; undefined while the task runs. */
  endedAt?: number;
  /** Sends the state to the toolbar. */
  pushState: ReturnType<typeof batched>;
  /**
   * Limits the height only from above; the caller must pass a positive number.
   */
  setToolbarHeight(height: number): void;
}

const toolbarPage = windowPage('browser-execution-window');
/**
 * `first` applies until the toolbar reports its own height; `max` keeps it from covering more of
 * the page.
 */
const toolbarHeight = { first: 84, max: 420 };
/**
 * The time limit that the facade gives `loadWithin` for a page.
 */
const loadMs = 10_000;

interface Options {
  ipc: Ipc;
  log: Log;
  iconPath: string;
  openPage: OpenPage;
  browserView: Pick<BrowserView, 'routeTo' | 'endRoute'>;
  userZoom(): unknown;
  account(): Account | undefined;
  showMainWindow(): void;
  /** Whether the application is quitting. */
  isDisposed(): boolean;
  /** The user or a page has changed the tab while the task runs. */
  onTabSwitched(page: BrowsedPage, reason: ActivationReason): void;
  onClosed(): void;
}

/** Creates a task's window, hidden and without a tab. */
export function createSession(given: Partial<ExecutionWindowOptions>, taskId: string, options: Options): Session {
  const { ipc, openPage, browserView } = options;
  const state = firstState(given, taskId);
  const window = createWindow(given, state, options);
  // Height of the toolbar and, at the same time, the upper edge of the page area.
  let top = toolbarHeight.first;
  let shown: BrowsedPage | undefined;
  const stack = createPageStack();
  // With a content size of 1200 × 800 and a toolbar of 84, the page gets y 84 and height 716. A
  // window lower than its toolbar gives height 0, not a negative one.
  const area = () => {
    const [width, height] = window.getContentSize();
    return { x: 0, y: top, width, height: Math.max(0, height - top) };
  };
  function arrange() {
    // Tab events can still arrive after the window is gone, and its size can no longer be read
    // then.
    if (window.isDestroyed()) return;
    shown = tabs.active();
    stack.arrange({ window, area: area() }, shown);
    // The zoom depends on the width of the area, so it is reapplied after each new layout.
    zoom.applyAll();
  }
  // These callbacks use `zoom`, `pushState` and `session`, which are declared further down. No tab
  // may be opened before all three exist.
  const tabs = createTabs({
    openPage,
    onChange: () => pushState(),
    onNavigate: page => zoom.apply(page.contents),
    onOpened(page) {
      stack.add(page);
      arrange();
    },
    onShortcut(shortcut, page) {
      // The shortcut does nothing on the last tab, so the task keeps a page.
      if (shortcut === 'close' && tabs.all().length > 1) tabs.close(page);
    },
    onActivated(page, reason) {
      // Must be read before `arrange`, which overwrites `shown`. Without a page shown before, the
      // activation is not reported as a switch.
      const isFirst = !shown;
      arrange();
      // Keeps a routed task on the tab that is now active.
      if (session.isRouted && state.running) browserView.routeTo(page.contents);
      if (!isFirst && state.running) options.onTabSwitched(page, reason);
    },
    onEmpty() {
      // Replaces the last tab with a home page, but not during quitting or after the window is
      // destroyed, when a new tab would have no place.
      if (!options.isDisposed() && !window.isDestroyed())
        tabs
          .open(homeAddress)
          .contents.loadURL(homeAddress)
          .catch(() => {});
    },
  });
  const zoom = createZoom({
    pages: () => tabs.all().map(({ contents }) => contents),
    ownZoom: () => toZoomFactor(options.userZoom()) ?? 1,
    areaWidth: () => (window.isDestroyed() ? 0 : area().width), // its pages close a moment later
  });
  // The state is read when the batched call runs, so several changes in a row are sent in their
  // latest form.
  const pushState = batched(() => ipc.push(window.webContents, executionWindowBridge.onState, toolbarState(session)));
  const session: Session = {
    state,
    owner: options.account(),
    window,
    tabs,
    zoom,
    facade: createFacade(window, tabs, zoom, state),
    isRouted: given.actsThroughBrowser === true,
    returnsToConversation: given.returnFocusToConversation ?? state.sourceKind !== 'application',
    pushState,
    setToolbarHeight(height) {
      // 500 becomes 420, and 100.4 becomes 100.
      top = Math.min(toolbarHeight.max, Math.round(height));
      arrange();
    },
  };
  window.on('resize', arrange);
  window.on('close', event => {
    if (session.returnsToConversation && !options.isDisposed()) options.showMainWindow();
    // While quitting, the window closes even if the task still runs; otherwise only an ended task
    // lets it close.
    if (options.isDisposed() || !state.running) return;
    event.preventDefault(); // the task keeps running
    window.hide();
  });
  window.once('closed', () => {
    // A push still waiting would address a window that no longer exists.
    pushState.cancel();
    // The pages are collected and their routes ended before `dispose`, while the tabs are still
    // listed.
    const pages = tabs.all().map(({ contents }) => contents);
    if (session.isRouted) for (const page of pages) browserView.endRoute(page);
    tabs.dispose();
    options.onClosed();
  });
  // A missing or non-numeric width is passed as 0.
  zoom.lock(Number(given.recordedViewportWidth) || 0);
  return session;
}

function firstState(given: Partial<ExecutionWindowOptions>, taskId: string): TaskState {
  // `running` is true from the start, so closing the window during preparation already hides it. A
  // missing, non-numeric or negative `total` becomes 0.
  return {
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
}

function createWindow(given: Partial<ExecutionWindowOptions>, state: TaskState, { ipc, log, iconPath }: Options) {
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
  // Otherwise the title of the toolbar page would replace the one chosen here.
  window.on('page-title-updated', event => event.preventDefault());
  // Comes before `loadURL`, so the page is admitted by the time its scripts send their first
  // request.
  ipc.admit(window.webContents, 'execution', [toolbarPage]);
  void window.loadURL(toolbarPage).catch(error => log('error', `[browser] 执行窗口工具栏加载失败：${error.message}`));
  return window;
}

export function change(session: Session, changed: Partial<TaskState> | undefined) {
  if (!changed) return;
  // Copies into the existing object because the facade and the window's listeners keep a reference
  // to it.
  Object.assign(session.state, changed);
  session.pushState();
}

export function show({ window, pushState }: Session) {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
  pushState();
}

/**
 * Decides both whether the toolbar offers editing and whether an edit request is carried out.
 */
export const canEdit = ({ canManageSkill, running, skillId }: TaskState) => canManageSkill && !running && skillId !== '';

export const isDebugging = (taskId: string) => taskId.startsWith('local-debug-');

/**
 * Leaves out artifacts without a name or path, and passes on only these two fields.
 */
const filesOf = (result: unknown) =>
  listOf<RunArtifact>(recordOf(result).artifacts).flatMap(({ name, path }) => (name && path ? [{ name, path }] : []));

/**
 * In 'status-only' mode the toolbar learns neither titles, icons nor files; the second tab is just
 * '标签页 2'. Files are also held back until the task has ended.
 */
export function toolbarState({ state, tabs, isRouted }: Session): ExecutionState {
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
    files: running || isQuiet ? [] : filesOf(state.result),
    tabs: tabs.all().map((page, place) => ({
      id: String(page.id),
      title: isQuiet ? `标签页 ${place + 1}` : page.title || '新标签页',
      favicon: isQuiet ? '' : page.favicon,
      loading: page.loading,
      active: page === tabs.active(),
    })),
  };
}

/** Uses the width at which the skill was recorded if the screen is wide enough, so that the recorded zoom applies. */
function windowSize(recordedWidth: number, recordedZoom: number) {
  const size = workWindowSize();
  const width = Math.round(recordedWidth * recordedZoom);
  // 1280 recorded at zoom 1.25 gives 1600, which is used on a screen 1920 wide but not on one of
  // 1440. A missing width gives 0 and so the usual size.
  if (width <= 0 || width > screen.getPrimaryDisplay().workAreaSize.width) return size;
  // `useContentSize` makes the width that of the content, without the frame. The minimum is
  // lowered where needed, or it would widen a narrow recording.
  return { ...size, width, minWidth: Math.min(size.minWidth, width), useContentSize: true };
}

function createFacade(window: BrowserWindow, tabs: Tabs, zoom: Session['zoom'], state: TaskState): BrowserViewFacade {
  // Any address recognised as the browser's home is loaded as `homeAddress`.
  const load = ({ contents }: BrowsedPage, address: string) =>
    loadWithin(loadMs, contents, isBrowserHomeUrl(address) ? homeAddress : address);
  return {
    ...automateTabs(tabs, {
      getActiveWebContents: () => tabs.active()?.contents ?? null,
      details: page => ({
        title: page.title || '新标签页',
        favicon: page.favicon,
        executing: state.running && page === tabs.active(),
      }),
      async open(url) {
        const page = tabs.open(url);
        // An address that cannot be opened still gets its tab, but nothing is loaded into it.
        if (isOpenable(url)) await load(page, normalizeAddress(url));
        return page;
      },
      onSwitched(page) {
        if (window.isFocused()) page.contents.focus(); // else it would take the keyboard from the window that the user works in
      },
      close(page) {
        if (!page) throw new Error(unknownTab);
        // Thrown before the tab is closed, so this path never reaches `onEmpty`.
        if (tabs.all().length === 1) throw new Error('执行浏览器至少保留一个标签页');
        tabs.close(page);
      },
    }),
    getOwnerWindow: () => window,
    async navigateActiveOrNew(url) {
      const address = normalizeAddress(url);
      // With no active tab a new one is opened, and the address is loaded the same way in both
      // cases.
      const page = tabs.active() ?? tabs.open(address);
      await load(page, address);
      // Returns where the page ended up, for example after a redirect, or the requested address if
      // the page has none.
      return urlOf(page.contents) || address;
    },
    lockFitWidth(width) {
      zoom.lock(width);
      return true;
    },
  };
}
