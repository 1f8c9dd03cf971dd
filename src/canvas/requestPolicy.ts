/*
 * Decides which addresses preview pages may load, and installs that rule on their Electron session
 * together with logging of failed requests. A failure is matched to its tab by the id of the web
 * contents. Refreshing a tab later looks in the logs for a `status` of 500 or more to decide on a
 * restart.
 */
import type { Session } from 'electron';
import { guardPermissions } from '../browser';
import type { Canvas } from './canvas';
import type { CanvasContext } from './canvasContext';
import { safeCanvasLogUrl } from './canvasLog';
import { serviceOrigin } from './previewAddresses';

/** Whether a preview page may request an address. Front ends hold the development token, so their requests are restricted. */
export function isAllowedRequest(context: Pick<CanvasContext, 'codeMode' | 'services'>, address: string, serverBase: string) {
  if (context.codeMode === 'full' || /^(data|blob|devtools):/i.test(address)) return true;
  // a page's socket belongs to the same server as the page
  const text = address.replace(/^ws(s?):/i, 'http$1:');
  // An address that can't be parsed is refused; `new URL` would throw on it.
  if (!URL.canParse(text)) return false;
  const { origin, pathname } = new URL(text);
  if (context.services.some(service => serviceOrigin(service) === origin)) return true;
  // On the platform's own server only this path prefix is open; its other paths are cancelled.
  return origin === serviceOrigin({ url: serverBase }) && pathname.startsWith('/api/code-runtime/');
}

/** Applies the request and permission policy to the session that a canvas's pages share. */
export function configureCanvasRequestPolicy({ context, deps, appendLog }: Canvas, session: Session) {
  if (context.requestPolicyConfigured) return;
  context.requestPolicyConfigured = true;
  guardPermissions(session);
  const { webRequest } = session;
  // The context is read with each request, so a service that starts later or changes its port
  // needs no new setup.
  webRequest.onBeforeRequest(({ url }, answer) => answer({ cancel: !isAllowedRequest(context, url, deps.httpBase()) }));

  interface Failure {
    url: string;
    method: string;
    resourceType: string;
    webContentsId?: number;
  }
  function report(
    { url, method, resourceType, webContentsId }: Failure,
    what: string | number,
    more: { status?: number; detail?: string },
  ) {
    // A view without web contents would match a request without an id, hence the second check
    // below.
    const tab = context.tabs.find(({ view }) => view.webContents?.id === webContentsId);
    if (!tab || webContentsId === undefined) return;
    // Electron reports `fetch` calls as `xhr` too; the path test adds API addresses that are
    // loaded in other ways.
    const isInterface = resourceType === 'xhr' || /\/api(\/|$)/i.test(url);
    const message = `${method} ${what} ${safeCanvasLogUrl(url)}`;
    appendLog({ level: 'error', source: isInterface ? 'api' : 'network', message, url, method, tabTitle: tab.title, ...more });
  }
  webRequest.onCompleted(details => {
    const { statusCode, statusLine, error } = details;
    // An HTTP error is still a completed request, so it arrives here and not in `onErrorOccurred`.
    if (statusCode >= 400) report(details, statusCode, { status: statusCode, detail: statusLine || error });
  });
  webRequest.onErrorOccurred(details => {
    // Chromium reports this error when a load is cancelled, for example by navigating away, so it
    // isn't logged as a failure.
    if (details.error !== 'net::ERR_ABORTED') report(details, details.error, {});
  });
}
