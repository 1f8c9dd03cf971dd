import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { BrowserWindow, type BrowserWindowConstructorOptions } from 'electron';
import type { WindowKind } from '../common/bridge/contract';
import { ownPagesArgument } from '../common/ownPages';
import type { Ipc } from './ipc';
import { appRoot } from './paths';

const file = (path: string) => pathToFileURL(join(appRoot, path)).href;
const builtUi = 'build/ui/index.html';

/** Where the product UI is served during development; empty when the application shows its own files. */
const developmentAddress = process.env.QIWU_APP_DEV_URL || (process.env.QIWU_APP_DEV ? 'http://127.0.0.1:5560' : '');

/** The pages that may have `window.qiwu`, by their exact addresses. */
export const ownPages = {
  product: developmentAddress ? new URL(developmentAddress).href : file(builtUi),
  panel: file('build/windows/panel/index.html'),
  canvas: file('build/windows/canvas/index.html'),
};

/** Whether an origin is that of the application's own pages. A web page can't navigate its window to a file. */
export const isOwnOrigin = (origin: string) => origin === 'file://' || (origin !== 'null' && origin === new URL(ownPages.product).origin);

/** A window for one of the application's own pages: it has the bridge and can't navigate to another page. */
export function createOwnWindow(ipc: Ipc, kind: WindowKind, options: BrowserWindowConstructorOptions) {
  const window = new BrowserWindow({
    ...options,
    webPreferences: {
      preload: join(appRoot, 'build/bridges/product.js'),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      backgroundThrottling: false, // a hidden window's timers would run once a minute, and notices with them
      additionalArguments: [ownPagesArgument(Object.values(ownPages))],
    },
  });
  const contents = window.webContents;
  // The pages position native views, which are measured without zoom. The runtime remembers a zoom across restarts.
  contents.on('did-navigate', () => contents.setZoomFactor(1));
  ipc.admit(contents, kind, Object.values(ownPages));
  return window;
}

/** Loads the product UI, optionally at a route; if the UI was not built, loads the binding panel instead. */
export async function loadProductApp(window: BrowserWindow, hash = '') {
  const built = developmentAddress || existsSync(join(appRoot, builtUi));
  const address = built ? ownPages.product + (hash && `#${hash}`) : ownPages.panel;
  await window.loadURL(address).catch(() => {
    // the window's own handler logs why a page did not load
  });
}
