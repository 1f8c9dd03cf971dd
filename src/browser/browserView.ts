import type { BrowserWindow, WebContents } from 'electron';
import { browserBridge } from '../../common/bridge/browser';
import { qiwuBridge } from '../../common/bridge/index';
import { zoomStepsAround } from '../../common/browser/zoomSteps';
import type { Ipc } from '../ipc';
import type { Log, Store } from '../shell';
import { offerAiDownloads } from './aiDownloads';
import { handleBookmarks } from './bookmarks';
import { handleHostedApplications, handleStage, handleTabs } from './browserViewBridge';
import { createFileChooserGuard } from './fileChoosers';
import { homeAddress } from './home';
import { guardLeaving, handleWaitingPages, leave } from './leaving';
import { createNavigationViews } from './navigationViews';
import { type BrowsedPage, type OpenPage, type PageEvents, prepareBrowserSession, type TakeWindow, type WantedWindow } from './pages';
import { guardPermissions } from './permissions';
import { createRecorderNotifier, type RecorderHooks, recordDownloads } from './recorderHooks';
import { handleRegionPicking } from './regionPicking';
import { createRoute } from './route';
import type { BrowserSession } from './session';
import { createStage, type Stage, tabsOwner } from './stage';
import { createTabs, type Tabs } from './tabs';
import { isTaskPage } from './taskPage';
import { closeTabIfAllowed, createTabsOfUsers, createUserFacade, describeTabs, openTab } from './userTabs';
import { batched } from './waiting';
import { createZoom, toZoomFactor } from './zoom';

interface BrowserViewDeps {
  ipc: Ipc;
  log: Log;
  store: Pick<Store, 'getState' | 'saveState'>;
  session: BrowserSession;
  openPage: OpenPage;
  /** The main window, which contains the pages. */
  mainWindow(): BrowserWindow | undefined;
  recorder(): RecorderHooks | undefined;
}

/** The browser in the main window: its tabs, and the hosted applications that are shown in their place. */
export function createBrowserView(deps: BrowserViewDeps) {
  const { ipc, log, store, session, mainWindow, recorder } = deps;
  const notifyRecorder = createRecorderNotifier(recorder, log);

  const stage: Stage = createStage({
    mainWindow,
    pageOf: owner => (owner === tabsOwner ? tabs.active() : views.pageOf(owner)),
    onArranged: () => zoom.applyAll(),
    onShown() {
      if (stage.owner()) route.dropIfOver();
      activePageChanged();
    },
    onFreeze: state => ipc.push('main', browserBridge.onOverlayFrozen, state),
  });
  // Batched, because a page can change its title very often.
  const pushTabs = batched(() => ipc.push('main', browserBridge.onTabs, describeTabs(tabs, zoom.user.get())));
  const { tabs, views, isOwnPage, stopReopening } = createPages(deps, stage, {
    onTabsChanged: pushTabs,
    onOpened(page, address) {
      stage.add(page);
      choosers.watch(page.contents);
      guardLeaving(page.contents);
      notifyRecorder(hooks => hooks.onTabCreated(page.id, address === homeAddress ? '' : address));
    },
    onNavigate(page) {
      zoom.apply(page.contents);
      if (page.url) notifyRecorder(hooks => hooks.onNavigate(page.url, page.title, page.id));
    },
    onShortcut(shortcut, page) {
      if (shortcut === 'close') return void closeTabIfAllowed(tabs, page);
      const { smaller, larger } = zoomStepsAround(zoom.user.get());
      const factor = { zoomIn: larger, zoomOut: smaller, zoomReset: 1 }[shortcut];
      if (factor) zoom.user.set(factor);
    },
  });

  // Selects the page that automation acts on.
  const route = createRoute({ onChange: activePageChanged, isUserLooking: () => stage.owner() !== null });
  const activePage = (): WebContents | null => route.page() ?? (views.pageOf(stage.owner()) ?? tabs.active())?.contents ?? null;
  function activePageChanged() {
    const page = activePage();
    choosers.activated(page);
    notifyRecorder(hooks => hooks.onActiveWebContentsChanged(page));
  }
  const zoom = createUserZoom(deps, { tabs, stage, activePage, onChange: pushTabs });
  const choosers = createFileChooserGuard({ ipc, log, recorder, isOwnPage, activePage, isRoutedPage: page => page === route.page() });
  recordDownloads(session, page => isOwnPage(page) && !isTaskPage(page) && recorder()?.isRecording() === true, notifyRecorder);
  const setAiDownloadHandler = offerAiDownloads(session, { isOwn: isOwnPage, routed: route.page });

  handleTabs(ipc, tabs, zoom.user, page => notifyRecorder(hooks => hooks.onUserNavigation(page.id)));
  handleStage(ipc, stage, tabs);
  handleWaitingPages(ipc);
  handleBookmarks({ ipc, store });
  ipc.handle(browserBridge.focusHost, () => mainWindow()?.webContents.focus());

  return {
    ...createUserFacade(tabs, {
      getActiveWebContents: activePage,
      lockFitWidth: zoom.lockFitWidth,
      isAvailable: () => mainWindow() !== undefined,
      routedPage: route.page,
    }),
    /** Whether a browser page is currently shown to the user. */
    isActiveSection: () => stage.owner() !== null,
    /** Whether a page is one of the tabs or hosted applications of the main window. */
    isOwnPage,
    reloadActive() {
      const page = stage.shownPage()?.contents;
      if (page) leave(page, () => page.reload());
    },
    hostReloaded: stage.reset,
    closeApplications: views.closeAll,
    isApplication: (page: WebContents) => views.all().some(({ contents }) => contents === page),
    showTabsOf: createTabsOfUsers(tabs, () => {
      if (stage.owner() === tabsOwner) stage.pageChanged();
      pushTabs();
    }),
    setAiDownloadHandler,
    setAiFileChooserBlocked: choosers.setAiFileChooserBlocked,
    resetAiFileChooserBlockedResult: choosers.resetAiFileChooserBlockedResult,
    consumeAiFileChooserBlockedResult: choosers.consumeAiFileChooserBlockedResult,
    routeTo(page: WebContents) {
      choosers.watch(page);
      route.leadTo(page);
    },
    routeIsOver: route.markOver,
    endRoute: route.end,
    dispose() {
      stopReopening(); // the application is quitting, so closed pages must not be replaced
      pushTabs.cancel();
      stage.freeze.reset();
    },
  };
}
export type BrowserView = ReturnType<typeof createBrowserView>;

