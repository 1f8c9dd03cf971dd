import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserWindow, type WebContents } from 'electron';
import type { DomExtractPayload } from '../../common/scrape/browserDom';
import { browsedPagePreferences } from '../browser';
import type { SidecarPlace } from '../engine';
import { unlessStopped } from '../unlessStopped';
import { runBrowserDom } from './browserDom';
import { openTarget } from './openTarget';
import { createSidecarRuns, findSidecar } from './scrapeSidecar';

export interface ScrapePayload extends DomExtractPayload {
  url?: string;
  timeoutMs?: number;
  [field: string]: unknown;
}

export interface ScrapeDiagnostic {
  action: string;
  engine: 'scrapling' | 'browser-dom';
  success: boolean;
  fallback: boolean;
  finishedAt: string;
  [field: string]: unknown;
}

interface ScrapeView {
  getActiveWebContents(): WebContents | null | undefined;
  navigateActiveOrNew(url: string, newTab?: boolean): Promise<string>;
}

interface ScrapeOptions {
  browserView?: ScrapeView;
  userDataDir?: string;
  signal?: AbortSignal;
  onProgress?(event: { stage: string; [field: string]: unknown }): void;
  onDiagnostic?(diagnostic: ScrapeDiagnostic): void;
  timeoutMs?: number;
}

interface Deps {
  browser: ScrapeView;
  userDataDir: string;
  log(message: string): void;
  reportFailure(error: unknown, kind: string): void;
  /** Set only by tests. */
  place?: SidecarPlace;
}

const stopped = '抽取任务已停止';
const attachedLimitMs = 90_000;
const maxMs = 240_000;

/** The address at which the sidecar reaches the browser; empty if there is none. */
function endpointIn(folder: string, kind: 'http' | 'browser', log: Deps['log']): string {
  try {
    const [port, path] = readFileSync(join(folder, 'DevToolsActivePort'), 'utf8')
      .split(/\r?\n/)
      .map(line => line.trim());
    if (!/^\d+$/.test(port) || Number(port) < 1 || Number(port) > 65_535) return '';
    if (kind === 'http') return `http://127.0.0.1:${port}`;
    return /^\/devtools\/browser\/[a-zA-Z0-9-]+$/.test(path ?? '') ? `ws://127.0.0.1:${port}${path}` : '';
  } catch (error) {
    log(`读取 CDP 端口失败：${(error as Error).message}`);
    return '';
  }
}

