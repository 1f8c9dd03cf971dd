import { join } from 'node:path';
import { type Session, session, type WebContents, WebContentsView } from 'electron';
import { failureTitle, isWebAddress } from '../../common/browser/address';
import { callInPage, ERR_ABORTED } from '../callInPage';
import type { Ipc } from '../ipc';
import { pageCall } from '../pageScript';
import { appRoot } from '../paths';
import type { Log } from '../shell';
import { isBrowserHomeUrl } from './home';
import { handleLeaving, leave } from './leaving';
import { forgetWindowName, reportOpened } from './openedWindows';
import { answerLikeOpener, handlePageDialogs } from './pageDialogs';
import { hearActs } from './taskPage';
import { isPress } from './userInput';

/** Cookies and sign-ins that the user's tabs and every automation share. */
const partition = 'persist:qiwu-browser';

type Preparation = (pages: Session) => void;
const preparations: Preparation[] = [];
let opened: Session | undefined;

/** The session of all browsed pages. Opening it takes 0.1 s, so it is opened with the first page and not while the application starts. */
export function openBrowserSession(): Session {
  if (!opened) {
    opened = session.fromPartition(partition);
    for (const prepare of preparations) prepare(opened);
  }
  return opened;
}

/** Calls `prepare` before the session's first page is created. */
export function prepareBrowserSession(prepare: Preparation) {
  if (opened) prepare(opened);
  else preparations.push(prepare);
}

export const browsedPagePreferences = {
  // A getter, so that every page that is created with these preferences finds its session prepared.
  get partition() {
    openBrowserSession();
    return partition;
  },
  preload: join(appRoot, 'build/bridges/browserTab.js'),
  nodeIntegrationInSubFrames: true, // the preload script runs in every frame
  nodeIntegration: false,
  contextIsolation: true,
  sandbox: true,
  backgroundThrottling: false,
  focusOnNavigation: false, // a task's page would take the keyboard from the user, who is writing elsewhere
};

/** A browsed page in a native view, with its current state. */
export interface BrowsedPage {
  readonly id: number;
  readonly view: WebContentsView;
  readonly contents: WebContents;
  /** Empty until the page sets a title. */
  title: string;
  /** The current address, or the one that the application is loading. Empty for the home page. */
  url: string;
  favicon: string;
  loading: boolean;
  /** The page's process has ended; the page stays empty until it is loaded again. */
  crashed: boolean;
}

/** A page's request to open a window. */
export interface WantedWindow {
  url: string;
  inBackground: boolean;
  /** True for the first window opened after a key press or click in the page, by its user or a task. */
  isAskedFor: boolean;
}

/** Creates the page for a requested window, from the contents that the runtime created if there are any. */
export type TakeWindow = (made?: WebContents) => BrowsedPage;

/** Shortcuts that act on the page's tab. */
type TabShortcut = 'close' | 'zoomIn' | 'zoomOut' | 'zoomReset';

export interface PageEvents {
  onChange?(page: BrowsedPage): void;
  /** Called after a navigation, including one within the document, once address and title are known. */
  onNavigate?(page: BrowsedPage): void;
  /** Returning undefined denies the window. */
  onNewWindow?(wanted: WantedWindow, page: BrowsedPage): TakeWindow | undefined;
  onClosed?(page: BrowsedPage): void;
  /** The page has crashed again and stays empty. */
  onGivenUp?(page: BrowsedPage): void;
  /** The user has pressed a shortcut in the page. */
  onShortcut?(shortcut: TabShortcut, page: BrowsedPage): void;
}

/** Adopts the `made` contents if given, else creates new ones. */
export type OpenPage = (events?: PageEvents, made?: WebContents) => BrowsedPage;

/** Creates the pages that users and tasks browse in. */
export function createPageOpener({ ipc, log }: { ipc: Ipc; log: Log }): OpenPage {
  return (events, made) => {
    const view = new WebContentsView({ webPreferences: { ...browsedPagePreferences }, ...(made && { webContents: made }) });
    const contents = view.webContents;
    const page: BrowsedPage = { id: contents.id, view, contents, title: '', url: '', favicon: '', loading: false, crashed: false };
    watchBrowsedPage(contents, { ipc, log });
    follow(page, events ?? {});
    return page;
  };
}

