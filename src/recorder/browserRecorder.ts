/*
 * Records what the user does in the browser's pages as a list of steps, and turns the list into a
 * recording at the end. One shared `state` holds the running demonstration, and three groups work
 * on it: the controls start, stop and cancel it, the hooks add what the browser notices, and the
 * page messages add what happens inside a page. A page's events count only once it is in
 * `state.current.pages`. Stopping collects pending input and open answers while recording is still
 * on, and only then switches it off.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { type WebContents, webContents } from 'electron';
import { browserBridge } from '../../common/bridge/browser';
import { type RecordEvent, type Recording, type RecordingOutcome, recorderPageBridge, stepUnanswered } from '../../common/recording';
import { type BrowserViewFacade, isTaskPage, type RecorderHooks } from '../browser';
import { callInFrame } from '../callInPage';
import type { Ipc } from '../ipc';
import { pageCall } from '../pageScript';
import type { Log } from '../shell';
import { watchDemonstration } from '../skills';
import { buildRecording, sizeOf } from './assemble';
import { begin, enroll, learnTitle, pushToFrames, recordableUrl, setOpening, takeEvent, toggleFor } from './demonstration';
import { addNavigation, addTab, bindDownload, bindUpload } from './eventsToSteps';
import { createFlush } from './flush';
import { createHoverHolds } from './hoverHolds';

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
export function createBrowserRecorder(deps: Deps) {
  const context = createRecorderContext(deps);
  // Sends a token to a frame; the page returns it with its `flushed` message, which
  // `listenToPages` hands to `acknowledge`.
  const flush = createFlush((frame, token) => frame.send(recorderPageBridge.onFlush.channel, token));
  const controls = createControls(context, flush);
  handleControls(deps, controls);
  listenToPages(context, flush);
  return { ...createHooks(context), ...controls };
}

type RecorderContext = ReturnType<typeof createRecorderContext>;
type Flush = ReturnType<typeof createFlush>;

/** The state and the steps that the controls, the browser's hooks and the pages' messages share. */
function createRecorderContext({ ipc, log: writeLog, browser }: Deps) {
  const log = (message: string) => writeLog('info', `[browser-recorder] ${message}`);
  // `current` is replaced as a whole by `start` and `cancel`, so read it through `state` each
  // time. Code that waits can compare the object to find out whether its demonstration is still
  // the running one.
  const state = { recording: false, current: begin() };
  const holds = createHoverHolds({ isRecording: () => state.recording, log });
  const answers = watchDemonstration();

  // Never negative, even if the system clock is set back during the recording.
  const elapsed = () => Math.max(0, Date.now() - state.current.startTs);
  const activePage = () => {
    const page = browser.getActiveWebContents();
    return page && !page.isDestroyed() && browser.isOwnPage(page) ? page : null;
  };
  // `active` says that a recording runs, `capture` that this page takes part in it. A page that
  // can't be recorded may be active without capturing.
  const toggle = (page: WebContents, active: boolean, capture: boolean) => {
    if (active && capture) answers.follow(page);
    pushToFrames(page, recorderPageBridge.onToggle, toggleFor(state.current, page, active, capture));
  };
  // The product UI gets the step count with each push; `result` or `cancelled` is added only when
  // a recording ends.
  function pushState(more: { result?: Recording; cancelled?: true } = {}) {
    ipc.push('main', browserBridge.onRecordState, {
      recording: state.recording,
      count: state.current.steps.length,
      meta: state.current.meta,
      ...more,
    });
  }
  // Refuses without side effects when nothing is being recorded or the page is gone or foreign.
  // Otherwise `enroll` decides, and its answer is used as the page's `capture` flag.
  function enrollRecordablePage(page: WebContents | null | undefined, fallbackUrl = '', title = ''): boolean {
    if (!state.recording || !page || page.isDestroyed() || !browser.isOwnPage(page)) return false;
    return enroll(state.current, page, fallbackUrl, title);
  }
  /** Whether the page is only loading because a task works on it, in a tab of its own. */
  const isOfTask = (page: WebContents) => isTaskPage(page) && !state.current.pages.has(page);

  return { ipc, browser, log, state, holds, answers, elapsed, activePage, toggle, pushState, enrollRecordablePage, isOfTask };
}

