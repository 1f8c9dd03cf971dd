import { setTimeout as sleep } from 'node:timers/promises';
import type { WebContents } from 'electron';
import type {
  BrowserDomExtractResult,
  BrowserDomPagesResult,
  BrowserDomResult,
  CutData,
  DomExtractCall,
  DomExtractPayload,
} from '../../common/scrape/browserDom';
import { callInPage, DocumentGoneError } from '../callInPage';
import { pageCall } from '../pageScript';

interface ExtractableView {
  getActiveWebContents(): WebContents | null | undefined;
}
export interface DomExtractProgress {
  stage: 'waiting' | 'thinking';
  text: string;
}

const textLimit = 100_000;
const rowLimit = 1000;
const pollMs = 250;
const steadyMs = 750;
const changeChecks = 20;
const stopped = '抽取任务已停止';
const unsettled = '等待页面数据渲染稳定超时';

/** Extracts data from one page, or from several by clicking the next-page control, using the page's existing sign-in. Returns JSON text. */
export async function runBrowserDom(
  payload: DomExtractPayload | undefined,
  signal: AbortSignal | undefined,
  onProgress: ((event: DomExtractProgress) => void) | undefined,
  timeoutMs: number | undefined,
  browserView: ExtractableView,
): Promise<string> {
  const found = browserView.getActiveWebContents();
  if (!found || found.isDestroyed()) throw new Error('当前没有可用于页面抽取的内嵌浏览器');
  const call = (code: string) =>
    callInPage(found, code, true).catch(error => {
      if (error instanceof DocumentGoneError && error.reason === 'replaced') return null;
      throw error;
    });
  return readPages({ getURL: () => found.getURL(), call }, payload ?? {}, { signal, onProgress, timeoutMs });
}

/** The part of a page that the extractor uses. */
interface ReadablePage {
  getURL(): string;
  /** Returns null if the document was replaced during the call; the next check reads the new one. */
  call(code: string): Promise<unknown>;
}
interface ReadOptions {
  signal?: AbortSignal;
  onProgress?(event: DomExtractProgress): void;
  timeoutMs?: number;
}

/** Reads what a page shows once that has settled, and turns to the next one. */
function createPageReader(page: ReadablePage, job: DomExtractPayload, { signal, onProgress, timeoutMs }: ReadOptions) {
  const deadline = Date.now() + (timeoutMs ?? 240_000);
  const request: DomExtractCall = { payload: job, textLimit, rowLimit };
  const snapshot = () => page.call(pageCall('extractRecords', request)) as Promise<BrowserDomResult | null>;
  const checkStop = () => {
    if (signal?.aborted) throw new Error(stopped);
  };

  /** Returns undefined on timeout: a page that shows a dialog doesn't respond until the dialog is closed. */
  async function inTime<Value>(reading: Promise<Value>): Promise<Value | undefined> {
    const read = new AbortController();
    try {
      return await Promise.race([reading, sleep(deadline - Date.now(), undefined, { signal: read.signal })]);
    } finally {
      read.abort();
    }
  }

  /** The page's result once it holds data and has stopped changing. */
  async function settled(pageNumber: number): Promise<BrowserDomResult> {
    onProgress?.({ stage: 'waiting', text: `正在等待第 ${pageNumber} 页数据渲染完成…` });
    let last: BrowserDomResult | undefined;
    let signature: string | undefined;
    let steadySince: number | undefined;
    while (Date.now() < deadline) {
      checkStop();
      const now = await inTime(snapshot());
      if (now === undefined) break;
      if (now === null) continue;
      last = now;
      const current = JSON.stringify(last).slice(0, 12_000);
      const isReady = last.readyState !== 'loading' && sizeOfResult(last) > 0;
      if (isReady && current === signature) {
        steadySince ??= Date.now();
        if (Date.now() - steadySince >= steadyMs) return last;
      } else {
        signature = current;
        steadySince = undefined;
      }
      await sleep(pollMs);
    }
    throw new Error(last && !sizeOfResult(last) ? '页面已打开，但在等待时间内没有读取到可采集的数据' : unsettled);
  }

  const stateOf = (result: BrowserDomResult) => `${page.getURL()}|${JSON.stringify(result).slice(0, 3000)}`;

  /** Clicks the next-page control and waits until the content changes. */
  async function turnPage(current: BrowserDomResult): Promise<boolean> {
    const before = stateOf(current);
    const clicked = await inTime(page.call(pageCall('clickNextPage', { selector: job.nextSelector })));
    if (clicked === undefined) throw new Error(unsettled);
    if (clicked === false) return false;
    for (let check = 0; check < changeChecks; check++) {
      await sleep(pollMs);
      checkStop();
      const result = await inTime(snapshot());
      if (result === undefined) throw new Error(unsettled);
      if (result && stateOf(result) !== before) return true;
    }
    return false;
  }

  return {
    checkStop,
    settled,
    turnPage,
    hasNext: async () => (await inTime(page.call(pageCall('clickNextPage', { selector: job.nextSelector, onlyLooks: true })))) === true,
  };
}

/** The implementation of `runBrowserDom`, for any `ReadablePage`. */
export async function readPages(page: ReadablePage, job: DomExtractPayload, options: ReadOptions): Promise<string> {
  const reader = createPageReader(page, job, options);
  if (job.action === 'page') return JSON.stringify(await reader.settled(1));

  const isSeries = job.paginate === true;
  const maxPages = isSeries ? Math.min(50, Math.max(1, Number(job.maxPages) || 20)) : 1;
  const pageData: BrowserDomExtractResult[] = [];
  const rows: Record<string, string>[] = [];
  let leftOut = 0;
  let hasMore = false;
  for (let pageNumber = 1; ; pageNumber++) {
    reader.checkStop();
    options.onProgress?.({ stage: 'thinking', text: `Browser DOM 正在采集第 ${pageNumber} 页…` });
    const result = (await reader.settled(pageNumber)) as BrowserDomExtractResult;
    pageData.push(result);
    const taken = result.rows.slice(0, rowLimit - rows.length);
    rows.push(...taken);
    leftOut += result.rows.length - taken.length + (result.leftOut ?? 0);
    if (!isSeries) break;
    if (pageNumber === maxPages || rows.length >= rowLimit) {
      hasMore = await reader.hasNext();
      break;
    }
    if (!(await reader.turnPage(result))) break;
  }
  // How much the pages hold that were not opened isn't known.
  const cut: CutData = hasMore ? { isCut: true } : leftOut > 0 ? { isCut: true, leftOut } : {};
  if (pageData.length === 1) return JSON.stringify({ ...pageData[0], leftOut: undefined, ...cut });
  const pages: BrowserDomPagesResult = {
    engine: 'browser-dom',
    mode: 'pages',
    url: page.getURL(),
    pages: pageData.length,
    count: rows.length,
    rows,
    pageData,
    ...cut,
  };
  return JSON.stringify(pages);
}

/** The size of a result: its non-empty rows, else the entries of its tables and lists, else 1 for any text. */
function sizeOfResult(result: BrowserDomResult | null | undefined): number {
  if (!result || typeof result !== 'object') return 0;
  const { rows = [], tables = [], lists = [], text, content } = result as Partial<BrowserDomExtractResult & { content: string }>;
  const filled = rows.filter(row => Object.values(row).some(value => value.trim())).length;
  if (filled) return filled;
  let parts = 0;
  for (const table of tables) parts += table.rows.length;
  for (const list of lists) parts += list.length;
  return parts || ((content || text || '').trim() ? 1 : 0);
}
