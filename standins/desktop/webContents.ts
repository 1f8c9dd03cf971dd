/*
 * Controls one Chromium page through DevTools and presents it with Electron's methods and events.
 * The constructor starts to open the target in the background, and commands wait for that promise,
 * so the object can be used at once. `#open` connects the session's events to the frames, the
 * navigation, the requests and the IPC before it lets the target run. Closing the page and losing
 * the session both end in `#gone`, which unregisters the page and emits 'destroyed' once.
 */
import { EventEmitter } from 'node:events';
import type { LoadURLOptions, WebPreferences } from 'electron';
import type { PageTarget } from './chromiumProcess';
import type { DevtoolsSession } from './devtools';
import { createEvent } from './event';
import { FrameTree } from './frames';
import { ipcMain } from './ipcMain';
import { Navigation } from './navigation';
import { noteWindowOpen, setWindowOpenHandler } from './popups';
import { ownPageScript, preloadScripts, preloadWorld } from './preload';
import type { Protocol } from './protocol';
import { Requests } from './requests';
import { defaultSession, fromPartition, type Session } from './session';

/**
 * Holds pages from their construction on, whereas `byTarget` gets them when their target exists.
 */
const all = new Map<number, WebContents>();
const byTarget = new Map<string, WebContents>();
let lastId = 0;
/**
 * The binding is added to this script world alone, so the page's own scripts don't see the
 * function through which the watcher reports.
 */
const watcher = { worldName: 'desktop-watcher', binding: 'tellDesktop' };

export interface Size {
  width: number;
  height: number;
}

/** One page: a DevTools target of its session's Chromium. What is asked before the target exists waits for it. */
export class WebContents extends EventEmitter {
  static fromId = (id: number) => all.get(id);
  static getAllWebContents = () => [...all.values()];
  static ofTarget = (targetId: string) => byTarget.get(targetId);

  readonly id = ++lastId;
  readonly session: Session;
  readonly frames = new FrameTree(this);
  readonly navigation: Navigation;
  readonly requests = new Requests(this);
  targetId = '';
  /**
   * Resolves when the page can take commands, and rejects if it can't be opened or is destroyed
   * before that.
   */
  readonly #ready: Promise<DevtoolsSession>;
  #size: Size = { width: 800, height: 600 };
  #destroyed = false;

