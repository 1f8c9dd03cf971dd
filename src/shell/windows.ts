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
  /** Called when the first screen has been drawn. */
  onIdle(): void;
}

/** The main window draws its first screen before other work competes with it. */
const laterWorkDelayMs = 2_000;

/** The main window and the tray icon. Neither is shown before `open`. */
export function createWindows({ browser, guardReload, openLogs, onUsable, onIdle, ...options }: Options) {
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
      setTimeout(() => {
        if (isQuitting()) return;
        tray?.popover.get();
        onIdle();
      }, laterWorkDelayMs);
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
