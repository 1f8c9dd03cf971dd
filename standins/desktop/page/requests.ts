/*
 * A request is followed through two sets of DevTools events. The Fetch events pause it, and
 * navigation listeners, protocol handlers and webRequest listeners then decide whether it is
 * failed, fulfilled or continued; update() chooses which requests pause at all. The Network events
 * only observe: they keep an entry per request id until the request ends, then notify onCompleted
 * or onErrorOccurred. They also fill the lookups for navigation responses and open WebSockets.
 * Commands need the session that attach() supplies, so listeners registered earlier take effect
 * through its closing update().
 */
import { createEvent } from '../app/event';
import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';
import type { RequestDetails } from '../session/webRequest';
import type { WebContents } from './webContents';

/**
 * Fetch and XHR both become xhr. Document is absent because #details must tell the main frame from
 * a subframe, and a type not listed here becomes other.
 */
const resourceTypes: Record<string, string> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  XHR: 'xhr',
  Fetch: 'xhr',
  Ping: 'ping',
  Media: 'media',
  WebSocket: 'webSocket',
  CSPViolationReport: 'cspReport',
};
const navigationEvents = ['will-navigate', 'will-frame-navigate', 'will-redirect'];

/**
 * A request between its start and its end. The response is kept because the loadingFinished
 * handler has none to pass to #completed. An unset fromCache means that no cache event came, so
 * #completed falls back to the response's own fromDiskCache.
 */
interface Open {
  details: RequestDetails;
  status?: Protocol.Network.Response;
  fromCache?: boolean;
}

/**
 * Shared by all pages, so that ids don't collide between them.
 */
let lastRequest = 0;

/** Handles one page's requests: applies its session's rules and lets its `will-navigate` listeners cancel navigations. */
export class Requests {
  #session?: DevtoolsSession;
  #enabled = false;
  readonly #open = new Map<string, Open>();
  /** Navigations requested by the page itself; all others come from the application. */
  readonly #wanted = new Map<string, string>();

  /** Responses to navigations, which may turn out to be downloads. */
  readonly #documents = new Map<string, { mimeType: string; disposition?: string }>();
  /** The addresses of the page's WebSockets. */
  readonly #sockets = new Map<string, string>();

  constructor(private readonly page: WebContents) {
    page.on('newListener', (name: string) => {
      // Node emits newListener before it adds the listener, so an immediate update() would not
      // count it yet.
      if (navigationEvents.includes(name)) queueMicrotask(() => this.update());
    });
  }

