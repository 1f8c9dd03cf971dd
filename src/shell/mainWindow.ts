import { app, type BrowserWindow, screen, type WebContents } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import { ERR_ABORTED } from '../callInPage';
import type { Ipc } from '../ipc';
import { createOwnWindow, loadProductApp } from '../ownWindow';
import { showMessageBox } from '../showMessageBox';
import { hideInsteadOfClosing } from './hideInsteadOfClosing';
import type { Log } from './log';
import { mainWindowSize } from './windowSize';

interface Options {
  ipc: Ipc;
  log: Log;
  title: string;
  iconPath: string;
  isQuitting(): boolean;
  openLogs(): void;
  /** Called with the new window's page, to ask before a reload discards what was typed there. */
  guardReload(page: WebContents): void;
  /** The built-in browser, whose pages are shown in this window. */
  browser: { isActiveSection(): boolean; reloadActive(): void; hostReloaded(): void };
  /** Called when the window is hidden on a system where users could think that the application has quit. */
  onHiddenInTray(): void;
  /** Called after the page's final load, which shows that this version of the application works. */
  onUsable(): void;
}

const isMac = process.platform === 'darwin';

/** The window with the product UI. It is created on first use, and hidden rather than closed. */
export function createMainWindow(options: Options) {
  const { ipc, log, browser } = options;
  let window: BrowserWindow | undefined;
  const isMaximized = () => Boolean(window && (isMac ? window.isFullScreen() : window.isMaximized()));
  const isFocused = () => Boolean(window?.isFocused() && window.isVisible());

  function create() {
    const created = createOwnWindow(ipc, 'main', {
      ...mainWindowSize(screen.getPrimaryDisplay().workAreaSize),
      show: false,
      frame: false,
      resizable: true,
      title: options.title,
      icon: options.iconPath,
      backgroundColor: '#FFF8F1',
    });
    window = created;
    created.once('closed', () => {
      if (window === created) window = undefined;
    });
    reportWindowState(created);
    watchPage(created);
    options.guardReload(created.webContents);
    handleKeys(created);
    followLoads(created);
    hideInsteadOfClosing(created, { isQuitting: options.isQuitting, onHidden: options.onHiddenInTray });
    void loadProductApp(created);
    if (process.env.QIWU_APP_DEV) created.webContents.openDevTools({ mode: 'detach' });
    return created;
  }

  function reportWindowState(created: BrowserWindow) {
    const reportMaximized = () => ipc.push(created.webContents, qiwuBridge.onWindowMaxState, isMaximized());
    const reportFocus = () => ipc.push(created.webContents, qiwuBridge.onWindowFocus, isFocused());
    created.on('maximize', reportMaximized);
    created.on('unmaximize', reportMaximized);
    created.on('enter-full-screen', reportMaximized);
    created.on('leave-full-screen', reportMaximized);
    created.on('focus', reportFocus);
    created.on('blur', reportFocus);
    created.on('show', reportFocus);
    created.on('hide', reportFocus);
  }

  function watchPage(created: BrowserWindow) {
    const page = created.webContents;
    page.on('render-process-gone', async (_event, { reason, exitCode }) => {
      log('error', `渲染进程崩溃：reason=${reason} exitCode=${exitCode}`);
      if (options.isQuitting() || created.isDestroyed()) return;
      const question = {
        type: 'error' as const,
        title: '界面崩溃了',
        message: `渲染进程异常退出（${reason}）`,
        detail: '已记录到日志。点击“重新加载”重试，或点击“打开日志”查看详情。',
        buttons: ['重新加载', '打开日志', '忽略'],
        defaultId: 0,
        cancelId: 2,
      };
      const { response } = await showMessageBox(question, created);
      if (response === 0 && !created.isDestroyed()) page.reload();
      if (response === 1) options.openLogs();
    });
    page.on('did-fail-load', (_event, code, description, address) => {
      if (code !== ERR_ABORTED) log('error', `页面加载失败：${code} ${description} ${address}`);
    });
    page.on('console-message', ({ level, message, sourceId, lineNumber }) => {
      if (level === 'error') log('error', `[console] ${message} (${sourceId || ''}:${lineNumber || ''})`);
    });
  }

  function handleKeys(created: BrowserWindow) {
    created.webContents.on('before-input-event', (event, { type, key, control, meta, shift, alt }) => {
      if (type !== 'keyDown') return;
      const command = control || meta;
      const letter = key.toLowerCase();
      const isToolsKey = key === 'F12' || (command && shift && letter === 'i');
      // The menu has the same shortcut and would close the developer tools again.
      created.webContents.setIgnoreMenuShortcuts(isToolsKey);
      if (isToolsKey) created.webContents.toggleDevTools();
      if (command && !shift && !alt && letter === 'r' && browser.isActiveSection()) {
        event.preventDefault();
        browser.reloadActive();
      }
    });
  }

  function followLoads(created: BrowserWindow) {
    let loads = 0;
    let showsErrorPage = false;
    // Not on load start: that also fires for frames, and for links that open in another window.
    created.webContents.on('did-navigate', () => {
      showsErrorPage = false;
      browser.hostReloaded();
    });
    created.webContents.on('did-fail-load', (_event, code, _description, _address, isMainFrame) => {
      if (isMainFrame && code !== ERR_ABORTED) showsErrorPage = true;
    });
    created.webContents.on('did-finish-load', () => {
      if (showsErrorPage) return; // an error page finishes loading too
      loads += 1;
      if (loads === 1) {
        // With occlusion detection off, input methods don't work in the first document; a reload fixes that.
        setTimeout(() => {
          if (!created.isDestroyed()) created.webContents.reload();
        }, 120);
        return;
      }
      created.webContents.focus();
      if (loads === 2) options.onUsable();
    });
  }

  return {
    /** Undefined before the first `show` and after the window has been destroyed. */
    get: () => window,
    create,
    isMaximized,
    isFocused,

    show() {
      const shown = window ?? create();
      if (process.platform === 'win32') shown.setSkipTaskbar(false);
      if (shown.webContents.isCrashed()) shown.webContents.reload(); // the user has dismissed the question about the crash
      if (shown.isMinimized()) shown.restore();
      shown.show();
      // Without this, the window may not get the keyboard focus after start-up.
      if (isMac) app.focus({ steal: true });
      shown.focus();
    },

    openDevTools() {
      this.show();
      window?.webContents.openDevTools({ mode: 'detach' });
    },

    /** Returns whether the window is now maximized (on macOS, in full screen). */
    toggleMaximized() {
      if (!window) return false;
      if (isMac) window.setFullScreen(!window.isFullScreen());
      else if (window.isMaximized()) window.unmaximize();
      else window.maximize();
      return isMaximized();
    },
  };
}
export type MainWindow = ReturnType<typeof createMainWindow>;
