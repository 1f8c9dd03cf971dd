import { join } from 'node:path';
import { type WebContents, WebContentsView } from 'electron';
import { failureTitle, isWebAddress } from '../../common/browser/address';
import { callInPage, ERR_ABORTED } from '../callInPage';
import type { Ipc } from '../ipc';
import { pageCall } from '../pageScript';
import { appRoot } from '../paths';
import type { Log } from '../shell';
import { isBrowserHomeUrl } from './home';

/** Cookies and sign-ins that the user's tabs and every automation share. */
export const BROWSER_PARTITION = 'persist:qiwu-browser';

export const browsedPagePreferences = {
  partition: BROWSER_PARTITION,
  preload: join(appRoot, 'build/bridges/browserTab.js'),
  nodeIntegrationInSubFrames: true, // the script is for every frame
  nodeIntegration: false,
  contextIsolation: true,
  sandbox: true,
  backgroundThrottling: false,
  safeDialogs: true, // an endless row of alerts can be ended
  safeDialogsMessage: '不再显示此网页的对话框',
};

/** A browsed page in a native view, with what there is to tell about it. */
export interface BrowsedPage {
  readonly id: number;
  readonly view: WebContentsView;
  readonly contents: WebContents;
  /** Empty until the page names itself. */
  title: string;
  /** Where the page is, or where the application leads it. Empty for the home page. */
  url: string;
  favicon: string;
  loading: boolean;
}

/** A window that a page wants. */
export interface WantedWindow {
  url: string;
  inBackground: boolean;
  /** Somebody has pressed a key or button in the page, and this is the first window since. */
  isAskedFor: boolean;
}

/** Makes the page for a wanted window: out of what the runtime has made for it, where that is given. */
export type TakeWindow = (made?: WebContents) => BrowsedPage;

export interface PageEvents {
  onChange?(page: BrowsedPage): void;
  /** A new document or another address within it, once address and title are known. */
  onNavigate?(page: BrowsedPage): void;
  /** Without an answer the page gets none. */
  onNewWindow?(wanted: WantedWindow, page: BrowsedPage): TakeWindow | undefined;
  onClosed?(page: BrowsedPage): void;
}

/** Takes over the `made` contents, else makes new ones. */
export type OpenPage = (events?: PageEvents, made?: WebContents) => BrowsedPage;

/** Makes the pages that people and tasks browse in. */
export function createPageOpener({ ipc, log }: { ipc: Ipc; log: Log }): OpenPage {
  return (events, made) => {
    const view = new WebContentsView(made ? { webContents: made } : { webPreferences: browsedPagePreferences });
    const contents = view.webContents;
    const page: BrowsedPage = { id: contents.id, view, contents, title: '', url: '', favicon: '', loading: false };
    watchBrowsedPage(contents, { ipc, log });
    follow(page, events ?? {});
    return page;
  };
}

/** What holds for every browsed page, in whatever window it lies. */
export function watchBrowsedPage(contents: WebContents, { ipc, log }: { ipc: Ipc; log: Log }) {
  ipc.admit(contents, 'page');
  contents.setZoomMode('isolated'); // otherwise all pages of a site share one zoom, a task's with the user's
  contents.setMaxListeners(0); // each running call into the page listens for the end of its document
  contents.on('will-frame-navigate', event => {
    // Files and the application's own schemes are no places for a page to go to. For other programs the user is asked.
    if (/^(file|qiwu-[\w-]+):/i.test(event.url)) event.preventDefault();
  });
  contents.on('will-prevent-unload', event => event.preventDefault()); // a page can't hold its visitors
  contents.on('before-input-event', (event, { type, key, control, meta, shift, alt }) => {
    if (type !== 'keyDown' || !(control || meta) || shift || alt || key.toLowerCase() !== 'r') return;
    event.preventDefault();
    contents.reload();
  });
  contents.on('did-fail-load', (_event, code, reason, url, isMainFrame) => {
    if (!isMainFrame || code === ERR_ABORTED) return;
    // The runtime leaves the page blank when it can't be had.
    callInPage(contents, pageCall('showLoadFailure', { url, reason })).catch(() => {}); // the user has gone elsewhere
  });
  contents.on('render-process-gone', (_event, { reason }) => log('error', `[browser] 网页进程异常退出：${reason}`));
}

function follow(page: BrowsedPage, { onChange, onNavigate, onNewWindow, onClosed }: PageEvents) {
  const { contents } = page;
  const changed = (change: Partial<BrowsedPage>) => {
    Object.assign(page, change);
    onChange?.(page);
  };
  const place = (url = contents.getURL()) => (isBrowserHomeUrl(url) ? '' : url);
  contents.on('did-start-loading', () => changed({ loading: true }));
  contents.on('did-stop-loading', () => changed({ loading: false, url: place() }));
  contents.on('did-start-navigation', ({ url, isMainFrame, isSameDocument, initiator }) => {
    // Where a page itself wants to go is shown only once it is there, or it could show any address over its own content.
    if (isMainFrame && !isSameDocument && (!initiator || !contents.getURL())) changed({ url: place(url) });
  });
  contents.on('page-title-updated', (_event, title) => changed({ title: page.url ? title : '' }));
  contents.on('page-favicon-updated', (_event, icons) => changed({ favicon: icons.find(isWebAddress) ?? '' }));
  contents.on('did-navigate', () => {
    changed({ url: place(), title: '', favicon: '' });
    onNavigate?.(page);
  });
  contents.on('did-fail-load', (_event, code, _reason, _url, isMainFrame) => {
    if (isMainFrame && code !== ERR_ABORTED) changed({ title: failureTitle, favicon: '' });
  });
  contents.on('did-navigate-in-page', (_event, _url, isMainFrame) => {
    if (!isMainFrame) return;
    changed({ url: place() });
    onNavigate?.(page);
  });
  let isPressed = false;
  contents.on('input-event', (_event, { type }) => {
    if (type === 'mouseDown' || type === 'rawKeyDown' || type === 'keyDown') isPressed = true;
  });
  contents.setWindowOpenHandler(({ url, disposition }) => {
    const take = onNewWindow?.({ url, inBackground: disposition === 'background-tab', isAskedFor: isPressed }, page);
    isPressed = false;
    if (!take) return { action: 'deny' };
    return {
      action: 'allow',
      outlivesOpener: true,
      overrideBrowserWindowOptions: { webPreferences: browsedPagePreferences },
      createWindow: options => take((options as { webContents?: WebContents }).webContents).contents,
    };
  });
  contents.once('destroyed', () => onClosed?.(page));
}
