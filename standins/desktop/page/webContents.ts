import { EventEmitter } from 'node:events';
import type { LoadURLOptions, OpenDevToolsOptions, PrintToPDFOptions, Rectangle, Size, WebPreferences } from 'electron';
import { app } from '../app/app';
import { refuseUse } from '../app/destroyed';
import { createEvent } from '../app/event';
import type { PageTarget } from '../chromium/chromiumProcess';
import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';
import { defaultSession, fromPartition, type Session } from '../session/session';
import type { NativeImage } from '../system/nativeImage';
import { focusedPage, focusPage } from '../window/focus';
import { reportConsole } from './console';
import { PageDebugger } from './debugger';
import { closeDevTools, isDevToolsOpened, openDevTools } from './devToolsWindow';
import { FrameTree, LostEvaluation } from './frames';
import { NavigationHistory } from './history';
import { sendInputEvent } from './input';
import { PageLayout } from './layout';
import { Navigation } from './navigation';
import { handlePageDialogs, showPageDialogs } from './pageDialogs';
import { noteWindowOpen, setWindowOpenHandler } from './popups';
import { Requests } from './requests';
import { takeScreenshot } from './screenshot';
import { addScripts, watcher } from './scripts';
import { PageZoom } from './zoom';

const all = new Map<number, WebContents>();
const byTarget = new Map<string, WebContents>();
/** The key of every style with the user's origin. Like Electron, this runtime never removes one. */
const permanentStyle = 'user';
let lastId = 0;

const usableWhileAlive: (keyof WebContents)[] = [
  ...(['getURL', 'getTitle', 'isLoading', 'isLoadingMainFrame', 'loadURL', 'reload', 'reloadIgnoringCache', 'stop', 'close'] as const),
  ...(['send', 'focus', 'isFocused', 'getZoomFactor', 'setZoomFactor', 'setZoomMode', 'capturePage', 'sendInputEvent'] as const),
];

/** One page: a DevTools target in its session's Chromium. Calls made before the target exists wait for it. */
export class WebContents extends EventEmitter {
  static fromId = (id: number) => all.get(id);
  static getAllWebContents = () => [...all.values()];
  static ofFrame = (frameId: string) => [...all.values()].find(page => page.frames.get(frameId));
  static ofTarget = (targetId: string) => byTarget.get(targetId);

  readonly id = ++lastId;
  #isCrashed = false;
  readonly session: Session;
  readonly frames = new FrameTree(this);
  readonly navigation: Navigation;
  readonly requests = new Requests(this);
  targetId = '';
  readonly #ready: Promise<DevtoolsSession>;
  #destroyed = false;
  #userAgent = '';
  readonly layout = new PageLayout();
  readonly zoom = new PageZoom(this);
  readonly navigationHistory = new NavigationHistory(this);
  readonly debugger = new PageDebugger(this);

