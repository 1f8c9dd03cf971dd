/*
 * Answers requests from the loopback bridge to photograph the preview of a project whose task is
 * running. For each picture it finds the preview target, activates its tab, loads the address,
 * captures the page and stores the result in the cache. Captures of one project queue behind each
 * other, while listing and fetching stored pictures skip the queue. A single capture throws when
 * it fails, whereas a batch records the failure for that page and goes on within a time budget.
 */
import { resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { WebContents } from 'electron';
import { callInPage } from '../../callInPage';
import { pageCall } from '../../pageScript';
import { withTimeout } from '../../withTimeout';
import { type BridgeRequest, createLoopbackBridge } from '../loopbackBridge';
import { type CaptureSize, capturePage } from './capturePage';
import { createScreenshotCache } from './screenshotCache';

/** The page of an application's own preview that a picture is taken of. */
export interface CaptureTarget {
  url: string;
  contents: WebContents;
  /** The page already shows exactly `url`. */
  reusePage: boolean;
  activate?(): unknown;
}

interface Options {
  userDataDir: string;
  /** Whether a folder belongs to a code task that is running. */
  isAllowedDir(folder: string): boolean;
  getCaptureTarget(folder: string, url: string, path: string): CaptureTarget | undefined | null | Promise<CaptureTarget | undefined | null>;
  reportFailure(failure: unknown, kind: string): void;
  /** Set only by tests. */
  captureMs?: number;
}

export interface DemoPage {
  path: string;
  ok: boolean;
  file?: string;
  /** The stage that failed. */
  stage?: string;
  error?: string;
}

const noTask = '当前没有正在执行的应用任务，无法截图';
const noTarget = '当前应用没有匹配的预览标签，请打开当前应用预览后重试；不要猜端口或截取其他应用';
/**
 * URL keeps the brackets around an IPv6 host name, so they are part of the pattern.
 */
const localName = /^(localhost|127\.0\.0\.1|\[::1\]|0\.0\.0\.0|.+\.localhost)$/i;
const maxWaitMs = 10_000;
const activateMs = 5000;
const loadMs = 30_000;
const demo = { activateMs: 3000, loadMs: 12_000, batchMs: 95_000 };

/** Takes pictures of the application that a code task is building, in its own preview, for the media tool server. */
export function createMediaCaptureBridge({ userDataDir, isAllowedDir, getCaptureTarget, reportFailure, captureMs = 8000 }: Options) {
  const cache = createScreenshotCache(userDataDir);
  // The last queued turn of each project, by its absolute folder.
  const turns = new Map<string, Promise<unknown>>();

  /** Serialized per project, because its captures share one preview page. */
  function inTurn<Result>(project: string, work: () => Promise<Result>): Promise<Result> {
    const turn = (turns.get(project) ?? Promise.resolve()).then(work);
    // The next turn chains onto this promise, which never rejects, so one failed capture doesn't
    // block those behind it.
    const settled = turn.catch(() => {}); // the caller gets that error
    turns.set(project, settled);
    // Deletes the entry only if no later turn has taken its place. Otherwise a new request would
    // find no queue and run alongside the later turn.
    void settled.then(() => turns.get(project) === settled && turns.delete(project));
    return turn;
  }

  // The hook is optional and may be synchronous; a target without one counts as activated at once.
  const activate = (target: CaptureTarget, limitMs: number) =>
    withTimeout(Promise.resolve(target.activate?.()), limitMs, { sentence: '预览标签没有响应' });

  async function load({ url, contents, reusePage }: CaptureTarget, limitMs: number) {
    if (reusePage) return;
    // The polling below needs a deadline of its own, because the timeout rejects for the caller
    // but can't stop a loop that is already running.
    const endsAt = Date.now() + limitMs;
    const loaded = contents.loadURL(url).catch(async error => {
      if (!/ERR_ABORTED/.test(error.message)) throw error;
      while (contents.isLoading() && Date.now() < endsAt) await wait(50); // the page has redirected
    });
    await withTimeout(loaded, limitMs, { sentence: '预览页面加载超时' });
  }

  async function take(project: string, { url, contents }: CaptureTarget, request: BridgeRequest) {
    const { png, width, height } = await withTimeout(capturePage(contents, readSize(request)), captureMs, { sentence: '预览截图超时' });
    // Only path and query are stored with the picture, for example "/orders?id=7", without host or
    // port.
    const { pathname, search } = new URL(url);
    return cache.add(project, png, { page: pathname + search, width, height, purpose: text(request.purpose) });
  }

  async function capture(project: string, request: BridgeRequest) {
    const target = await getCaptureTarget(project, text(request.url), text(request.path));
    if (!target) throw new Error(noTarget);
    // Checked before the tab is activated or loaded, so a target elsewhere is never opened from
    // here.
    if (!isLocal(target.url)) throw new Error('只能截取本机地址的页面');
    await activate(target, activateMs);
    await load(target, loadMs);
    // 20000 becomes 10000; a missing or non-numeric value becomes 0 and a negative one stays below
    // it, so neither waits.
    const waitMs = Math.min(maxWaitMs, Number(request.waitMs) || 0);
    if (waitMs > 0) await wait(waitMs);
    return take(project, target, request);
  }

  /** Captures one page of a batch. A failure is returned in the result, so that the other pages are still captured. */
  async function captureDemoPage(project: string, request: BridgeRequest): Promise<DemoPage> {
    const path = text(request.path);
    // Set ahead of each step, so that the catch below can tell which one failed.
    let stage = 'preview_target';
    try {
      const target = await getCaptureTarget(project, '', path);
      if (!target || !isLocal(target.url)) throw new Error(noTarget);
      stage = 'activate';
      await activate(target, demo.activateMs);
      stage = 'load';
      await load(target, demo.loadMs);
      stage = 'verify';
      await verify(target);
      stage = 'capture';
      return { path, ok: true, file: (await take(project, target, request)).file };
    } catch (error) {
      return { path, ok: false, stage, error: (error as Error).message };
    }
  }

  async function captureDemoPages(project: string, pages: BridgeRequest[]) {
    const endsAt = Date.now() + demo.batchMs;
    const taken: DemoPage[] = [];
    for (const page of pages) {
      // A page starts only if its activation, load and capture limits still fit. With the default
      // captureMs that is 3000 + 12000 + 8000 = 23000 ms, so nothing starts later than 72 seconds
      // into the 95. Pages that are too late still get a result, which keeps one per requested
      // page, in order.
      const isLate = Date.now() + demo.activateMs + demo.loadMs + captureMs > endsAt;
      taken.push(
        isLate
          ? { path: text(page.path), ok: false, stage: 'time', error: '本批时间已用完，请另起一批' }
          : await captureDemoPage(project, page),
      );
    }
    return { pages: taken };
  }

  const bridge = createLoopbackBridge({
    path: '/capture',
    async answer(request) {
      const { action = 'capture', outputDir } = request;
      // Resolved first, so that different spellings of a folder share one permission check, queue
      // and cache key.
      const project = outputDir ? resolve(text(outputDir)) : '';
      if (!project || !isAllowedDir(project)) throw new Error(noTask);
      if (action === 'list') return { captures: cache.list(project) };
      if (action === 'picture') return { base64: cache.picture(project, text(request.file)).toString('base64') };
      if (action !== 'capture' && action !== 'demo') throw new Error('不支持的截图操作');
      try {
        const pages = Array.isArray(request.pages) ? (request.pages as BridgeRequest[]) : [];
        // The await matters: without it a rejected capture would bypass this catch and not be
        // reported. Failed pages of a batch don't get here, as they are part of its result.
        return await inTurn<unknown>(project, () => (action === 'demo' ? captureDemoPages(project, pages) : capture(project, request)));
      } catch (error) {
        reportFailure(error, 'code_preview_capture');
        // Thrown again so that the bridge sends the message to the caller.
        throw error;
      }
    },
  });

  return {
    start: async () => (await bridge.start()).url,
    getCaptureUrl: () => bridge.connection().url,
    connection: bridge.connection,
    admitRun: bridge.admitRun,
    stop: bridge.stop,
  };
}

/** Checks that the page shown is the requested one, not a sign-in page. */
async function verify({ url, contents }: CaptureTarget) {
  const [asked, shown] = [new URL(url), new URL(contents.getURL())];
  // The query isn't compared, so a page that only rewrites its own parameters still passes.
  if (asked.origin !== shown.origin || asked.pathname !== shown.pathname) throw new Error(`页面跳转到了 ${shown.pathname}`);
  if (await callInPage(contents, pageCall('hasPasswordField', undefined))) throw new Error('页面需要登录');
}

function isLocal(url: string) {
  const { protocol, hostname } = new URL(url);
  return /^https?:$/.test(protocol) && localName.test(hostname);
}

const text = (value: unknown) => (typeof value === 'string' ? value : '');

function readSize({ width, height, mobile, fullPage }: BridgeRequest): CaptureSize {
  // 5000 is cut to 4096 and 375.6 rounds to 376. Zero, negative and non-numeric values give
  // undefined, which leaves that side at the page's own size.
  const side = (value: unknown) => (Number(value) > 0 ? Math.min(4096, Math.round(Number(value))) : undefined);
  return { width: side(width), height: side(height), mobile: mobile === true, fullPage: fullPage === true };
}
