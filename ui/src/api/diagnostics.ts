/*
 * Collects problems and recent user steps in the page and sends the problems to the server in
 * batches. `createDiagnostics` holds the queue, the breadcrumb trail and the retry state; the
 * watchers wrap or listen to the page's own interfaces and feed it through `capture` and
 * `addBreadcrumb`. It must be created before `fetch` is wrapped, because it keeps the unwrapped
 * function for its own deliveries. An event stays queued until the server accepts it, the account
 * changes or newer events push it out.
 */
import { redactDiagnosticText } from './redaction';

export { redactDiagnosticText };

interface DiagnosticBreadcrumb {
  at: number;
  kind: 'navigation' | 'click' | 'request';
  [field: string]: unknown;
}

export interface DiagnosticEvent {
  eventId: string;
  platform: string;
  title: string;
  description: string;
  occurredAt: number;
  diagnostics: Record<string, unknown>;
}

interface DiagnosticsOptions {
  getToken(): string;
  /** The build's id. */
  version?: string;
  getVersion?(): Promise<string | undefined>;
  platform: string;
  /** The server's origin; empty means the page's own. */
  baseUrl: string;
}

type Extra = Record<string, unknown>;

const sendEveryMs = 5_000;
const maxEvents = 50;
const maxBreadcrumbs = 20;
/**
 * Counted in bytes for `fetch` bodies and in characters for XHR text.
 */
const bodyLimit = 65_536;

declare global {
  interface Window {
    __qiwuDiagnostics?: ReturnType<typeof createDiagnostics>;
  }
}

/** Watches the page's requests, errors and user actions, and reports problems to the server. Call once per page. */
export function installUiDiagnostics(options: DiagnosticsOptions): void {
  // A second installation would wrap the wrappers and report each problem twice, so the first
  // options stay in force.
  if (window.__qiwuDiagnostics) return;
  const diagnostics = createDiagnostics(options);
  window.__qiwuDiagnostics = diagnostics;
  watchFetch(options.baseUrl, diagnostics);
  watchXhr(options.baseUrl, diagnostics);
  watchWebSockets(diagnostics);
  watchPage(diagnostics);
}

/** Does nothing before the diagnostics are installed. */
export function reportUiError(error: unknown, extra: Extra = {}): void {
  window.__qiwuDiagnostics?.capture(error, extra);
}

/** The data that the feedback form attaches; it has no breadcrumbs or version before the diagnostics are installed. */
export function getDiagnosticsSnapshot(): Record<string, unknown> {
  return window.__qiwuDiagnostics?.snapshot() ?? describePage('unknown', 'unknown', []);
}

export function createRequestId(): string {
  // Pages without a secure origin have no `randomUUID`.
  return crypto.randomUUID?.() ?? `${Date.now()}-${Math.random().toString(36).slice(2)}`;
}

/** The failure message in the body of a successful response, if any. */
function businessFailureMessage(answer: unknown): string | undefined {
  if (!answer || typeof answer !== 'object') return undefined;
  const { success, ok, error, message } = answer as Record<string, unknown>;
  // Only an explicit `false` is a failure; a body with neither field passes. `{ success: false,
  // error: ' ', message: 'x' }` gives `x`, because blank texts are skipped.
  if (success !== false && ok !== false) return undefined;
  return [error, message].find((text): text is string => typeof text === 'string' && text.trim() !== '') ?? '操作失败';
}

function describePage(clientVersion: string, buildId: string, breadcrumbs: DiagnosticBreadcrumb[]) {
  // Parameters in the hash are left out: `#/a?b=1` is reported as `#/a`.
  const [hash] = location.hash.split('?');
  return {
    clientVersion,
    buildId,
    route: redactDiagnosticText(location.pathname + hash, 500),
    os: navigator.platform,
    runtime: navigator.userAgent,
    online: navigator.onLine,
    breadcrumbs: [...breadcrumbs],
  };
}

