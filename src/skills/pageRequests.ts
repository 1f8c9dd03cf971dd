import { setTimeout as sleep } from 'node:timers/promises';
import type { Debugger, WebContents } from 'electron';
import { callInFrame } from '../callInPage';
import { withTimeout } from '../withTimeout';
import type { RunControl } from './runControl';
import { attachFrames } from './steps/debuggerSearch';
import { waitMs } from './waitTimes';

/** Requests whose answers a page's scripts show, and documents in frames. */
const dataTypes = new Set(['XHR', 'Fetch', 'Script', 'Document']);

/** A page begins to load another document, or data, shortly after the action that causes it. */
const effectsBegun = 'new Promise(done => setTimeout(() => setTimeout(done)))';
const effects = { expression: effectsBegun, awaitPromise: true };

/** What makes a page request data, directly or through the answer to another request: an action, or the load of its document. */
interface Cause {
  begunAt: number;
  /** How long after its beginning its requests are awaited. */
  limitMs: number;
  /** When it or the answer to one of its requests was last seen; what the page requests soon after belongs to it. */
  activeAt: number;
  /** Its requests that the page's own site has refused, with the status, or 0 if there was no answer. */
  refused: Map<string, number>;
  /** Set for an action that may submit something. */
  submission?: Submission;
}
const noCause = (): Cause => ({ begunAt: 0, limitMs: 0, activeAt: 0, refused: new Map() });

/** A request by which an action has sent something to the page's own site. */
interface SentRequest {
  address: string;
  isDocument: boolean;
  begunAt: number;
  /** `left`: the page hasn't waited for the answer. */
  state: 'open' | 'answered' | 'unanswered' | 'left';
  /** The site's HTTP status. */
  status?: number;
  /** The data that the page got. */
  body?: string;
}

/** What an action has caused that may have submitted something. It can still grow after the action. */
export interface Submission {
  sent: SentRequest[];
  /** Whether the page has requested anything at all. */
  hasRequested: boolean;
  limitMs: number;
}

interface Request {
  /** Without its query, which often holds the time. */
  address: string;
  sent?: SentRequest;
  isDocument?: boolean;
  /** Absent if nothing waits for it. */
  cause?: Cause;
  /** Whether it was under way when the last action began. */
  isOlder?: boolean;
  /** Set if the document of another site's frame waits for it. Its end isn't reported if that document goes first. */
  session?: string;
}

/** What is known of one page's requests. */
interface PageRequests {
  open: Map<string, Request>;
  lastAction: Cause;
  load: Cause;
  /** What the page requests of itself some time after the last action. It holds up no step, but an empty page isn't complete without it. */
  afterwards: Cause;
  /** Whether an address belongs to the page's site. */
  isOwn(address: string): boolean;
  isLoading(): boolean;
  /** Addresses that the page requests again and again, whatever is done on it. */
  polled: Set<string>;
  /** Resolves when every request that the last action has caused is known. */
  report(): Promise<unknown>;
  end(): void;
}

interface NetworkEvent {
  requestId: string;
  type?: string;
  frameId?: string;
  request?: { method: string; url: string };
  response?: { status: number; mimeType?: string };
  canceled?: boolean;
}

const onlyReads = (address: string) => /^(GET|HEAD|OPTIONS) /.test(address);
/** Whether a site refuses data, or didn't answer (0). A page that turns too far may get another error, such as 400 or 404. */
const isRefusal = (address: string, status: number) =>
  status === 0 || status >= 500 || (onlyReads(address) ? [401, 403, 408, 429].includes(status) : status >= 400 && status !== 404);
/** Requests to other sites, such as those that count visitors, fail without harm. */
const siteOf = (address: string) =>
  URL.canParse(address) ? /[^.]*\.?((com|net|org|gov|edu|ac|co)\.)?[^.]+$/.exec(new URL(address).hostname)?.[0] : undefined;

const beginning = (limitMs: number): Cause => ({ ...noCause(), begunAt: Date.now(), limitMs, activeAt: Date.now() });

function see(cause: Cause) {
  cause.activeAt = Math.max(cause.activeAt, Date.now());
}

/** What a request that begins now belongs to. */
function causeOfNext({ lastAction, load, afterwards, isLoading }: PageRequests): Cause | undefined {
  const now = Date.now();
  const isAwaited = ({ begunAt, limitMs }: Cause) => now - begunAt < limitMs;
  const isActive = ({ activeAt }: Cause, withinMs: number) => now - activeAt <= withinMs;
  if (isAwaited(lastAction) && isActive(lastAction, waitMs.suggestions)) return lastAction;
  if (isAwaited(load) && (isActive(load, waitMs.lateData) || isLoading())) return load;
  return isAwaited(afterwards) && isActive(afterwards, waitMs.lateData) ? afterwards : undefined;
}

