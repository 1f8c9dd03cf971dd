/*
 * Translates the browser's DevTools events into Electron's navigation events and keeps the page's
 * address, title and loading state. A document's start, response and failure are noted separately
 * under its loader id, and put together once the main frame commits it. `load` sends the command,
 * but its promise is settled by the events emitted on the page, so changing their order also
 * changes when callers of `load` continue. Loading counts both unanswered `load` commands and
 * frames that the browser reports as busy.
 */
import type { LoadURLOptions } from 'electron';
import { createEvent } from '../app/event';
import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';
import { netErrorCode } from './netErrors';
import type { WebContents } from './webContents';

/** Loads pages and emits the navigation events in Electron's order. */
export class Navigation {
  /** The address of the current document, even while another one is loading. */
  url = '';
  title = '';
  /** The main frame's pending document. */
  #next?: { loaderId: string; url: string; isReload: boolean };
  /**
   * The pending document's response, kept until the document is committed. Code -1 with empty text
   * means that no response was seen.
   */
  #status = { code: -1, text: '' };
  /**
   * Error texts by loader id: the reason for a failure arrives before the error page that reports
   * it.
   */
  readonly #errors = new Map<string, string>();
  /**
   * The ids of frames that are loading. As a set, it counts a frame once even if its start is
   * reported twice.
   */
  readonly #loading = new Set<string>();
  /**
   * The number of `load` commands without an answer. A flag wouldn't do, because `load` can be
   * called again before the first answer.
   */
  #asked = 0;
  /** Several events report the same failure. */
  #failedLoader?: string;

  /** False while the page has only Chromium's initial blank document, for which Electron emits no events. */
  #hasBegun: boolean;

  constructor(
    private readonly page: WebContents,
    isPopup: boolean,
  ) {
    this.#hasBegun = isPopup;
  }

  get loading() {
    // The counter covers the gap between the command and the browser's first report of a loading
    // frame.
    return this.#asked > 0 || this.#loading.size > 0;
  }
  get loadingMain() {
    return this.#asked > 0 || this.#loading.has(this.page.frames.main.id);
  }

  /** Whether the main frame has sent for a document that hasn't arrived. */
  get waitingForResponse() {
    return this.#asked > 0 || this.#next !== undefined;
  }

