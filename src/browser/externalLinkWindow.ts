/*
 * Shows web links in one reusable window, with a toolbar page on top and the browsed page below
 * it. The variable `open` holds the window and its page: `openLink` fills it, the 'closed' event
 * empties it, and the toolbar's handlers look it up on each call. Changes in the page are pushed
 * to the toolbar, which can also ask for the state. Loading and toolbar navigation go through
 * `leave`, and closing by the user through `mayClose`, so the page has a say before it is left.
 */
import { join } from 'node:path';
import { BrowserWindow, type WebContents } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import { isWebAddress } from '../../common/browser/address';
import { type LinkWindowState, linkWindowBridge } from '../../common/browser/linkWindow';
import type { Ipc } from '../ipc';
import { appRoot } from '../paths';
import type { Log } from '../shell';
import { windowPage } from './home';
import { guardLeaving, leave, mayClose } from './leaving';
import { createPageStack } from './pageStack';
import type { BrowsedPage, OpenPage } from './pages';
import { batched } from './waiting';
import { workWindowSize } from './windowSizes';

interface Options {
  ipc: Ipc;
  log: Log;
  iconPath: string;
  openPage: OpenPage;
  /** Opens an address in the system's browser. */
  openOutside(url: string): unknown;
}

/**
 * Used both to load the toolbar and to admit its contents to the bridge, so the two addresses
 * can't differ.
 */
const toolbarPage = windowPage('external-link-window');
const toolbarHeight = 48;

/** The single window that opens the product UI's links. It shares the browser's sign-ins. */
export function createExternalLinkWindow({ ipc, log, iconPath, openPage, openOutside }: Options) {
  // Undefined while there is no window, and also while `create` is still running.
  let open: { window: BrowserWindow; page: BrowsedPage } | undefined;

  function create() {
    const window = new BrowserWindow({
      ...workWindowSize(),
      show: false,
      title: '网页',
      icon: iconPath,
      backgroundColor: '#F7F5F2',
      autoHideMenuBar: true,
      webPreferences: { preload: join(appRoot, 'build/bridges/linkWindow.js'), contextIsolation: true, sandbox: true },
    });
    ipc.admit(window.webContents, 'link', [toolbarPage]);
    // This reads `page`, which is assigned only below, so it must not run before `openPage` has
    // returned.
    const pushState = batched(() => {
      if (!window.isDestroyed()) window.setTitle(page.title || '网页');
      ipc.push(window.webContents, linkWindowBridge.onState, state());
    });
    const page = openPage({
      onChange: pushState,
      onNavigate: pushState,
      // Links that would open a new window load in this one instead.
      onNewWindow({ url }) {
        // Addresses that aren't web addresses are dropped. No page is returned in either case.
        if (isWebAddress(url)) load(page, url);
        return undefined;
      },
      // The 'closed' handler below closes the page, which can lead back here; the check keeps a
      // destroyed window from being destroyed again.
      onClosed: () => window.isDestroyed() || window.destroy(),
      onShortcut(shortcut) {
        // Uses `close` and not `destroy`, so that the 'close' handler below can ask the page
        // first.
        if (shortcut === 'close') window.close();
      },
    });
    guardLeaving(page.contents);
    const stack = createPageStack();
    const arrange = () => {
      const [width, height] = window.getContentSize();
      // A content area of 1000 × 700 gives the page 1000 × 652, starting at y = 48. In a window
      // lower than the toolbar the height is 0, not negative.
      stack.arrange({ window, area: { x: 0, y: toolbarHeight, width, height: Math.max(0, height - toolbarHeight) } }, page);
    };
    stack.add(page);
    arrange();
    window.on('resize', arrange);
    // Otherwise the toolbar page's title would replace the one that `pushState` takes from the
    // browsed page.
    window.on('page-title-updated', event => event.preventDefault());
    window.on('close', event => {
      if (page.contents.isDestroyed()) return;
      // The answer arrives later, so the close is always cancelled first. `destroy` then emits no
      // 'close' event, which avoids asking again.
      event.preventDefault();
      void mayClose(page.contents).then(ok => ok && !window.isDestroyed() && window.destroy());
    });
    window.once('closed', () => {
      open = undefined;
      // A push that is still waiting would otherwise use the contents of a destroyed window.
      pushState.cancel();
      if (!page.contents.isDestroyed()) page.contents.close();
    });
    window.loadURL(toolbarPage).catch(error => log('error', `[browser] 链接窗口工具栏加载失败：${error.message}`));
    return { window, page };
  }

  function state(): LinkWindowState {
    const page = open?.page;
    // The toolbar may ask when the page is already gone, and gets an empty state instead of an
    // error.
    if (!page || page.contents.isDestroyed()) return { title: '', url: '', loading: false, canGoBack: false, canGoForward: false };
    const { navigationHistory } = page.contents;
    const { title, url, loading } = page;
    return { title, url, loading, canGoBack: navigationHistory.canGoBack(), canGoForward: navigationHistory.canGoForward() };
  }

  function openLink(url: unknown) {
    if (!isWebAddress(url)) return { opened: false, error: '无法在站内浏览器打开该地址' };
    // An open window is reused, so a new link replaces the page that it shows.
    open ??= create();
    load(open.page, url);
    if (open.window.isMinimized()) open.window.restore();
    open.window.show();
    open.window.focus();
    return { opened: true };
  }

  ipc.handle(qiwuBridge.openInAppBrowser, openLink);
  ipc.handle(linkWindowBridge.getState, state);
  // Looks the page up when the toolbar calls, not when the handler is registered, because the
  // window may have been replaced since. Without a window nothing happens.
  const go = (act: (page: WebContents) => void) => () => {
    const page = open?.page.contents;
    if (page) leave(page, () => act(page));
  };
  ipc.handle(
    linkWindowBridge.goBack,
    go(page => page.navigationHistory.goBack()),
  );
  ipc.handle(
    linkWindowBridge.goForward,
    go(page => page.navigationHistory.goForward()),
  );
  ipc.handle(
    linkWindowBridge.reload,
    go(page => page.reload()),
  );
  ipc.handle(linkWindowBridge.openSystemBrowser, () => {
    const url = open?.page.contents.getURL();
    // The check also covers the undefined that results when no window is open.
    if (isWebAddress(url)) openOutside(url);
  });

  // `closeLink` destroys the window directly, so the page isn't asked as it is when the user
  // closes it.
  return { openLink, closeLink: () => open?.window.destroy() };
}

function load({ contents }: BrowsedPage, url: string) {
  leave(contents, () => void contents.loadURL(url).catch(() => {})); // the page displays the load error
}