function createControls(context: RecorderContext, flush: Flush): Controls {
  const { browser, log, state, holds, answers, activePage, toggle, pushState, enrollRecordablePage } = context;
  // Covers the time in which `stop` waits for pages and answers, so that a second call is refused
  // instead of building a second result.
  let stopping = false;
  // The active page may not be enrolled, yet it can show the bar, so it is included. The set keeps
  // it from appearing twice.
  const livePages = () =>
    Array.from(new Set([...state.current.pages, activePage()])).filter(page => page !== null && !page.isDestroyed()) as WebContents[];

  function toggleRecordedTabs(active: boolean) {
    try {
      // Switching off reaches all these pages; switching on allows capture only at recordable
      // addresses.
      for (const page of livePages()) toggle(page, active, active && recordableUrl(page.getURL()) !== '');
    } catch (error) {
      log(`toggle 失败：${(error as Error).message}`);
    }
  }
  function blockFileChoosers(blocked: boolean) {
    // Forget the previous outcome before the mode changes. A failure to switch is only logged, and
    // the recording goes on.
    browser.resetAiFileChooserBlockedResult();
    browser.setAiFileChooserBlocked(blocked).catch(error => log(`切换文件选择拦截失败：${error.message}`));
  }

  function start({ url: given, title = '', intent }: StartRequest = {}): { ok: boolean; error?: string } {
    if (state.recording) return { ok: false, error: '已在录制中' };
    browser.lockFitWidth(0); // restore the user's zoom, which a trial run may have changed
    void holds.clearHoverHold();
    state.current = begin();
    // Has to come before enrolling, which refuses every page while no recording runs.
    state.recording = true;
    stopping = false;
    enrollRecordablePage(activePage(), given, title);
    const url = recordableUrl(given);
    // An address that can't be recorded has become '' here.
    setOpening(state.current, { url, title, intent });
    blockFileChoosers(true);
    toggleRecordedTabs(true);
    pushState();
    log(`开始录制：${title || url}`);
    return { ok: true };
  }

  async function stop(): Promise<Stopped> {
    if (stopping) return { ok: false, error: '正在完成录制' };
    if (!state.recording) return { ok: false, error: '当前没有在录制' };
    // Kept across the waits below, to tell this demonstration from one started after a
    // cancellation.
    const demonstration = state.current;
    stopping = true;
    void holds.clearHoverHold();
    // Makes the pages hand over what they still hold, such as text being typed, while events are
    // still accepted. The answer tells which pages have an open question, by id.
    const asking = await flush.flushRecordedTabs(livePages());
    // A question in a page that the user has left is about a click that never had an effect.
    const isAsked = asking.has(activePage()?.id ?? 0);
    const steps = isAsked ? [] : await answers.finish(demonstration.steps);
    // The recording was cancelled meanwhile, and a new one may have started.
    if (!state.recording || state.current !== demonstration) return { ok: false, error: '当前没有在录制' };
    // Reset only after the check above. If that check fails, `cancel` has already reset the flag,
    // and a newer recording may have set it again for itself.
    stopping = false;
    // The recording is still on, so the user can answer the question and stop again.
    if (isAsked) return { ok: false, error: stepUnanswered };
    // Comes before the pages are told, so that an event sent in the meantime is dropped.
    state.recording = false;
    answers.end();
    blockFileChoosers(false);
    toggleRecordedTabs(false);
    const page = activePage();
    if (page) learnTitle(state.current, page);
    const outcome = page && (await captureOutcome(page, log));
    // The steps that `answers.finish` returned take the place of those in the demonstration.
    const result = buildRecording({ ...demonstration, steps, now: Date.now(), outcome, zoomFactor: page?.getZoomFactor(), log });
    demonstration.captureStarted = false;
    // Lets go of the pages but keeps the steps, so their count is still right in the state pushed
    // next.
    demonstration.pages.clear();
    pushState({ result });
    const seen = outcome ? `，已记录终态（${outcome.notices[0] || outcome.title}）` : '';
    log(`录制完成：${result.steps.length} 步，${sizeOf(result)} 字符${seen}`);
    return { ok: true, recording: result };
  }

  function cancel(): { ok: boolean } {
    if (!state.recording) return { ok: false };
    state.recording = false;
    stopping = false;
    answers.end();
    void holds.clearHoverHold();
    blockFileChoosers(false);
    // Must run before `current` is replaced, because the list of pages to switch off comes from
    // it.
    toggleRecordedTabs(false);
    // A stop that is still waiting sees a different object and gives up. The meta is kept, so the
    // last state pushed still describes the cancelled recording, with a count of 0.
    state.current = { ...begin(), meta: state.current.meta };
    pushState({ cancelled: true });
    log('录制已取消');
    return { ok: true };
  }

  return { start, stop, cancel };
}

