import { type WebContents, WebContentsView } from 'electron';
import type { CanvasPublicState, NewCanvasTab, Viewport } from '../../common/canvas';
import { addStyle, ERR_ABORTED } from '../callInPage';
import type { Canvas } from './canvas';
import { activeTab, type CanvasTab, canvasPartition, livePage, openWindow, serviceById, tabOrActive } from './canvasContext';
import { safeCanvasLogUrl } from './canvasLog';
import { canvasTabUrl, normalizeCanvasPath } from './canvasTabUrl';
import { resolvePreviewNavigation } from './previewAddresses';
import { configureCanvasRequestPolicy } from './requestPolicy';
import { statusPage } from './statusPage';

const ownTitle = 'AI编程预览';
const hiddenScrollbars = '* { scrollbar-width: none !important; } *::-webkit-scrollbar { width: 0 !important; height: 0 !important; }';
const toViewport = (value: unknown): Viewport | undefined => (value === 'mobile' || value === 'pc' ? value : undefined);

/** Loads a page. A redirect during the load, or the page being closed, is not a failure. */
export async function loadPage(contents: WebContents, url: string) {
  const wasStatus = contents.getURL().startsWith('data:');
  try {
    await contents.loadURL(url);
  } catch (error) {
    if (!contents.isDestroyed() && (error as { errno?: number }).errno !== ERR_ABORTED) throw error;
  }
  // The Back button must not return to “正在启动”, which would never finish.
  if (wasStatus && !contents.isDestroyed()) contents.navigationHistory.clear();
}

export type Tabs = ReturnType<typeof createTabs>;

