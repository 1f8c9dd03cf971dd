import { BrowserWindow, type WebContents, type WebFrameMain } from 'electron';
import { isWebAddress } from '../../common/browser/address';
import { pageBridge } from '../../common/browser/pageBridge';
import { mayLose } from '../../common/browser/unsavedPages';
import { callInAllFrames, callInFrame } from '../callInPage';
import type { Ipc } from '../ipc';
import { pageCall } from '../pageScript';
import { showMessageBox } from '../showMessageBox';
import { isBrowserHomeUrl } from './home';
import { isTaskPage } from './taskPage';
import { isKeyDown } from './userInput';
import { within } from './waiting';

/** What the user has done to leave a page. */
interface Departure {
  go(): void;
  /** Called once it is known whether they leave. */
  end(isLeaving: boolean): void;
}

/** A page in which a user works, and which may therefore ask them to stay. */
interface Guarded {
  departure?: Departure;
  /** Only a task has used the document. */
  isOfTask?: boolean;
  /** The user has agreed to leave, or automation leaves. */
  isFree?: boolean;
  question?: Promise<boolean>;
  /** What the page was about to open since it was last used. */
  link?: string;
  /** The user has decided to stay, and hasn't used the page since. A page that then leaves again and again asks no more. */
  hasStayed?: boolean;
}
const guarded = new Map<WebContents, Guarded>();

const answerMs = 1000;

function find(page: WebContents) {
  const state = guarded.get(page);
  return state?.isOfTask || isTaskPage(page) ? undefined : state;
}

/** Lets pages ask before they are left with something unsaved. All others, such as those of tasks, may be left. */
export function handleLeaving(page: WebContents) {
  // The runtime wants the answer at once, so the page stays until the user has given theirs.
  page.on('will-prevent-unload', event => {
    const state = find(page);
    if (!state || state.isFree) return event.preventDefault(); // lets the page go
    const { departure } = state;
    state.departure = undefined;
    if (state.question || (!departure && state.hasStayed)) return departure?.end(false);
    void ask(page, state).then(async agreed => {
      // Until all frames have learned that they stay for the question, the runtime drops every attempt to leave.
      if (agreed) await within(answerMs, callInAllFrames(page, '0'));
      if (!agreed || page.isDestroyed()) return departure?.end(false);
      state.departure = departure;
      if (departure) return departure.go();
      if (state.link) return page.loadURL(state.link, { httpReferrer: page.getURL() }).catch(() => {}); // the page displays the load error
      // Only a frame is left, and for an address that isn't known. It goes when the user tries again.
      if (!(await objects(page, page.mainFrame)) || page.isDestroyed()) return;
      // A page that opens an address has asked already. What is left is its way back, or its end if it has none.
      if (page.navigationHistory.canGoBack()) page.navigationHistory.goBack();
      else page.close();
    });
  });
}

/** Has the user asked before they leave this page. */
export function guardLeaving(page: WebContents) {
  const state: Guarded = {};
  guarded.set(page, state);
  page.once('destroyed', () => guarded.delete(page));
  page.on('input-event', (_event, { type }) => {
    const isKey = isKeyDown(type);
    if (!isKey && type !== 'mouseDown') return;
    state.hasStayed = false;
    state.link = undefined;
    if (isKey || !isTaskPage(page)) state.isOfTask = false; // tasks also use the mouse
  });
  page.on('did-navigate', () => {
    state.isOfTask = isTaskPage(page);
  });
  page.on('did-start-navigation', ({ isMainFrame }) => {
    if (!isMainFrame) return;
    state.departure?.end(true);
    state.departure = undefined;
    state.link = undefined;
    state.isFree = false;
  });
  page.on('did-frame-navigate', () => {
    state.isFree = false; // the page has stayed, with something new in its frame
  });
}

/** Handles the pages that open an address, and wait until their user has answered. */
export function handleWaitingPages(ipc: Ipc) {
  ipc.listenFrom(pageBridge.opensAddress, (page, url) => {
    const state = guarded.get(page);
    if (state && isWebAddress(url)) state.link = url;
  });
  ipc.answerFrom(pageBridge.waitToLeave, async (page, isAskedFor) => {
    const state = find(page);
    if (state && !state.isFree && (isAskedFor || !state.hasStayed)) await ask(page, state);
  });
}

/** Does what the user wants, after a question if the page objects. `onEnd` is called once it is known whether they leave. */
export function leave(page: WebContents, go: () => void, onEnd: (isLeaving: boolean) => void = () => {}) {
  const state = guarded.get(page);
  if (state) state.departure = { go, end: onEnd };
  go();
}

/** Call before automation takes a page elsewhere. */
export function leaveFreely(page: WebContents) {
  const state = guarded.get(page);
  if (state) state.isFree = true;
}

/** Whether a page may be closed: the user is asked if it objects. */
export async function mayClose(page: WebContents): Promise<boolean> {
  const state = find(page);
  return !state || !(await objectsToLeaving(page)) || page.isDestroyed() || ask(page, state);
}

/** Whether a page wants to keep its user. One that gives no answer can't. */
export async function objectsToLeaving(page: WebContents): Promise<boolean> {
  const state = find(page);
  if (!state || page.isDestroyed()) return false;
  if (state.question) return true; // it may stand still until that is answered
  const answers = page.mainFrame.framesInSubtree.map(frame => objects(page, frame));
  return (await Promise.all(answers)).includes(true);
}
const objects = (page: WebContents, frame: WebFrameMain) =>
  within(answerMs, callInFrame<boolean>(page, pageCall('objectsToLeaving', null), { frame }));

/** The titles of the pages that want to keep something which isn't saved. Undefined, at once, if there is no page to ask. */
export function unsavedPages(isMeant: (page: WebContents) => boolean = () => true): Promise<string[]> | undefined {
  const pages = [...guarded.keys()].filter(page => isMeant(page) && page.getURL() && !isBrowserHomeUrl(page.getURL()) && !page.isCrashed());
  if (pages.length === 0) return undefined;
  const titles = pages.map(async page => {
    const title = page.getTitle() || page.getURL();
    return (await objectsToLeaving(page)) ? [title] : [];
  });
  return Promise.all(titles).then(titles => titles.flat());
}

async function ask(page: WebContents, state: Guarded): Promise<boolean> {
  state.question ??= askUser(page).finally(() => {
    state.question = undefined;
  });
  const agreed = await state.question;
  state.isFree = agreed;
  state.hasStayed = !agreed;
  return agreed;
}

async function askUser(page: WebContents): Promise<boolean> {
  const isGone = new AbortController();
  const withdraw = () => isGone.abort();
  const events = ['destroyed', 'render-process-gone', 'did-navigate'] as const;
  for (const event of events) page.once(event as 'destroyed', withdraw);
  const question = {
    message: '离开此网页？',
    detail: mayLose([page.getTitle()]),
    buttons: ['离开', '留在此网页'],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
    signal: isGone.signal,
  };
  try {
    const { response } = await showMessageBox(question, BrowserWindow.fromWebContents(page) ?? undefined);
    return response === 0;
  } finally {
    for (const event of events) page.off(event as 'destroyed', withdraw);
  }
}