  attach(session: DevtoolsSession) {
    const isMain = (frameId: string) => frameId === this.page.frames.main.id;
    session.on('Page.frameStartedNavigating', ({ frameId, url, loaderId, navigationType }) => {
      const inPlace = /sameDocument/i.test(navigationType);
      // A move within the document must not replace the pending one, whose response and failure
      // are matched by this loader id.
      if (isMain(frameId) && !inPlace) this.#next = { loaderId, url, isReload: /^reload/.test(navigationType) };
      // While a `load` call is unanswered the application counts as the initiator, hence null;
      // otherwise it is the navigating frame.
      const initiator = this.#asked > 0 ? null : this.page.frames.get(frameId);
      this.#emit(
        'did-start-navigation',
        { url, isSameDocument: inPlace, isMainFrame: isMain(frameId), initiator },
        url,
        inPlace,
        isMain(frameId),
      );
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => this.#startLoading(frameId));
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      // Emitted before the frame is removed from the set, so it comes ahead of a possible
      // `did-stop-loading`.
      this.page.emit('did-frame-finish-load', createEvent(), isMain(frameId));
      if (isMain(frameId)) this.#next = undefined; // it was answered with a download, or with nothing
      this.#stopLoading(frameId);
    });
    // A frame removed while loading must not keep the page in the loading state.
    session.on('Page.frameDetached', ({ frameId }) => this.#stopLoading(frameId));
    session.on('Network.responseReceived', ({ requestId, response }) => {
      // A document's own request has its loader id as request id, so this skips the responses for
      // images, scripts and other frames.
      if (requestId === this.#next?.loaderId) this.#status = { code: response.status, text: response.statusText };
    });
    session.on('Network.loadingFailed', ({ requestId, errorText }) => {
      if (requestId !== this.#next?.loaderId) return;
      this.#errors.set(requestId, errorText);
      // An aborted load gets no error page, so it is reported at once. Other errors wait in the
      // map until `#navigated` handles their error page.
      if (errorText === 'net::ERR_ABORTED') this.#fail(errorText, this.#next.url, requestId);
    });
    session.on('Page.frameNavigated', ({ frame }) => this.#navigated(frame));
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (isMain(frameId)) this.url = url;
      this.#emit('did-navigate-in-page', { url, isMainFrame: isMain(frameId) }, url, isMain(frameId));
    });
    session.on('Page.domContentEventFired', () => {
      if (this.#hasBegun) this.page.emit('dom-ready', createEvent());
    });
    session.on('Page.loadEventFired', () => {
      if (this.#hasBegun) this.page.emit('did-finish-load', createEvent()); // also for an error page
    });
  }

  /** Like Electron's `loadURL`: resolves when the load finishes, or rejects with the reason for its failure. */
  load(url: string, { httpReferrer, extraHeaders, userAgent }: LoadURLOptions = {}): Promise<void> {
    // Listens before anything is emitted or sent, so that no event of this load is missed.
    const settled = this.#settled(url);
    // Must be checked before the counter goes up, since that alone makes `loading` true.
    if (!this.loading) this.page.emit('did-start-loading', createEvent());
    this.#asked++;
    if (userAgent) this.page.trySend('Emulation.setUserAgentOverride', { userAgent });
    const headers = Object.fromEntries(
      (extraHeaders ?? '')
        .split('\n')
        .filter(Boolean)
        .map(line => line.split(/:\s*/, 2)),
    );
    if (extraHeaders) this.page.trySend('Network.setExtraHTTPHeaders', { headers });
    this.page
      .command('Page.navigate', { url, referrer: typeof httpReferrer === 'string' ? httpReferrer : httpReferrer?.url })
      .then(
        ({ errorText, loaderId }) => {
          // Lowered first, so that the `loading` check below sees only other commands and busy
          // frames.
          this.#asked--;
          // Other failures are reported once their error page has loaded.
          if (errorText === 'net::ERR_ABORTED' || (errorText && !this.#loading.has(this.page.frames.main.id)))
            this.#fail(errorText, url, loaderId);
          else if (errorText && loaderId) this.#errors.set(loaderId, errorText);
          else if (!loaderId && !errorText) this.page.emit('did-finish-load', createEvent()); // the same document, another fragment
          // If a frame is still busy, `#stopLoading` emits this later; without a busy frame
          // nothing else would.
          if (!this.loading) this.page.emit('did-stop-loading', createEvent());
        },
        error => {
          this.#asked--;
          // The command itself was rejected, so there is no loader id and no error page to wait
          // for.
          if (!this.page.isDestroyed()) this.#fail(/invalid URL/i.test(error.message) ? 'net::ERR_INVALID_URL' : 'net::ERR_FAILED', url);
          if (!this.loading) this.page.emit('did-stop-loading', createEvent());
        },
      )
      .finally(() => {
        // The headers apply to the whole session until they are replaced, so they are removed once
        // the navigation is answered, whether it succeeded or not.
        if (extraHeaders) this.page.trySend('Network.setExtraHTTPHeaders', { headers: {} });
      });
    settled.catch(() => {}); // many callers listen to the events instead
    return settled;
  }

  reload(ignoreCache = false) {
    this.page.trySend('Page.reload', { ignoreCache });
  }

  #settled(url: string): Promise<void> {
    // Makes a promise from the page's events. A failure is only remembered at first; the promise
    // is rejected when the error page has finished, or when loading stops without that.
    return new Promise((resolve, reject) => {
      const { page } = this;
      let failure: Error | undefined;
      let started = false;
      const end = () => {
        // Each outcome removes all five listeners, so later loads can't touch this promise and no
        // listeners pile up on the page.
        page.off('did-finish-load', finished).off('did-fail-load', failed).off('did-start-navigation', navigating);
        page.off('did-stop-loading', stopped).off('destroyed', stopped);
      };
      const finished = () => {
        end();
        if (failure) reject(failure);
        else resolve();
      };
      const failed = (_event: unknown, errno: number, code: string, failedUrl: string, isMainFrame: boolean) => {
        // Keeps the first failure of the main frame; a broken child frame doesn't fail the load.
        if (isMainFrame && !failure) failure = loadError(errno, code, failedUrl);
      };
      const navigating = (_event: unknown, other: string, inPlace: boolean, isMainFrame: boolean) => {
        if (!isMainFrame) return;
        // The first start is taken as this load's own. Another document starting after it has
        // replaced this one, so the promise is rejected as aborted.
        if (started && !inPlace) {
          end();
          reject(loadError(-3, 'ERR_ABORTED', other));
        }
        started = true;
      };
      const stopped = () => {
        end();
        // Reached when loading stops without `did-finish-load`, or when the page is destroyed; the
        // general error is used if no reason was reported.
        reject(failure ?? loadError(-2, 'ERR_FAILED', url));
      };
      page.on('did-finish-load', finished).on('did-fail-load', failed).on('did-start-navigation', navigating);
      page.on('did-stop-loading', stopped).on('destroyed', stopped);
    });
  }

  /** Applies changes reported by the page's watcher script. */
  noticed({ title, icons }: { title?: string; icons?: string[] }) {
    if (icons) this.page.emit('page-favicon-updated', createEvent(), icons);
    // An undefined title means that the report was about something else, and an unchanged one
    // causes no event.
    if (title === undefined || title === this.title) return;
    this.title = title;
    this.#emit('page-title-updated', { title, explicitSet: true }, title, true);
  }

  #navigated({ id, parentId, loaderId, url, urlFragment = '', unreachableUrl }: Protocol.Page.Frame) {
    // For an error page the requested address is in `unreachableUrl`. Otherwise the fragment comes
    // separately and is appended: `/a` and `#b` give `/a#b`.
    const address = unreachableUrl ?? url + urlFragment;
    // A child frame leaves the main document's address, title and pending state alone. Its
    // response isn't recorded, so the status is a fixed 200.
    if (parentId) {
      const { processId, routingId } = this.page.frames.get(id)!;
      this.#emit('did-frame-navigate', { url: address, isMainFrame: false }, address, 200, 'OK', false, processId, routingId);
      return;
    }
    // Skips the initial blank document. A blank page that was navigated to on purpose has set
    // `#next` before and passes.
    if (!this.#hasBegun && !this.#next && address === 'about:blank') return;
    this.#hasBegun = true;
    this.url = address;
    if (!this.#next?.isReload) this.title = ''; // a reloaded document reports its title only if it has changed
    if (unreachableUrl) {
      this.#fail(this.#errors.get(loaderId) ?? 'net::ERR_FAILED', unreachableUrl, loaderId);
    } else {
      const { code, text } = this.#status;
      this.#emit('did-navigate', { url: address }, address, code, text);
      this.#emit('did-frame-navigate', { url: address, isMainFrame: true }, address, code, text, true, id);
    }
    // These notes belong to the document just committed; if they stayed, the next one could be
    // reported with an old status.
    this.#errors.clear();
    this.#status = { code: -1, text: '' };
    this.#next = undefined;
  }

  #fail(errorText: string, url: string, loaderId?: string) {
    // Drops repeated reports for one loader. A failure without a loader id is always reported, and
    // also clears the remembered one.
    if (loaderId && loaderId === this.#failedLoader) return;
    this.#failedLoader = loaderId;
    // `net::ERR_FAILED` becomes `ERR_FAILED`, the form that Electron uses; anything from the first
    // dot on is cut off.
    const code = errorText.replace('net::', '').replace(/\..*$/, '');
    this.page.emit('did-fail-load', createEvent(), netErrorCode(code), code, url, true, 1, 1);
  }

  #startLoading(frameId: string) {
    const before = this.loading;
    this.#loading.add(frameId);
    if (!before) this.page.emit('did-start-loading', createEvent());
  }
  #stopLoading(frameId: string) {
    // A frame that wasn't loading changes nothing, so detaching an idle frame or a second stop
    // report emits no event.
    if (!this.#loading.delete(frameId)) return;
    if (!this.loading) this.page.emit('did-stop-loading', createEvent());
  }

  #emit(name: string, details: object, ...values: unknown[]) {
    // The same facts are given twice, as fields of the event and as separate arguments, because
    // Electron's listeners may use either form.
    this.page.emit(name, createEvent(details), ...values);
  }
}

function loadError(errno: number, code: string, url: string): Error {
  // The message has at most 2048 characters of the address, as `data:` addresses can be huge; the
  // `url` property keeps all of it.
  return Object.assign(new Error(`${code} (${errno}) loading '${url.slice(0, 2048)}'`), { errno, code, url });
}