/** Applies the rules common to all browsed pages, in any window. */
export function watchBrowsedPage(contents: WebContents, { ipc, log }: { ipc: Ipc; log: Log }) {
  ipc.admit(contents, 'page');
  contents.setZoomMode('isolated'); // otherwise a task's page would share its zoom with the user's pages of the same site
  handlePageDialogs(contents);
  handleLeaving(contents);
  contents.setMaxListeners(0); // each pending call into the page adds a listener for the document's unload
  contents.on('will-frame-navigate', event => {
    // Pages may not navigate to files or to the application's own schemes. Links to other programs need the user's consent.
    if (/^(file|qiwu-[\w-]+):/i.test(event.url)) event.preventDefault();
  });
  contents.on('before-input-event', (event, { type, key, control, meta, alt }) => {
    if (type !== 'keyDown' || !(control || meta) || alt || key.toLowerCase() !== 'r') return;
    event.preventDefault(); // the menu's shortcut would reload the whole window
    leave(contents, () => contents.reload());
  });
  contents.on('did-fail-load', (_event, code, reason, url, isMainFrame) => {
    if (!isMainFrame || code === ERR_ABORTED) return;
    // The runtime leaves the page blank after a failed load.
    callInPage(contents, pageCall('showLoadFailure', { url, reason })).catch(() => {}); // the user has navigated away
  });
  contents.on('render-process-gone', (_event, { reason }) => log('error', `[browser] 网页进程异常退出：${reason}`));
}

const shortcuts: Record<string, TabShortcut> = {
  w: 'close',
  '+': 'zoomIn',
  '=': 'zoomIn',
  '-': 'zoomOut',
  _: 'zoomOut',
  '0': 'zoomReset',
};
/** A page that crashes again within this time isn't reloaded. */
const crashLoopMs = 30_000;

/** The shortcuts of the application's menu act on the window, so a browsed page takes those that mean its tab. */
function followKeys(page: BrowsedPage, onShortcut: PageEvents['onShortcut']) {
  const { contents } = page;
  contents.on('before-input-event', (event, { type, key, control, meta, alt }) => {
    if (type !== 'keyDown' || !(control || meta) || alt) return;
    const shortcut = shortcuts[key.toLowerCase()];
    if (!shortcut) return;
    event.preventDefault();
    onShortcut?.(shortcut, page);
  });
}

function follow(page: BrowsedPage, { onChange, onNavigate, onNewWindow, onClosed, onGivenUp, onShortcut }: PageEvents) {
  const { contents } = page;
  const changed = (change: Partial<BrowsedPage>) => {
    Object.assign(page, change);
    onChange?.(page);
  };
  const place = (url = contents.getURL()) => (isBrowserHomeUrl(url) ? '' : url);
  contents.on('did-start-loading', () => changed({ loading: true }));
  contents.on('did-stop-loading', () => {
    // A reloaded document with the same title doesn't report it again.
    const title = page.title || !page.url ? page.title : ownTitle(contents);
    changed({ loading: false, url: place(), title });
  });
  contents.on('did-start-navigation', ({ url, isMainFrame, isSameDocument, initiator }) => {
    // Show the address of a page-initiated navigation only after it commits; otherwise a page could spoof the address field. The home page can't.
    if (isMainFrame && !isSameDocument && (!initiator || !place())) changed({ url: place(url) });
  });
  contents.on('page-title-updated', (_event, title) => changed({ title: page.url ? title : '' }));
  contents.on('page-favicon-updated', (_event, icons) => changed({ favicon: icons.find(isWebAddress) ?? '' }));
  contents.on('did-navigate', () => {
    changed({ url: place(), title: '', favicon: '', crashed: false });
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
  let lastCrash = 0;
  contents.on('render-process-gone', () => {
    const isLoop = Date.now() - lastCrash < crashLoopMs;
    lastCrash = Date.now();
    changed({ loading: false, crashed: true, title: '网页已崩溃', favicon: '' });
    if (isLoop) onGivenUp?.(page);
    else contents.reload();
  });
  followKeys(page, onShortcut);
  let isPressed = false;
  contents.on('input-event', (_event, { type }) => {
    if (isPress(type)) isPressed = true;
  });
  hearActs(contents, () => {
    isPressed = true;
  });
  contents.setWindowOpenHandler(({ url, disposition }) => {
    const take = onNewWindow?.({ url, inBackground: disposition === 'background-tab', isAskedFor: isPressed }, page);
    isPressed = false;
    if (!take) return { action: 'deny' };
    return {
      action: 'allow',
      outlivesOpener: true,
      overrideBrowserWindowOptions: { webPreferences: browsedPagePreferences },
      createWindow(options) {
        const opened = take((options as { webContents?: WebContents }).webContents).contents;
        answerLikeOpener(opened, contents);
        reportOpened(opened, contents);
        forgetWindowName(opened);
        return opened;
      },
    };
  });
  contents.once('destroyed', () => onClosed?.(page));
}

/** Empty for a document without a title, for which the runtime answers the address in a readable form. */
function ownTitle(contents: WebContents) {
  const title = contents.getTitle();
  const isAddress = [title, `http://${title}`].some(text => URL.parse(text)?.href === contents.getURL());
  return isAddress ? '' : title;
}
