/*
 * Assembles the browser from its parts and is the place from which other modules import them.
 * createBrowser first makes what is shared, the page opener and the session, then the view, and
 * then the execution window, which needs that view. The workflow editors come after the execution
 * window for the same reason. Callers get the parts back together with one function that closes
 * the separate windows.
 */
import { type BrowserWindow, shell } from 'electron';
import type { Account } from '../../common/account';
import type { Ipc } from '../ipc';
import type { Log, Notice, Store } from '../shell';
import { createBrowserExecutionWindow } from './browserExecutionWindow';
import { createBrowserView } from './browserView';
import { handleWorkflowEditorWindows, type RunSkill } from './browserWorkflowEditorWindow';
import type { TaskControls } from './executionBridge';
import { browserExecutionErrorOutcome, browserExecutionOutcome } from './executionOutcome';
import { createExternalLinkWindow } from './externalLinkWindow';
import { unsavedPages } from './leaving';
import { createPageOpener } from './pages';
import type { RecorderHooks } from './recorderHooks';
import { handleRuntimeContext } from './runtimeContext';
import { createBrowserSession } from './session';

export type { AiDownloadHandler, AiDownloadRequest, DownloadItem } from './aiDownloads';
export type { ExecutionContext } from './browserExecutionWindow';
export { type AnsweredDialog, createDialogAnswers, type DialogAnswers, type RunDialogs } from './dialogAnswers';
export type { AutomationTab, BrowserViewFacade } from './facade';
export { isBrowserHomeUrl, normalizeAddress, windowPage } from './home';
export { hearOpened } from './openedWindows';
export { dialogClosed, hearDialogs } from './pageDialogs';
export { createPageStack } from './pageStack';
export { browsedPagePreferences, watchBrowsedPage } from './pages';
export { guardPermissions } from './permissions';
export type { RecorderHooks } from './recorderHooks';
export type { BrowserSession, DownloadTaker } from './session';
export { createTaskPage, isTaskPage, reportAct } from './taskPage';
export { isPress } from './userInput';

/**
 * Values that can change or appear later are passed as functions and fetched when needed, while
 * iconPath and isDevelopment are read once, at creation.
 */
interface BrowserDeps {
  ipc: Ipc;
  log: Log;
  store: Pick<Store, 'getState' | 'saveState'>;
  iconPath: string;
  isDevelopment: boolean;
  serverBase(): string;
  /**
   * The window may not exist yet or any more, so get can return undefined.
   */
  mainWindow: { get(): BrowserWindow | undefined; show(): void };
  notifyUser(notice: Notice): void;
  /** A getter, because the recorder is created after the browser. */
  recorder(): RecorderHooks | undefined;
  controls: TaskControls;
  /** Who uses this computer. */
  account?(): Account | undefined;
  runSkill: RunSkill;
}

/** The built-in browser with all its windows. */
export function createBrowser({ ipc, log, store, iconPath, mainWindow, controls, account = () => undefined, ...deps }: BrowserDeps) {
  // The view, the execution window and the link window share this opener, so their pages are
  // created with the same ipc and log.
  const openPage = createPageOpener({ ipc, log });
  const browserSession = createBrowserSession({ ipc, log, notifyUser: deps.notifyUser });
  // mainWindow.get is handed over without its object, as are recorder, serverBase and runSkill
  // from deps, so their implementations must not rely on `this`.
  const browserView = createBrowserView({
    ipc,
    log,
    store,
    openPage,
    session: browserSession,
    mainWindow: mainWindow.get,
    recorder: deps.recorder,
  });
  const browserExecutionWindow = createBrowserExecutionWindow({
    ipc,
    log,
    iconPath,
    openPage,
    browserView,
    controls,
    account,
    // Reads the store at every call, so a zoom factor changed later is seen without creating the
    // window again.
    userZoom: () => store.getState().browserZoomFactor,
    showMainWindow: () => mainWindow.show(),
    reloadsToolbar: deps.isDevelopment,
  });
  // Addresses meant for outside go to the system's default program for them.
  const { openLink, closeLink } = createExternalLinkWindow({ ipc, log, iconPath, openPage, openOutside: url => shell.openExternal(url) });
  // The result is a function that closes the editors, kept for closeWindows below.
  const closeEditors = handleWorkflowEditorWindows({ ipc, iconPath, executionWindow: browserExecutionWindow, runSkill: deps.runSkill });
  // The token is read from the store on request, so one that is saved after the start is used too.
  handleRuntimeContext({ ipc, serverBase: deps.serverBase, deviceToken: () => store.getState().deviceToken });

  return {
    browserView,
    browserExecutionWindow,
    browserSession,
    openLink,
    closeLink,
    unsavedPages,
    browserExecutionOutcome,
    browserExecutionErrorOutcome,
    /** Closes the windows that a user leaves behind. */
    closeWindows() {
      // Covers the execution windows, the editors and the link window; browserView isn't called
      // here.
      browserExecutionWindow.closeAll();
      closeEditors();
      closeLink();
    },
  };
}
