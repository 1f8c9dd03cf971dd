import { app, type BrowserWindow, screen, type WebContents } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import { createOwnWindow, loadProductApp } from '../ownWindow';
import { hideInsteadOfClosing } from './hideInsteadOfClosing';
import { type MainPageOptions, watchMainPage } from './mainPage';
import { mainWindowSize } from './windowSize';

interface Options extends MainPageOptions {
  ipc: Ipc;
  title: string;
  iconPath: string;
  /** Called with the new window's page, to ask before a reload discards what was typed there. */
  guardReload(page: WebContents): void;
  /** Called when the window is hidden on a system where users could think that the application has quit. */
  onHiddenInTray(): void;
}

const isMac = process.platform === 'darwin';
/** How often the page's storage is written to disk. By itself the browser waits up to a minute, which a crash would lose. */
const storageMs = 5000;

/** The window with the product UI. It is created on first use, and hidden rather than closed. */
export function createMainWindow(options: Options) {
  const { ipc } = options;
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
    const storing = setInterval(() => created.webContents.session.flushStorageData(), storageMs);
    created.once('closed', () => {
      clearInterval(storing);
      if (window === created) window = undefined;
    });
    reportWindowState(created);
    watchMainPage(created, options);
    options.guardReload(created.webContents);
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
