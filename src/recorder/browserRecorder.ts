import { setTimeout as sleep } from 'node:timers/promises';
import { type WebContents, webContents } from 'electron';
import { browserBridge } from '../../common/bridge/browser';
import {
  RECORDING_NODE_CATALOG,
  type RecordEvent,
  type RecordedStep,
  type Recording,
  type RecordingMeta,
  type RecordingOutcome,
  type RecordToggle,
  recorderPageBridge,
} from '../../common/recording';
import { type BrowserViewFacade, isBrowserHomeUrl, type RecorderHooks } from '../browser';
import { callInFrame } from '../callInPage';
import type { Ipc } from '../ipc';
import { pageCall } from '../pageScript';
import type { Log } from '../shell';
import { buildRecording, isZoomFactor, sizeOf } from './assemble';
import { createFlush } from './flush';
import { createHoverHolds } from './hoverHolds';
import { addEvent, addNavigation, addTab, bindDownload, bindUpload } from './steps';

interface Deps {
  ipc: Ipc;
  log: Log;
  browser: Pick<BrowserViewFacade, 'getActiveWebContents' | 'lockFitWidth'> & {
    /** Whether a page is one of the browser's own tabs and views. Those of running tasks are never recorded. */
    isOwnPage(page: WebContents): boolean;
    setAiFileChooserBlocked(blocked: boolean): Promise<void>;
    resetAiFileChooserBlockedResult(): void;
  };
}
interface StartRequest {
  url?: string;
  title?: string;
  intent?: string;
}
type Stopped = { ok: true; recording: Recording } | { ok: false; error: string };

/** One demonstration: everything in it goes with the next. */
interface Demonstration {
  startTs: number;
  steps: RecordedStep[];
  meta: RecordingMeta;
  pages: Set<WebContents>;
  captureStarted: boolean;
  /** Gave the recording its name before it had a title. */
  unnamedPage?: WebContents;
  iterationCapture: { overCss: string } | null;
  /** Pages on whose bar annotation is switched off. */
  unasked: Set<WebContents>;
}

/** A page that hangs at the end must not keep the demonstration. */
const outcomeMs = 3000;
const noMeta: RecordingMeta = { name: '', origin: '', startUrl: '', title: '', intent: '' };
const begin = (): Demonstration => ({
  startTs: Date.now(),
  steps: [],
  meta: noMeta,
  pages: new Set(),
  captureStarted: false,
  iterationCapture: null,
  unasked: new Set(),
});

const recordableUrl = (url: unknown) => {
  const address = String(url ?? '').trim();
  return address && !isBrowserHomeUrl(address) ? address : '';
};
const isAddress = (title: string, url: string) => url.includes(title);
const originOf = (url: string) => (URL.canParse(url) ? new URL(url).origin : '');

