/*
 * Builds a plain snapshot of the canvas's services, tabs, terminals, logs and layout from the
 * shared context. Each call reads the current state anew and changes nothing, so it has to be
 * called again after a change.
 */
import type { CanvasPublicState } from '../../common/canvas';
import { type CanvasContext, livePage, runningPreviewServices, serviceById } from './canvasContext';
import { canvasTabUrl } from './canvasTabUrl';

/** What the canvas's own page is told about it. */
export function publicStateOf(context: CanvasContext): CanvasPublicState {
  // Services and terminals are copied field by field: a service's `token`, `initialLoginUrl` and
  // process are left out, and a new field reaches the page only if it is added here.
  const { services, tabs, terminals, activeTabId, activeTerminalId, logs, terminalHeight, terminalCollapsed, focusMode } = context;
  return {
    services: services.map(({ id, label, relativePath, cwd, command, kind, previewable, port, url, error }) => ({
      id,
      label,
      relativePath,
      workingDirectory: cwd,
      command,
      kind,
      previewable,
      port,
      url,
      running: Boolean(url),
      error,
    })),
    tabs: tabs.map(tab => {
      const { id, title, favicon, path, serviceId, viewport, loading } = tab;
      // May be missing or stopped; the tab's address then falls back to its bare path.
      const service = serviceById(context, serviceId);
      // A tab without a live page has no history, so both directions are reported as unavailable.
      const history = livePage(tab)?.navigationHistory;
      return {
        id,
        title,
        favicon,
        path,
        serviceId,
        serviceLabel: service?.label ?? '',
        url: service?.url ? canvasTabUrl(context, tab) : path,
        viewport,
        loading,
        canGoBack: history?.canGoBack() ?? false,
        canGoForward: history?.canGoForward() ?? false,
      };
    }),
    activeTabId,
    terminals: terminals.map(({ id, name, running, output }) => ({ id, name, running, output })),
    activeTerminalId,
    logs,
    terminalHeight,
    terminalCollapsed,
    focusMode,
    previewRunning: runningPreviewServices(context).length > 0,
  };
}
