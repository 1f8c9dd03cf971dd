/*
 * Opens an application's canvas window and decides whether its present contents can stay.
 * openCanvasInContext compares the request with the shared context: if project, session and
 * services still fit, it only adds missing introduction tabs; otherwise rebuild stops the
 * services, discovers them again and sorts out the tabs before startInBackground takes over.
 * reopenCanvas is the shorter way, which needs no new token. The window can close during any wait,
 * and its closed handler empties the context, so the window is checked again after longer steps.
 */
import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { BrowserWindow } from 'electron';
import type { OpenCanvasRequest, ReopenCanvasRequest, Viewport } from '../../common/canvas';
import { assertProjectDirectory, hasLocalIntroduction } from '../code';
import { createOwnWindow, ownPages } from '../ownWindow';
import { startInBackground } from './backgroundStart';
import type { Canvas } from './canvas';
import { activeTab, type CanvasContext, openWindow, previewableServices, runningPreviewServices } from './canvasContext';
import type { FederatedLoginRequests } from './federatedLogin';
import { loadPage } from './loadPage';
import { discoverPreviewServices, hasSameServices } from './previewServices';
import type { Refresh } from './refresh';
import type { ServiceRuns } from './serviceRuns';
import { reasonOf } from './startupError';
import type { Tabs } from './tabs';
import type { Terminals } from './terminals';

const introduction = { path: '/introduction.html', title: '应用介绍页' };
/**
 * Delays in milliseconds for repeating the layout after a full-screen change, in addition to the
 * immediate one.
 */
const transitionMs = [0, 100, 500];
const windowSize = { width: 1320, height: 900, minWidth: 760, minHeight: 620 };

/**
 * The canvas's other units, which work on the same context as this one.
 */
interface Parts {
  tabs: Tabs;
  terminals: Terminals;
  runs: ServiceRuns;
  login: FederatedLoginRequests;
  refresh: Refresh;
  /** Called after the window and its pages have closed. */
  onClosed(): void;
}
export interface OpenOptions {
  /** Set when the model opens the preview: the user's windows keep the focus. */
  background?: boolean;
}

