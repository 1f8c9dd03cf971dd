// Replaces `require('electron')` when Electron's own binary is unavailable. It implements, on Chromium, the part of the
// API that the application uses. `import 'electron'` in tests resolves to this file too.
//
// app/       life cycle, paths, single-instance lock
// chromium/  Chromium processes and the DevTools protocol
// page/      one page: frames, loading, input, scripts
// session/   cookies, request rules, downloads, permissions
// window/    windows, views, display
// system/    dialogs, clipboard, tray, pictures
// desk/      the desktop drawn in a browser tab, and `control.ts` for tests
// pages/     scripts that run in pages
import { app } from './app/app';
import { decidePopups } from './page/popups';
import { ClientRequest } from './session/net';
import { registerSchemesAsPrivileged } from './session/protocolHandlers';
import { defaultSession, fromPartition, type Session } from './session/session';
import { BrowserWindow, closeWindows } from './window/browserWindow';

export { ipcMain } from './page/ipcMain';
export { WebContents as webContents } from './page/webContents';
export { ClipboardItem, clipboard } from './system/clipboardItems';
export { dialog } from './system/dialogs';
export { nativeImage } from './system/nativeImage';
export { safeStorage } from './system/safeStorage';
export { shell } from './system/shell';
export { powerMonitor, systemPreferences } from './system/system';
export { Notification, Tray } from './system/tray';
export { screen } from './window/display';
export { desktopCapturer } from './window/pictures';
export { View, WebContentsView } from './window/views';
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
/** The drawn desktop shows only the tray's menu. */
export const Menu = {
  buildFromTemplate: <Item extends object>(items: Item[]) => ({ items }),
  setApplicationMenu(_menu: object | null) {},
};
export const net = {
  fetch: (input: string | Request, init?: RequestInit) => defaultSession().fetch(input, init),
  request: (options: Electron.ClientRequestConstructorOptions) =>
    new ClientRequest((options.session as unknown as Session) ?? defaultSession(), options),
  isOnline: () => true,
};
