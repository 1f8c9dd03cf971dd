import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright';
import { expect } from 'vitest';
import { WebSocket } from 'ws';
import { startWindowDisplay } from '../../scripts/display.mjs';
import { desktopCommand } from '../../scripts/runtime.mjs';
import type { Control } from '../../standins/desktop/desk/control';
import { removeFolder } from './removeFolder';

type Remote<Api> = {
  [Name in keyof Api]: Api[Name] extends (...values: infer Values) => infer Answer
    ? (...values: Values) => Promise<Awaited<Answer>>
    : never;
};

/** Whether the tests of this file use Electron itself; some of its behaviour can't be seen on the stand-in desktop. */
export const isOnElectron = Boolean(process.env.QIWU_TEST_ELECTRON);

/** Long enough for a start, or for any response, on a busy machine. */
export const patienceMs = 100_000;

/** The path of `app.getPath('userData')` for an application with this data folder. */
export const userDataIn = (data: string) => join(data, isOnElectron ? 'electron' : '栖梧AI-dev');

interface AppOptions {
  /** Added to the environment; the application sees nothing else of the test's settings. */
  env?: Record<string, string>;
  /** The root folder for all data. Default: a new folder that is removed when the application closes. */
  data?: string;
  /** A script to run instead of the built application. */
  main?: string;
  /** The executable of a packaged application to run instead of the built one. */
  installed?: string;
}

/** A window or view of the running application. */
export interface AppPage {
  /** The Playwright page. Playwright dismisses `alert` and `confirm` unless the test listens to `dialog`. */
  page: Page;
  id: number;
  /** The id of the native window that contains it. */
  window: number;
}

export interface RunningApp extends AsyncDisposable {
  /** What the person at the desktop can see and do: windows, tray, dialogs, notifications. */
  desktop: Remote<Control>;
  data: string;
  /** Waits for the page whose title or address contains this text. */
  page(part: string): Promise<AppPage>;
  /** The main process's output so far; a restarted application has none. */
  output(): string;
  /** The application's own log file. */
  log(): string;
  /** Starts the application once more with the same data; resolves with the exit code. */
  startAgain(): Promise<number | null>;
  process: ChildProcess;
  /** Resolves with the exit code once the main process has ended by itself. */
  exited: Promise<number | null>;
  /** Quits like the application's own quit command; kills the application if it doesn't exit. */
  close(): Promise<void>;
}

/**
 * Starts the built application on Electron, on Linux with a display of its own, or on the stand-in desktop. Closing it also ends every process that it
 * started.
 */
