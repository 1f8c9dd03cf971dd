import { app, BrowserWindow, type WebContents } from 'electron';
import type { Ipc } from '../ipc';
import type { Log } from './log';
import { createMainWindow } from './mainWindow';
import { type AppTray, createTray } from './tray';

interface Options {
  ipc: Ipc;
  log: Log;
  label: string;
  iconPath: string;
  isQuitting(): boolean;
  openLogs(): void;
  guardReload(page: WebContents): void;
  browser: { browserView: Parameters<typeof createMainWindow>[0]['browser'] };
  reportFailure(error: unknown, kind: string): void;
  /** Called once the product UI has loaded. */
  onUsable(): void;
}

/** The main window draws its first screen before a second window competes with it. */
const popoverPreloadDelayMs = 2_000;

/** The main window and the tray icon. Neither is shown before `open`. */
export function createWindows({ browser, guardReload, openLogs, onUsable, ...options }: Options) {
  const { ipc, log, label, iconPath, isQuitting } = options;
  let tray: AppTray | undefined;
  const mainWindow = createMainWindow({
    ipc,
    log,
    title: label,
    iconPath,
    isQuitting,
    openLogs,
    guardReload,
    browser: browser.browserView,
    onHiddenInTray: () => tray?.explainHiding(),
    onUsable() {
      log('info', '界面已就绪');
      // The popover is preloaded while hidden, so that it opens without delay.
      setTimeout(() => !isQuitting() && tray?.popover.get(), popoverPreloadDelayMs);
      onUsable();
    },
  });
  app.on('second-instance', mainWindow.show);
  return {
    mainWindow,
    tray: () => tray,
    open() {
      mainWindow.create();
      tray = createTray({ ...options, mainWindow });
      mainWindow.show();
      app.on('activate', () => {
        if (BrowserWindow.getAllWindows().length === 0) mainWindow.show();
      });
    },
  };
}
