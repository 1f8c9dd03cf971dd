/*
 * Runs skills in tests with the real runner and real Electron windows. `setUpRunner` makes one
 * temporary folder, and each `open` adds a browser, a runner and the list of events that this
 * runner broadcasts. The browser's facade treats every hidden window as a tab, and its `active`
 * variable decides on which page the runner works. Records, dialog answers and step services are
 * the real ones, set up with small stubs, and a test can replace any dependency.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserWindow, type DownloadItem, session, type WebContents } from 'electron';
import { afterAll } from 'vitest';
import type { SkillProgressEvent } from '../../../common/bridge/browser';
import type { SkillRunResult } from '../../../common/skill/run';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../common/skill/spec';
import { type BrowserViewFacade, createDialogAnswers, type DownloadTaker } from '../../browser';
import { callInPage } from '../../callInPage';
import { createRunRecords } from '../records';
import { createSkillRunner, type SkillRunnerDeps } from '../runner';
import type { SkillRunOptions } from '../skillRun';
import { createStepServices, type StepServices } from '../steps/services';
import type { WebAgent } from '../webAgent';

/** A browser of hidden windows: one for each tab. */
export async function openTestBrowser(url = 'about:blank') {
  const windows: BrowserWindow[] = [];
  let active: BrowserWindow | undefined;
  // Closed windows stay in `windows`, so counts and positions must come from this list.
  const list = () => windows.filter(window => !window.isDestroyed());
  // `index` counts from 1 among the open windows: when the first of three closes, the second
  // becomes 1.
  const tabOf = (window: BrowserWindow) => ({
    id: String(window.webContents.id),
    index: list().indexOf(window) + 1,
    title: window.webContents.getTitle(),
    url: window.webContents.getURL(),
    active: window === active,
  });
  const byId = (id: string) => {
    const window = list().find(({ webContents }) => String(webContents.id) === id);
    if (!window) throw new Error('指定标签页不存在');
    return window;
  };
  const page = () => {
    if (!active || active.isDestroyed()) throw new Error('no tab');
    return active.webContents;
  };
  const facade: BrowserViewFacade = {
    // A window may have closed by itself while `active` still refers to it. The facade then
    // reports no page, whereas `page` throws.
    getActiveWebContents: () => (active && !active.isDestroyed() ? active.webContents : null),
    getActiveTabUrl: () => (active && !active.isDestroyed() ? active.webContents.getURL() : ''),
    listAutomationTabs: () => list().map(tabOf),
    async openAutomationTab(address) {
      // Chromium slows the timers of hidden pages, which would delay the sites under test.
      const window = new BrowserWindow({ show: false, width: 1280, height: 800, webPreferences: { backgroundThrottling: false } });
      windows.push(window);
      // Set before loading, so the new page can be reached while it loads and stays the active tab
      // if loading fails.
      active = window;
      await window.loadURL(address || 'about:blank');
      return tabOf(window);
    },
    async switchAutomationTab(id) {
      active = byId(id);
      return tabOf(active);
    },
    // The last window is refused. Otherwise the newest one left becomes active, even if the closed
    // tab wasn't the active one: with A active, closing B of A, B and C leads to C.
    async closeAutomationTab(id) {
      if (list().length === 1) throw new Error('执行浏览器至少保留一个标签页');
      byId(id).destroy();
      active = list().at(-1);
      return active && tabOf(active);
    },
    async navigateActiveOrNew(address) {
      if (facade.getActiveWebContents()) await page().loadURL(address);
      else await facade.openAutomationTab(address);
      return address;
    },
    lockFitWidth: () => true,
  };
  await facade.openAutomationTab(url);
  return {
    facade,
    page,
    see: (code: string) => callInPage(page(), code) as ReturnType<Electron.WebContents['executeJavaScript']>,
    dispose() {
      for (const window of list()) window.destroy();
    },
  };
}
type TestBrowser = Awaited<ReturnType<typeof openTestBrowser>>;

const idleAgent: WebAgent = {
  // Rejects, so a flow that turns to the agent gets an error rather than an apparent success.
  runTask: async () => {
    throw new Error('没有网页智能体');
  },
  stopTask: () => false,
  isMainWindowProgressVisible: () => false,
  migrateToWebContents: () => false,
};

/** Offers the test browsers' downloads to a handler, as the application's session does. */
function takeDownloads(take: DownloadTaker) {
  const { defaultSession } = session;
  (defaultSession as unknown as NodeJS.EventEmitter).setMaxListeners(0); // the runs of a file share it
  const listener = (_event: unknown, item: DownloadItem, page: WebContents) => void take(item, page);
  defaultSession.on('will-download', listener);
  // Removal needs the very function that was registered, hence the `listener` constant.
  return () => void defaultSession.off('will-download', listener);
}

/** Minimal runner dependencies, apart from the browser. */
export const testDeps = (folder: string): Omit<SkillRunnerDeps, 'browser'> => ({
  createAgent: () => idleAgent,
  records: createRunRecords({ userDataDir: folder, workspaceRoot: () => join(folder, 'workspace'), log() {} }),
  store: { getState: () => ({ deviceToken: 'token', deviceId: 'device-1' }) },
  llmProxyBaseUrl: () => '',
  trustedAccess: { assertTrusted() {}, refuse: () => undefined },
  answerDialogs: createDialogAnswers({ userDataDir: folder, account: () => undefined, log() {} }),
  log() {},
  steps: createStepServices({
    mainWindow: () => undefined,
    takeDownloads,
    scrape: async () => '',
  }),
});

/** A test runner with its own browser. Everything is cleaned up after the test file. */
export function setUpRunner() {
  // All runners of one setup share this folder, and with it their records and dialog answers.
  const folder = mkdtempSync(join(tmpdir(), 'skill-run-'));
  const browsers: TestBrowser[] = [];
  // Registers a hook, so `setUpRunner` belongs at the top level of a test file, not inside a test.
  // The windows go first, then the folder that their runs wrote to.
  afterAll(() => {
    for (const browser of browsers) browser.dispose();
    rmSync(folder, { recursive: true, force: true });
  });

  return {
    folder,
    async open(url: string, deps: Partial<SkillRunnerDeps> = {}, steps: Partial<StepServices> = {}) {
      const browser = await openTestBrowser(url);
      browsers.push(browser);
      const events: SkillProgressEvent[] = [];
      const needed = testDeps(folder);
      // The order of the spreads matters. `steps` replaces single services, but `deps` comes last:
      // a `steps` in it replaces them all, and a `broadcast` in it leaves `events` empty.
      const runner = createSkillRunner({
        ...needed,
        steps: { ...needed.steps, ...steps },
        browser: browser.facade,
        broadcast: event => events.push(event),
        ...deps,
      });
      return {
        browser,
        runner,
        events,
        stages: () => events.map(({ stage }) => stage),
        async run(steps: BrowserSkillStep[], options?: SkillRunOptions, spec?: Partial<BrowserSkillSpec>): Promise<SkillRunResult> {
          // `steps` stands after `spec`, so the steps given here win over any in the spec.
          return JSON.parse(await runner.run({ ...spec, steps }, options));
        },
      };
    },
  };
}