function createHooks({
  browser,
  log,
  state,
  holds,
  elapsed,
  toggle,
  pushState,
  enrollRecordablePage,
  isOfTask,
}: RecorderContext): RecorderHooks {
  // Finds a page by id only if it takes part in the recording and still exists; downloads and file
  // choosers of other pages are ignored.
  const taking = (pageId: number) => Array.from(state.current.pages).find(page => page.id === pageId && !page.isDestroyed());

  return {
    isRecording: () => state.recording,
    onNavigate(url, title, pageId) {
      const page = recordableUrl(url) ? webContents.fromId(pageId) : undefined;
      // `onUserNavigation` has noted the page when the user chose to leave it. The note is used up
      // by the page's next navigation, so a later one that a click causes isn't taken for the
      // user's choice.
      const isChosen = state.current.leavingPageId === pageId;
      if (isChosen) state.current.leavingPageId = undefined;
      if (!page || isOfTask(page) || !enrollRecordablePage(page, url, title)) return;
      // Not every navigation becomes a step. Without one, neither the page nor the product UI
      // needs an update.
      if (!addNavigation(state.current.steps, url, title, elapsed(), isChosen)) return;
      toggle(page, true, true);
      pushState();
    },
    onUserNavigation(pageId) {
      state.current.leavingPageId = pageId;
    },
    onTabCreated(pageId, url) {
      const page = state.recording && recordableUrl(url) ? webContents.fromId(pageId) : undefined;
      if (!page || state.current.pages.has(page) || !browser.isOwnPage(page)) return;
      // Enrolled here already, so a second report of the same tab adds nothing. The tab's own
      // navigation follows as a separate step: a link to a new tab gives 'click', 'tab',
      // 'navigate'.
      state.current.pages.add(page);
      addTab(state.current.steps, url, elapsed());
      pushState();
    },
    onActiveWebContentsChanged(page) {
      if (!state.recording || !page || page.isDestroyed() || !browser.isOwnPage(page)) return;
      void holds.clearHoverHold();
      try {
        // The page is told about the recording even if it can't be enrolled; it then gets
        // `capture` as false.
        toggle(page, true, enrollRecordablePage(page));
      } catch (error) {
        log(`同步录制页面失败：${(error as Error).message}`);
      }
      pushState(); // the product UI may have been reloaded, for example after a change of team
    },
    onDownloadTriggered(pageId, url) {
      // A download belongs to a step that is already there, so it is pushed only if one was found.
      // The count stays the same: a fourth step that turns into a download is reported twice as 4.
      if (state.recording && taking(pageId) && bindDownload(state.current.steps, url, elapsed())) pushState();
    },
    onFileChooserTriggered(pageId, chooser) {
      if (state.recording && taking(pageId) && bindUpload(state.current.steps, chooser, elapsed())) pushState();
    },
  };
}

