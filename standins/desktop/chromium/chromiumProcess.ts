import { spawn, spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { browserOnlyFeatures, findChromium } from '../../chromium';
import { DevtoolsConnection, type DevtoolsSession } from './devtools';
import type { Protocol } from './protocol';

export interface PageTarget {
  id: string;
  session: DevtoolsSession;
  /** The page that opened this one, if any. */
  openerId?: string;
  contextId?: string;
}

const switches = [
  '--headless',
  '--in-process-gpu',
  '--remote-debugging-pipe',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  // Chromium would load a failed page again after a second, which aborts a slow first attempt. Electron never does.
  '--disable-auto-reload',
  '--disable-background-networking',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-back-forward-cache',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-dev-shm-usage',
  '--disable-extensions',
  '--disable-hang-monitor',
  '--disable-popup-blocking',
  '--disable-prompt-on-repost',
  '--disable-sync',
  // every frame stays in its page's process, so that one session sees them all
  '--disable-site-isolation-trials',
  // the product UI may be loaded from files
  '--allow-file-access-from-files',
  '--autoplay-policy=no-user-gesture-required',
  // The protocol asks for the source position of every new `Error`; V8 would parse the whole script again to find it.
  '--js-flags=--no-enable-lazy-source-positions',
  '--force-color-profile=srgb',
  '--password-store=basic',
  '--use-mock-keychain',
];
const disabledFeatures = ['IsolateOrigins', 'site-per-process', ...browserOnlyFeatures];

/** Chromium refuses to start if its sandbox can't: as root, and in containers without user namespaces. */
function canSandbox(): boolean {
  if (process.getuid?.() === 0) return false;
  return process.platform !== 'linux' || spawnSync('unshare', ['--user', '--map-root-user', 'true'], { stdio: 'ignore' }).status === 0;
}

interface ChromiumOptions {
  /** The profile folder, created if it is missing. */
  profile: string;
  /** Additional switches set by the application. */
  switches?: ReadonlyMap<string, string>;
  /** Called for a page opened by another page; it is paused until `Runtime.runIfWaitingForDebugger`. */
  onPopup(target: PageTarget): void;
  onExit(code: number): void;
}

/**
 * One Chromium with its own profile. It is controlled over pipes and exits when they close, so a killed main process leaves no Chromium
 * behind.
 */
export class ChromiumProcess {
  readonly browser: DevtoolsSession;
  readonly version: Promise<Protocol.Browser.getVersionReturnValue>;
  readonly exited: Promise<void>;
  readonly #connection: DevtoolsConnection;
  readonly #unclaimed = new Map<string, PageTarget>();
  readonly #onPopup: (target: PageTarget) => void;
  readonly #profile: string;
  #creating = 0;

  constructor({ profile, switches: more = new Map(), onPopup, onExit }: ChromiumOptions) {
    mkdirSync(profile, { recursive: true });
    this.#profile = profile;
    this.#onPopup = onPopup;
    const features = [...disabledFeatures, ...(more.get('disable-features')?.split(',') ?? [])];
    // The system's language is English here, as on many computers; the application chooses its own.
    const language = more.get('lang') ?? 'en-US';
    const child = spawn(
      findChromium(),
      [
        ...switches,
        `--accept-lang=${language}`,
        `--user-data-dir=${profile}`,
        `--disable-features=${features.join(',')}`,
        ...(canSandbox() ? [] : ['--no-sandbox']),
        ...Array.from(more, ([name, value]) => (value === '' ? `--${name}` : `--${name}=${value}`)).filter(
          text => !text.startsWith('--disable-features='),
        ),
      ],
      {
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        env: { ...process.env, LANGUAGE: language.replace('-', '_'), XDG_CONFIG_HOME: profile },
      },
    );
    const kill = () => child.kill('SIGKILL');
    process.once('exit', kill);
    child.once('exit', () => process.off('exit', kill));
    let lastWords = '';
    child.stderr!.setEncoding('utf8').on('data', (text: string) => (lastWords = (lastWords + text).slice(-2000)));
    this.#connection = new DevtoolsConnection(child.stdio[4] as Readable, child.stdio[3] as Writable);
    this.browser = this.#connection.browser;
    this.exited = new Promise(done => {
      child.once('error', error => {
        lastWords = error.message;
        this.#connection.close();
        done();
      });
      child.once('exit', code => {
        this.#connection.close();
        done();
        onExit(code ?? 1);
      });
    });
    this.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (!waitingForDebugger) return; // requested by `attach`
      if (targetInfo.type !== 'page') return this.#connection.session(sessionId).trySend('Runtime.runIfWaitingForDebugger');
      this.#unclaimed.set(targetInfo.targetId, {
        id: targetInfo.targetId,
        session: this.#connection.session(sessionId),
        openerId: targetInfo.openerId,
        contextId: targetInfo.browserContextId,
      });
      this.#offerPopups();
    });
    this.version = this.browser.send('Browser.getVersion').catch(() => {
      throw new Error(`Chromium did not start: ${lastWords.trim() || 'no message'}`);
    });
    this.version.catch(() => {});
    this.browser.trySend('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
    this.browser.trySend('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
  }

  /** Creates a blank page; it is paused until `Runtime.runIfWaitingForDebugger`. */
  async createPage(contextId?: string): Promise<PageTarget> {
    await this.version;
    this.#creating++;
    try {
      const { targetId } = await this.browser.send('Target.createTarget', {
        url: 'about:blank',
        browserContextId: contextId,
        newWindow: true,
      });
      // The page's session is attached before the response, or shortly after it.
      for (const since = Date.now(); this.browser.open && Date.now() - since < 10_000; await new Promise(done => setTimeout(done, 10))) {
        const target = this.#unclaimed.get(targetId);
        if (this.#unclaimed.delete(targetId)) return target!;
      }
      throw new Error('The new page was closed at once');
    } finally {
      this.#creating--;
      this.#offerPopups();
    }
  }

  /** Opens an additional session on a page. */
  async attach(targetId: string): Promise<DevtoolsSession> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true });
    return this.#connection.session(sessionId);
  }

  /** The DevTools port for other programs, if the application or a test enabled it. */
  port(): number | undefined {
    try {
      return Number.parseInt(readFileSync(join(this.#profile, 'DevToolsActivePort'), 'utf8'), 10);
    } catch {
      return undefined;
    }
  }

  async dispose() {
    this.browser.trySend('Browser.close');
    await this.exited;
  }

  // A page without an opener may be one of ours whose creation request is still pending.
  #offerPopups() {
    for (const target of this.#unclaimed.values()) {
      if (this.#creating > 0 && !target.openerId) continue;
      this.#unclaimed.delete(target.id);
      this.#onPopup(target);
    }
  }
}