interface PageListeners {
  onTabsChanged(): void;
  onOpened(page: BrowsedPage, address: string): void;
  onNavigate(page: BrowsedPage): void;
  /** For the tabs only. */
  onShortcut: NonNullable<PageEvents['onShortcut']>;
}

/** The pages that the stage can show: the user's tabs, and the views of hosted applications with their permissions. */
function createPages(
  { ipc, log, openPage, mainWindow }: BrowserViewDeps,
  stage: Stage,
  { onTabsChanged, onShortcut, ...listeners }: PageListeners,
) {
  let keepsOneTab = true;
  const tabs: Tabs = createTabs({
    openPage,
    ...listeners,
    onChange: onTabsChanged,
    onShortcut,
    onActivated() {
      if (stage.owner() === tabsOwner) stage.pageChanged();
    },
    onEmpty() {
      if (keepsOneTab) openTab(tabs);
    },
  });

  /** A window opened by a hosted application becomes a normal tab, and the browser section comes to the front. */
  function takeAsTab(wanted: WantedWindow, opener: BrowsedPage): TakeWindow | undefined {
    const take = opener === stage.shownPage() ? tabs.takeWindow(wanted, opener, true) : undefined;
    if (!take) return undefined;
    return made => {
      ipc.push('main', qiwuBridge.onTrayNavigate, 'browser');
      return take(made);
    };
  }
  const views = createNavigationViews({
    openPage,
    log,
    ...listeners,
    onClosed: page => picking.closed(page),
    onNewWindow: takeAsTab,
    owner: stage.owner,
    setOwner: stage.setOwner,
    prepare: stage.prepare,
    area: stage.area,
    isPicked: page => picking.isPicked(page),
    onUpdated: navId => ipc.push('main', browserBridge.onNavViewUpdated, navId),
  });
  const picking = handleRegionPicking({ ipc, pageOf: navId => views.pageOf(`nav:${navId}`), restyle: views.restyle });
  handleHostedApplications(ipc, views);
  prepareBrowserSession(pages =>
    guardPermissions(pages, {
      applicationOf: views.applicationOf,
      mainWindow,
      onDeviceWithheld: (navId, mediaType) => ipc.push('main', browserBridge.onMediaPermissionRequired, { navId, mediaType }),
    }),
  );

  return {
    tabs,
    views,
    isOwnPage: (contents: WebContents) => [...tabs.all(), ...views.all()].some(page => page.contents === contents),
    stopReopening() {
      keepsOneTab = false;
    },
  };
}

interface ZoomOptions {
  tabs: Tabs;
  stage: Stage;
  activePage(): WebContents | null;
  onChange(): void;
}

/** The user's zoom for the tabs, and the temporary zoom that a skill run sets. */
function createUserZoom({ log, store, recorder }: BrowserViewDeps, { tabs, stage, activePage, onChange }: ZoomOptions) {
  let userZoom = toZoomFactor(store.getState().browserZoomFactor) ?? 1;
  const tabPages = () => tabs.all().map(({ contents }) => contents);
  const zoom = createZoom({
    pages: () => [...new Set([...tabPages(), activePage()])].filter(page => page !== null),
    ownZoom: page => (tabPages().includes(page) ? userZoom : 1),
    areaWidth: () => stage.size().width,
  });
  return {
    apply: zoom.apply,
    applyAll: zoom.applyAll,
    user: {
      get: () => userZoom,
      set(factor: number) {
        userZoom = factor;
        store.saveState({ browserZoomFactor: factor });
        zoom.applyAll();
        onChange();
      },
    },
    lockFitWidth(width: number) {
      if (width > 0 && recorder()?.isRecording()) {
        log('info', `录制进行中，忽略技能临时缩放 ${width}px`);
        return false;
      }
      zoom.lock(width);
      onChange();
      return true;
    },
  };
}
