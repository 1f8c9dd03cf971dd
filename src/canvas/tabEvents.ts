import type { WebContents } from 'electron';
import { ERR_ABORTED } from '../callInPage';
import type { Canvas } from './canvas';
import { type CanvasContext, type CanvasTab, livePage, serviceById } from './canvasContext';
import { safeCanvasLogUrl } from './canvasLog';
import { loadPage } from './loadPage';
import { resolvePreviewNavigation, serviceOrigin } from './previewAddresses';
import { statusPage } from './statusPage';

const ownTitle = 'AI编程预览';

/** Writes a tab's console output, failed loads and crashes to the canvas's log. */
export function logTabEvents({ appendLog }: Canvas, tab: CanvasTab, contents: WebContents) {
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
}

/** Explains a failed load in the tab, which the runtime leaves blank. */
export function explainFailedLoads(context: CanvasContext, tab: CanvasTab, contents: WebContents) {
  contents.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
    const service = serviceById(context, tab.serviceId);
    if (code === ERR_ABORTED || !isMainFrame || !service) return;
    // A restart of the service leads to the page that was asked for.
    const origin = serviceOrigin(service) ?? serviceOrigin({ url: service.launchDiagnostics?.preferredUrl ?? '' });
    if (serviceOrigin({ url }) === origin) tab.path = url.slice(origin?.length);
    const [title, detail] = service.process
      ? [`${service.label}没有打开这个页面`, `${description}。按 ↻ 重试`]
      : [`${service.label}已停止运行`, '按 ↻ 重新启动，停止的原因见下方的日志'];
    // Not within the event: the runtime is still ending the failed load.
    setImmediate(() => !contents.isDestroyed() && loadPage(contents, statusPage(title, detail, true)).catch(() => {}));
  });
}

/** Keeps a tab's loading flag, path, title and icon in step with its page. */
export function trackTabState(canvas: Canvas, tab: CanvasTab, contents: WebContents) {
  const { context, pushState } = canvas;
  contents.on('did-start-loading', () => {
    tab.loading = true;
    pushState();
  });
  contents.on('did-stop-loading', () => {
    tab.loading = false;
    updateFromNavigation(canvas, tab, contents.getURL());
  });
  contents.on('did-navigate', (_event, url) => {
    tab.favicon = ''; // no event fires for a page without an icon
    updateFromNavigation(canvas, tab, url);
  });
  contents.on('did-navigate-in-page', (_event, url, isMainFrame) => {
    if (isMainFrame) updateFromNavigation(canvas, tab, url);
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
}

function updateFromNavigation({ context, pushState }: Canvas, tab: CanvasTab, url: string) {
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

/** Showing any other icon would send an external request. */
const isLocalIcon = (icon: string) =>
  /^data:/i.test(icon) ||
  (/^https?:/i.test(icon) && URL.canParse(icon) && ['127.0.0.1', 'localhost', '[::1]'].includes(new URL(icon).hostname));