export async function launchApp({ env = {}, data: given, main, installed }: AppOptions = {}): Promise<RunningApp> {
  const data = given ?? mkdtempSync(join(tmpdir(), 'app-'));
  mkdirSync(data, { recursive: true });
  const display = isOnElectron && process.platform === 'linux' ? await startWindowDisplay() : undefined;
  const runtime = desktopCommand({
    data,
    main,
    installed,
    env: { ...process.env, QIWU_DESKTOP: 'drawn', ...(display && { DISPLAY: display.name }), ...env },
  });
  const note = join(data, 'desktop.json');
  const forTests = { QIWU_DESKTOP_DEVTOOLS: '1', QIWU_DESKTOP_LIFELINE: '1', QIWU_DESKTOP_CONTROL: note };
  const child = spawn(runtime.command, runtime.args, { env: { ...runtime.env, ...forTests }, stdio: ['ignore', 'pipe', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [child.stdout!, child.stderr!]) stream.setEncoding('utf8').on('data', text => (output += text));
  const exited = new Promise<number | null>(done => child.once('exit', done));
  const ended = () => child.exitCode !== null || child.signalCode !== null;

  const address = await new Promise<string>((done, failed) => {
    const timer = setInterval(() => {
      const shown = existsSync(note) && (JSON.parse(readFileSync(note, 'utf8')) as { address: string; pid: number });
      if (shown && shown.pid === child.pid) done(shown.address);
      else if (!ended()) return;
      failed(new Error(`The application ended at once:\n${output}`));
      clearInterval(timer);
    }, 20);
  });
  const desktop = await openControl(address);
  const browsers = new Map<number, Promise<Browser>>();

  async function findPage(target: string, port: number): Promise<Page | undefined> {
    let browser = browsers.get(port);
    if (!browser) {
      browser = chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      browsers.set(port, browser);
      browser.catch(() => browsers.delete(port)); // a busy machine may not answer in time, so the next look connects anew
    }
    for (const context of (await browser).contexts()) {
      context.setDefaultTimeout(patienceMs);
      for (const page of context.pages()) {
        const session = await context.newCDPSession(page).catch(() => undefined); // the page may close meanwhile
        const info = await session?.send('Target.getTargetInfo').catch(() => undefined);
        await session?.detach().catch(() => {});
        if (info?.targetInfo.targetId === target) return page;
      }
    }
  }

  const close = async () => {
    for (const browser of browsers.values()) await browser.then(open => open.close()).catch(() => {});
    desktop.remote.quit().catch(() => {}); // it may have ended already
    const impatient = setTimeout(() => child.kill('SIGKILL'), 30_000); // on a busy machine, quitting takes some seconds
    await exited;
    clearTimeout(impatient);
    desktop.end();
    while (hasBrowsers(data)) await new Promise(done => setTimeout(done, 50));
    await display?.close();
    if (!given) await removeFolder(data);
  };
  return {
    desktop: desktop.remote,
    data,
    process: child,
    exited,
    output: () => output,
    log: () => readFileSync(join(userDataIn(data), 'logs/app.log'), 'utf8'),
    startAgain: () => new Promise(done => spawn(runtime.command, runtime.args, { env: runtime.env, stdio: 'ignore' }).once('exit', done)),
    async page(part) {
      let found: AppPage | undefined;
      await expect
        .poll(
          async () => {
            const known = (await desktop.remote.pages()).find(({ title, url }) => title.includes(part) || url.includes(part));
            const page = known?.devtools && (await findPage(known.target, known.devtools));
            if (page) found = { page, id: known.id, window: known.window ?? 0 };
            return found !== undefined;
          },
          { message: `no page “${part}”\n${output}`, timeout: patienceMs },
        )
        .toBe(true);
      return found!;
    },
    close,
    [Symbol.asyncDispose]: close,
  };
}

/**
 * The product UI once it shows the sign-in form. When the form appears, the page reports that nobody is signed in,
 * which undoes any binding that a test has made through the bridge before.
 */
export async function signInPageOf(app: RunningApp): Promise<Page> {
  await expect.poll(app.output, { timeout: patienceMs }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  await page.getByRole('tab', { name: '账号登录' }).waitFor();
  return page;
}

/** Opens the popover as a user would: by a right click, or on Linux through the icon's menu. */
export const openTrayPopover = ({ desktop }: RunningApp) =>
  process.platform === 'linux' ? desktop.chooseInTrayMenu('个人中心') : desktop.clickTray('right-click');

/** Chromium needs a moment to notice that its application has exited, and writes into the data folder until then. */
function hasBrowsers(data: string): boolean {
  if (process.platform !== 'linux') return false;
  return readdirSync('/proc').some(pid => {
    try {
      return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`--user-data-dir=${data}`);
    } catch {
      return false; // it has just ended
    }
  });
}

async function openControl(address: string) {
  const socket = new WebSocket(new URL('control', address.replace('http', 'ws')));
  await new Promise((done, failed) => socket.once('open', done).once('error', failed));
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let lastId = 0;
  socket.on('message', data => {
    const [id, value, error] = JSON.parse(String(data)) as [number, unknown, string?];
    if (error) waiting.get(id)?.reject(new Error(error));
    else waiting.get(id)?.resolve(value);
    waiting.delete(id);
  });
  socket.on('close', () => {
    for (const { reject } of waiting.values()) reject(new Error('The application has ended'));
  });
  const remote = new Proxy({} as Remote<Control>, {
    get: (_, name) =>
      name === 'then'
        ? undefined
        : (...values: unknown[]) => {
            const id = ++lastId;
            return new Promise((resolve, reject) => {
              waiting.set(id, { resolve, reject });
              socket.send(JSON.stringify([id, name, ...values]));
            });
          },
  });
  return { remote, end: () => socket.terminate() };
}