/** Records what the user does in the browser's own pages, one demonstration at a time. */
export function createBrowserRecorder({ ipc, log: writeLog, browser }: Deps) {
  const log = (message: string) => writeLog('info', `[browser-recorder] ${message}`);
  let recording = false;
  let stopping = false;
  let current = begin();
  const flush = createFlush((frame, token) => frame.send(recorderPageBridge.onFlush.channel, token));
  const holds = createHoverHolds({ isRecording: () => recording, log });

  const elapsed = () => Math.max(0, Date.now() - current.startTs);
  const activePage = () => {
    const page = browser.getActiveWebContents();
    return page && !page.isDestroyed() && browser.isOwnPage(page) ? page : null;
  };
  const livePages = () =>
    Array.from(new Set([...current.pages, activePage()])).filter(page => page !== null && !page.isDestroyed()) as WebContents[];

  const toggleFor = (page: WebContents, active: boolean, capture: boolean): RecordToggle => ({
    active,
    capture,
    count: current.steps.length,
    annotates: !current.unasked.has(page),
    nodes: RECORDING_NODE_CATALOG,
    iterationCapture: current.iterationCapture,
  });
  /** Every frame captures for itself. */
  function pushToFrames(page: WebContents, { channel }: { channel: string }, payload: unknown) {
    for (const frame of page.mainFrame.framesInSubtree) {
      try {
        frame.send(channel, payload);
      } catch {
        // it has gone, and what comes in its place asks by itself
      }
    }
  }
  const toggle = (page: WebContents, active: boolean, capture: boolean) =>
    pushToFrames(page, recorderPageBridge.onToggle, toggleFor(page, active, capture));
  function toggleRecordedTabs(active: boolean) {
    try {
      for (const page of livePages()) toggle(page, active, active && recordableUrl(page.getURL()) !== '');
    } catch (error) {
      log(`toggle 失败：${(error as Error).message}`);
    }
  }
  function pushState(more: { result?: Recording; cancelled?: true } = {}) {
    ipc.push('main', browserBridge.onRecordState, { recording, count: current.steps.length, meta: current.meta, ...more });
  }
  function blockFileChoosers(blocked: boolean) {
    browser.resetAiFileChooserBlockedResult();
    browser.setAiFileChooserBlocked(blocked).catch(error => log(`切换文件选择拦截失败：${error.message}`));
  }

  function enrollRecordablePage(page: WebContents | null | undefined, fallbackUrl = '', title = ''): boolean {
    if (!recording || !page || page.isDestroyed() || !browser.isOwnPage(page)) return false;
    const url = recordableUrl(page.getURL()) || recordableUrl(fallbackUrl);
    if (!url) return false;
    current.pages.add(page);
    if (!current.captureStarted) {
      const name = title || page.getTitle();
      current.unnamedPage = isAddress(name, url) ? page : undefined;
      const origin = originOf(url);
      current.captureStarted = true;
      current.startTs = Date.now();
      current.meta = { name: name || origin || '当前网页', origin, startUrl: url, title: name, intent: current.meta.intent };
    }
    return true;
  }
  /** A page that has just begun to load has its address for a title. */
  function learnTitle(page: WebContents) {
    const { meta, unnamedPage } = current;
    const title = page === unnamedPage ? page.getTitle() : '';
    if (!title || isAddress(title, page.getURL())) return;
    if (page.getURL() === meta.startUrl) Object.assign(meta, { name: title, title });
    current.unnamedPage = undefined;
  }
  const taking = (pageId: number) => Array.from(current.pages).find(page => page.id === pageId && !page.isDestroyed());

  function start({ url: given, title = '', intent }: StartRequest = {}): { ok: boolean; error?: string } {
    if (recording) return { ok: false, error: '已在录制中' };
    browser.lockFitWidth(0); // the user's own zoom, not one that a trial run has left
    void holds.clearHoverHold();
    current = begin();
    recording = true;
    stopping = false;
    enrollRecordablePage(activePage(), given, title);
    const url = recordableUrl(given);
    const origin = originOf(url);
    current.unnamedPage = undefined;
    current.meta = {
      name: title || origin || '当前网页',
      origin,
      startUrl: url,
      title,
      intent: typeof intent === 'string' ? intent.trim().slice(0, 500) : '',
    };
    if (url) current.steps.push({ type: 'navigate', ts: 0, url, title });
    blockFileChoosers(true);
    toggleRecordedTabs(true);
    pushState();
    log(`开始录制：${title || url}`);
    return { ok: true };
  }

  async function stop(): Promise<Stopped> {
    if (stopping) return { ok: false, error: '正在完成录制' };
    if (!recording) return { ok: false, error: '当前没有在录制' };
    const demonstration = current;
    stopping = true;
    void holds.clearHoverHold();
    await flush.flushRecordedTabs(livePages());
    // Cancelled meanwhile, perhaps with a new one begun.
    if (!recording || current !== demonstration) return { ok: false, error: '当前没有在录制' };
    recording = false;
    stopping = false;
    blockFileChoosers(false);
    toggleRecordedTabs(false);
    const page = activePage();
    if (page) learnTitle(page);
    const outcome = page && (await captureOutcome(page));
    const result = buildRecording({ ...demonstration, now: Date.now(), outcome, zoomFactor: page?.getZoomFactor(), log });
    demonstration.captureStarted = false;
    demonstration.pages.clear();
    pushState({ result });
    const seen = outcome ? `，已记录终态（${outcome.notices[0] || outcome.title}）` : '';
    log(`录制完成：${result.steps.length} 步，${sizeOf(result)} 字符${seen}`);
    return { ok: true, recording: result };
  }

  async function captureOutcome(page: WebContents): Promise<RecordingOutcome | null> {
    try {
      // The page itself would answer only once it has loaded, which some pages never do.
      const reading = callInFrame<RecordingOutcome | null>(page, pageCall('recordingOutcome', null), { userGesture: true });
      const outcome = await Promise.race([reading, sleep(outcomeMs, null, { ref: false })]);
      return outcome && typeof outcome === 'object' ? outcome : null;
    } catch (error) {
      log(`抓取终态失败：${(error as Error).message}`);
      return null;
    }
  }

  function cancel(): { ok: boolean } {
    if (!recording) return { ok: false };
    recording = false;
    stopping = false;
    void holds.clearHoverHold();
    blockFileChoosers(false);
    toggleRecordedTabs(false);
    current = { ...begin(), meta: current.meta };
    pushState({ cancelled: true });
    log('录制已取消');
    return { ok: true };
  }

  function pushEvent(event: RecordEvent, page: WebContents) {
    if (!recording || !event || typeof event !== 'object' || !current.pages.has(page)) return;
    learnTitle(page);
    const { viewport } = event.element ?? {};
    // The inner width alone doesn't tell the zoom, which a run has to restore exactly.
    if (viewport && !Number.isFinite(viewport.zoomFactor)) {
      const zoomFactor = page.getZoomFactor();
      if (isZoomFactor(zoomFactor)) viewport.zoomFactor = zoomFactor;
    }
    if (!addEvent(current.steps, event, elapsed())) return;
    const { requested, endBefore, over } = event.iteration ?? {};
    if (requested === true) current.iterationCapture = { overCss: String(over?.css ?? '') };
    else if (endBefore === true) current.iterationCapture = null;
    // The bar counts what happens in its own document.
    if (event.url !== page.getURL()) ipc.push(page, recorderPageBridge.onCount, current.steps.length);
    pushState();
  }

  const hooks: RecorderHooks = {
    isRecording: () => recording,
    onNavigate(url, title, pageId) {
      const page = recordableUrl(url) ? webContents.fromId(pageId) : undefined;
      if (!page || !enrollRecordablePage(page, url, title)) return;
      if (!addNavigation(current.steps, url, title, elapsed())) return;
      toggle(page, true, true);
      pushState();
    },
    onTabCreated(pageId, url) {
      const page = recording && recordableUrl(url) ? webContents.fromId(pageId) : undefined;
      if (!page || current.pages.has(page) || !browser.isOwnPage(page)) return;
      current.pages.add(page);
      addTab(current.steps, url, elapsed());
      pushState();
    },
    onActiveWebContentsChanged(page) {
      if (!recording || !page || page.isDestroyed() || !browser.isOwnPage(page)) return;
      void holds.clearHoverHold();
      try {
        toggle(page, true, enrollRecordablePage(page));
      } catch (error) {
        log(`同步录制页面失败：${(error as Error).message}`);
      }
      pushState(); // the product UI that shows the browser may have been loaded anew, as when the team changes
    },
    onDownloadTriggered(pageId, url) {
      if (recording && taking(pageId) && bindDownload(current.steps, url, elapsed())) pushState();
    },
    onFileChooserTriggered(pageId, chooser) {
      if (recording && taking(pageId) && bindUpload(current.steps, chooser, elapsed())) pushState();
    },
  };

  const finished = (result: Recording | null) => ipc.push('main', browserBridge.onRecordFinished, result);
  const isEnrolled = (page: WebContents) => recording && (!current.pages.size || current.pages.has(page));

  ipc.handle(browserBridge.recordStart, start);
  ipc.handle(browserBridge.recordStop, stop);
  ipc.handle(browserBridge.recordCancel, cancel);
  ipc.handleFrom(recorderPageBridge.query, page => {
    const active = recording && browser.isOwnPage(page);
    return toggleFor(page, active, active && enrollRecordablePage(page));
  });
  ipc.listenFrom(recorderPageBridge.event, (page, event) => pushEvent(event, page));
  ipc.listenFrom(recorderPageBridge.flushed, (page, token) => flush.acknowledge(page.id, token));
  ipc.listenFrom(recorderPageBridge.annotationMode, (page, on) => {
    if (!recording || !current.pages.has(page)) return;
    current.unasked[on === true ? 'delete' : 'add'](page);
    pushToFrames(page, recorderPageBridge.onAnnotationMode, on === true);
  });
  ipc.listenFrom(recorderPageBridge.hoverPreview, (page, preview) => {
    if (isEnrolled(page) && browser.isOwnPage(page)) void holds.preview(page, preview ?? {});
  });
  ipc.listenFrom(recorderPageBridge.stop, async page => {
    if (!browser.isOwnPage(page)) return;
    const stopped = await stop();
    finished(stopped.ok ? stopped.recording : null);
  });
  ipc.listenFrom(recorderPageBridge.cancel, page => {
    if (!browser.isOwnPage(page)) return;
    cancel();
    finished(null);
  });

  return { ...hooks, start, stop, cancel };
}
export type BrowserRecorder = ReturnType<typeof createBrowserRecorder>;
