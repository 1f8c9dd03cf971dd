import type { BrowserWindow } from 'electron';
import { ERR_ABORTED } from '../callInPage';
import { showMessageBox } from '../showMessageBox';
import type { Log } from './log';

export interface MainPageOptions {
  log: Log;
  isQuitting(): boolean;
  openLogs(): void;
  /** The built-in browser, whose pages are shown in this window. */
  browser: { isActiveSection(): boolean; reloadActive(): void; hostReloaded(): void };
  /** Called after the page's final load, which shows that this version of the application works. */
  onUsable(): void;
}

/** Looks after the page with the product UI: its failures, its shortcuts and its loads. */
export function watchMainPage(window: BrowserWindow, options: MainPageOptions) {
  recordFailures(window, options);
  handleKeys(window, options);
  followLoads(window, options);
}

/** Records the page's errors, and offers to reload it after a crash. */
function recordFailures(window: BrowserWindow, { log, isQuitting, openLogs }: MainPageOptions) {
  const page = window.webContents;
  page.on('render-process-gone', async (_event, { reason, exitCode }) => {
    log('error', `渲染进程崩溃：reason=${reason} exitCode=${exitCode}`);
    if (isQuitting() || window.isDestroyed()) return;
    const question = {
      type: 'error' as const,
      title: '界面崩溃了',
      message: `渲染进程异常退出（${reason}）`,
      detail: '已记录到日志。点击“重新加载”重试，或点击“打开日志”查看详情。',
      buttons: ['重新加载', '打开日志', '忽略'],
      defaultId: 0,
      cancelId: 2,
    };
    const { response } = await showMessageBox(question, window);
    if (response === 0 && !window.isDestroyed()) page.reload();
    if (response === 1) openLogs();
  });
  page.on('did-fail-load', (_event, code, description, address) => {
    if (code !== ERR_ABORTED) log('error', `页面加载失败：${code} ${description} ${address}`);
  });
  page.on('console-message', ({ level, message, sourceId, lineNumber }) => {
    if (level === 'error') log('error', `[console] ${message} (${sourceId || ''}:${lineNumber || ''})`);
  });
}

function handleKeys(window: BrowserWindow, { browser }: MainPageOptions) {
  window.webContents.on('before-input-event', (event, { type, key, control, meta, shift, alt }) => {
    if (type !== 'keyDown') return;
    const command = control || meta;
    const letter = key.toLowerCase();
    const isToolsKey = key === 'F12' || (command && shift && letter === 'i');
    // The menu has the same shortcut and would close the developer tools again.
    window.webContents.setIgnoreMenuShortcuts(isToolsKey);
    if (isToolsKey) window.webContents.toggleDevTools();
    if (command && !shift && !alt && letter === 'r' && browser.isActiveSection()) {
      event.preventDefault();
      browser.reloadActive();
    }
  });
}

function followLoads(window: BrowserWindow, { browser, onUsable }: MainPageOptions) {
  let loads = 0;
  let showsErrorPage = false;
  // Not on load start: that also fires for frames, and for links that open in another window.
  window.webContents.on('did-navigate', () => {
    showsErrorPage = false;
    browser.hostReloaded();
  });
  window.webContents.on('did-fail-load', (_event, code, _description, _address, isMainFrame) => {
    if (isMainFrame && code !== ERR_ABORTED) showsErrorPage = true;
  });
  window.webContents.on('did-finish-load', () => {
    if (showsErrorPage) return; // an error page finishes loading too
    loads += 1;
    if (loads === 1) {
      // With occlusion detection off, input methods don't work in the first document; a reload fixes that.
      setTimeout(() => {
        if (!window.isDestroyed()) window.webContents.reload();
      }, 120);
      return;
    }
    window.webContents.focus();
    if (loads === 2) onUsable();
  });
}
