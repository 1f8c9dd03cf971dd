// What `require('electron')` answers where Electron's own binary can't be had: the part of its API that the
// application uses, on Chromium. `import 'electron'` in tests leads here too.
export { app } from './app';
export { BrowserWindow } from './browserWindow';
export { ipcMain } from './ipcMain';
export { View, WebContentsView } from './views';
export { WebContents } from './webContents';