  constructor(
    public preferences: WebPreferences = {},
    popup?: PageTarget,
  ) {
    super();
    this.setMaxListeners(0);
    this.session =
      (preferences.session as unknown as Session) ?? (preferences.partition ? fromPartition(preferences.partition) : defaultSession());
    all.set(this.id, this);
    this.session.pages.add(this);
    showPageDialogs(this);
    this.#ready = this.#open(popup);
    this.#ready.catch(error => {
      if (!this.#destroyed) console.error(error);
    });
    this.navigation = new Navigation(this, popup !== undefined);
  }

  async #open(popup?: PageTarget): Promise<DevtoolsSession> {
    const { chromium, contextId } = await this.session.home();
    const { id, session } = popup ?? (await chromium.createPage(contextId));
    if (this.#destroyed) {
      chromium.browser.trySend('Target.closeTarget', { targetId: id });
      throw new Error('The page was closed before it opened');
    }
    this.targetId = id;
    byTarget.set(id, this);
    this.frames.attach(session, id);
    this.navigationHistory.attach(session); // before the events whose listeners read the history
    this.navigation.attach(session);
    this.requests.attach(session);
    session.on('Page.windowOpen', opening => noteWindowOpen(this, opening));
    session.on('Inspector.targetCrashed', () => {
      const end = { reason: 'crashed', exitCode: 1 };
      this.#isCrashed = true;
      this.once('did-navigate', () => (this.#isCrashed = false));
      this.emit('render-process-gone', createEvent(), end);
      app.emit('render-process-gone', createEvent(), this, end);
    });
    session.on('detached', () => this.#gone());
    reportConsole(this, session);
    handlePageDialogs(this, session);

    session.trySend('Page.enable');
    session.trySend('Runtime.enable');
    session.trySend('Runtime.setMaxCallStackSizeToCapture', { size: 1 }); // console messages need one frame; more slows every request
    session.trySend('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }); // response bodies are never read later
    session.trySend('Log.enable');
    session.trySend('Emulation.setFocusEmulationEnabled', { enabled: true });
    this.layout.attach(session);
    const { userAgent } = await chromium.version;
    this.#userAgent ||=
      this.session.getUserAgent() || app.userAgentFallback.replace(/Chrome\/\S+/, /Chrome\/\S+/.exec(userAgent)?.[0] ?? '$&');
    session.trySend('Emulation.setUserAgentOverride', { userAgent: this.#userAgent, userAgentMetadata: browserOf(userAgent) });
    // let the initial blank page run first, so that the application's scripts only apply to the next document
    if (!popup) await session.send('Runtime.runIfWaitingForDebugger');
    addScripts(this, session);
    if (popup) {
      session.once('Page.domContentEventFired', () => this.look('watchDocument()'));
      session.trySend('Runtime.runIfWaitingForDebugger');
    } else await session.send('Runtime.enable'); // wait for confirmation: a new renderer process starts without the settings that the old one hasn't confirmed
    return session;
  }

  /** Sends a command once the page exists, in the order of the calls. */
  async command<M extends keyof Protocol.CommandParameters>(
    method: M,
    params?: Protocol.CommandParameters[M],
  ): Promise<Protocol.CommandReturnValues[M]> {
    return (await this.#ready).send(method, params);
  }
  /** Like `command`, but ignores failure, because the page may close meanwhile. */
  trySend<M extends keyof Protocol.CommandParameters>(method: M, params?: Protocol.CommandParameters[M]): void {
    this.command(method, params).catch(() => {});
  }

  /** No events are emitted after the page has been destroyed. */
  override emit(name: string, ...values: unknown[]) {
    return (!this.#destroyed || name === 'destroyed') && super.emit(name, ...values);
  }

  get mainFrame() {
    return this.frames.main;
  }
  isDestroyed = () => this.#destroyed;
  getURL = () => this.navigation.url;
  getTitle = () => this.navigation.title || this.navigation.url.replace(/^https?:\/\//, '');
  isLoading = () => this.navigation.loading;
  isLoadingMainFrame = () => this.navigation.loadingMain;
  isWaitingForResponse = () => this.navigation.waitingForResponse;
  loadURL = (url: string, options?: LoadURLOptions) => this.navigation.load(url, options);

  send(channel: string, ...values: unknown[]) {
    if (typeof channel !== 'string') throw new TypeError('Missing required channel argument');
    this.frames.main.send(channel, ...values);
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    if (!this.getURL() || this.isLoadingMainFrame()) await new Promise(done => this.once('did-stop-loading', done));
    return this.#evaluate(code, userGesture);
  }

  /** As in Electron, a call on the page object never settles if its document is unloaded. */
  async #evaluate(code: string, userGesture: boolean, world = ''): Promise<unknown> {
    if (!this.frames.main.contexts.has(world)) await this.frames.worldReady(world);
    return this.frames
      .evaluate(this.frames.main, code, userGesture, world)
      .catch(error => (error instanceof LostEvaluation ? new Promise(() => {}) : Promise.reject(error)));
  }

  reload = () => this.navigation.reload();
  /** Always opens a separate window. */
  openDevTools = (_options?: OpenDevToolsOptions) => openDevTools(this);
  closeDevTools = () => closeDevTools(this);
  toggleDevTools = () => (this.isDevToolsOpened() ? this.closeDevTools() : this.openDevTools());
  isDevToolsOpened = () => isDevToolsOpened(this);
  /** The drawn desktop has no menu. */
  setIgnoreMenuShortcuts(_ignore: boolean) {}
  reloadIgnoringCache = () => this.navigation.reload(true);
  stop = () => this.trySend('Page.stopLoading');

  setWindowOpenHandler = (handler: Parameters<typeof setWindowOpenHandler>[1]) => setWindowOpenHandler(this, handler);

  get size() {
    return this.layout.size;
  }
  setSize = (size: Size) => this.layout.setSize(size);
  getZoomFactor = () => this.layout.zoom;
  setZoomFactor = (factor: number) => this.zoom.set(factor);
  isCrashed = () => this.#isCrashed;
  setZoomMode = (mode: 'default' | 'isolated') => void (this.zoom.mode = mode);

  getUserAgent = () => this.#userAgent;
  setUserAgent(userAgent: string) {
    this.#userAgent = userAgent;
    this.trySend('Emulation.setUserAgentOverride', { userAgent });
  }

  /** False once the page's view was taken out of its window. */
  isDrawn = () => true;
  /** As in Electron, the picture of a page that isn't drawn never arrives. */
  capturePage = (area?: Rectangle) => (this.isDrawn() ? takeScreenshot(this, area) : new Promise<NativeImage>(() => {}));
  async printToPDF({ pageSize, landscape, printBackground, scale, margins }: PrintToPDFOptions = {}): Promise<Buffer> {
    const { data } = await this.command('Page.printToPDF', {
      landscape,
      printBackground,
      scale,
      ...(typeof pageSize === 'object' && { paperWidth: pageSize.width, paperHeight: pageSize.height }),
      ...(pageSize === 'A4' && { paperWidth: 8.27, paperHeight: 11.7 }),
      ...(margins && { marginTop: margins.top, marginBottom: margins.bottom, marginLeft: margins.left, marginRight: margins.right }),
    });
    return Buffer.from(data, 'base64');
  }

  async insertCSS(css: string, { cssOrigin }: { cssOrigin?: string } = {}): Promise<string> {
    const key = (await this.#evaluate(`insertStyle(${JSON.stringify(css)})`, false, watcher.worldName)) as string;
    return cssOrigin === 'user' ? permanentStyle : key;
  }
  async removeInsertedCSS(key: string): Promise<void> {
    if (key === permanentStyle) return;
    await this.#evaluate(`removeStyle(${JSON.stringify(key)})`, false, watcher.worldName);
  }

  sendInputEvent = (event: Parameters<typeof sendInputEvent>[1]) => sendInputEvent(this, event);
  insertText = async (text: string) => void (await this.command('Input.insertText', { text }));
  focus = () => focusPage(this);
  isFocused = () => focusedPage() === this;

  /** Calls the watcher script in the page; returns nothing if that is gone. */
  look = <Answer>(question: string) =>
    this.frames.evaluate(this.frames.main, question, false, watcher.worldName).catch(() => undefined) as Promise<Answer | undefined>;
  /** Queries the watcher script about a point, in the frame at that point; also returns that frame's origin. */
  async lookAt<Answer>(question: 'pressed' | 'cursorAt', x: number, y: number): Promise<{ answer?: Answer; left: number; top: number }> {
    const here = await this.command('DOM.getNodeForLocation', { x: Math.round(x), y: Math.round(y) }).catch(() => undefined);
    const frame = (here && this.frames.get(here.frameId)) ?? this.frames.main;
    let [left, top] = [0, 0];
    if (frame !== this.frames.main) {
      const { backendNodeId } = await this.command('DOM.getFrameOwner', { frameId: frame.id });
      const { model } = await this.command('DOM.getBoxModel', { backendNodeId });
      [left, top] = model.content;
    }
    const answer = await this.frames.evaluate(frame, `${question}(${x - left}, ${y - top})`, false, watcher.worldName);
    return { answer: answer as Answer, left, top };
  }
  opened = () => this.#ready;

  /** Opens a protocol session in addition to the stand-in's own. */
  async openSession(): Promise<DevtoolsSession> {
    await this.#ready;
    return (await this.session.home()).chromium.attach(this.targetId);
  }
  closeSession(sessionId: string) {
    void this.session.home().then(({ chromium }) => chromium.browser.trySend('Target.detachFromTarget', { sessionId }));
    this.layout.apply(); // detaching a session that set a size also resets the stand-in's own
  }

  /** Asynchronous: the page still exists when this returns. */
  close() {
    setImmediate(() => this.destroy());
  }
  destroy() {
    if (this.#destroyed) return;
    void this.session.home().then(({ chromium }) => {
      if (this.targetId) chromium.browser.trySend('Target.closeTarget', { targetId: this.targetId });
    });
    this.#gone();
  }

  #gone() {
    if (this.#destroyed) return;
    this.#destroyed = true;
    all.delete(this.id);
    this.session.pages.delete(this);
    byTarget.delete(this.targetId);
    refuseUse(this, usableWhileAlive, ['mainFrame']);
    this.emit('destroyed', createEvent());
  }
}

/** The browser metadata that pages can query in addition to the user agent string. */
function browserOf(userAgent: string): Protocol.Emulation.UserAgentMetadata {
  const version = /Chrome\/(\d+)/.exec(userAgent)?.[1] ?? '';
  const brands = [
    { brand: 'Chromium', version },
    { brand: 'Not.A/Brand', version: '24' },
  ];
  return { brands, platform: 'Linux', platformVersion: '', architecture: 'x86', model: '', mobile: false };
}