/** The pages of the application, each bound to one of its services. */
export function createTabs(canvas: Canvas) {
  const { context, deps, appendLog, layout, publicState, pushState } = canvas;

  async function createCanvasTab({ serviceId, path, viewport, title }: NewCanvasTab = {}): Promise<CanvasPublicState> {
    const window = openWindow(context);
    if (!window) throw new Error('AI编程预览窗口尚未打开');
    const service = serviceById(context, serviceId ?? '') ?? canvas.defaultService();
    if (!service) throw new Error('当前应用没有可用的前端预览服务');
    const view = new WebContentsView({
      webPreferences: {
        partition: canvasPartition(context.key),
        // The model looks at pages while the window is hidden.
        backgroundThrottling: false,
        contextIsolation: true,
        sandbox: true,
        nodeIntegration: false,
      },
    });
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
    configureCanvasRequestPolicy(canvas, view.webContents.session);
    view.webContents.setZoomMode('isolated'); // the phone viewport's zoom must not affect the service's other tabs
    canvas.watchEscape(view.webContents);
    context.tabs.push(tab);
    context.activeTabId = tab.id;
    window.contentView.addChildView(view);
    follow(tab, view.webContents);
    layout();
    pushState();
    const starting = () => statusPage(`正在启动${service.label}`, '首次启动可能需要一些时间，请稍候…');
    await loadPage(view.webContents, service.url ? canvasTabUrl(context, tab) : starting());
    return publicState();
  }

  function follow(tab: CanvasTab, contents: WebContents) {
    const report = (level: string, source: string, message: string, more: { detail?: string; url?: string } = {}) =>
      appendLog({ level, source, message, tabTitle: tab.title, ...more });
    contents.on('console-message', ({ level, message, sourceId, lineNumber }) => {
      const place = sourceId ? safeCanvasLogUrl(sourceId) + (lineNumber ? `:${lineNumber}` : '') : '';
      report(level, 'browser', message, { detail: place, url: sourceId });
    });
    contents.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
      if (code !== ERR_ABORTED) report('error', isMainFrame ? 'page' : 'resource', `页面加载失败：${description}（${code}）`, { url });
    });
    contents.on('render-process-gone', (_event, { reason, exitCode }) =>
      report('error', 'renderer', `页面渲染进程已退出：${reason}`, { detail: typeof exitCode === 'number' ? `退出码 ${exitCode}` : '' }),
    );
    contents.on('did-start-loading', () => {
      tab.loading = true;
      pushState();
    });
    contents.on('dom-ready', () => {
      addStyle(contents, hiddenScrollbars, { cssOrigin: 'user' }).catch(() => {}); // the document was unloaded; the next one is styled again
    });
    contents.on('did-stop-loading', () => {
      tab.loading = false;
      updateFromNavigation(tab, contents.getURL());
    });
    contents.on('did-navigate', (_event, url) => {
      tab.favicon = ''; // no event fires for a page without an icon
      updateFromNavigation(tab, url);
    });
    contents.on('did-navigate-in-page', (_event, url, isMainFrame) => {
      if (isMainFrame) updateFromNavigation(tab, url);
    });
    contents.on('page-title-updated', (_event, title) => {
      const isOwn = title.trim() === ownTitle;
      tab.title = (!isOwn && title.trim().slice(0, 80)) || serviceById(context, tab.serviceId)?.label || '页面';
      pushState();
    });
    contents.on('page-favicon-updated', (_event, [icon = '']) => {
      const favicon = isLocalIcon(icon) ? icon.slice(0, 2048) : '';
      if (favicon === tab.favicon) return;
      tab.favicon = favicon;
      pushState();
    });
    contents.setWindowOpenHandler(({ url }) => {
      openFromPage(tab, url);
      return { action: 'deny' };
    });
  }

  /** The application's own pages open in a tab; others open in the system browser if the mode allows external addresses. */
  function openFromPage({ serviceId, viewport }: CanvasTab, url: string) {
    try {
      const target = resolvePreviewNavigation(url, serviceId, context.services);
      createCanvasTab({ ...target, viewport }).catch(() => {}); // the tab itself shows and logs why it did not load
    } catch {
      if (context.codeMode === 'full' && /^https?:/i.test(url)) deps.openExternal(url);
    }
  }

  function updateFromNavigation(tab: CanvasTab, url: string) {
    try {
      const { serviceId, path } = resolvePreviewNavigation(url, tab.serviceId, context.services);
      Object.assign(tab, { serviceId, path });
    } catch {
      // a status page or an external page: keep the last path within the application
    }
    const contents = livePage(tab);
    const title = contents?.getTitle().trim();
    const label = serviceById(context, tab.serviceId)?.label;
    if (contents) tab.title = title && title !== ownTitle && !url.startsWith('data:') ? title.slice(0, 80) : label || tab.title;
    pushState();
  }

  /** Removes a tab's page from the window. */
  function end({ view }: CanvasTab) {
    try {
      openWindow(context)?.contentView.removeChildView(view);
      view.webContents?.close();
    } catch {
      // the page was closed with its window
    }
  }

  const step = (tabId: string, direction: 'Back' | 'Forward') => {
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

  return {
    createCanvasTab,
    activateCanvasTab,

    async navigateCanvasTab(tabId: string, target: string) {
      const tab = context.tabs.find(({ id }) => id === tabId);
      const contents = tab && livePage(tab);
      if (!contents) throw new Error('页面标签不存在');
      const { serviceId, path, url } = resolvePreviewNavigation(target, tab.serviceId, context.services);
      Object.assign(tab, { serviceId, path, title: serviceById(context, serviceId)?.label });
      await loadPage(contents, url);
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

    async closeCanvasTab(tabId: string) {
      const at = context.tabs.findIndex(({ id }) => id === tabId);
      if (at < 0) return publicState();
      const [closed] = context.tabs.splice(at, 1);
      end(closed);
      if (context.tabs.length === 0) {
        context.activeTabId = '';
        try {
          return await createCanvasTab({ serviceId: closed.serviceId, path: '/', viewport: closed.viewport });
        } catch {
          if (context.tabs.length === 0) context.activeTabId = ''; // its service has been stopped
        }
      } else if (context.activeTabId === tabId) {
        context.activeTabId = (context.tabs[at] ?? context.tabs[at - 1]).id;
      }
      layout();
      pushState();
      return publicState();
    },

    goBack: (tabId: string) => step(tabId, 'Back'),
    goForward: (tabId: string) => step(tabId, 'Forward'),

    destroyCanvasTabs() {
      for (const tab of context.tabs) end(tab);
      context.tabs = [];
      context.activeTabId = '';
    },
  };
}

/** Showing any other icon would send an external request. */
const isLocalIcon = (icon: string) =>
  /^data:/i.test(icon) ||
  (/^https?:/i.test(icon) && URL.canParse(icon) && ['127.0.0.1', 'localhost', '[::1]'].includes(new URL(icon).hostname));
