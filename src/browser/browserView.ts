import { type BrowserWindow, session as sessions, type WebContents } from 'electron';
import { type BrowserTabsState, browserBridge, type Rectangle } from '../../common/bridge/browser';
import { qiwuBridge } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import type { Log, Store } from '../shell';
import type { AiDownloadHandler } from './aiDownloads';
import { handleBookmarks } from './bookmarks';
import { type AutomationTab, type BrowserViewFacade, toAutomationTab, urlOf } from './facade';
import { createFileChooserGuard } from './fileChoosers';
import { homeAddress, normalizeAddress } from './home';
import { createNavigationViews } from './navigationViews';
import { createOverlayFreeze } from './overlayFreeze';
import { BROWSER_PARTITION, type BrowsedPage, type OpenPage } from './pages';
import { guardPermissions, requestDevice } from './permissions';
import type { RecorderHooks } from './recorderHooks';
import { handleRegionPicking } from './regionPicking';
import type { BrowserSession } from './session';
import { createTabs, emptyPopups } from './tabs';
import { batched, loadWithin } from './waiting';
import { createZoom, toZoomFactor } from './zoom';

interface BrowserViewDeps {
  ipc: Ipc;
  log: Log;
  store: Pick<Store, 'getState' | 'saveState'>;
  session: BrowserSession;
  openPage: OpenPage;
  /** The main window, in which the pages lie. */
  mainWindow(): BrowserWindow | undefined;
  recorder(): RecorderHooks | undefined;
}

/** The owner of the tabs; a hosted application's view is owned by "nav:" and its id. */
const tabsOwner = 'browser';
const loadMs = 20_000;
const sizeBeforeShown = { x: 0, y: 0, width: 1280, height: 800 };

