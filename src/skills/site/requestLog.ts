import type { WebContents } from 'electron';
import { waitMs } from '../waitTimes';

// What a page has requested, and why: because of an action, because it has loaded, or by itself.

/** Requests whose answers a page's scripts show, and documents in frames. */
const dataTypes = new Set(['XHR', 'Fetch', 'Script', 'Document']);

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
  /** Where an action was done, see `place`. */
  place?: string;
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
  /** Whether it has loaded data once the site had answered. */
  hasLoaded?: boolean;
  limitMs: number;
  /** The frames in which it may have been done: what these send to their own sites counts like what the page sends to its own. */
  frames: string[];
  /** Whether the document at this address is the answer to a form that has sent its fields in the address. */
  isAnswer?(url: string): boolean;
}

interface Request {
  /** Without its query, which often holds the time. */
  address: string;
  sent?: SentRequest;
  isDocument?: boolean;
  /** Absent if nothing waits for it. */
  cause?: Cause;
  /** Ends it some time after the last that came of its answer. */
  unread?: NodeJS.Timeout;
  /** Whether it was under way when the last action began. */
  isOlder?: boolean;
  /** Set if the document of another site's frame waits for it. Its end isn't reported if that document goes first. */
  session?: string;
}

/** The requests of one page. */
export interface RequestLog {
  open: Map<string, Request>;
  lastAction: Cause;
  load: Cause;
  /** What the page requests of itself some time after the last action. It holds up no step, but an empty page isn't complete without it. */
  afterwards: Cause;
  /** Whether an address belongs to the page's site. */
  isOwn(address: string): boolean;
  /** Names what the page shows: its address without a query, which a command can change, and without the `#` of a command that is a link. */
  place(): string;
  isLoading(): boolean;
  /** Addresses that the page requests again and again, whatever is done on it. */
  polled: Set<string>;
  unanswered: UnansweredAddresses;
}