/** Opens an application's canvas, or brings its existing one to the front. */
export function createOpening(canvas: Canvas, parts: Parts) {
  const { tabs, terminals, runs } = parts;
  const { context, appendLog, layout, pushState } = canvas;

  async function openCanvasInContext(folder: string, request: OpenCanvasRequest, { background = false }: OpenOptions = {}) {
    const runtimeToken = request.runtimeToken ?? '';
    const runtimeAppId = request.runtimeAppId ?? '';
    const viewport: Viewport = request.viewport === 'mobile' ? 'mobile' : 'pc';
    // The folder comes first and duplicates are dropped, so a workspace list that repeats the
    // folder adds no second root.
    const roots = [...new Set([folder, ...(request.workspacePaths ?? []).map(assertProjectDirectory)])];
    context.codeMode = request.mode === 'full' ? 'full' : 'standard';
    context.credentialConfigured = request.runtimeKeyConfigured === true;
    // The order of the roots counts too: the same workspace paths in another order lead to a
    // rebuild.
    const isSameProject = context.projectCwd === folder && roots.join('\n') === context.projectRoots.join('\n');

    // Must be read before createWindow, which stores the new window in the context.
    const isNew = !openWindow(context);
    const window = openWindow(context) ?? (await createWindow(canvas, parts, folder));
    // Creating the window includes loading its page, and loadPage does not throw if the window is
    // closed meanwhile.
    checkOpen(window);
    if (!background) canvas.setFocusMode(false);

    const { services, startupActive, token, appId } = context;
    // Once startup is over, every service needs an address; a single one without it leads to a
    // rebuild. The length check is needed because `every` is true for an empty list.
    const isUsable = services.length > 0 && (startupActive || services.every(({ url }) => url));
    // The token and app id reach the services through startInBackground, which runs only after a
    // rebuild, so a change in either rules out reuse.
    const isSameSession = token === runtimeToken && appId === runtimeAppId;
    const isReusable = isSameProject && context.tabs.length > 0 && isUsable && isSameSession && hasSameServices(roots, services);
    if (isReusable) await addIntroductions(viewport, request.introductionPreview === true);
    else await rebuild(window, folder, roots, viewport, request.introductionPreview === true);

    checkOpen(window);
    context.credentialConfigured = request.runtimeKeyConfigured === true; // a rebuild has cleared it
    // A new window is created hidden, so a background open still has to show it, but without
    // focus. An existing window is left as the user has it.
    if (!background) bringToFront(window);
    else if (isNew) window.showInactive();
    // Comes after the rebuild, which supplies the service list and tabs. The result is not
    // awaited: the caller gets an empty `url` and learns from `starting` whether startup is under
    // way.
    if (!isReusable) startInBackground(canvas, parts, { folder, runtimeToken, runtimeAppId });
    pushState();
    return {
      url: (isReusable && runningPreviewServices(context)[0]?.url) || '',
      viewport: activeTab(context)?.viewport ?? 'pc',
      starting: context.startupActive,
    };
  }

  /**
   * Brings the preview to the front if it runs in the session that it was opened with, and restarts the services that have stopped. Its
   * tabs and terminals stay as they are.
   */
  async function reopenCanvas({ mode, viewport = 'pc', introductionPreview }: ReopenCanvasRequest): Promise<boolean> {
    // A refusal returns false before the mode, the focus or the tabs are touched. The session
    // check is last because it is the only one that has to wait.
    const isRunning = context.tabs.length > 0 && (context.startupActive || runningPreviewServices(context).length > 0);
    if (!isRunning || !hasSameServices(context.projectRoots, context.services) || (await runs.hasSessionEnded())) return false;
    // Looked up only after the session check, since the window may have closed during that wait.
    const window = openWindow(context);
    if (!window) return false;
    context.codeMode = mode === 'full' ? 'full' : 'standard';
    canvas.setFocusMode(false);
    await addIntroductions(viewport, introductionPreview === true);
    bringToFront(window);
    // Not awaited, so the window comes up at once even if a service takes long to restart.
    parts.refresh.restartStopped().catch(() => {}); // shown in the tabs and in the log
    pushState();
    return true;
  }

  const introductionTab = () => context.tabs.find(({ path }) => path === introduction.path);

  // Adds an introduction tab for each previewable service that has a local introduction and no
  // such tab yet, then returns to the tab that was active before. If the introduction is wanted,
  // it becomes active instead, and a tab for it is created even when no service has a local one.
  async function addIntroductions(viewport: Viewport, isWanted: boolean) {
    const { activeTabId } = context;
    for (const { id, cwd } of previewableServices(context)) {
      const hasTab = context.tabs.some(tab => tab.serviceId === id && tab.path === introduction.path);
      if (!hasTab && hasLocalIntroduction(cwd)) await tabs.createCanvasTab({ ...introduction, serviceId: id, viewport });
    }
    tabs.activateCanvasTab(activeTabId);
    if (!isWanted) return;
    const tab = introductionTab();
    if (tab) tabs.activateCanvasTab(tab.id);
    else await tabs.createCanvasTab({ ...introduction, viewport });
  }

  // The order matters. The old services are stopped while the context still lists them, and tabs
  // are dropped only once the new list is known. A tab survives if the folder is the same and its
  // service is still previewable; another folder loses all tabs and terminals.
  async function rebuild(window: BrowserWindow, folder: string, roots: string[], viewport: Viewport, wantsIntroduction: boolean) {
    // Read before projectCwd is overwritten below.
    const isSameFolder = context.projectCwd === folder;
    if (!isSameFolder) {
      context.terminalCollapsed = true;
      terminals.destroyCanvasTerminals();
    }
    canvas.clearLogs();
    runs.stopPreview();
    context.projectCwd = folder;
    context.projectRoots = roots;
    context.services = discoverPreviewServices(roots);
    // The user goes on with the same pages and terminals once the servers run again.
    tabs.destroyCanvasTabs(({ serviceId }) => !isSameFolder || !previewableServices(context).some(({ id }) => id === serviceId));
    // A copy of the surviving tabs, so that the checks below are not affected by tabs created in
    // the loop.
    const kept = [...context.tabs];
    const { activeTabId } = context;
    const services = requirePreviewableServices(context, folder);

    await Promise.all(kept.map(tabs.showStarting));
    // A service with any surviving tab gets no new start page: one left at `/orders` stays there.
    // The introduction is added where a local one exists, and if it is wanted, for the first
    // service in any case.
    for (const { id, label, cwd } of services) {
      const isOpen = (path?: string) => kept.some(tab => tab.serviceId === id && (!path || tab.path === path));
      if (!isOpen()) await tabs.createCanvasTab({ serviceId: id, path: '/', title: label, viewport });
      if (!isOpen(introduction.path) && (hasLocalIntroduction(cwd) || (wantsIntroduction && id === services[0].id)))
        await tabs.createCanvasTab({ ...introduction, serviceId: id, viewport });
    }
    checkOpen(window); // a shell started after the window closed would never be stopped
    // Preference goes to the wanted introduction, then to the tab that was active before if it
    // survived, then to the first tab.
    context.activeTabId =
      ((wantsIntroduction && introductionTab()) || kept.find(({ id }) => id === activeTabId) || context.tabs[0])?.id ?? '';
    try {
      // Terminals kept from the same folder are enough. A shell that fails to start is only
      // logged, because the preview works without it.
      if (context.terminals.length === 0) terminals.createCanvasTerminal();
    } catch (error) {
      appendLog({ level: 'error', source: 'app', message: '交互终端启动失败，但不影响应用预览', detail: reasonOf(error) });
    }
    layout();
  }

  return { openCanvasInContext, reopenCanvas };
}

