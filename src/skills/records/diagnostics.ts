/*
 * Gathers console messages, failed loads, renderer exits and requests of watched pages into one
 * bounded list. The first watched page also starts the request observer, which serves later pages
 * through the shared set of ids. Page events and requests pass through one filter that applies the
 * policy and conceals values before storing them. Disposal detaches the listeners but leaves the
 * list readable.
 */
import type { WebContents } from 'electron';
import type { TechnicalEvent } from '../../../common/skill/run';
import type { BrowserSession } from '../../browser';

/** Observes the requests of all browsed pages until the returned function is called. */
export type ObserveRequests = BrowserSession['observeRequests'];

const maxEvents = 500;
/**
 * Matches anywhere in a name, so `access_token` and `zipcode` are both redacted.
 */
const secretName = /token|secret|password|passwd|auth|code|ticket|session/i;

/** An address that is safe to store: without its fragment and without secret query values. */
export function diagnosticUrl(value: unknown): string {
  const text = String(value ?? '');
  let url: URL;
  try {
    url = new URL(text);
  } catch {
    return text.slice(0, 1000);
  }
  // The names are copied into a set first, as the loop changes the parameters. `set` also drops
  // repeats: `token=1&token=2` becomes a single redacted `token`.
  for (const name of new Set(url.searchParams.keys())) if (secretName.test(name)) url.searchParams.set(name, '[REDACTED]');
  url.hash = '';
  return url.href;
}

type Report = Pick<TechnicalEvent, 'type' | 'level' | 'statusCode'> & Record<string, unknown>;
/**
 * A missing status counts as 0, so a console warning is no error, while a request that ended with
 * 404 is one even without a level.
 */
const isError = ({ level, type, statusCode = 0 }: Report) => level === 'error' || type === 'network-error' || statusCode >= 400;

interface Options {
  /** `off`, `errors`, or anything else for all events. */
  technicalLogPolicy: string;
  observeRequests?: ObserveRequests;
  conceal<Value>(value: Value): Value;
}

/** Collects what the pages of one run report, so that a failure can be explained afterwards. */
export function createTechnicalDiagnostics({ technicalLogPolicy, observeRequests, conceal }: Options) {
  const technicalEvents: TechnicalEvent[] = [];
  const watched = new Set<number>();
  const cleanups: (() => void)[] = [];

  function pushTechnicalEvent(event: Report) {
    if (technicalLogPolicy === 'off' || (technicalLogPolicy === 'errors' && !isError(event))) return;
    technicalEvents.push({ at: new Date().toISOString(), ...conceal(event) });
    // Drops the oldest in place, because callers hold this same array: at 501 events the first one
    // goes.
    if (technicalEvents.length > maxEvents) technicalEvents.splice(0, technicalEvents.length - maxEvents);
  }

  // The observer reports the requests of all browsed pages, so those of unwatched pages are
  // dropped here, as are schemes such as `data:`.
  const isFromWatchedPage = ({ webContentsId, url }: { webContentsId?: number; url: string }) =>
    webContentsId !== undefined && watched.has(webContentsId) && /^https?:/i.test(url);
  function observe() {
    const end = observeRequests?.({
      onCompleted(request) {
        if (!isFromWatchedPage(request)) return;
        const { method, url, resourceType, statusCode, fromCache } = request;
        pushTechnicalEvent({ type: 'network', method, url: diagnosticUrl(url), resourceType, statusCode, fromCache });
      },
      onErrorOccurred(request) {
        if (!isFromWatchedPage(request)) return;
        const { method, url, resourceType, error } = request;
        pushTechnicalEvent({ type: 'network-error', level: 'error', method, url: diagnosticUrl(url), resourceType, error });
      },
    });
    if (end) cleanups.push(end);
  }

  return {
    technicalEvents,
    pushTechnicalEvent,
    /** Watches a page until the run ends. */
    ensureTechnicalDiagnostics(page: WebContents | null) {
      if (technicalLogPolicy === 'off' || !page || page.isDestroyed() || watched.has(page.id)) return;
      // Must come before `add`: an empty set means that no observer has been started yet, and
      // later pages share the first one.
      if (watched.size === 0) observe();
      watched.add(page.id);

      const onConsole = ({ level, message, lineNumber, sourceId }: Electron.WebContentsConsoleMessageEventParams) =>
        pushTechnicalEvent({
          type: 'console',
          level: level ?? 'info',
          message: String(message).slice(0, 4000),
          line: Number(lineNumber) || 0,
          source: diagnosticUrl(sourceId),
        });
      const onFailedLoad = (_event: unknown, code: number, error: string, url: string, mainFrame: boolean) =>
        pushTechnicalEvent({ type: 'page-load-error', level: 'error', code, error, url: diagnosticUrl(url), mainFrame });
      const onGone = (_event: unknown, { reason, exitCode }: Electron.RenderProcessGoneDetails) =>
        pushTechnicalEvent({ type: 'renderer-gone', level: 'error', reason, exitCode });
      page.on('console-message', onConsole);
      page.on('did-fail-load', onFailedLoad);
      page.on('render-process-gone', onGone);
      // Detaching needs the same function references that were attached. A page destroyed in the
      // meantime is skipped.
      cleanups.push(() => {
        if (page.isDestroyed()) return;
        page.off('console-message', onConsole);
        page.off('did-fail-load', onFailedLoad);
        page.off('render-process-gone', onGone);
      });
    },
    dispose() {
      // `splice(0)` empties the list, so a second call runs no cleanup twice.
      for (const end of cleanups.splice(0)) end();
      watched.clear();
    },
  };
}
export type TechnicalDiagnostics = ReturnType<typeof createTechnicalDiagnostics>;
