/*
 * Shows a web page in a window of its own and returns its WebContents to the caller. The browser
 * view's route points to that page from before loading starts until the window has closed. The
 * variable `open` holds the current window and is shared by both methods and the closed handler.
 */
import { BrowserWindow, type WebContents } from 'electron';
import { isWebAddress } from '../../common/browser/address';
import type { Ipc } from '../ipc';
import type { Log } from '../shell';
import type { BrowserView } from './browserView';
import { browsedPagePreferences, watchBrowsedPage } from './pages';
import { loadWithin } from './waiting';
import { workWindowSize } from './windowSizes';

interface Options {
  ipc: Ipc;
  log: Log;
  iconPath: string;
  browserView: Pick<BrowserView, 'routeTo' | 'endRoute'>;
}

const loadMs = 10_000;

/** A window for checking that a skill's elements can be found before it is run. Only one is open at a time. */
export function createInspectionWindow({ ipc, log, iconPath, browserView }: Options) {
  let open: BrowserWindow | undefined;

  /** Returns false if no window was open. */
  function close() {
    if (!open || open.isDestroyed()) return false;
    // destroy() doesn't let the page object, but still emits 'closed', so the handler below cleans
    // up.
    open.destroy();
    return true;
  }

  return {
    close,
    async open({ skillName, initialUrl }: { skillName?: string; initialUrl?: string }): Promise<WebContents> {
      // Comes before the address check, so a rejected address also ends the previous inspection.
      close();
      if (!isWebAddress(initialUrl)) throw new Error('该技能没有可用于元素检查的起始网页，请先配置“打开网页”节点');
      const window = new BrowserWindow({
        ...workWindowSize(),
        title: `元素检查 · ${skillName || '浏览器技能'}`,
        icon: iconPath,
        autoHideMenuBar: true,
        webPreferences: browsedPagePreferences,
      });
      open = window;
      const page = window.webContents;
      // Keeps the page's own title from replacing the one set above.
      window.on('page-title-updated', event => event.preventDefault());
      window.once('closed', () => {
        // If a newer window has been stored meanwhile, the end of an older one must not clear it.
        if (open === window) open = undefined;
        browserView.endRoute(page);
      });
      watchBrowsedPage(page, { ipc, log });
      page.setWindowOpenHandler(() => ({ action: 'deny' }));
      browserView.routeTo(page);
      await loadWithin(loadMs, page, initialUrl);
      return page;
    },
  };
}