function createDiagnostics({ getToken, version, getVersion, platform, baseUrl }: DiagnosticsOptions) {
  const send = window.fetch.bind(window); // the original, before it is wrapped
  let clientVersion = version || 'unknown';
  let queue: DiagnosticEvent[] = [];
  let trail: DiagnosticBreadcrumb[] = [];
  let account = getToken();
  let sending = false;
  let failures = 0;
  let waitUntil = 0;

  // Events captured before this resolves carry the build's id as their client version.
  getVersion?.().then(
    resolved => {
      clientVersion = resolved || clientVersion;
    },
    () => {}, // fall back to the build's id
  );

  /** Events are sent only under the account that they belong to. */
  function checkAccount() {
    // Nothing announces a new sign-in, so `capture` and `deliver` both compare tokens before they
    // touch the queue. The trail is dropped too, since each event carries a copy of it.
    const token = getToken();
    if (token === account) return;
    account = token;
    queue = [];
    trail = [];
  }

  const snapshot = () => describePage(clientVersion, version || 'unknown', trail);

  function capture(problem: unknown, extra: Extra = {}) {
    try {
      checkAccount();
      const isError = problem instanceof Error;
      const title = redactDiagnosticText(isError ? problem.message : problem, 300);
      const now = Date.now();
      // Compares only with events still in the queue, and a dropped repeat does not extend the
      // window: the same title at 0, 2 and 3 seconds gives events at 0 and 3.
      if (!title || queue.some(event => event.title === title && now - event.occurredAt < 3_000)) return;
      // `extra` is spread last, so a caller's `kind` or `stack` replaces the defaults.
      const diagnostics = {
        ...snapshot(),
        kind: 'runtime',
        stack: isError ? redactDiagnosticText(problem.stack, 12_000) : '',
        ...readableFields(extra),
      };
      queue.push({ eventId: createRequestId(), platform, title, description: title, occurredAt: now, diagnostics });
      // When the queue is full, the oldest event gives way to the new one.
      queue = queue.slice(-maxEvents);
    } catch {
      // a failure to report must not break the page
    }
  }

  function addBreadcrumb(step: Omit<DiagnosticBreadcrumb, 'at'>) {
    trail = [...trail, { at: Date.now(), ...step } as DiagnosticBreadcrumb].slice(-maxBreadcrumbs);
  }

  async function deliver() {
    checkAccount();
    // `sending` keeps a tick and an `online` event from sending the same batch twice.
    if (sending || queue.length === 0 || !navigator.onLine || Date.now() < waitUntil) return;
    sending = true;
    const events = queue.slice(0, 5);
    try {
      const response = await send(`${baseUrl}/api/diagnostics/events`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...(account && { Authorization: `Bearer ${account}` }) },
        body: JSON.stringify({ events }),
        signal: AbortSignal.timeout(10_000),
      });
      // Refusals, network errors and timeouts all share the retry path below.
      if (!response.ok) throw new Error(String(response.status));
      // Removal goes by id, not position: while the request ran, `capture` may have added events,
      // trimmed the front or started a new queue.
      const sent = new Set(events.map(event => event.eventId));
      queue = queue.filter(event => !sent.has(event.eventId));
      failures = 0;
    } catch {
      failures += 1;
      // Successive failures wait 10, 20 and 40 seconds, then 60, where the cap cuts 80.
      waitUntil = Date.now() + Math.min(60_000, sendEveryMs * 2 ** Math.min(failures, 4));
    } finally {
      sending = false;
    }
  }

  setInterval(deliver, sendEveryMs);
  window.addEventListener('online', () => {
    // Only the wait is cleared. `failures` keeps its count until a delivery succeeds, so another
    // refusal continues the longer waits.
    waitUntil = 0;
    void deliver();
  });
  return { capture, addBreadcrumb, snapshot };
}

type Diagnostics = ReturnType<typeof createDiagnostics>;

/**
 * Objects, functions and undefined are left out; the rest becomes redacted text, so a status of
 * 404 arrives as `'404'`. Names containing "stack" get the larger length limit.
 */
function readableFields(extra: Extra): Record<string, string> {
  return Object.fromEntries(
    Object.entries(extra)
      .filter(([, value]) => ['string', 'number', 'boolean'].includes(typeof value))
      .map(([name, value]) => [name, redactDiagnosticText(value, /stack/i.test(name) ? 12_000 : 500)]),
  );
}

function describeAddress(address: string | URL, baseUrl: string) {
  const url = new URL(address, location.href);
  // Only the server's own `/api/` paths count as owned. Others get no request id, which could turn
  // a simple cross-origin request into one that needs a preflight.
  const owned = url.origin === new URL(baseUrl || location.origin, location.href).origin && url.pathname.startsWith('/api/');
  // Watching the diagnostics' own endpoint would let a failed report create further reports.
  return { url, owned, unwatched: owned && url.pathname.startsWith('/api/diagnostics/') };
}