/**
 * Creates the hidden window and connects its events to the canvas. Showing it is left to the
 * caller, which knows whether it may take the focus.
 */
async function createWindow(canvas: Canvas, { tabs, terminals, runs, onClosed }: Parts, folder: string) {
  const { context, deps, layout } = canvas;
  /** The sizes reported during a transition are not final, and no event reports the final one. */
  const layoutAfterTransition = () => {
    layout();
    for (const ms of transitionMs) setTimeout(layout, ms).unref();
  };
  const window = createOwnWindow(deps.ipc, 'canvas', {
    ...windowSize,
    title: 'AI编程预览',
    icon: deps.iconPath,
    show: false,
    backgroundColor: '#f5f4f2',
    autoHideMenuBar: true, // a menu bar would come and go with the full screen
  });
  // Stored, and its handlers attached, before the page loads, so that closing the window during
  // the load still cleans up.
  context.window = window;
  // Keeps the page's own title from replacing the one with the folder name set below.
  window.on('page-title-updated', event => event.preventDefault());
  window.on('resize', layout);
  window.on('enter-full-screen', layoutAfterTransition);
  window.on('leave-full-screen', () => {
    canvas.setFocusMode(false);
    layoutAfterTransition();
  });
  // Closing the window ends everything that ran in it: tabs, shells and services. onClosed comes
  // last, when the context no longer refers to the window or the project.
  window.on('closed', () => {
    tabs.destroyCanvasTabs();
    terminals.destroyCanvasTerminals();
    runs.stopPreview();
    Object.assign(context, { window: undefined, projectCwd: '', projectRoots: [], terminalCollapsed: true, focusMode: false });
    onClosed();
  });
  canvas.watchEscape(window.webContents);
  await loadPage(window.webContents, ownPages.canvas);
  if (!window.isDestroyed()) window.setTitle(`${basename(folder)} · AI编程预览`);
  return window;
}

function bringToFront(window: BrowserWindow) {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

function checkOpen(window: BrowserWindow) {
  if (window.isDestroyed()) throw new Error('AI编程预览窗口已关闭');
}

/** Throws a user-facing error if the application has no front end to preview. */
function requirePreviewableServices(context: CanvasContext, folder: string) {
  // Two cases are told apart: no service at all, where the sentence depends on whether the folder
  // has a package.json, and services of which none is previewable.
  const services = previewableServices(context);
  if (context.services.length === 0)
    throw new Error(
      existsSync(join(folder, 'package.json'))
        ? '应用中没有发现带 npm run dev 脚本的前端应用'
        : '应用中没有发现可运行的前端 package.json，请先让 AI 初始化应用',
    );
  if (services.length === 0) throw new Error('应用中发现了服务端，但没有发现可预览的前端应用');
  return services;
}
