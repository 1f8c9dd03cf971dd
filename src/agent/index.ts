import { qiwuBridge } from '../../common/bridge/index';
import type { AgentProgressEvent } from '../../common/webAgent';
import type { BrowserViewFacade } from '../browser';
import type { Ipc } from '../ipc';
import type { Log } from '../shell';
import { createBrowserAgent } from './browserAgent';
import { handleAgentPages } from './relay';
import { createAgentRoutes } from './routes';
import { createScrapeRunner } from './scrapeRunner';

interface AgentDeps {
  ipc: Ipc;
  log: Log;
  /** The built-in browser, on which the shared agent works. */
  browser: BrowserViewFacade;
  userDataDir: string;
  llmProxyBaseUrl(): string;
  getDeviceToken(): string;
  reportFailure(error: unknown, kind: string): void;
}

/** Stages that a task reports itself; the others come from its page. */
const driverStages = new Set(['inject', 'execute', 'thinking', 'tab-migrate']);

/** Sets up the web agent and data extraction. */
export function createAgentModule({ ipc, log, browser, userDataDir, llmProxyBaseUrl, getDeviceToken, reportFailure }: AgentDeps) {
  const routes = createAgentRoutes();
  handleAgentPages({ ipc, routes, llmProxyBaseUrl });

  const sendToMainWindow = (event: AgentProgressEvent) => ipc.push('main', qiwuBridge.browser.onAiProgress, event);
  const createDriver = (view: BrowserViewFacade) =>
    createBrowserAgent({
      browser: view,
      routes,
      llmProxyBaseUrl,
      getDeviceToken,
      broadcast: sendToMainWindow,
      log: message => log('info', `[browser-agent] ${message}`),
    });
  const browserAgent = createDriver(browser);
  /** The built-in browser has one shared driver, so that tab changes and stop requests reach the running task. */
  const createAgent = (view: BrowserViewFacade) => (view === browser ? browserAgent : createDriver(view));

  ipc.handle(qiwuBridge.browser.runAiTask, async task => {
    try {
      // Progress from the page is already forwarded to the main window.
      const onProgress = (event: AgentProgressEvent) => {
        if (driverStages.has(event.stage)) sendToMainWindow(event);
      };
      return { ok: true, result: await browserAgent.runTask(task, { onProgress }) };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    } finally {
      sendToMainWindow({ stage: 'end' });
    }
  });
  ipc.handle(qiwuBridge.browser.stopAiTask, () => ({ stopped: browserAgent.stopTask() }));

  const scrapeRunner = createScrapeRunner({ browser, userDataDir, reportFailure, log: message => log('info', `[scrape] ${message}`) });
  return { browserAgent, createAgent, scrapeRunner };
}