function watchFetch(baseUrl: string, { capture, addBreadcrumb }: Diagnostics) {
  const original = window.fetch;
  window.fetch = async (input, init) => {
    const { url, owned, unwatched } = describeAddress(input instanceof Request ? input.url : input, baseUrl);
    if (unwatched) return original(input, init);
    // Headers in `init` replace those of a `Request`, as in `fetch` itself. The `Request`'s own
    // are copied here because the `init` passed on below would otherwise discard them.
    const headers = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined));
    if (owned && !headers.has('X-Request-ID')) headers.set('X-Request-ID', createRequestId());
    const context = {
      method: (init?.method ?? (input instanceof Request ? input.method : 'GET')).toUpperCase(),
      path: url.origin + url.pathname,
      requestId: owned ? (headers.get('X-Request-ID') ?? '') : '',
      traceId: owned ? (headers.get('x-ai-assistant-trace-id') ?? '') : '',
      sessionId: /\/sessions\/([^/]+)/.exec(url.pathname)?.[1] ?? '',
      taskId: /\/tasks\/([^/]+)/.exec(url.pathname)?.[1] ?? '',
    };
    const startedAt = Date.now();
    try {
      const response = await original(input, owned ? { ...init, headers } : init);
      // The server's request id wins over the one sent.
      const result = {
        ...context,
        requestId: response.headers.get('X-Request-ID') ?? context.requestId,
        status: response.status,
        durationMs: Date.now() - startedAt,
      };
      addBreadcrumb({ kind: 'request', ...result });
      // Error statuses are reported for any origin, but bodies are inspected only for owned
      // requests. That check is not awaited, so the caller gets the response without delay.
      if (!response.ok) capture(`HTTP ${response.status} ${context.method} ${url.pathname}`, { kind: 'http', ...result });
      else if (owned)
        void checkBusiness(response, failure => capture(failure.message, { ...result, kind: 'business', code: failure.code }));
      return response;
    } catch (error) {
      // Cancelling is the caller's choice, not a problem. A signal from `AbortSignal.timeout`
      // fails with `TimeoutError` instead and is reported.
      const aborted = error instanceof DOMException && error.name === 'AbortError';
      if (!aborted) capture(error, { kind: 'network', ...context, durationMs: Date.now() - startedAt });
      throw error;
    }
  };
}

/** Reads a clone of a small JSON response in the background. */
async function checkBusiness(response: Response, report: (failure: { message: string; code: unknown }) => void) {
  const length = response.headers.get('content-length');
  // A response without a declared length is skipped, which keeps open-ended streams from being
  // read.
  if (!response.headers.get('content-type')?.includes('application/json') || !length || Number(length) > bodyLimit) return;
  // The clone leaves the original body readable for the caller. No `await` may come before this
  // line: it has to run before `watchFetch` returns the response, as a body already in use cannot
  // be cloned.
  const reader = response.clone().body?.getReader();
  if (!reader) return;
  const release = () => void reader.cancel().catch(() => {}); // it may have ended already
  // Cancelling ends a pending read as `done`, so a stalled body leaves the loop after five
  // seconds.
  const limit = setTimeout(release, 5_000);
  try {
    const decoder = new TextDecoder();
    let text = '';
    // The size is counted again because the declared length of a compressed response is smaller
    // than its decoded body.
    for (let size = 0; size <= bodyLimit; ) {
      const { done, value } = await reader.read();
      if (done) break;
      size += value.length;
      // `stream` holds back a character that is split between two chunks until its remaining bytes
      // arrive.
      text += decoder.decode(value, { stream: true });
    }
    const answer = JSON.parse(text);
    const message = businessFailureMessage(answer);
    if (message) report({ message, code: answer.code });
  } catch {
    // not a JSON record, so it reports no failure
  } finally {
    clearTimeout(limit);
    release();
  }
}

interface WatchedRequest {
  method: string;
  url: URL;
  owned: boolean;
  unwatched: boolean;
  requestId: string;
}