export const createRequestLog = (page: WebContents, unanswered: UnansweredAddresses): RequestLog => ({
  open: new Map(),
  polled: new Set(),
  lastAction: noCause(),
  afterwards: noCause(),
  load: page.isLoadingMainFrame() ? beginning(waitMs.target) : noCause(),
  isOwn: address => !page.isDestroyed() && siteOf(address) === siteOf(page.getURL()),
  place: () => (page.isDestroyed() ? '' : page.getURL().replace(/\?[^#]*|#$/g, '')),
  isLoading: () => !page.isDestroyed() && page.isLoadingMainFrame(),
  unanswered,
});

/**
 * Addresses that didn't answer in time, so that nothing waits for them any more, with the time of an answer that came after all. A page that waits
 * for news requests the address again as soon as it has an answer. One that is requested later held slow data, and is awaited again.
 */
export function createUnansweredAddresses() {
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
type UnansweredAddresses = ReturnType<typeof createUnansweredAddresses>;

export const onlyReads = (address: string) => /^(GET|HEAD|OPTIONS) /.test(address);
/** Whether a site refuses data, or didn't answer (0). A page that turns too far may get another error, such as 400 or 404. */
const isRefusal = (address: string, status: number) =>
  status === 0 || status >= 500 || (onlyReads(address) ? [401, 403, 408, 429].includes(status) : status >= 400 && status !== 404);
/** Requests to other sites, such as those that count visitors, fail without harm. */
const siteOf = (address: string) =>
  URL.canParse(address) ? /[^.]*\.?((com|net|org|gov|edu|ac|co)\.)?[^.]+$/.exec(new URL(address).hostname)?.[0] : undefined;

/** Whether a request of an action goes to the site of the page, or of the frame in which the action was done. */
export const isToOwnSite = (page: Pick<RequestLog, 'isOwn'>, { frames }: Submission, address: string) =>
  page.isOwn(address) || frames.some(frame => siteOf(frame) === siteOf(address));

export const beginning = (limitMs: number): Cause => ({ ...noCause(), begunAt: Date.now(), limitMs, activeAt: Date.now() });

/** What the page requests from now on may belong to this action. */
export function beginAction(page: RequestLog, action: Cause) {
  for (const request of page.open.values()) request.isOlder = true;
  page.polled.clear();
  page.lastAction = action;
}

export function see(cause: Cause) {
  cause.activeAt = Math.max(cause.activeAt, Date.now());
}

/** Whether a cause's requests are still awaited. An action that has opened another view has made no file, which could take longer. */
function isInTime(page: RequestLog, { begunAt, limitMs, place = page.place() }: Cause): boolean {
  return Date.now() - begunAt < (place === page.place() ? limitMs : Math.min(limitMs, waitMs.target));
}

/** What a request that begins now belongs to. */
function causeOfNext(page: RequestLog): Cause | undefined {
  const { lastAction, load, afterwards } = page;
  const isActive = ({ activeAt }: Cause, withinMs: number) => Date.now() - activeAt <= withinMs;
  if (isInTime(page, lastAction) && isActive(lastAction, waitMs.suggestions)) return lastAction;
  if (isInTime(page, load) && (isActive(load, waitMs.lateData) || page.isLoading())) return load;
  return isInTime(page, afterwards) && isActive(afterwards, waitMs.lateData) ? afterwards : undefined;
}

interface NewRequest {
  method: string;
  url: string;
  type: string;
  isInMainFrame: boolean;
  session?: string;
}

export function beginRequest(page: RequestLog, id: string, { method, url, type, isInMainFrame, session }: NewRequest) {
  if (!dataTypes.has(type)) return;
  const address = `${method} ${url.split('?')[0]}`;
  page.unanswered.requested(address);
  const isIgnored = page.polled.has(address) || page.unanswered.has(address);
  const cause = isIgnored ? undefined : causeOfNext(page);
  const redirected = page.open.get(id)?.sent;
  const isDocument = type === 'Document';
  const isForm = isDocument && onlyReads(address) && cause?.submission?.isAnswer?.(url) === true;
  const sent = redirected ?? sentBy(page, cause, { address, isDocument: isDocument && isInMainFrame }, isForm);
  if (!isDocument || !isInMainFrame) {
    page.open.set(id, { address, cause, sent, isDocument, session: isDocument ? undefined : session });
    return;
  }
  // The steps wait for the new document itself. What was sent before it can still get its answer.
  for (const [id, open] of page.open) if (open.sent?.state !== 'open') page.open.delete(id);
  page.lastAction = noCause();
  page.load = beginning(waitMs.target);
  if (redirected) endSending({ address, sent: redirected }, 'answered');
  page.open.set(id, { address, cause: isIgnored ? undefined : page.load, sent, isDocument });
}

/** Notes that an action has requested something, and returns the request if it submits something. */
function sentBy(page: RequestLog, cause: Cause | undefined, request: Pick<SentRequest, 'address' | 'isDocument'>, isForm: boolean) {
  if (!cause?.submission) return undefined;
  cause.submission.hasRequested = true;
  if (!isToOwnSite(page, cause.submission, request.address.split(' ')[1])) return undefined;
  if (onlyReads(request.address) && !isForm) {
    cause.submission.hasLoaded ||= cause.submission.sent.some(({ status }) => status !== undefined);
    return undefined;
  }
  const sent: SentRequest = { ...request, begunAt: Date.now(), state: 'open' };
  cause.submission.sent.push(sent);
  return sent;
}

/** Notes that more of an answer has come. The runtime doesn't report the end of one that its page doesn't read, as after a look at its status. */
export function noteData(page: RequestLog, id: string) {
  const request = page.open.get(id);
  if (!request || request.isDocument) return;
  clearTimeout(request.unread);
  request.unread = setTimeout(() => {
    endSending(request, 'answered');
    endRequest(page, id, true);
  }, waitMs.unreadAnswer).unref();
}

/** Notes that a site has answered with this status; 0 if there was no answer. */
export function noteAnswer(page: RequestLog, id: string, status = 200) {
  const request = page.open.get(id);
  if (!request) return;
  if (status > 0) noteData(page, id);
  const { address, cause, sent, isDocument } = request;
  if (sent && status > 0) sent.status = status;
  else if (sent?.state === 'open') sent.status = undefined; // what breaks off is no answer
  if (isDocument && status > 0) {
    endSending(request, 'answered'); // the page itself shows the rest
    if (cause === page.load) for (const open of page.open.values()) endSending(open, 'left');
  }
  if (!cause || !page.isOwn(address.split(' ')[1])) return;
  const { refused } = cause;
  if (isRefusal(address, status)) refused.set(address, status || (refused.get(address) ?? 0));
  else refused.delete(address); // sent again, for example after the page has renewed its session
}

export function endRequest(page: RequestLog, id: string, isAnswered: boolean) {
  const request = page.open.get(id);
  if (!request) return;
  page.open.delete(id);
  clearTimeout(request.unread);
  const { address, cause, sent } = request;
  // A page may end a request itself when it takes too long, or because it goes on to another document.
  const isLeft = [...page.open.values()].some(({ isDocument, cause }) => isDocument && cause === page.load);
  if (!isAnswered) endSending(request, sent?.status !== undefined ? 'answered' : isLeft ? 'left' : 'unanswered');
  if (cause) see(cause);
  else if (isAnswered && page.unanswered.has(address)) page.unanswered.answered(address);
  else if (isAnswered && request.isOlder) page.polled.add(address);
}

/** Whether a request is still awaited. A submission is, as long as a transfer; what it causes has its time afterwards. */
export function isSending(sent: SentRequest | undefined): boolean {
  if (sent?.state === 'open' && Date.now() - sent.begunAt >= waitMs.transfer) sent.state = 'unanswered';
  return sent?.state === 'open';
}

function endSending({ sent, cause }: Request, state: SentRequest['state']) {
  if (sent?.state !== 'open') return;
  sent.state = state;
  if (cause) cause.begunAt += Date.now() - sent.begunAt;
}

/** What waits for the requests of a frame, or of the whole page, has gone. */
export function leaveRequests(page: RequestLog, session?: string) {
  for (const [id, request] of page.open) {
    if (session !== undefined && request.session !== session) continue;
    endSending(request, 'left');
    endRequest(page, id, false);
  }
}

/** Reads what a site has answered to a submission. */
export function readBody(page: RequestLog, id: string, read: () => Promise<{ body?: string; base64Encoded?: boolean }>) {
  const request = page.open.get(id);
  const { sent } = request ?? {};
  if (!request || sent?.state !== 'open') return;
  read()
    .then(({ body, base64Encoded }) => {
      if (!base64Encoded) sent.body = body;
    })
    .catch(() => {}) // an answer without data, or too long to tell a result
    .finally(() => endSending(request, 'answered'));
}

/** Whether there are open requests that something waits for. */
export function isAwaited(page: RequestLog, which: 'lastAction' | 'load' | 'afterwards'): boolean {
  const cause = page[which];
  if (which === 'lastAction' && [...page.open.values()].some(({ sent }) => isSending(sent))) return true;
  const awaited = [...page.open.values()].filter(request => request.cause === cause);
  if (awaited.length === 0) return false;
  if (isInTime(page, cause)) return true;
  for (const request of awaited) {
    if (!request.sent) page.unanswered.add(request.address);
    request.cause = undefined;
  }
  return false;
}
