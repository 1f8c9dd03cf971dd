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
  /** What the user knows the action by, if it may submit something. */
  about?: string;
}
const noCause = (): Cause => ({ begunAt: 0, limitMs: 0, activeAt: 0, refused: new Map() });

interface Request {
  /** Without its query, which often holds the time. */
  address: string;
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
  response?: { status: number };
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
function causeOfNext({ lastAction, load, isLoading }: PageRequests): Cause | undefined {
  const now = Date.now();
  const isAwaited = ({ begunAt, limitMs }: Cause) => now - begunAt < limitMs;
  const isActive = ({ activeAt }: Cause) => now - activeAt <= waitMs.suggestions;
  if (isAwaited(lastAction) && isActive(lastAction)) return lastAction;
  return isAwaited(load) && (isActive(load) || isLoading()) ? load : undefined;
}

/** What is known of a page before its requests are followed. */
const noRequests = (page: WebContents): Omit<PageRequests, 'report' | 'end'> => ({
  open: new Map(),
  polled: new Set(),
  lastAction: noCause(),
  load: page.isLoadingMainFrame() ? beginning(waitMs.target) : noCause(),
  isOwn: address => !page.isDestroyed() && siteOf(address) === siteOf(page.getURL()),
  isLoading: () => !page.isDestroyed() && page.isLoadingMainFrame(),
});

/** Makes the debugger report the requests of a page, or of a frame's session. */
const reportRequests = (port: Debugger, session?: string) =>
  Promise.all([
    port.sendCommand('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }, session),
    port.sendCommand('Target.setAutoAttach', attachFrames, session),
  ]);

function noteAnswer(page: PageRequests, id: string, status = 200) {
  const { address = '', cause } = page.open.get(id) ?? {};
  if (!cause || !page.isOwn(address.split(' ')[1])) return;
  const { refused } = cause;
  if (isRefusal(address, status)) refused.set(address, status || (refused.get(address) ?? 0));
  else refused.delete(address); // sent again, for example after the page has renewed its session
}

/** The submission of an action that the site has refused. */
function refusalOf({ about = '', refused }: Cause) {
  const status = [...refused].find(([address]) => !onlyReads(address))?.[1];
  return status === undefined ? [] : { about, status };
}

/**
 * Addresses that didn't answer in time, with the time of an answer that came after all. Where a page waits for news, it requests the address
 * again as soon as it has an answer. Slow data is awaited again.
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
  const submitting: Cause[] = [];
  let about: string | undefined;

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
        for (const [id, request] of requests.open) if (request.session === params.sessionId) end(requests, id, false);
      } else if (method === 'Network.requestWillBeSent') begin(requests, params, params.frameId === mainFrame, session);
      else if (method === 'Network.responseReceived') noteAnswer(requests, params.requestId, params.response?.status);
      else if (method === 'Network.loadingFinished') end(requests, params.requestId, true);
      else if (method === 'Network.loadingFailed') {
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
    if (type === 'Document' && isInMainFrame) {
      page.open.clear(); // the steps wait for the new document itself
      page.lastAction = noCause();
      page.load = beginning(waitMs.target);
    }
    const address = `${request.method} ${request.url.split('?')[0]}`;
    unanswered.requested(address);
    const isIgnored = page.polled.has(address) || unanswered.has(address);
    const cause = isIgnored ? undefined : causeOfNext(page);
    page.open.set(requestId, { address, cause, session: type === 'Document' ? undefined : session });
  }
  function end(page: PageRequests, id: string, isAnswered: boolean) {
    const request = page.open.get(id);
    if (!request) return;
    page.open.delete(id);
    const { address, cause } = request;
    if (cause) see(cause);
    else if (isAnswered && unanswered.has(address)) unanswered.answered(address);
    else if (isAnswered && request.isOlder) page.polled.add(address);
  }
  function isAwaited(page: WebContents, which: 'lastAction' | 'load'): boolean {
    const requests = pages.get(page);
    if (!requests || page.isDestroyed()) return false;
    const cause = requests[which];
    const awaited = [...requests.open.values()].filter(request => request.cause === cause);
    if (awaited.length === 0) return false;
    if (Date.now() - cause.begunAt < cause.limitMs) return true;
    for (const request of awaited) {
      unanswered.add(request.address);
      request.cause = undefined;
    }
    return false;
  }
  /** Whether the page still waits for data that the last action has requested. */
  const isPending = (page: WebContents) => isAwaited(page, 'lastAction');
  /** Whether the page still waits for data that belongs to it from the start, or that the last action has requested. */
  const isIncomplete = (page: WebContents) => isAwaited(page, 'load') || isPending(page);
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
    /** Whether data that the last action has requested didn't come. */
    hasFailed: (page: WebContents) => (pages.get(page)?.lastAction.refused.size ?? 0) > 0,
    /** The actions since the last call by which something was submitted that the site has refused. */
    async takeRefused() {
      if (submitting.length === 0) return [];
      // The answers that have arrived are reported before those to new commands.
      const reports = Promise.all([...pages.values()].map(({ report }) => report()));
      await withRunAbort(withTimeout<unknown>(reports, waitMs.question).catch(() => {})); // a page shows a dialog
      return submitting.splice(0).flatMap(refusalOf);
    },
    /** Call before a page loads a document, or as soon as a new page is known. */
    async followLoad(page: WebContents): Promise<void> {
      await withRunAbort(withTimeout(follow(page), waitMs.question).catch(() => {})); // the page has gone, or shows a dialog
    },
    /** Runs what may submit something; `name` is what the user knows it by. */
    async submission<Result>(name: string, submit: () => Promise<Result>): Promise<Result> {
      about = name;
      try {
        return await submit();
      } finally {
        about = undefined;
      }
    },
    /**
     * Runs an action. What the page requests until it ends, and shortly afterwards, belongs to it. Settles when requests and navigations that
     * the action has caused have begun.
     */
    async during<Result>(page: WebContents, act: () => Promise<Result>, limitMs: number = waitMs.target): Promise<Result> {
      const requests = await withTimeout(follow(page), waitMs.question).catch(() => undefined);
      const action = { ...beginning(limitMs), activeAt: Number.POSITIVE_INFINITY, about };
      if (about !== undefined) submitting.push(action);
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
      }
    },
    /** Call when pages have stood still for this time, because the user was asked something. */
    addTime(ms: number) {
      for (const { lastAction, load } of pages.values()) for (const cause of [lastAction, load]) cause.begunAt += ms;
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