function watchXhr(baseUrl: string, { capture }: Diagnostics) {
  // Keyed weakly, so watching a request does not keep it in memory.
  const watched = new WeakMap<XMLHttpRequest, WatchedRequest>();
  const { open, setRequestHeader, send } = XMLHttpRequest.prototype;

  XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, method: string, url: string | URL, ...rest: unknown[]) {
    try {
      // Reopening the same object replaces its record and clears the old request id.
      watched.set(this, { method: method.toUpperCase(), ...describeAddress(url, baseUrl), requestId: '' });
    } catch {
      watched.delete(this); // an invalid address: `open` itself throws
    }
    // `rest` is passed on exactly as received: an explicit undefined as the third argument would
    // make the request synchronous.
    return (open as (...args: unknown[]) => void).call(this, method, url, ...rest);
  };

  XMLHttpRequest.prototype.setRequestHeader = function (name, value) {
    const request = watched.get(this);
    if (request && name.toLowerCase() === 'x-request-id') request.requestId = value;
    return setRequestHeader.call(this, name, value);
  };

  XMLHttpRequest.prototype.send = function (body) {
    const request = watched.get(this);
    if (!request || request.unwatched) return send.call(this, body);
    // This goes through the wrapper above, which also records the new id in `request`.
    if (request.owned && !request.requestId) this.setRequestHeader('X-Request-ID', createRequestId());
    const startedAt = Date.now();
    const listeners = new AbortController();
    let reported = false;
    const report = (problem: unknown, kind: string, extra: Extra = {}) => {
      // At most one event per `send`, even if an error event and a throw both occur.
      if (reported) return;
      reported = true;
      capture(problem, {
        kind,
        method: request.method,
        path: request.url.origin + request.url.pathname,
        requestId: this.getResponseHeader('X-Request-ID') ?? request.requestId,
        status: this.status,
        durationMs: Date.now() - startedAt,
        ...extra,
      });
    };
    const on = (event: string, listener: () => void) => this.addEventListener(event, listener, { signal: listeners.signal });
    on('error', () => report('XHR 网络请求失败', 'network'));
    on('timeout', () => report('XHR 请求超时', 'timeout'));
    on('load', () => {
      if (this.status >= 400) {
        report(`HTTP ${this.status} ${request.method} ${request.url.origin}${request.url.pathname}`, 'http');
      } else if (request.owned) {
        const answer = readXhrAnswer(this);
        const message = businessFailureMessage(answer);
        if (message) report(message, 'business');
      }
    });
    // Without this, a reused object would keep the listeners of its earlier requests and report
    // under their start times.
    on('loadend', () => listeners.abort());
    try {
      return send.call(this, body);
    } catch (error) {
      // A synchronous request fails by throwing here rather than through the `error` event. The
      // listeners are removed at once, as `loadend` may not follow.
      report(error, 'network');
      listeners.abort();
      throw error;
    }
  };
}

function readXhrAnswer(request: XMLHttpRequest): unknown {
  if (request.responseType === 'json') return request.response;
  // Reading `responseText` with any other response type throws, so this test must come first.
  if (request.responseType !== '' && request.responseType !== 'text') return undefined;
  if (request.responseText.length >= bodyLimit) return undefined;
  try {
    return JSON.parse(request.responseText);
  } catch {
    return undefined; // not a JSON record, so it reports no failure
  }
}

function watchWebSockets({ capture }: Diagnostics) {
  // The `extends` clause is evaluated before the assignment, so the base is still the browser's
  // class, and its constants such as `OPEN` are inherited.
  window.WebSocket = class extends WebSocket {
    constructor(address: string | URL, protocols?: string | string[]) {
      super(address, protocols);
      const url = new URL(this.url);
      const path = `${url.protocol}//${url.host}${url.pathname}`;
      this.addEventListener('error', () => capture('WebSocket 连接异常', { kind: 'websocket', path }));
      this.addEventListener('close', ({ code }) => {
        // 1000 is a normal closure and 1001 means that an end is going away. A failed connection
        // closes with 1006 and so gives two events, one for the error and one for the closure.
        if (code !== 1000 && code !== 1001) capture(`WebSocket 异常关闭 ${code}`, { kind: 'websocket', path, code });
      });
    }
  };
}

function watchPage({ capture, addBreadcrumb }: Diagnostics) {
  window.addEventListener('hashchange', () =>
    addBreadcrumb({ kind: 'navigation', route: redactDiagnosticText(location.hash.split('?')[0], 300) }),
  );
  document.addEventListener(
    'click',
    ({ target }) => {
      // The target may be an icon inside a button, so the nearest enclosing control is looked up.
      // Its visible text is not recorded, only the action attribute or the tag name.
      const element = target instanceof Element && target.closest('button, a, [data-diagnostic-action]');
      if (!element) return;
      const action = element.getAttribute('data-diagnostic-action') || element.tagName;
      addBreadcrumb({ kind: 'click', action: redactDiagnosticText(action, 100) });
    },
    true,
  );
  // The capture phase also gets the load errors of pictures and scripts.
  window.addEventListener(
    'error',
    (event: Event & Partial<ErrorEvent>) => {
      // A failed picture or script has no error object or position, so its stack reads `:0:0`.
      const stack = event.error?.stack ?? [event.filename ?? '', event.lineno ?? 0, event.colno ?? 0].join(':');
      capture(event.error ?? (event.message || '资源加载失败'), { kind: event.error ? 'runtime' : 'resource', stack });
    },
    true,
  );
  window.addEventListener('unhandledrejection', ({ reason }) => capture(reason, { kind: 'unhandled_rejection' }));
  const print = console.error;
  console.error = (...values: unknown[]) => {
    // Printing comes first, so the console output does not depend on the reporting.
    print.apply(console, values);
    // An `Error` among the values is preferred, because it brings its stack. Its title is its bare
    // message, so an error that is both logged and thrown within three seconds is queued once.
    const error = values.find(value => value instanceof Error);
    capture(error ?? values.filter(value => typeof value === 'string').join(' '), { kind: 'console' });
  };
}