/** Handles the messages of the script in the recorded pages. */
function listenToPages(
  { ipc, browser, state, holds, answers, elapsed, pushState, enrollRecordablePage, isOfTask }: RecorderContext,
  flush: Flush,
) {
  function pushEvent(event: RecordEvent, page: WebContents) {
    // Messages come from page scripts, so their shape is checked, and a page outside the
    // demonstration can't add steps.
    if (!state.recording || !event || typeof event !== 'object' || !state.current.pages.has(page)) return;
    learnTitle(state.current, page);
    state.current.leavingPageId = undefined; // the page has stayed
    // Some events don't lead to a step; the bar and the product UI are then left as they are.
    if (!takeEvent(state.current, event, page, elapsed())) return;
    // The event has just been taken, so the last step is the one that the answer about this click
    // will concern.
    if (event.type === 'click') answers.clicked(page, state.current.steps.at(-1)!);
    ipc.push(page, recorderPageBridge.onCount, state.current.steps.length);
    pushState();
  }

  // Before the first page is enrolled, any page passes, so hovering works from the start.
  const isEnrolled = (page: WebContents) => state.recording && (!state.current.pages.size || state.current.pages.has(page));
  // Enrolls the page as a side effect of answering, so one that loads in the middle of a recording
  // is captured too. Pages of tasks and foreign pages get an inactive state and are not enrolled.
  ipc.handleFrom(recorderPageBridge.query, page => {
    const active = state.recording && browser.isOwnPage(page) && !isOfTask(page);
    return toggleFor(state.current, page, active, active && enrollRecordablePage(page));
  });
  ipc.listenFrom(recorderPageBridge.event, (page, event) => pushEvent(event, page));
  ipc.listenFrom(recorderPageBridge.pressed, page => state.recording && state.current.pages.has(page) && answers.pressed(page));
  ipc.listenFrom(recorderPageBridge.flushed, (page, token, isAsking) => flush.acknowledge(page.id, token, isAsking));
  ipc.listenFrom(recorderPageBridge.annotationMode, (page, on) => {
    if (!state.recording || !state.current.pages.has(page)) return;
    // The set holds the pages on which the mode is off. Switching on deletes the page from it, and
    // anything but a literal `true` adds it.
    state.current.annotationOff[on === true ? 'delete' : 'add'](page);
    // Passed on to the page's frames, so that all of them follow the same mode.
    pushToFrames(page, recorderPageBridge.onAnnotationMode, on === true);
  });
  ipc.listenFrom(recorderPageBridge.menuOpened, (page, menuId) => {
    if (state.recording && state.current.pages.has(page)) pushToFrames(page, recorderPageBridge.onMenuOpened, String(menuId));
  });
  ipc.listenFrom(recorderPageBridge.hoverPreview, (page, preview) => {
    if (isEnrolled(page) && browser.isOwnPage(page)) void holds.preview(page, preview ?? {});
  });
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
  // The request comes from a page, so the product UI gets the result by push and not as an answer.
  // A refused stop yields null.
  ipc.listenFrom(recorderPageBridge.stop, async page => {
    if (!browser.isOwnPage(page)) return;
    const stopped = await stop();
    finished(stopped.ok ? stopped.recording : null);
  });
  ipc.listenFrom(recorderPageBridge.cancel, page => {
    if (!browser.isOwnPage(page)) return;
    cancel();
    // Null tells the product UI that the recording ended without a result.
    finished(null);
  });
}

async function captureOutcome(page: WebContents, log: (message: string) => void): Promise<RecordingOutcome | null> {
  try {
    // Call the frame directly: a call to the page waits for the load to finish, which some pages never do.
    const reading = callInFrame<RecordingOutcome | null>(page, pageCall('recordingOutcome', null), { userGesture: true });
    // Whichever settles first wins: a page that hangs yields null after three seconds. With `ref:
    // false` the waiting timer doesn't keep the process alive.
    const outcome = await Promise.race([reading, sleep(outcomeMs, null, { ref: false })]);
    return outcome && typeof outcome === 'object' ? outcome : null;
  } catch (error) {
    log(`抓取终态失败：${(error as Error).message}`);
    // A failed reading costs only the outcome; the recorded steps are still returned.
    return null;
  }
}
