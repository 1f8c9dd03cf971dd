import { setTimeout as sleep } from 'node:timers/promises';
import { type WebContents, webContents } from 'electron';
import { browserBridge } from '../../common/bridge/browser';
import { type RecordEvent, type Recording, type RecordingOutcome, recorderPageBridge } from '../../common/recording';
import type { BrowserViewFacade, RecorderHooks } from '../browser';
import { callInFrame } from '../callInPage';
import type { Ipc } from '../ipc';
import { pageCall } from '../pageScript';
import type { Log } from '../shell';
import { buildRecording, sizeOf } from './assemble';
import { begin, enroll, learnTitle, pushToFrames, recordableUrl, setOpening, takeEvent, toggleFor } from './demonstration';
import { createFlush } from './flush';
import { createHoverHolds } from './hoverHolds';
import { addNavigation, addTab, bindDownload, bindUpload } from './steps';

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

/** A page that hangs at the end must not block the recording's result. */
const outcomeMs = 3000;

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

  const toggle = (page: WebContents, active: boolean, capture: boolean) =>
    pushToFrames(page, recorderPageBridge.onToggle, toggleFor(current, page, active, capture));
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
    return enroll(current, page, fallbackUrl, title);
  }
  const taking = (pageId: number) => Array.from(current.pages).find(page => page.id === pageId && !page.isDestroyed());

  function start({ url: given, title = '', intent }: StartRequest = {}): { ok: boolean; error?: string } {
    if (recording) return { ok: false, error: '已在录制中' };
    browser.lockFitWidth(0); // restore the user's zoom, which a trial run may have changed
    void holds.clearHoverHold();
    current = begin();
    recording = true;
    stopping = false;
    enrollRecordablePage(activePage(), given, title);
    const url = recordableUrl(given);
    setOpening(current, { url, title, intent });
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
    // The recording was cancelled meanwhile, and a new one may have started.
    if (!recording || current !== demonstration) return { ok: false, error: '当前没有在录制' };
    recording = false;
    stopping = false;
    blockFileChoosers(false);
    toggleRecordedTabs(false);
    const page = activePage();
    if (page) learnTitle(current, page);
    const outcome = page && (await captureOutcome(page, log));
    const result = buildRecording({ ...demonstration, now: Date.now(), outcome, zoomFactor: page?.getZoomFactor(), log });
    demonstration.captureStarted = false;
    demonstration.pages.clear();
    pushState({ result });
    const seen = outcome ? `，已记录终态（${outcome.notices[0] || outcome.title}）` : '';
    log(`录制完成：${result.steps.length} 步，${sizeOf(result)} 字符${seen}`);
    return { ok: true, recording: result };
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
    learnTitle(current, page);
    if (!takeEvent(current, event, page, elapsed())) return;
    // The bar counts the events of its own document itself; send it the count for events from frames.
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
      pushState(); // the product UI may have been reloaded, for example after a change of team
    },
    onDownloadTriggered(pageId, url) {
      if (recording && taking(pageId) && bindDownload(current.steps, url, elapsed())) pushState();
    },
    onFileChooserTriggered(pageId, chooser) {
      if (recording && taking(pageId) && bindUpload(current.steps, chooser, elapsed())) pushState();
    },
  };

  handleControls({ ipc, browser }, { start, stop, cancel });
  const isEnrolled = (page: WebContents) => recording && (!current.pages.size || current.pages.has(page));
  ipc.handleFrom(recorderPageBridge.query, page => {
    const active = recording && browser.isOwnPage(page);
    return toggleFor(current, page, active, active && enrollRecordablePage(page));
  });
  ipc.listenFrom(recorderPageBridge.event, (page, event) => pushEvent(event, page));
  ipc.listenFrom(recorderPageBridge.flushed, (page, token) => flush.acknowledge(page.id, token));
  ipc.listenFrom(recorderPageBridge.annotationMode, (page, on) => {
    if (!recording || !current.pages.has(page)) return;
    current.annotationOff[on === true ? 'delete' : 'add'](page);
    pushToFrames(page, recorderPageBridge.onAnnotationMode, on === true);
  });
  ipc.listenFrom(recorderPageBridge.hoverPreview, (page, preview) => {
    if (isEnrolled(page) && browser.isOwnPage(page)) void holds.preview(page, preview ?? {});
  });

  return { ...hooks, start, stop, cancel };
}

interface Controls {
  start(request?: StartRequest): { ok: boolean; error?: string };
  stop(): Promise<Stopped>;
  cancel(): { ok: boolean };
}

/** The product UI starts and ends a recording; the bar in a recorded page can end it too. */
function handleControls({ ipc, browser }: Pick<Deps, 'ipc' | 'browser'>, { start, stop, cancel }: Controls) {
  const finished = (result: Recording | null) => ipc.push('main', browserBridge.onRecordFinished, result);
  ipc.handle(browserBridge.recordStart, start);
  ipc.handle(browserBridge.recordStop, stop);
  ipc.handle(browserBridge.recordCancel, cancel);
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
}

async function captureOutcome(page: WebContents, log: (message: string) => void): Promise<RecordingOutcome | null> {
  try {
    // Call the frame directly: a call to the page waits for the load to finish, which some pages never do.
    const reading = callInFrame<RecordingOutcome | null>(page, pageCall('recordingOutcome', null), { userGesture: true });
    const outcome = await Promise.race([reading, sleep(outcomeMs, null, { ref: false })]);
    return outcome && typeof outcome === 'object' ? outcome : null;
  } catch (error) {
    log(`抓取终态失败：${(error as Error).message}`);
    return null;
  }
}