  attach(session: DevtoolsSession) {
    this.#session = session;
    session.on('Page.frameRequestedNavigation', ({ frameId, url }) => this.#wanted.set(frameId, url));
    session.on('Fetch.requestPaused', request => void this.#paused(request));
    session.on('Network.requestWillBeSent', ({ requestId, request, type, frameId, redirectResponse }) => {
      // A redirect keeps the request id, so the previous hop must be reported with its redirect
      // response before the entry is overwritten below.
      if (redirectResponse) this.#completed(requestId, redirectResponse);
      if (type === 'Document') this.page.session.claimDownloads();
      this.#open.set(requestId, { details: this.#details(request, type ?? 'Other', frameId) });
    });
    session.on('Network.requestServedFromCache', ({ requestId }) => {
      const open = this.#open.get(requestId);
      if (open) open.fromCache = true;
    });
    session.on('Network.responseReceived', ({ requestId, response, type }) => {
      const open = this.#open.get(requestId);
      if (open) open.status = response;
      if (type !== 'Document') return;
      // Bounds the memory used: the map reaches at most 21 addresses, and the next response
      // empties it before being stored.
      if (this.#documents.size > 20) this.#documents.clear();
      this.#documents.set(response.url, { mimeType: response.mimeType, disposition: headerOf(response.headers, 'content-disposition') });
    });
    session.on('Network.loadingFinished', ({ requestId }) => this.#completed(requestId));
    session.on('Network.loadingFailed', ({ requestId, errorText }) => {
      const open = this.#open.get(requestId);
      this.#open.delete(requestId);
      // The pattern strips a trailing suffix: "net::ERR_BLOCKED_BY_CLIENT.Inspector" is reported
      // as "net::ERR_BLOCKED_BY_CLIENT".
      if (open)
        this.page.session.webRequest.notify('onErrorOccurred', {
          ...open.details,
          timestamp: Date.now(),
          fromCache: open.fromCache ?? false,
          error: errorText.replace(/\.\w+$/, ''),
        });
    });
    session.on('Network.webSocketCreated', ({ requestId, url }) => this.#sockets.set(requestId, url));
    session.on('Network.webSocketClosed', ({ requestId }) => this.#sockets.delete(requestId));
    this.update();
  }

  opensSocket = (url: string) => [...this.#sockets.values()].includes(url);
  documentResponse = (url: string) => this.#documents.get(url);

  /** Intercepts only the requests that have a listener. */
  update() {
    const patterns = [...this.page.session.webRequest.patterns(), ...this.page.session.protocol.patterns()];
    // #mayNavigate decides all three events before the request is sent, so a listener for any one
    // of them needs Document requests paused.
    if (navigationEvents.some(name => this.page.listenerCount(name) > 0))
      patterns.push({ resourceType: 'Document', requestStage: 'Request' });
    // With no patterns there is something to send only if interception was on and must be switched
    // off.
    if (patterns.length === 0 && !this.#enabled) return;
    this.#enabled = patterns.length > 0;
    this.#session?.trySend(this.#enabled ? 'Fetch.enable' : 'Fetch.disable', this.#enabled ? { patterns } : undefined);
  }

  async #paused(paused: Protocol.Fetch.requestPausedPayload) {
    const { requestId } = paused;
    try {
      // A status code or an error reason is present only when the request is paused at its
      // response.
      if (paused.responseStatusCode !== undefined || paused.responseErrorReason) await this.#answered(paused);
      else await this.#asked(paused);
    } catch (error) {
      // A paused request waits for a command, so one whose listener throws is failed here instead
      // of hanging. The caller also discards this promise, so errors must end here.
      console.error(error);
      this.#session?.trySend('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    }
  }

  async #asked({ requestId, request, resourceType, frameId, redirectedRequestId }: Protocol.Fetch.requestPausedPayload) {
    const session = this.#session!;
    const refuse = (errorReason: Protocol.Network.ErrorReason) => session.trySend('Fetch.failRequest', { requestId, errorReason });
    const url = request.url + (request.urlFragment ?? '');
    if (resourceType === 'Document' && !this.#mayNavigate(frameId, url, redirectedRequestId !== undefined)) return refuse('Aborted');
    const { webRequest, protocol } = this.page.session;
    const frame = this.page.frames.get(frameId);
    // A subframe's document is requested on behalf of its parent, so the parent's origin counts; a
    // main frame has no parent and uses its own.
    const answer = await protocol.answer(request, (resourceType === 'Document' ? (frame?.parent ?? frame) : frame)?.origin);
    if (answer) return session.trySend('Fetch.fulfillRequest', { requestId, ...answer });
    const details = this.#details(request, resourceType, frameId);
    const { cancel, redirectURL } = await webRequest.ask('onBeforeRequest', details);
    if (cancel) return refuse('BlockedByClient');
    // Both questions spread the same details, so listeners see one id for the request in both.
    const { cancel: late, requestHeaders } = await webRequest.ask('onBeforeSendHeaders', { ...details, requestHeaders: request.headers });
    if (late) return refuse('BlockedByClient');
    session.trySend('Fetch.continueRequest', { requestId, url: redirectURL, headers: requestHeaders && toList(requestHeaders) });
  }

  async #answered(paused: Protocol.Fetch.requestPausedPayload) {
    const { requestId, request, resourceType, frameId, responseStatusCode, responseStatusText = '', responseHeaders = [] } = paused;
    const session = this.#session!;
    const record: Record<string, string[]> = {};
    // Repeated names collect in one array: two set-cookie headers a and b become { 'set-cookie':
    // ['a', 'b'] }, and toList splits them again.
    for (const { name, value } of responseHeaders) (record[name] ??= []).push(value);
    const verdict = await this.page.session.webRequest.ask('onHeadersReceived', {
      ...this.#details(request, resourceType, frameId),
      statusLine: `HTTP/1.1 ${responseStatusCode} ${responseStatusText}`.trim(),
      responseHeaders: record,
      ...{ statusCode: responseStatusCode },
    });
    if (verdict.cancel) return session.trySend('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    if (!verdict.responseHeaders || responseStatusCode === undefined) return session.trySend('Fetch.continueResponse', { requestId });
    // "HTTP/1.1 404 Not Found" yields 404. A missing or unreadable status line gives NaN, and the
    // original code stays.
    const responseCode = Number(verdict.statusLine?.split(' ')[1]) || responseStatusCode;
    session.trySend('Fetch.continueResponse', { requestId, responseCode, responseHeaders: toList(verdict.responseHeaders) });
  }

  /**
   * Returns true to let the navigation proceed. Events are emitted synchronously and
   * defaultPrevented is read at once, so a listener must call preventDefault before it returns.
   */
  #mayNavigate(frameId: string, url: string, redirect: boolean): boolean {
    const wanted = this.#wanted.has(frameId);
    // Consumed before any return, so that a later navigation of this frame by the application
    // isn't mistaken for one by the page.
    this.#wanted.delete(frameId);
    const frame = this.page.frames.get(frameId);
    const isMainFrame = frameId === this.page.frames.main.id;
    const refused = (name: string) => {
      const event = createEvent({ url, isSameDocument: false, isMainFrame, frame, initiator: frame });
      this.page.emit(name, event, url, false, isMainFrame);
      return event.defaultPrevented;
    };
    if (redirect) return !refused('will-redirect');
    if (!wanted) return true;
    if (refused('will-frame-navigate')) return false;
    // Subframes only get will-frame-navigate; the main frame gets will-navigate as well, unless
    // the first event was already prevented.
    return !isMainFrame || !refused('will-navigate');
  }

  /**
   * Removes the entry even when nothing can be reported, which is the case if no response is
   * known. An explicit response, as for redirects, takes precedence over the stored one.
   */
  #completed(requestId: string, response?: Protocol.Network.Response) {
    const open = this.#open.get(requestId);
    this.#open.delete(requestId);
    const status = response ?? open?.status;
    if (!open || !status) return;
    this.page.session.webRequest.notify('onCompleted', {
      ...open.details,
      timestamp: Date.now(),
      statusCode: status.status,
      statusLine: `HTTP/1.1 ${status.status} ${status.statusText}`.trim(),
      fromCache: open.fromCache ?? status.fromDiskCache ?? false,
    });
  }

  #details({ url, method, headers }: Protocol.Network.Request, type: string, frameId?: string): RequestDetails {
    const isMain = frameId === this.page.frames.main.id;
    return {
      id: ++lastRequest,
      url,
      method,
      resourceType: type === 'Document' ? (isMain ? 'mainFrame' : 'subFrame') : (resourceTypes[type] ?? 'other'),
      referrer: headers.Referer ?? '',
      timestamp: Date.now(),
      webContentsId: this.page.id,
      webContents: this.page,
      frame: frameId ? this.page.frames.get(frameId) : undefined,
    };
  }
}

/**
 * Wrapping and flattening treats a single string and an array alike, giving one entry per value.
 */
const toList = (headers: Record<string, string | string[]>) =>
  Object.entries(headers).flatMap(([name, values]) => [values].flat().map(value => ({ name, value: String(value) })));

/**
 * The name must be given in lower case, since only the keys are converted.
 */
const headerOf = (headers: Record<string, string>, name: string) =>
  Object.entries(headers).find(([key]) => key.toLowerCase() === name)?.[1];
