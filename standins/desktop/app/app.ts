import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import type { Dock, RelaunchOptions } from 'electron';
import { root } from '../root';
import { createEvent } from './event';
import { holdInstanceLock } from './instanceLock';
import { temporaryFolder } from './temporaryFolder';
import { versions } from './versions';

const { name, productName = name, version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as Record<string, string>;

const userFolders: Record<string, string> = { desktop: 'Desktop', documents: 'Documents', downloads: 'Downloads' };

/** A clean-up step that must finish before the process exits; each is called once. */
type End = () => void | Promise<void>;

class App extends EventEmitter {
  readonly isPackaged = false;
  /** Only macOS has a Dock. */
  readonly dock: Dock | undefined = undefined;
  /** Whether macOS would show the application's icon and menu bar. */
  isInDock = true;
  readonly commandLine = {
    switches: new Map<string, string>(),
    appendSwitch: (key: string, value = '') => void this.commandLine.switches.set(key, String(value)),
    hasSwitch: (key: string) => this.commandLine.switches.has(key),
  };
  /** Closes all windows before quitting; set by the window module. */
  closeWindows: () => boolean = () => true;
  readonly ends = new Set<End>();
  #name = productName;
  #userAgent?: string;
  #appData?: string;
  ownsProcess = false;
  /** Stand-in settings that a restarted application needs but no other child process may see. */
  readonly #inheritance: Record<string, string> = {};
  #quitting = false;
  #releaseLock?: () => void;
  #isReady = false;
  readonly #whenReady = new Promise<void>(done => {
    // let the application's script finish first: it sets names, switches and schemes
    setImmediate(() => {
      this.#isReady = true;
      this.emit('ready', createEvent(), {});
      done();
    });
  });

  getName = () => this.#name;
  setName = (value: string) => void (this.#name = value);
  getVersion = () => version;
  /** Contains the application's name unescaped. Pages get the version of the Chromium that shows them. */
  get userAgentFallback() {
    const system = { darwin: 'Macintosh; Intel Mac OS X 10_15_7', win32: 'Windows NT 10.0; Win64; x64' }[process.platform as string];
    const products = `${this.#name.replaceAll(' ', '')}/${version} Chrome/0.0.0.0 Electron/${versions.electron} Safari/537.36`;
    return this.#userAgent ?? `Mozilla/5.0 (${system ?? 'X11; Linux x86_64'}) AppleWebKit/537.36 (KHTML, like Gecko) ${products}`;
  }
  set userAgentFallback(value: string) {
    this.#userAgent = value;
  }
  /** Windows only. */
  setAppUserModelId(_id: string) {}
  getAppPath = () => root;
  whenReady = () => this.#whenReady;
  isReady = () => this.#isReady;

  /** Marks the process as the application's: it exits with the application and keeps its files. A test's process outlives its windows. */
  ownProcess() {
    this.ownsProcess = true;
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.quit());
    this.#appData = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
    // a private home folder inside the data folder starts out empty
    if (homedir().startsWith(this.#appData + sep)) for (const name of Object.values(userFolders)) this.#made(join(homedir(), name));
  }
  /** Reads a stand-in setting and removes it from the environment, so that child processes don't inherit it. */
  takeSetting(name: string): string | undefined {
    const value = process.env[name];
    delete process.env[name];
    if (value) this.passToRelaunch({ [name]: value });
    return value;
  }
  passToRelaunch(settings: Record<string, string>) {
    Object.assign(this.#inheritance, settings);
  }
  getPath(name: string): string {
    if (name === 'home') return homedir();
    if (name === 'appData') return this.#made((this.#appData ??= temporaryFolder()));
    if (name === 'userData') return this.#made(join(this.getPath('appData'), this.#name));
    if (name === 'temp') return tmpdir();
    if (!userFolders[name]) throw new Error(`Failed to get '${name}' path`);
    return join(homedir(), userFolders[name]);
  }

  requestSingleInstanceLock(additionalData?: Record<string, unknown>): boolean {
    if (this.#releaseLock) return true;
    this.#releaseLock = holdInstanceLock(this.getPath('userData'), additionalData, (...start) =>
      this.emit('second-instance', createEvent(), ...start),
    );
    return this.#releaseLock !== undefined;
  }
  releaseSingleInstanceLock() {
    this.#releaseLock?.();
    this.#releaseLock = undefined;
  }

  /** Whether the application is quitting; nothing new is started then. */
  get isEnding() {
    return this.#quitting;
  }
  /** Asks every window to close; one that stays open keeps the application running. */
  quit() {
    if (this.#quitting) return;
    this.#quitting = true;
    setImmediate(() => {
      const before = createEvent();
      this.emit('before-quit', before);
      if (before.defaultPrevented || !this.closeWindows()) {
        this.#quitting = false;
        return;
      }
      const will = createEvent();
      this.emit('will-quit', will);
      if (will.defaultPrevented) this.#quitting = false;
      else this.exit();
    });
  }
  exit(code = 0) {
    this.#quitting = true;
    this.emit('quit', createEvent(), code);
    void this.dispose().finally(() => {
      this.#quitting = false;
      if (this.ownsProcess) process.exit(code);
    });
  }
  relaunch({ args = process.argv.slice(1), execPath = process.execPath }: RelaunchOptions = {}) {
    const env = { ...process.env, ...this.#inheritance };
    const lifeline = env.QIWU_DESKTOP_LIFELINE ? 3 : 'ignore';
    process.once('exit', () =>
      spawn(execPath, [...process.execArgv, ...args], { env, stdio: ['inherit', 'inherit', 'inherit', lifeline] }).unref(),
    );
  }
  /** Called when the last window has closed. */
  windowsClosed() {
    if (this.#quitting) return;
    if (this.listenerCount('window-all-closed') > 0) this.emit('window-all-closed');
    else if (this.ownsProcess) this.quit();
  }

  /** Ends everything that the stand-in started. */
  async dispose() {
    const ends = [...this.ends];
    this.ends.clear();
    this.releaseSingleInstanceLock();
    await Promise.allSettled(ends.map(end => end()));
  }

  /** On macOS this brings every window to the front. */
  focus() {}

  #made(path: string) {
    mkdirSync(path, { recursive: true });
    return path;
  }
}

export const app = new App();