/** What is known of a page before its requests are followed. */
const noRequests = (page: WebContents): Omit<PageRequests, 'report' | 'end'> => ({
  open: new Map(),
  polled: new Set(),
  lastAction: noCause(),
  afterwards: noCause(),
  load: page.isLoadingMainFrame() ? beginning(waitMs.target) : noCause(),
  isOwn: address => !page.isDestroyed() && siteOf(address) === siteOf(page.getURL()),
  isLoading: () => !page.isDestroyed() && page.isLoadingMainFrame(),
});

/** Enough to read what a site has answered to a submission. */
const answerBuffers = { maxTotalBufferSize: 4_000_000, maxResourceBufferSize: 500_000 };

/** Makes the debugger report the requests of a page, or of a frame's session. */
const reportRequests = (port: Debugger, session?: string) =>
  Promise.all([
    port.sendCommand('Network.enable', answerBuffers, session),
    port.sendCommand('Target.setAutoAttach', attachFrames, session),
  ]);

function noteAnswer(page: PageRequests, id: string, status = 200) {
  const request = page.open.get(id);
  if (!request) return;
  const { address, cause, sent, isDocument } = request;
  if (sent && status > 0) sent.status = status;
  if (isDocument && status > 0) {
    endSending(request, 'answered'); // the page itself shows the rest
    if (cause === page.load) for (const open of page.open.values()) endSending(open, 'left');
  }
  if (!cause || !page.isOwn(address.split(' ')[1])) return;
  const { refused } = cause;
  if (isRefusal(address, status)) refused.set(address, status || (refused.get(address) ?? 0));
  else refused.delete(address); // sent again, for example after the page has renewed its session
}

/** Whether a request is still awaited. A submission is, as long as a transfer; what it causes has its time afterwards. */
function isSending(sent: SentRequest | undefined): boolean {
  if (sent?.state === 'open' && Date.now() - sent.begunAt >= waitMs.transfer) sent.state = 'unanswered';
  return sent?.state === 'open';
}

function endSending({ sent, cause }: Request, state: SentRequest['state']) {
  if (sent?.state !== 'open') return;
  sent.state = state;
  if (cause) cause.begunAt += Date.now() - sent.begunAt;
}

/** Reads what a site has answered to a submission. */
function readAnswer(request: Request | undefined, read: () => Promise<{ body?: string; base64Encoded?: boolean }>) {
  const { sent } = request ?? {};
  if (!request || sent?.state !== 'open') return;
  read()
    .then(({ body, base64Encoded }) => {
      if (!base64Encoded) sent.body = body;
    })
    .catch(() => {}) // an answer without data, or too long to tell a result
    .finally(() => endSending(request, 'answered'));
}

/**
 * Addresses that didn't answer in time, so that nothing waits for them any more, with the time of an answer that came after all. A page that waits
 * for news requests the address again as soon as it has an answer. One that is requested later held slow data, and is awaited again.
 */
function createUnanswered() {
  const never = Number.POSITIVE_INFINITY;
  const addresses = new Map<string, number>();
  return {
    add: (address: string) => addresses.set(address, never),
    has: (address: string) => addresses.has(address),
    answered: (address: string) => addresses.set(address, Date.now()),
    requested(address: string) {
      if (Date.now() - (addresses.get(address) ?? never) > waitMs.suggestions) addresses.delete(address);
      else if (addresses.has(address)) addresses.set(address, never);
    },
  };
}

/**
 * Follows the data that pages request after an action. Until it arrives, they often show what they showed before, without any sign of it. The
 * debugger reports requests in their order with the answers to its commands; the session's request events can arrive much later.
 */
