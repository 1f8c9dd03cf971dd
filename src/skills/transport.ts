import { setTimeout as sleep } from 'node:timers/promises';
import type { WebContents, WebFrameMain } from 'electron';
import { blankFrameSelector } from '../../common/locator';
import { originOf } from '../../common/originOf';
import { operationActs, type PageAnswer, type PageOperation, type PageOperationKind } from '../../common/skill/pageOperations';
import { dialogClosed, reportAct } from '../browser';
import { callInFrame, DocumentGoneError } from '../callInPage';
import { keptPageCall, pageCall } from '../pageScript';
import { TimeoutError, withTimeout } from '../withTimeout';
import { type RunControl, StoppedError } from './runControl';
import type { RunRequests } from './site/pageRequests';
import { waitMs } from './waitTimes';

/** What stands before the first question mark. Many sites name their pages after a `#` there. */
export const withoutQuery = (address: string) => address.split('?')[0];

/** The frame in which each address was last shown. It is the same one when its form leads to another document. */
const places = new WeakMap<WebContents, Map<string, number>>();

/** The frame that shows a recorded address; undefined if that is the main frame. */
export function frameFor(page: WebContents, frameUrl?: string): WebFrameMain | undefined {
  if (!frameUrl) return undefined;
  try {
    const main = page.mainFrame;
    const frames = main.framesInSubtree;
    const origin = originOf(frameUrl);
    const known = places.get(page) ?? new Map<string, number>();
    places.set(page, known);
    const shown = frames.find(({ url }) => url === frameUrl) ?? frames.find(({ url }) => withoutQuery(url) === withoutQuery(frameUrl));
    if (shown) known.set(frameUrl, shown.frameTreeNodeId);
    const found =
      shown ??
      frames.find(({ frameTreeNodeId }) => frameTreeNodeId === known.get(frameUrl)) ??
      (origin ? frames.find(frame => frame !== main && originOf(frame.url) === origin) : undefined);
    return found === main ? undefined : found;
  } catch {
    return undefined; // the page is being replaced
  }
}

/** The frame whose element matches a selector. Rejects unless exactly one matches, so that text never goes to the wrong editor. */
async function frameByElement(page: WebContents, selector: string): Promise<WebFrameMain> {
  const frames = page.mainFrame.framesInSubtree.filter(({ parent }) => parent);
  const question = `window.frameElement?.matches(${JSON.stringify(selector)}) === true`;
  const answers = await Promise.all(
    frames.map(frame => withTimeout(callInFrame(page, question, { frame }), waitMs.question).catch(() => false)),
  );
  const found = frames.filter((_, place) => answers[place]);
  if (found.length !== 1) throw new Error('找不到录制时的内嵌编辑区');
  return found[0];
}

/** Empty once the page is closed. */
export const addressOf = (page: WebContents | null) => (page && !page.isDestroyed() ? page.getURL() : '');

interface Control extends Pick<RunControl, 'withRunAbort'> {
  /** Whether the page has sent something and waits for the answer. */
  isSending?(page: WebContents): boolean;
}

/** A page that blocks on an action, usually to show its own dialog, may still carry it out later. */
const unanswered = '点击后网页没有回应，可能有提示框在等待确认；已停止，避免重复点击';
export const notArrived = '网页没有打开，网站没有响应';

/** The pages whose main frame is changing to another document. */
const leaving = new WeakMap<WebContents, boolean>();
function followNavigation(page: WebContents) {
  if (leaving.has(page)) return;
  leaving.set(page, page.isWaitingForResponse());
  const arrived = () => leaving.set(page, false);
  page.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) leaving.set(page, true);
  });
  page.on('did-navigate', arrived);
  page.on('did-stop-loading', arrived); // also after a download, or an answer without a document
  page.on('did-fail-load', (_event, _code, _reason, _url, isMainFrame) => {
    if (isMainFrame) arrived();
  });
}

/** Waits while a page has sent for another document; false if none comes in time. */
export async function awaitDocument(page: WebContents, limitMs: number, control?: Control): Promise<boolean> {
  if (page.isDestroyed()) return true;
  followNavigation(page);
  const deadline = Date.now() + limitMs;
  let answeredAt: number | undefined;
  while (!page.isDestroyed()) {
    const isWaiting = page.isWaitingForResponse();
    // Between the answer and the new document, the old one is still there. A download leaves it for good.
    answeredAt = isWaiting ? undefined : (answeredAt ?? Date.now());
    if (answeredAt !== undefined && (!leaving.get(page) || Date.now() - answeredAt > waitMs.afterResponse)) break;
    if (Date.now() >= deadline) return false;
    await (control ? control.withRunAbort(sleep(waitMs.lookForDocument)) : sleep(waitMs.lookForDocument));
  }
  return true;
}