/** Extracts data from pages with the user's own sign-in, through the sidecar if it is installed, else inside the page. */
export function createScrapeRunner({ browser, userDataDir, log, reportFailure, place }: Deps) {
  const sidecar = createSidecarRuns(place);

  const availabilityInfo = () => {
    const { source, launch } = findSidecar(place);
    return { available: !!launch, source };
  };

  async function run(given?: ScrapePayload, options: ScrapeOptions = {}): Promise<string> {
    const payload = given ?? {};
    const { signal } = options;
    const action = payload.action || 'extract';
    const view = typeof options.browserView?.getActiveWebContents === 'function' ? options.browserView : browser;
    const folder = options.userDataDir || userDataDir;
    const asked = Number(options.timeoutMs ?? payload.timeoutMs);
    const timeoutMs = Number.isFinite(asked) && asked > 0 ? Math.min(maxMs, Math.max(1000, asked)) : maxMs;
    const report = (event: { stage: string; [field: string]: unknown }) => options.onProgress?.(event);
    const onProgress = (text: string) => report({ stage: 'thinking', text });

    function finish(diagnostic: Omit<ScrapeDiagnostic, 'action' | 'finishedAt'>, failure?: unknown) {
      // A failure in diagnostics must not change the job's result.
      try {
        if (!diagnostic.success) reportFailure(failure ?? new Error('内置浏览器采集失败'), 'browser_collection');
      } catch (error) {
        log(`上报采集失败出错：${(error as Error).message}`);
      }
      try {
        options.onDiagnostic?.({ action, ...diagnostic, finishedAt: new Date().toISOString() } as ScrapeDiagnostic);
      } catch (error) {
        log(`记录采集诊断出错：${(error as Error).message}`);
      }
    }

    async function readPage(): Promise<string> {
      const targetUrl = await openTarget(view, { url: payload.url, timeoutMs, report });
      signal?.throwIfAborted();
      const cdpUrl = endpointIn(folder, 'http', log);
      const { available, source } = availabilityInfo();
      const base: Record<string, unknown> = {
        requestedEngine: 'scrapling',
        sidecarSource: source,
        cdpAvailable: !!cdpUrl,
        targetOrigin: URL.canParse(targetUrl) ? new URL(targetUrl).origin : '',
      };
      let reason = available ? 'cdp-unavailable' : source;
      if (available && cdpUrl) {
        report({ stage: 'extract', action, targetUrl, engine: 'scrapling' });
        try {
          const data = await sidecar.run(
            { cdpUrl, targetUrl, payload },
            { signal, timeoutMs: Math.min(timeoutMs, attachedLimitMs), onProgress },
          );
          finish({ ...base, engine: 'scrapling', success: true, fallback: false });
          return data;
        } catch (error) {
          if (signal?.aborted) throw error;
          const { message } = error as Error;
          log(`Scrapling 执行失败，改用 Browser DOM：${message}`);
          reason = 'scrapling-runtime-failed';
          base.scraplingError = message.slice(0, 2000);
          report({ stage: 'fallback', engine: 'browser-dom', reason, error: message.slice(0, 500) });
        }
      } else report({ stage: 'fallback', engine: 'browser-dom', reason });
      base.fallbackReason = reason;
      try {
        const data = await runBrowserDom(payload, signal, event => report({ ...event }), timeoutMs, view);
        finish({ ...base, engine: 'browser-dom', success: true, fallback: true });
        return data;
      } catch (error) {
        if (!signal?.aborted)
          finish({
            ...base,
            engine: 'browser-dom',
            success: false,
            fallback: true,
            fallbackError: (error as Error).message.slice(0, 2000),
          });
        throw error;
      }
    }

    if (signal?.aborted) throw new Error(stopped);
    // A loading or hung page must not delay a stop.
    if (action === 'extract' || action === 'page') return unlessStopped(signal, readPage(), new Error(stopped));
    const cdpUrl = action === 'stealth' ? endpointIn(folder, 'browser', log) : '';
    if (action === 'stealth' && !cdpUrl) {
      finish({ engine: 'scrapling', success: false, fallback: false, fallbackReason: 'cdp-unavailable' });
      throw new Error('内置浏览器连接尚未就绪，请重新打开桌面端后重试');
    }
    report({ stage: 'extract', action, targetUrl: '' });
    const work = (targetUrl: string) => sidecar.run({ cdpUrl, targetUrl, payload }, { signal, timeoutMs, onProgress });
    try {
      const data = await (action === 'stealth' ? onHiddenPage(view, signal, work) : work(''));
      finish({ engine: 'scrapling', success: true, fallback: false, cdpAvailable: !!cdpUrl });
      return data;
    } catch (error) {
      if (!signal?.aborted)
        finish({ engine: 'scrapling', success: false, fallback: false, fallbackError: (error as Error).message.slice(0, 2000) }, error);
      throw error;
    }
  }

  return { run, availabilityInfo, isAvailable: () => availabilityInfo().available, stopAll: sidecar.stopAll };
}

/** Runs the work in a temporary hidden page that shares the user's sign-in. */
async function onHiddenPage<Result>(
  view: ScrapeView,
  signal: AbortSignal | undefined,
  work: (address: string) => Promise<Result>,
): Promise<Result> {
  const active = view.getActiveWebContents();
  const shared = active && !active.isDestroyed() ? { session: active.session } : { partition: browsedPagePreferences.partition };
  const window = new BrowserWindow({
    show: false,
    webPreferences: { ...shared, nodeIntegration: false, contextIsolation: true, sandbox: true },
  });
  try {
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
    const address = `about:blank#qiwu-stealth-${randomUUID()}`;
    await window.loadURL(address);
    if (signal?.aborted) throw new Error(stopped);
    return await work(address);
  } finally {
    if (!window.isDestroyed()) window.destroy();
  }
}