export function createPageRequests({ withRunAbort }: Pick<RunControl, 'withRunAbort'>) {
  const pages = new Map<WebContents, PageRequests>();
  const unanswered = createUnanswered();
  let submission: Submission | undefined;

  async function follow(page: WebContents): Promise<PageRequests> {
    const known = pages.get(page);
    if (known) return known;
    const port = page.debugger;
    const attaches = !port.isAttached();
    if (attaches) port.attach('1.3');
    /** Frames of other sites have sessions of their own. */
    const sessions = new Set<string | undefined>([undefined]);
    const watch = (session?: string) => {
      sessions.add(session);
      return reportRequests(port, session);
    };
    const requests: PageRequests = {
      ...noRequests(page),
      report: async () => Promise.allSettled([...sessions].map(session => port.sendCommand('Runtime.evaluate', effects, session))),
      end() {
        pages.delete(page);
        for (const request of requests.open.values()) endSending(request, 'left');
        port.off('message', onMessage);
        port.off('detach', requests.end);
        page.off('did-stop-loading', onLoaded);
        if (attaches && !page.isDestroyed() && port.isAttached()) port.detach();
      },
    };
    let mainFrame = '';
    const onMessage = (_event: unknown, method: string, params: NetworkEvent & { sessionId?: string }, session?: string) => {
      if (method === 'Target.attachedToTarget')
        watch(params.sessionId).catch(() => {}); // the frame has already gone
      else if (method === 'Target.detachedFromTarget') {
        sessions.delete(params.sessionId);
        for (const [id, request] of requests.open) {
          if (request.session !== params.sessionId) continue;
          endSending(request, 'left');
          end(requests, id, false);
        }
      } else if (method === 'Network.requestWillBeSent') begin(requests, params, params.frameId === mainFrame, session);
      else if (method === 'Network.responseReceived') noteAnswer(requests, params.requestId, params.response?.status);
      else if (method === 'Network.loadingFinished') {
        readAnswer(requests.open.get(params.requestId), () =>
          port.sendCommand('Network.getResponseBody', { requestId: params.requestId }, session),
        );
        end(requests, params.requestId, true);
      } else if (method === 'Network.loadingFailed') {
        if (!params.canceled) noteAnswer(requests, params.requestId, 0);
        end(requests, params.requestId, false);
      }
    };
    const onLoaded = () => see(requests.load);
    port.on('message', onMessage);
    port.on('detach', requests.end);
    page.on('did-stop-loading', onLoaded);
    pages.set(page, requests);
    const [{ targetInfo }] = await Promise.all([port.sendCommand('Target.getTargetInfo'), watch()]);
    mainFrame = targetInfo.targetId;
    return requests;
  }

  function begin(page: PageRequests, { requestId, type = '', request }: NetworkEvent, isInMainFrame: boolean, session?: string) {
    if (!request || !dataTypes.has(type)) return;
    const address = `${request.method} ${request.url.split('?')[0]}`;
    unanswered.requested(address);
    const isIgnored = page.polled.has(address) || unanswered.has(address);
    const cause = isIgnored ? undefined : causeOfNext(page);
    const redirected = page.open.get(requestId)?.sent;
    const isDocument = type === 'Document';
    const sent = redirected ?? sentBy(page, cause, { address, isDocument: isDocument && isInMainFrame });
    if (!isDocument || !isInMainFrame) {
      page.open.set(requestId, { address, cause, sent, isDocument, session: isDocument ? undefined : session });
      return;
    }
    // The steps wait for the new document itself. What was sent before it can still get its answer.
    for (const [id, open] of page.open) if (open.sent?.state !== 'open') page.open.delete(id);
    page.lastAction = noCause();
    page.load = beginning(waitMs.target);
    if (redirected) endSending({ address, sent: redirected }, 'answered');
    page.open.set(requestId, { address, cause: isIgnored ? undefined : page.load, sent, isDocument });
  }
  /** Notes that an action has requested something, and returns the request if it submits something. */
  function sentBy(page: PageRequests, cause: Cause | undefined, request: Pick<SentRequest, 'address' | 'isDocument'>) {
    if (!cause?.submission) return undefined;
    cause.submission.hasRequested = true;
    if (onlyReads(request.address) || !page.isOwn(request.address.split(' ')[1])) return undefined;
    const sent: SentRequest = { ...request, begunAt: Date.now(), state: 'open' };
    cause.submission.sent.push(sent);
    return sent;
  }
  function end(page: PageRequests, id: string, isAnswered: boolean) {
    const request = page.open.get(id);
    if (!request) return;
    page.open.delete(id);
    const { address, cause, sent } = request;
    // A page may end a request itself when it takes too long, or because it goes on to another document.
    const isLeft = [...page.open.values()].some(({ isDocument, cause }) => isDocument && cause === page.load);
    if (!isAnswered) endSending(request, sent?.status !== undefined ? 'answered' : isLeft ? 'left' : 'unanswered');
    if (cause) see(cause);
    else if (isAnswered && unanswered.has(address)) unanswered.answered(address);
    else if (isAnswered && request.isOlder) page.polled.add(address);
  }
  function isAwaited(page: WebContents, which: 'lastAction' | 'load' | 'afterwards'): boolean {
    const requests = pages.get(page);
    if (!requests || page.isDestroyed()) return false;
    const cause = requests[which];
    if (which === 'lastAction' && [...requests.open.values()].some(({ sent }) => isSending(sent))) return true;
    const awaited = [...requests.open.values()].filter(request => request.cause === cause);
    if (awaited.length === 0) return false;
    if (Date.now() - cause.begunAt < cause.limitMs) return true;
    for (const request of awaited) {
      if (!request.sent) unanswered.add(request.address);
      request.cause = undefined;
    }
    return false;
  }
  /** Whether the page still waits for data that the last action has requested. */
  const isPending = (page: WebContents) => isAwaited(page, 'lastAction');
  /** Whether the page still waits for data that belongs to it from the start, or that the last action has requested. */
  const isIncomplete = (page: WebContents) => isAwaited(page, 'load') || isAwaited(page, 'afterwards') || isPending(page);
  async function shown(page: WebContents, isOnItsWay: (page: WebContents) => boolean): Promise<void> {
    while (isOnItsWay(page)) {
      await withRunAbort(sleep(waitMs.lookForDocument));
      // The answer may cause another request.
      if (!isOnItsWay(page)) await withRunAbort(letPageShowAnswer(page));
    }
  }

  return {
    isPending,
    isIncomplete,
    /** Whether the page has sent for another document since the last action, be it at the same address. */
    hasLeft: (page: WebContents) => pages.get(page)?.lastAction.begunAt === 0,
    /** How long ago the page has loaded, or shown what came of the last action. */
    quietMs(page: WebContents): number {
      const causes = pages.get(page);
      return Date.now() - Math.max(0, ...(causes ? [causes.load, causes.afterwards].map(({ activeAt }) => activeAt) : []));
    },
    /** Whether data that the last action has requested didn't come. */
    hasFailed: (page: WebContents) => (pages.get(page)?.lastAction.refused.size ?? 0) > 0,
    /** Call before a page loads a document, or as soon as a new page is known. */
    async followLoad(page: WebContents): Promise<void> {
      await withRunAbort(withTimeout(follow(page), waitMs.question).catch(() => {})); // the page has gone, or shows a dialog
    },
    /** Runs what may submit something, and tells what it has sent. What the page then requests is awaited for `limitMs`. */
    async submitting<Result>(
      submit: () => Promise<Result>,
      limitMs: number = waitMs.target,
    ): Promise<{ result: Result; submission: Submission }> {
      const own: Submission = { sent: [], hasRequested: false, limitMs };
      submission = own;
      try {
        return { result: await submit(), submission: own };
      } finally {
        submission = undefined;
      }
    },
    /** Waits until the site has answered all that was sent, as long as a transfer may take, and the page shows it. */
    async answered(page: WebContents, { sent }: Submission): Promise<void> {
      while (sent.some(isSending)) await withRunAbort(sleep(waitMs.lookForDocument));
      if (sent.length > 0) await withRunAbort(letPageShowAnswer(page));
    },
    /**
     * Runs an action. What the page requests until it ends, and shortly afterwards, belongs to it. Settles when requests and navigations that
     * the action has caused have begun.
     */
    async during<Result>(page: WebContents, act: () => Promise<Result>, limitMs = submission?.limitMs ?? waitMs.target): Promise<Result> {
      const requests = await withTimeout(follow(page), waitMs.question).catch(() => undefined);
      const action = { ...beginning(limitMs), activeAt: Number.POSITIVE_INFINITY, submission };
      if (requests) {
        for (const request of requests.open.values()) request.isOlder = true;
        requests.polled.clear();
        requests.lastAction = action;
      }
      try {
        return await act();
      } finally {
        const begun = requests ? requests.report() : callInFrame<void>(page, effectsBegun);
        await withRunAbort(withTimeout<unknown>(begun, waitMs.question)).catch(() => {}); // the page has gone, or shows a dialog
        action.activeAt = Date.now();
        if (requests) requests.afterwards = beginning(waitMs.target);
      }
    },
    /** Call when pages have stood still for this time, because the user was asked something. */
    addTime(ms: number) {
      for (const { lastAction, load, afterwards, open } of pages.values()) {
        for (const cause of [lastAction, load, afterwards]) cause.begunAt += ms;
        for (const { sent } of open.values()) if (sent) sent.begunAt += ms;
      }
    },
    /** Waits until the page shows the data that the last action has requested, but not for what never comes. */
    settled: (page: WebContents) => shown(page, isPending),
    /** Waits also for the data that belongs to the page from the start. */
    complete: (page: WebContents) => shown(page, isIncomplete),
    dispose() {
      for (const { end } of [...pages.values()]) end();
    },
  };
}
export type RunRequests = ReturnType<typeof createPageRequests>;

const letPageShowAnswer = (page: WebContents) =>
  withTimeout(callInFrame(page, `new Promise(done => setTimeout(done, ${waitMs.afterAnswer}))`), waitMs.question).catch(() => {}); // the page has gone, or shows a dialog