const untilParsed = `new Promise(done => document.readyState === 'loading' ? document.addEventListener('DOMContentLoaded', done) : done())`;

/**
 * For the beginning of a step: waits for the document or the data that an earlier step has asked for, and until the document's elements are
 * there. False if no document comes in time.
 */
export async function awaitPage(page: WebContents, control: Control & { requests: RunRequests }): Promise<boolean> {
  if (!(await awaitDocument(page, waitMs.target, control))) return false;
  await control.requests.settled(page);
  // A document that is never complete can still be worked on.
  if (!page.isDestroyed() && page.isLoadingMainFrame())
    await control.withRunAbort(withTimeout(callInFrame(page, `${untilParsed}.then(() => 0)`), waitMs.dialog).catch(() => {}));
  return true;
}

const isReplaced = (error: unknown) =>
  error instanceof DocumentGoneError ? error.reason === 'replaced' || error.reason === 'failed' : /frame was disposed/.test(String(error));

/** For an operation that gives something to the page: why a site may not get it, or nothing if it may. */
export type RefuseSite = (origin: string) => string | undefined;

/**
 * Runs a query or an action in a page, once the document that an earlier action has asked for is there. A query whose document is replaced
 * meanwhile is put to the next one. Rejects only if the run is stopped.
 */
export async function runOp<Kind extends PageOperationKind>(
  page: WebContents,
  operation: PageOperation<Kind>,
  control?: Control,
  refuseSite?: RefuseSite,
): Promise<PageAnswer<Kind>> {
  const acts = operationActs[operation.kind];
  const deadline = Date.now() + waitMs.operation;
  for (;;) {
    if (!(await awaitDocument(page, deadline - Date.now(), control))) return { status: 'no-page', error: notArrived };
    try {
      return await callOnce(page, operation, control, refuseSite);
    } catch (error) {
      if (error instanceof StoppedError) throw error;
      if (error instanceof TimeoutError || (acts && isReplaced(error))) return { status: 'timeout', error: acts ? unanswered : '' };
      if (!isReplaced(error) || Date.now() >= deadline) return { status: 'error', error: (error as Error).message };
      await sleep(waitMs.lookForDocument);
    }
  }
}

/**
 * The time that the user takes to answer the page's own dialog doesn't count, nor that of a synchronous request: the page stands still until its site
 * answers.
 */
async function inTime<Answer>(page: WebContents, answer: Promise<Answer>, control?: Control): Promise<Answer> {
  for (;;) {
    try {
      return await withTimeout(answer, waitMs.operation);
    } catch (error) {
      const closed = error instanceof TimeoutError ? (dialogClosed(page) ?? control?.isSending?.(page)) : undefined;
      if (!closed) throw error;
      await closed;
    }
  }
}

async function callOnce<Kind extends PageOperationKind>(
  page: WebContents,
  operation: PageOperation<Kind>,
  control?: Control,
  refuseSite?: RefuseSite,
): Promise<PageAnswer<Kind>> {
  if (page.isDestroyed()) throw new DocumentGoneError('closed');
  const { locator } = operation as { locator?: { inFrame?: boolean; frameUrl?: string } | null };
  // Call the frame directly: a call to the page waits for the load to finish, so a click could happen long after its step has failed.
  const frameUrl = locator?.inFrame ? locator.frameUrl : undefined;
  const selector = blankFrameSelector(frameUrl);
  const frame = selector ? await frameByElement(page, selector) : frameFor(page, frameUrl);
  const { origin } = frame ?? page.mainFrame;
  // The page could see the secret in the call, and change what its site is compared with there.
  const refusal = refuseSite?.(origin);
  if (refusal) return { status: 'foreign-site', error: refusal };
  if (operationActs[operation.kind]) reportAct(page);
  const ask = (code: string) => callInFrame<PageAnswer<Kind> | undefined>(page, code, { frame, userGesture: true });
  const { again, first } = keptPageCall('pageOperation', operation);
  const answer = refuseSite
    ? ask(pageCall('pageOperation', { ...operation, onlyAt: origin }))
    : ask(again).then(result => result ?? ask(first));
  const work = inTime(page, answer, control);
  return (await (control ? control.withRunAbort(work) : work)) ?? { status: 'error', error: '页面没有返回结果' };
}
