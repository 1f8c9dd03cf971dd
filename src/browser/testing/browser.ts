import { BrowserWindow, type WebContents } from 'electron';
import { vi } from 'vitest';
import type { Ipc } from '../../ipc';
import { ownPages } from '../../ownWindow';
import type { Log, Store } from '../../shell';
import { createTestIpc } from '../../testing/ipc';
import type { BrowserView } from '../browserView';
import { createBrowser } from '../index';
import type { RecorderHooks } from '../recorderHooks';

interface TestBrowserOptions {
  serverBase?: string;
  deviceToken?: string;
  /** Replaces the default recorder, which only logs its calls. */
  createRecorder?(parts: { ipc: Ipc; log: Log; browser: BrowserView }): RecorderHooks;
}

interface Question<Answer> {
  channel: string;
  answer?: Answer;
}

/** Starts the browser in a real window. `ask` sends requests as the product UI; `pushed` holds the events sent to it. */
export async function startTestBrowser(
  pageAddress: string,
  { serverBase = '', deviceToken = 'token', createRecorder }: TestBrowserOptions = {},
) {
  const log = vi.fn();
  const { ipc, handlers } = createTestIpc(log);
  const window = new BrowserWindow({ width: 1200, height: 800, frame: false, show: true });
  await window.loadURL(pageAddress);
  ipc.admit(window.webContents, 'main', [pageAddress]);
  // Set before the browser exists, so that events pushed during its creation are recorded too. The
  // spy still passes them on to the page.
  const send = vi.spyOn(window.webContents, 'send');

  // Has just two fields; the cast hides that the others read as undefined.
  let state = { clientId: 'c', deviceToken } as ReturnType<Store['getState']>;
  const recorder = {
    isRecording: vi.fn(() => false),
    onTabCreated: vi.fn(),
    onNavigate: vi.fn(),
    onUserNavigation: vi.fn(),
    onActiveWebContentsChanged: vi.fn(),
    onDownloadTriggered: vi.fn(),
    onFileChooserTriggered: vi.fn(),
  } satisfies RecorderHooks;
  const controls = {
    pause: vi.fn(() => true),
    resume: vi.fn(() => true),
    stop: vi.fn(() => true),
    onTabActivated: vi.fn(),
    inspectDebugSession: vi.fn(),
    setDebugVariables: vi.fn(),
    stepDebugSession: vi.fn(),
    continueDebugSession: vi.fn(),
    stopDebugSession: vi.fn(),
  };
  const runSkill = vi.fn();
  const notifyUser = vi.fn();
  // Creating a real recorder needs the finished browser view, so this stays undefined while
  // `createBrowser` runs. The mock serves until then, and afterwards if no `createRecorder` was
  // given.
  let realRecorder: RecorderHooks | undefined;
  const browser = createBrowser({
    ipc,
    log,
    iconPath: '',
    isDevelopment: false,
    serverBase: () => serverBase,
    store: {
      // Gives out a copy, so changing the result leaves `state` as it was.
      getState: () => structuredClone(state),
      saveState(patch) {
        // Merges the top level alone: a nested object in the patch replaces the old one whole.
        state = { ...state, ...patch };
        return state;
      },
    },
    mainWindow: { get: () => window, show: () => window.show() },
    recorder: () => realRecorder ?? recorder,
    runSkill,
    notifyUser,
    controls,
  });
  realRecorder = createRecorder?.({ ipc, log, browser: browser.browserView });
  const askFrom = async <Answer>({ webContents }: BrowserWindow, { channel }: Question<Answer>, ...sent: unknown[]) => {
    // The handler sees the sender's address: the test page for the main window, the product page
    // for any other. A null `parent` marks a top frame.
    const url = webContents === window.webContents ? pageAddress : ownPages.product;
    // A channel without a handler makes the returned promise reject with a TypeError.
    return (await handlers.get(channel)!({ sender: webContents, senderFrame: { url, parent: null } }, ...sent)) as Answer;
  };
  return {
    ...browser,
    window,
    ipc,
    recorder,
    controls,
    runSkill,
    notifyUser,
    log,
    ask: <Answer>(method: Question<Answer>, ...sent: unknown[]) => askFrom(window, method, ...sent),
    /** Sends a request as the page of another application window. */
    askFrom,
    // `unpack` is never called here; it lets the compiler infer the payload's type from the
    // channel.
    pushed: <Payload>({ channel }: { channel: string; unpack(payload: Payload): unknown }) =>
      send.mock.calls.filter(([name]) => name === channel).map(([, payload]) => payload as Payload),
    /** The pages visible in the window, from bottom to top. */
    shownPages: () =>
      window.contentView.children
        .filter(view => view.getVisible())
        .map(view => (view as unknown as { webContents: WebContents }).webContents.getURL()),
    close() {
      browser.browserExecutionWindow.dispose();
      browser.browserView.dispose();
      window.destroy();
    },
  };
}
export type TestBrowser = Awaited<ReturnType<typeof startTestBrowser>>;