/** The browser in the main window: its tabs, and the hosted applications that are shown in their place. */
export function createBrowserView({ ipc, log, store, session, openPage, mainWindow, recorder }: BrowserViewDeps) {
  let owner: string | null = null;
  let area: Rectangle | undefined;
  let isDisposed = false;
  let attached: { window: BrowserWindow; page: BrowsedPage } | undefined;
  let routed: { page: WebContents; isOver: boolean } | undefined;
  let userZoom = toZoomFactor(store.getState().browserZoomFactor) ?? 1;
  let takeAiDownload: AiDownloadHandler | undefined;

  /** Errors of the recorder are its own. */
  function tellRecorder(tell: (hooks: RecorderHooks) => void) {
    try {
      const hooks = recorder();
      if (hooks) tell(hooks);
    } catch (error) {
      log('warn', `[browser] 录制器处理网页事件失败：${(error as Error).message}`);
    }
  }

  // ---- pages

  const wire = (page: BrowsedPage, address: string) => {
    page.view.setBounds({ ...(area ?? sizeBeforeShown), x: 0, y: 0 });
    choosers.watch(page.contents);
    tellRecorder(hooks => hooks.onTabCreated(page.id, address === homeAddress ? '' : address));
  };
  const onNavigate = (page: BrowsedPage) => {
    zoom.apply(page.contents);
    if (page.url) tellRecorder(hooks => hooks.onNavigate(page.url, page.title, page.id));
  };
  const tabs = createTabs({
    openPage,
    onNavigate,
    onOpened: wire,
    onChange: () => tellTabs(),
    onActivated() {
      if (owner !== tabsOwner) return;
      arrange();
      freeze.pageChanged();
      activePageChanged();
    },
    onEmpty() {
      if (!isDisposed) openTab();
    },
  });
  const views = createNavigationViews({
    openPage,
    log,
    onNavigate,
    onOpened: wire,
    onClosed: page => picking.closed(page),
    onNewWindow(wanted, page) {
      const take = page === shownPage() ? tabs.takeWindow(wanted, page, true) : undefined;
      if (!take) return undefined;
      return made => {
        // The new page is a tab like any other, so its section comes to the front.
        ipc.push('main', qiwuBridge.onTrayNavigate, 'browser');
        return take(made);
      };
    },
    owner: () => owner,
    setOwner,
    area: () => area,
    deviceToken: () => store.getState().deviceToken,
    isPicked: page => picking.isPicked(page),
  });
  const isOwnPage = (contents: WebContents) => [...tabs.all(), ...views.all()].some(page => page.contents === contents);

  function openTab(address = homeAddress) {
    const page = tabs.open(address);
    page.contents.loadURL(address).catch(() => {}); // the page shows what went wrong
    return page;
  }

  // ---- what is shown

  const shownPage = () => (owner === tabsOwner ? tabs.active() : views.pageOf(owner));

  /** Puts the view of the current owner into its place and takes every other one away. */
  function arrange() {
    const window = mainWindow();
    const page = freeze.isDetached() || !area ? undefined : shownPage();
    const before = attached;
    attached = page && window && !window.isDestroyed() ? { window, page } : undefined;
    if (attached && area) {
      attached.page.view.setBounds(area);
      if (before?.window !== window || before?.page !== page) attached.window.contentView.addChildView(attached.page.view);
      // The keyboard stays with the browser when it was there, and with whoever else has it.
      if (before && before.page !== page && isFocused(before.page)) attached.page.contents.focus();
    }
    if (before && before.page !== attached?.page && !before.window.isDestroyed())
      before.window.contentView.removeChildView(before.page.view);
    zoom.applyAll();
  }

  function setOwner(next: string | null) {
    owner = next;
    if (next && routed?.isOver) routed = undefined;
    arrange();
    freeze.pageChanged();
    if (!attached) focusHost();
    activePageChanged();
  }

  function focusHost() {
    const window = mainWindow();
    if (window && !window.isDestroyed() && window.isFocused()) window.webContents.focus();
  }

  const freeze = createOverlayFreeze({
    shown() {
      const page = shownPage();
      return page && area ? { contents: page.contents, owner } : undefined;
    },
    arrange,
    focusHost,
    push: state => ipc.push('main', browserBridge.onOverlayFrozen, state),
  });

  // ---- what automation acts on

  const routedPage = () => (routed?.page.isDestroyed() ? undefined : routed?.page);
  const getActiveWebContents = () => routedPage() ?? (views.pageOf(owner) ?? tabs.active())?.contents ?? null;
  function activePageChanged() {
    const page = getActiveWebContents();
    choosers.activated(page);
    tellRecorder(hooks => hooks.onActiveWebContentsChanged(page));
  }

  const zoom = createZoom({
    pages() {
      const acted = getActiveWebContents();
      const all = tabs.all().map(({ contents }) => contents);
      return acted && !all.includes(acted) ? [...all, acted] : all;
    },
    ownZoom: page => (tabs.all().some(({ contents }) => contents === page) ? userZoom : 1),
    areaWidth: () => (area ?? sizeBeforeShown).width,
  });

  const choosers = createFileChooserGuard({
    ipc,
    log,
    recorder,
    isOwnPage,
    isRoutedPage: page => page === routedPage(),
    activePage: getActiveWebContents,
  });

  // ---- downloads and permissions

  session.takeDownloads((item, page) => {
    if (!page || !isOwnPage(page) || !recorder()?.isRecording()) return false;
    tellRecorder(hooks => hooks.onDownloadTriggered(page.id, item.getURL()));
    item.cancel(); // no save dialog may cover the page
    return true;
  });
  session.takeDownloads((item, page) => {
    const routed = routedPage();
    // The window that was opened for the file may have become the routed page in place of its opener.
    const isRouted = routed && (page === routed || page === emptyPopups.get(routed));
    if (!takeAiDownload || !page || !(isOwnPage(page) || isRouted)) return false;
    const request = {
      url: item.getURL(),
      fileName: item.getFilename(),
      mimeType: item.getMimeType(),
      totalBytes: item.getTotalBytes(),
      item,
      webContents: page,
    };
    return takeAiDownload(request) === true;
  });
  guardPermissions(sessions.fromPartition(BROWSER_PARTITION), {
    applicationOf: views.applicationOf,
    mainWindow,
    onDeviceWithheld: (navId, mediaType) => ipc.push('main', browserBridge.onMediaPermissionRequired, { navId, mediaType }),
  });

  // ---- the product UI

  const state = (): BrowserTabsState => ({
    activeId: tabs.active()?.id ?? null,
    zoomFactor: userZoom,
    tabs: tabs.all().map(({ id, title, url, favicon, loading, contents }) => ({
      id,
      owner: tabsOwner,
      title,
      url,
      favicon,
      loading,
      canGoBack: !contents.isDestroyed() && contents.navigationHistory.canGoBack(),
      canGoForward: !contents.isDestroyed() && contents.navigationHistory.canGoForward(),
    })),
  });
  // A page can change its title as often as it likes.
  const tellTabs = batched(() => ipc.push('main', browserBridge.onTabs, state()));

  const unknownTab = { ok: false, error: '指定标签页不存在' };
  const withTab = (id: unknown, act: (page: BrowsedPage) => unknown) => {
    const page = tabs.find(id);
    if (!page) return unknownTab;
    act(page);
    return { ok: true };
  };

  ipc.handle(browserBridge.getState, state);
  ipc.handle(browserBridge.newTab, url => ({ ok: true, id: openTab(addressToLoad(url)).id }));
  ipc.handle(browserBridge.closeTab, id => withTab(id, closeTab));
  ipc.handle(browserBridge.activateTab, id => withTab(id, page => tabs.activate(page)));
  ipc.handle(browserBridge.reorderTab, ({ fromId, toId }) =>
    withTab(fromId, moved => {
      const before = tabs.find(toId);
      if (before) tabs.reorder(moved, before);
    }),
  );
  ipc.handle(browserBridge.navigate, ({ id, url }) => withTab(id, page => void page.contents.loadURL(addressToLoad(url)).catch(() => {})));
  ipc.handle(browserBridge.goBack, id => withTab(id, ({ contents }) => contents.navigationHistory.goBack()));
  ipc.handle(browserBridge.goForward, id => withTab(id, ({ contents }) => contents.navigationHistory.goForward()));
  ipc.handle(browserBridge.reload, id => withTab(id, ({ contents }) => contents.reload()));
  ipc.handle(browserBridge.stop, id => withTab(id, ({ contents }) => contents.stop()));
  ipc.handle(browserBridge.setZoomFactor, value => {
    const factor = toZoomFactor(value);
    if (!factor) return { ok: false };
    userZoom = factor;
    store.saveState({ browserZoomFactor: factor });
    zoom.applyAll();
    tellTabs();
    return { ok: true };
  });
  ipc.handle(browserBridge.setBounds, rectangle => {
    const whole = (value: unknown) => Math.round(Number(value)) || 0;
    const { x, y, width, height } = rectangle ?? {};
    area = { x: whole(x), y: whole(y), width: Math.max(0, whole(width)), height: Math.max(0, whole(height)) };
    arrange();
    return { ok: true };
  });
  ipc.handle(browserBridge.setVisible, isVisible => {
    if (isVisible) {
      if (!tabs.active()) openTab();
      if (owner !== tabsOwner) setOwner(tabsOwner);
    } else if (owner === tabsOwner) setOwner(null);
    return { ok: true };
  });
  ipc.handle(browserBridge.setViewOwner, (next, expected) => {
    if (!next && expected && expected !== owner) return { ok: false };
    setOwner(next || null);
    return { ok: true };
  });
  ipc.handle(browserBridge.openNavView, views.open);
  ipc.handle(browserBridge.restoreNavView, views.restore);
  ipc.handle(browserBridge.reloadNavView, views.reload);
  ipc.handle(browserBridge.closeNavView, views.close);
  ipc.handle(browserBridge.requestNavMediaPermission, requestDevice);
  ipc.handle(browserBridge.focusHost, () => mainWindow()?.webContents.focus());
  ipc.handle(browserBridge.setOverlayFrozen, ({ frozen, reason }) => freeze.setFrozen(frozen, reason));
  ipc.handle(browserBridge.overlaySnapshotPainted, freeze.painted);
  handleBookmarks({ ipc, store });
  const picking = handleRegionPicking({ ipc, pageOf: navId => views.pageOf(`nav:${navId}`), restyle: views.restyle });

  // ---- the facade

  function closeTab(page: BrowsedPage) {
    if (tabs.all().length > 1) tabs.close(page);
    else page.contents.loadURL(homeAddress).catch(() => {}); // the home page is a file of ours
  }
  const listAutomationTabs = (): AutomationTab[] => tabs.all().map((page, index) => toAutomationTab(page, index, tabs.active()));
  const activeRecord = () => listAutomationTabs().find(({ active }) => active);
  const required = (id: string) => {
    const page = tabs.find(id);
    if (!page) throw new Error(unknownTab.error);
    return page;
  };

  const facade: BrowserViewFacade = {
    getActiveWebContents,
    getActiveTabUrl: () => urlOf(getActiveWebContents()),
    listAutomationTabs,
    async openAutomationTab(url = '') {
      const { id } = openTab(addressToLoad(url));
      return listAutomationTabs().find(tab => tab.id === String(id));
    },
    async switchAutomationTab(id) {
      tabs.activate(required(id));
      return activeRecord();
    },
    async closeAutomationTab(id) {
      const page = tabs.find(id);
      if (page) closeTab(page);
      return activeRecord();
    },
    async navigateActiveOrNew(url, newTab = false) {
      if (!mainWindow()) throw new Error('内嵌浏览器当前不可用');
      const address = addressToLoad(url);
      const routedTo = routedPage();
      const page = routedTo ?? (newTab ? undefined : tabs.active()?.contents) ?? tabs.open(address).contents;
      await loadWithin(loadMs, page, address);
      return normalizeAddress(url);
    },
    lockFitWidth(width) {
      if (width > 0 && recorder()?.isRecording()) {
        log('info', `录制进行中，忽略技能临时缩放 ${width}px`);
        return false;
      }
      zoom.lock(width);
      tellTabs();
      return true;
    },
  };

  return {
    ...facade,
    /** Whether the user looks at a page of the browser. */
    isActiveSection: () => owner !== null,
    reloadActive: () => shownPage()?.contents.reload(),
    /** The main window's page starts anew: it will say again what is to be shown. */
    hostReloaded() {
      owner = null;
      freeze.reset(); // whoever held the page still has gone with the old document
      arrange();
    },
    /** A handler must give the download its place and answer before it returns. Anything but a function clears it. */
    setAiDownloadHandler(handler: AiDownloadHandler | null) {
      takeAiDownload = typeof handler === 'function' ? handler : undefined;
    },
    setAiFileChooserBlocked: choosers.setAiFileChooserBlocked,
    resetAiFileChooserBlockedResult: choosers.resetAiFileChooserBlockedResult,
    consumeAiFileChooserBlockedResult: choosers.consumeAiFileChooserBlockedResult,
    /** Leads automation to a page in another window: that of a browser task, or of an element inspection. */
    routeTo(page: WebContents) {
      routed = { page, isOver: false };
      choosers.watch(page);
      activePageChanged();
    },
    /** The task is over. Its page stays the one that is meant until the user looks at a page here. */
    routeIsOver(page: WebContents) {
      if (routed?.page !== page) return;
      routed.isOver = true;
      if (owner) this.endRoute();
    },
    /** With a page given only if automation is still led there. */
    endRoute(page?: WebContents) {
      if (!routed || (page && routed.page !== page)) return;
      routed = undefined;
      activePageChanged();
    },
    /** Whether a page is one of the tabs or hosted applications of the main window. */
    isOwnPage,
    dispose() {
      isDisposed = true; // the pages end with the application, and none takes their place
      tellTabs.cancel();
      freeze.reset();
    },
  };
}
export type BrowserView = ReturnType<typeof createBrowserView>;

const isFocused = ({ contents }: BrowsedPage) => !contents.isDestroyed() && contents.isFocused();

/** The home page comes with what it needs to search. */
const addressToLoad = (input: unknown) => {
  const address = normalizeAddress(input);
  return address === normalizeAddress('') ? homeAddress : address;
};
