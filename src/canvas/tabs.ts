/*
 * Keeps the preview's browser tabs: each is a record in `context.tabs`, bound to a service and
 * paired with a WebContentsView inside the window. Creating a tab registers the record, makes it
 * active, attaches the view and its listeners, and only then loads a page, so the listeners are in
 * place when the load fails. Links that a page opens in a new window come back through the same
 * creation path or go to the system browser. `context.activeTabId` must name a listed tab or be
 * empty, so closing a tab picks a neighbour or opens a replacement. destroyCanvasTabs calls
 * neither `layout` nor `pushState`.
 */
import { type WebContents, WebContentsView } from 'electron';
import type { CanvasPublicState, NewCanvasTab, Viewport } from '../../common/canvas';
import { addStyle } from '../callInPage';
import type { Canvas } from './canvas';
import {
  activeTab,
  type CanvasContext,
  type CanvasTab,
  canvasPartition,
  livePage,
  openWindow,
  serviceById,
  tabOrActive,
} from './canvasContext';
import { canvasTabUrl, normalizeCanvasPath } from './canvasTabUrl';
import { loadPage } from './loadPage';
import { resolvePreviewNavigation } from './previewAddresses';
import type { Refresh } from './refresh';
import { configureCanvasRequestPolicy } from './requestPolicy';
import { reasonOf } from './startupError';
import { statusPage } from './statusPage';
import { explainFailedLoads, logTabEvents, trackTabState } from './tabEvents';

/**
 * Both rules are needed: `scrollbar-width` is the standard property, `::-webkit-scrollbar` the
 * Chromium one. As `!important` rules of user origin they also win over a page's own `!important`
 * styles.
 */
const hiddenScrollbars = '* { scrollbar-width: none !important; } *::-webkit-scrollbar { width: 0 !important; height: 0 !important; }';
/**
 * Unknown values become undefined, so callers choose the fallback: a new tab takes the active
 * tab's viewport, setCanvasViewport takes 'pc'.
 */
const toViewport = (value: unknown): Viewport | undefined => (value === 'mobile' || value === 'pc' ? value : undefined);

export type Tabs = ReturnType<typeof createTabs>;

