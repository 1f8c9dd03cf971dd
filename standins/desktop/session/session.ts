import { EventEmitter } from 'node:events';
import { copyFileSync, existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { app } from '../app/app';
import { versions } from '../app/versions';
import { ChromiumProcess, type PageTarget } from '../chromium/chromiumProcess';
import type { Protocol } from '../chromium/protocol';
import type { WebContents } from '../page/webContents';
import { Cookies } from './cookies';
import { followDownloads } from './downloads';
import { fetchIn } from './net';
import type { PermissionCheck, PermissionHandler } from './permissions';
import { ProtocolHandlers } from './protocolHandlers';
import { WebRequest } from './webRequest';
import { openWebSocketGate } from './webSocketGate';

/** Where a session's pages run: a Chromium and, for an in-memory session, a browser context in it. */
interface Home {
  chromium: ChromiumProcess;
  contextId?: string;
}

/** The persistent partition whose DevTools port other programs find in the user-data folder. */
const sharedPartition = 'persist:qiwu-browser';

/** As in Electron, these are granted if the application has no permission handler. */
const grantedByDefault: Protocol.Browser.PermissionType[] = [
  'audioCapture',
  'videoCapture',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'displayCapture',
  'durableStorage',
  'geolocation',
  'idleDetection',
  'midi',
  'notifications',
];

type PopupTaker = (target: PageTarget, close: (targetId: string) => void) => void;
let takePopup: PopupTaker = (target, close) => close(target.id);
/** Sets the handler for pages opened by other pages. */
export const onPopup = (take: PopupTaker) => void (takePopup = take);

/** Cookies, storage, cache and network rules that pages share. */
export class Session extends EventEmitter {
  readonly persistent: boolean;
  readonly pages = new Set<WebContents>();
  readonly webRequest = new WebRequest(() => this.#rulesChanged());
  readonly protocol = new ProtocolHandlers(() => this.#rulesChanged());
  readonly cookies = new Cookies(() => this.#storage());
  #home?: Promise<Home>;
  #userAgent = '';
  /** Applies to the pages opened after it was set. */
  permissionHandler?: PermissionHandler;
  permissionCheck?: PermissionCheck;

  constructor(readonly partition: string) {
    super();
    this.persistent = partition === '' || partition.startsWith('persist:');
  }

  /** The Chromium behind the session, started when it is first needed. */
  home(): Promise<Home> {
    // tests persist nothing, so one Chromium serves all their sessions
    const keeps = this.partition === '' || (this.persistent && app.ownsProcess);
    this.#home ??= keeps ? this.#start() : this.#share();
    return this.#home;
  }

  get storagePath(): string | null {
    return this.persistent ? join(app.getPath('userData'), 'profiles', this.partition.replace('persist:', '') || 'default') : null;
  }

  getUserAgent = () => this.#userAgent;
  setUserAgent(userAgent: string) {
    this.#userAgent = userAgent;
    for (const page of this.pages) page.setUserAgent(userAgent);
  }
  /** Headless Chromium has none. */
  setSpellCheckerEnabled(_enabled: boolean) {}
  /** Chromium can't be asked to: it writes within a minute, and when it is closed. */
  flushStorageData() {}
  setPermissionRequestHandler(handler: PermissionHandler | null) {
    this.permissionHandler = handler ?? undefined;
  }
  setPermissionCheckHandler(handler: PermissionCheck | null) {
    this.permissionCheck = handler ?? undefined;
  }
  resolveProxy = async (_url: string) => 'DIRECT';
  fetch = (input: string | Request, init?: RequestInit) => fetchIn(this, input, init);

  async #storage() {
    const { chromium, contextId } = await this.home();
    return { browser: chromium.browser, browserContextId: contextId };
  }

  /** Called before each navigation, which may turn out to be a download. */
  claimDownloads = () => {};

  readonly #openerOf = (url: string) => [...this.pages].find(page => page.requests.opensSocket(url));

  #rulesChanged() {
    for (const page of this.pages) page.requests.update();
  }

  /** On a busy machine Chromium can crash before it responds, sometimes twice in a row. */
  async #start(triesLeft = 4): Promise<Home> {
    const profile = this.storagePath!;
    const shared = this.partition === sharedPartition || !app.ownsProcess;
    const switches = new Map(app.commandLine.switches);
    if (!app.ownsProcess) switches.set('lang', 'zh-CN'); // tests of single modules run without the application's own start
    if (!shared && !process.env.QIWU_DESKTOP_DEVTOOLS) for (const name of ['port', 'address']) switches.delete(`remote-debugging-${name}`);
    if (process.env.QIWU_DESKTOP_DEVTOOLS) switches.set('remote-debugging-port', '0');
    const portFile = join(profile, 'DevToolsActivePort');
    rmSync(portFile, { force: true });
    let isReplaceable = triesLeft > 0;
    const chromium = new ChromiumProcess({
      profile,
      switches,
      onPopup: target => takePopup(target, targetId => chromium.browser.trySend('Target.closeTarget', { targetId })),
      onExit: code => {
        if (isReplaceable && !app.isEnding) return;
        this.#home = undefined;
        app.emit('child-process-gone', {}, { type: 'Browser', reason: code === 0 ? 'clean-exit' : 'crashed', exitCode: code });
      },
    });
    app.ends.add(() => chromium.dispose());
    const version = await chromium.version.catch(error => {
      if (triesLeft === 0 || app.isEnding) throw error;
    });
    if (!version) {
      await chromium.exited;
      return this.#start(triesLeft - 1);
    }
    isReplaceable = false;
    versions.chrome = version.product.split('/')[1];
    if (shared && switches.has('remote-debugging-port')) {
      // Chromium writes the port file shortly after it starts responding.
      for (const since = Date.now(); !existsSync(portFile) && Date.now() - since < 10_000; )
        await new Promise(done => setTimeout(done, 20));
      copyFileSync(portFile, join(app.getPath('userData'), 'DevToolsActivePort'));
    }
    return this.#configured({ chromium });
  }

  async #share(): Promise<Home> {
    const { chromium } = await defaultSession().home();
    const gate =
      this.webRequest.has('onBeforeRequest') && (await openWebSocketGate({ webRequest: this.webRequest, opener: this.#openerOf }));
    const { browserContextId } = await chromium.browser.send('Target.createBrowserContext', {
      disposeOnDetach: true,
      // schemes without their own entry, which means WebSockets, use the SOCKS proxy
      ...(gate && { proxyServer: `http=direct://;https=direct://;socks=socks5://${gate}`, proxyBypassList: '<-loopback>' }),
    });
    return this.#configured({ chromium, contextId: browserContextId });
  }

  #configured(home: Home): Home {
    const { browser } = home.chromium;
    const browserContextId = home.contextId;
    browser.trySend('Browser.grantPermissions', { permissions: grantedByDefault, browserContextId });
    this.claimDownloads = followDownloads(this, {
      browser,
      browserContextId,
      folder: join(app.getPath('userData'), 'profiles', 'downloads'),
    });
    return home;
  }
}

const sessions = new Map<string, Session>();

export function fromPartition(partition: string): Session {
  let session = sessions.get(partition);
  if (!session) {
    sessions.set(partition, (session = new Session(partition)));
    app.emit('session-created', session);
  }
  return session;
}
export const defaultSession = () => fromPartition('');

/** Starts the Chromiums that every run needs while the application's modules are still loading. */
export function startEarly() {
  // No window can open without this session.
  defaultSession()
    .home()
    .catch(error => {
      if (app.isEnding) return;
      console.error(error.message);
      app.exit(1);
    });
  if (!app.commandLine.hasSwitch('remote-debugging-port')) return;
  // Its port must be known before any browsing, but the application's own window starts first.
  const start = () => {
    if (!app.isEnding) void fromPartition(sharedPartition).home();
  };
  app.once('browser-window-created', (_event, { webContents }: { webContents: WebContents }) =>
    webContents.once('did-finish-load', () => setTimeout(start, 3_000).unref()),
  );
}