  constructor(
    readonly preferences: WebPreferences = {},
    popup?: PageTarget,
  ) {
    super();
    // Zero lifts Node's limit on listeners, beyond which it prints a warning.
    this.setMaxListeners(0);
    this.session =
      (preferences.session as unknown as Session) ?? (preferences.partition ? fromPartition(preferences.partition) : defaultSession());
    all.set(this.id, this);
    this.session.pages.add(this);
    // `#open` runs up to its first `await` right here, so `session` must be set before this line.
    // `navigation` is set below, which is early enough, because `#open` uses it after that
    // `await`.
    this.#ready = this.#open(popup);
    // Handles the failure even if no command is waiting for the promise, which would otherwise be
    // an unhandled rejection. A page that was destroyed on purpose reports nothing.
    this.#ready.catch(error => {
      if (!this.#destroyed) console.error(error);
    });
    this.navigation = new Navigation(this);
  }

  async #open(popup?: PageTarget): Promise<DevtoolsSession> {
    const { chromium, contextId } = await this.session.home();
    const target = popup ?? (await chromium.createPage(contextId));
    const { session } = target;
    // The page may have been destroyed during the waiting. `destroy` knew no target id then, so
    // the target is closed here.
    if (this.#destroyed) {
      chromium.browser.tell('Target.closeTarget', { targetId: target.id });
      throw new Error('The page was closed before it opened');
    }
    this.targetId = target.id;
    byTarget.set(target.id, this);
    // The handlers are attached before the domains are enabled below, so that the first events
    // find them.
    this.frames.attach(session, target.id);
    this.navigation.attach(session);
    this.requests.attach(session);
    session.on('Page.windowOpen', opening => noteWindowOpen(this, opening));
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // Calls from both worlds arrive in this event: the watcher's go to the navigation, the
      // others are IPC messages for the frame they came from.
      if (name === watcher.binding) return this.navigation.noticed(JSON.parse(payload));
      const frame = this.frames.ofContext(executionContextId);
      if (frame) ipcMain.receive(payload, this, frame);
    });
    session.on('Runtime.consoleAPICalled', call => this.#console(call));
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url = '', lineNumber } }) =>
      this.#say('error', `${text} ${exception?.description ?? exception?.value ?? ''}`.trim(), lineNumber + 1, url),
    );
    session.on('Log.entryAdded', ({ entry: { level, text, lineNumber = 0, url = '' } }) =>
      this.#say(level === 'verbose' ? 'debug' : level, text, lineNumber, url),
    );
    session.on('Inspector.targetCrashed', () => this.emit('render-process-gone', createEvent(), { reason: 'crashed', exitCode: 1 }));
    // Covers a page that ends without a call of `destroy`.
    session.on('detached', () => this.#gone());

    session.tell('Page.enable');
    session.tell('Runtime.enable');
    session.tell('Network.enable');
    session.tell('Log.enable');
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
    // Uses the current size, which `setSize` may have changed while the target was being created.
    session.tell('Emulation.setDeviceMetricsOverride', { ...this.#size, deviceScaleFactor: 1, mobile: false });
    const { userAgent } = await chromium.version;
    session.tell('Emulation.setUserAgentOverride', { userAgent: userAgent.replace('HeadlessChrome', 'Chrome') });
    // the blank page that every target starts with is none of the application's, so its scripts wait for the next
    if (!popup) await session.send('Runtime.runIfWaitingForDebugger');
    session.tell('Runtime.addBinding', { name: watcher.binding, executionContextName: watcher.worldName });
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: ownPageScript('watcher'), worldName: watcher.worldName });
    session.tell('Runtime.addBinding', { name: preloadWorld.binding, executionContextName: preloadWorld.name });
    for (const script of preloadScripts(this.preferences)) session.tell('Page.addScriptToEvaluateOnNewDocument', script);
    if (popup) {
      // The first document of a popup gets its watcher started by this call. The listener is added
      // before the target runs, or the event could pass unnoticed.
      session.once('Page.domContentEventFired', () =>
        this.frames.evaluate(this.mainFrame, 'watchDocument()', false, watcher.worldName).catch(() => {}),
      );
      // A popup's first document can already belong to the application, so it is let go after the
      // bindings and scripts above are registered.
      session.tell('Runtime.runIfWaitingForDebugger');
    }
    return session;
  }

  /** Sends a command once the page exists, in the order of the calls. */
  async command<M extends keyof Protocol.CommandParameters>(
    method: M,
    params?: Protocol.CommandParameters[M],
  ): Promise<Protocol.CommandReturnValues[M]> {
    // The order holds because callbacks that wait for the same promise run in the order in which
    // they were added.
    return (await this.#ready).send(method, params);
  }
  /** As `command`, where a page that closes meanwhile is no failure. */
  tell<M extends keyof Protocol.CommandParameters>(method: M, params?: Protocol.CommandParameters[M]): void {
    this.command(method, params).catch(() => {});
  }

  get mainFrame() {
    return this.frames.main;
  }
  isDestroyed = () => this.#destroyed;
  getURL = () => this.navigation.url;
  /**
   * A page without a title shows its address without the http or https prefix.
   */
  getTitle = () => this.navigation.title || this.navigation.url.replace(/^https?:\/\//, '');
  isLoading = () => this.navigation.loading;
  isLoadingMainFrame = () => this.navigation.loadingMain;
  loadURL = (url: string, options?: LoadURLOptions) => this.navigation.load(url, options);

  send(channel: string, ...values: unknown[]) {
    if (typeof channel !== 'string') throw new TypeError('Missing required channel argument');
    this.frames.main.send(channel, ...values);
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    // Code has to run in the requested document, so this waits while nothing has been loaded yet
    // or the main frame is still loading.
    if (!this.getURL() || this.isLoadingMainFrame())
      await new Promise<void>((resolve, reject) => {
        // Each of the two listeners removes the other, so none stays behind on the page whichever
        // event comes first.
        const stopped = () => (this.off('destroyed', closed), resolve());
        const closed = () => (this.off('did-stop-loading', stopped), reject(new Error('The page has been closed')));
        this.once('did-stop-loading', stopped);
        this.once('destroyed', closed);
      });
    return this.frames.evaluate(this.frames.main, code, userGesture);
  }

  reload = () => this.navigation.reload();
  reloadIgnoringCache = () => this.navigation.reload(true);
  stop = () => this.tell('Page.stopLoading');

  setWindowOpenHandler = (handler: Parameters<typeof setWindowOpenHandler>[1]) => setWindowOpenHandler(this, handler);

  setSize(size: Size) {
    // Compares by value, so an equal size in a new object sends no command.
    if (size.width === this.#size.width && size.height === this.#size.height) return;
    this.#size = size;
    this.tell('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false });
  }
  get size() {
    return this.#size;
  }

  close() {
    this.destroy();
  }
  destroy() {
    if (this.#destroyed) return;
    // `#gone` leaves `targetId` set, so it is still known when this promise resolves. If there is
    // no target yet, `#open` closes it as soon as it has one.
    void this.session.home().then(({ chromium }) => {
      if (this.targetId) chromium.browser.tell('Target.closeTarget', { targetId: this.targetId });
    });
    // Doesn't wait for Chromium: listeners hear 'destroyed' before this call returns.
    this.#gone();
  }

  #gone() {
    // After `destroy` the session may still report that it was detached; this keeps the second
    // call from emitting again.
    if (this.#destroyed) return;
    this.#destroyed = true;
    all.delete(this.id);
    this.session.pages.delete(this);
    byTarget.delete(this.targetId);
    this.emit('destroyed', createEvent());
  }

  #console({ type, args, stackTrace }: Protocol.Runtime.consoleAPICalledPayload) {
    // Plain values are printed directly. Objects arrive as a description, as do `undefined` and
    // NaN, which JSON can't carry; `null` has none and falls through to `String(value)`.
    const text = args.map(({ value, description, unserializableValue }) =>
      typeof value === 'object' || value === undefined ? (description ?? unserializableValue ?? String(value)) : String(value),
    );
    const place = stackTrace?.callFrames[0];
    // Types without a level of their own, such as 'log' or 'table', count as 'info'.
    const level = type === 'error' || type === 'assert' ? 'error' : type === 'warning' ? 'warning' : type === 'debug' ? 'debug' : 'info';
    this.#say(level, text.join(' '), (place?.lineNumber ?? -1) + 1, place?.url ?? '');
  }
  #say(level: 'debug' | 'info' | 'warning' | 'error', message: string, lineNumber: number, sourceId: string) {
    const details = createEvent({ level, message, lineNumber, sourceId, frame: this.mainFrame });
    // The details go out twice, on the event and as separate arguments, where the level is a
    // number: 'warning' is 2.
    this.emit('console-message', details, ['debug', 'info', 'warning', 'error'].indexOf(level), message, lineNumber, sourceId);
  }
}