/** The pages of the application, each bound to one of its services. */
export function createTabs(canvas: Canvas, { refreshCanvasTab }: Pick<Refresh, 'refreshCanvasTab'>) {
  const { context, deps, layout, publicState, pushState } = canvas;

  async function createCanvasTab({ serviceId, path, viewport, title }: NewCanvasTab = {}): Promise<CanvasPublicState> {
    const window = openWindow(context);
    if (!window) throw new Error('AI编程预览窗口尚未打开');
    // An ID that matches no service falls back to the default service instead of failing.
    const service = serviceById(context, serviceId ?? '') ?? canvas.defaultService();
    if (!service) throw new Error('当前应用没有可用的前端预览服务');
    const view = createTabView(canvas);
    // `activeTab` is read before the new tab becomes active, so without a valid viewport the tab
    // inherits that of the one shown until now. An empty title gives way to the service's label,
    // because `||` is used and not `??`.
    const tab: CanvasTab = {
      id: deps.nextId('tab'),
      serviceId: service.id,
      title: (title || service.label).slice(0, 80),
      favicon: '',
      path: normalizeCanvasPath(path),
      viewport: toViewport(viewport) ?? activeTab(context)?.viewport ?? 'pc',
      loading: true,
      view,
    };
    // Registration comes before the load. If the load rejects, the tab stays in the list, and
    // closeCanvasTab uses this to tell a page that failed to load from a tab that could not be
    // created.
    context.tabs.push(tab);
    context.activeTabId = tab.id;
    window.contentView.addChildView(view);
    logTabEvents(canvas, tab, view.webContents);
    trackTabState(canvas, tab, view.webContents);
    explainFailedLoads(context, tab, view.webContents);
    takeTabKeys(view.webContents, {
      w: () => closeCanvasTab(tab.id),
      r: () => refreshCanvasTab(tab.id).catch(error => canvas.appendLog({ level: 'error', source: 'app', message: reasonOf(error) })),
    });
    // The page never gets a window of its own: the request is denied in each case, and
    // openFromPage decides what happens to the address.
    view.webContents.setWindowOpenHandler(({ url }) => {
      openFromPage(tab, url);
      return { action: 'deny' };
    });
    layout();
    pushState();
    if (service.url) await loadPage(view.webContents, canvasTabUrl(context, tab));
    else await showStarting(tab);
    return publicState();
  }

  async function showStarting(tab: CanvasTab) {
    const page = statusPage(`正在启动${serviceById(context, tab.serviceId)?.label ?? ''}`, '首次启动可能需要一些时间，请稍候…');
    const contents = livePage(tab);
    if (contents) await loadPage(contents, page);
  }

  /** The application's own pages open in a tab; others open in the system browser if the mode allows external addresses. */
  function openFromPage({ serviceId, viewport }: CanvasTab, url: string) {
    // Only an address that cannot be resolved reaches the outer catch. createCanvasTab is async,
    // so its failures arrive as a rejection and do not send the address to the system browser as
    // well.
    try {
      const target = resolvePreviewNavigation(url, serviceId, context.services);
      createCanvasTab({ ...target, viewport }).catch(() => {}); // the tab itself shows and logs why it did not load
    } catch {
      // Only http and https leave the application; a `mailto:` or `file:` address is dropped, even
      // in full mode.
      if (context.codeMode === 'full' && /^https?:/i.test(url)) deps.openExternal(url);
    }
  }

  // The direction completes the method names: 'Back' calls `canGoBack` and then `goBack`. Without
  // a live page or an entry to go to, nothing moves and the current state is returned.
  const stepHistory = (tabId: string, direction: 'Back' | 'Forward') => {
    const tab = tabOrActive(context, tabId);
    const history = tab && livePage(tab)?.navigationHistory;
    if (history?.[`canGo${direction}`]()) history[`go${direction}`]();
    return publicState();
  };

  function activateCanvasTab(tabId: string) {
    if (context.tabs.some(({ id }) => id === tabId)) {
      context.activeTabId = tabId;
      layout();
      pushState();
    }
    return publicState();
  }

  // The record leaves the list before its view is removed. Closing the last tab opens a fresh one
  // at the root of the same service, with the same viewport.
  async function closeCanvasTab(tabId: string) {
    const at = context.tabs.findIndex(({ id }) => id === tabId);
    if (at < 0) return publicState();
    const [closed] = context.tabs.splice(at, 1);
    removeTabView(context, closed);
    if (context.tabs.length === 0) {
      context.activeTabId = '';
      try {
        return await createCanvasTab({ serviceId: closed.serviceId, path: '/', viewport: closed.viewport });
      } catch {
        if (context.tabs.length === 0) context.activeTabId = ''; // its service has been stopped
      }
    } else if (context.activeTabId === tabId) {
      // After the splice, index `at` holds the right-hand neighbour. With A, B, C, closing an
      // active B (1) selects C; closing an active C (2) finds nothing at 2 and selects B.
      context.activeTabId = (context.tabs[at] ?? context.tabs[at - 1]).id;
    }
    layout();
    pushState();
    return publicState();
  }

  return {
    createCanvasTab,
    activateCanvasTab,
    showStarting,

    async navigateCanvasTab(tabId: string, target: string) {
      const tab = context.tabs.find(({ id }) => id === tabId);
      const contents = tab && livePage(tab);
      if (!contents) throw new Error('页面标签不存在');
      // Resolved before the tab is changed: an address that is refused rejects the call and leaves
      // service, path and title as they were. The target may belong to another service, so the tab
      // can change its service here.
      const { serviceId, path, url } = resolvePreviewNavigation(target, tab.serviceId, context.services);
      Object.assign(tab, { serviceId, path, title: serviceById(context, serviceId)?.label });
      await loadPage(contents, url).catch(() => {}); // the tab shows why
      pushState();
      return publicState();
    },

    setCanvasViewport(tabId: string, viewport: string) {
      const tab = tabOrActive(context, tabId);
      if (!tab) return { changed: false };
      tab.viewport = toViewport(viewport) ?? 'pc';
      layout();
      pushState();
      return { changed: true, tabId: tab.id, viewport: tab.viewport };
    },

    closeCanvasTab,
    goBack: (tabId: string) => stepHistory(tabId, 'Back'),
    goForward: (tabId: string) => stepHistory(tabId, 'Forward'),

    // The list is filtered only after the loop, as a new array. If the active tab was removed, no
    // other is chosen, even when some remain.
    destroyCanvasTabs(isMeant: (tab: CanvasTab) => boolean = () => true) {
      for (const tab of context.tabs) if (isMeant(tab)) removeTabView(context, tab);
      context.tabs = context.tabs.filter(tab => !isMeant(tab));
      if (!activeTab(context)) context.activeTabId = '';
    },
  };
}

function createTabView(canvas: Canvas) {
  // The partition is derived from the canvas's key alone, not from the tab or its service.
  const view = new WebContentsView({
    webPreferences: {
      partition: canvasPartition(canvas.context.key),
      // The model looks at pages while the window is hidden.
      backgroundThrottling: false,
      focusOnNavigation: false, // a page that reloads itself would take the keyboard from the terminal
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
    },
  });
  configureCanvasRequestPolicy(canvas, view.webContents.session);
  view.webContents.setZoomMode('isolated'); // the phone viewport's zoom must not affect the service's other tabs
  canvas.watchEscape(view.webContents);
  // Preventing this event overrides the page's `beforeunload` objection; it does not stop the
  // unload.
  view.webContents.on('will-prevent-unload', event => event.preventDefault()); // unsaved input may not keep a page from being left
  // Inserted styles are lost with the document, so they are added again for each one.
  view.webContents.on('dom-ready', () => {
    // If the document is unloaded meanwhile, the next one is styled again.
    addStyle(view.webContents, hiddenScrollbars, { cssOrigin: 'user' }).catch(() => {});
  });
  return view;
}

/** Keys that belong to the tab. Otherwise the application's menu would apply them to the window. */
function takeTabKeys(contents: WebContents, actions: Record<string, () => unknown>) {
  // Only keyDown counts, or releasing the key would run the action again. Lower-casing makes the
  // keys work with Caps Lock, while combinations with Shift or Alt, such as Ctrl+Shift+R, pass
  // through.
  contents.on('before-input-event', (event, { type, key, control, meta, shift, alt }) => {
    const action = (control || meta) && !shift && !alt ? actions[key.toLowerCase()] : undefined;
    if (type !== 'keyDown' || !action) return;
    event.preventDefault();
    action();
  });
}

function removeTabView(context: CanvasContext, { view }: CanvasTab) {
  try {
    openWindow(context)?.contentView.removeChildView(view);
    view.webContents?.close();
  } catch {
    // the page was closed with its window
  }
}
