// What `require('electron')` answers where Electron's own binary can't be had: the part of its API that the
// application uses, on Chromium. `import 'electron'` in tests leads here too.
import { app } from './app';
import { BrowserWindow, closeWindows } from './browserWindow';
import { decidePopups } from './popups';
import { registerSchemesAsPrivileged } from './protocolHandlers';
import { defaultSession, fromPartition } from './session';

export { ClipboardItem, clipboard } from './clipboardItems';
export { dialog } from './dialogs';
export { screen } from './display';
export { ipcMain } from './ipcMain';
export { nativeImage } from './nativeImage';
export { desktopCapturer } from './pictures';
export { safeStorage } from './safeStorage';
export { shell } from './shell';
export { Menu, nativeTheme, powerMonitor, systemPreferences } from './system';
export { Notification, Tray } from './tray';
export { View, WebContentsView } from './views';
export { WebContents as webContents } from './webContents';
export { app, BrowserWindow };

app.closeWindows = closeWindows;
decidePopups((options, page) => new BrowserWindow(options, page));

export const session = {
  fromPartition,
  get defaultSession() {
    return defaultSession();
  },
};
export const protocol = {
  registerSchemesAsPrivileged,
  handle: (...rule: Parameters<ReturnType<typeof defaultSession>['protocol']['handle']>) => defaultSession().protocol.handle(...rule),
  unhandle: (scheme: string) => defaultSession().protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => defaultSession().protocol.isProtocolHandled(scheme),
};
export const net = {
  fetch: (input: string | Request, init?: RequestInit) => defaultSession().fetch(input, init),
  isOnline: () => true,
};
