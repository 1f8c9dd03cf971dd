import { setTimeout as sleep } from 'node:timers/promises';
import type { WebContents } from 'electron';
import { callInFrame } from '../../callInPage';
import { withTimeout } from '../../withTimeout';
import type { RunControl } from '../runControl';
import { waitMs } from '../waitTimes';
import { effectsBegun, followRequests, type RequestEvents } from './requestEvents';
import {
  beginAction,
  beginning,
  createRequestLog,
  createUnansweredAddresses,
  isAwaited,
  isSending,
  isToOwnSite,
  type RequestLog,
  type Submission,
} from './requestLog';

/** Follows the data that pages request after an action. Until it arrives, they often show what they showed before, without any sign of it. */
export function createPageRequests({ withRunAbort }: Pick<RunControl, 'withRunAbort'>) {
  const pages = new Map<WebContents, { log: RequestLog; events: RequestEvents }>();
  const unanswered = createUnansweredAddresses();
  let submission: Submission | undefined;

  async function follow(page: WebContents) {
    const known = pages.get(page);
    if (known) return known;
    const log = createRequestLog(page, unanswered);
    const followed = { log, events: followRequests(page, log, () => pages.delete(page)) };
    pages.set(page, followed);
    await followed.events.ready;
    return followed;
  }
  const isOpen = (page: WebContents, ...causes: Parameters<typeof isAwaited>[1][]) => {
    const log = page.isDestroyed() ? undefined : pages.get(page)?.log;
    return log !== undefined && causes.some(cause => isAwaited(log, cause));
  };
  /** Whether the page still waits for data that the last action has requested. */
  const isPending = (page: WebContents) => isOpen(page, 'lastAction');
  /** Whether the page still waits for data that belongs to it from the start, or that the last action has requested. */
  const isIncomplete = (page: WebContents) => isOpen(page, 'load', 'afterwards', 'lastAction');
  async function shown(page: WebContents, isOnItsWay: (page: WebContents) => boolean): Promise<void> {
    while (isOnItsWay(page)) {
      await withRunAbort(sleep(waitMs.lookForDocument));
      // The answer may cause another request.
      if (!isOnItsWay(page)) await withRunAbort(letPageShowAnswer(page));
    }
  }
  /** A page can be known to leave before the request for its next document is reported. */
  async function documentRequested(page: WebContents, isReported: () => boolean) {
    const deadline = Date.now() + waitMs.question;
    while (!page.isDestroyed() && page.isWaitingForResponse() && !isReported() && Date.now() < deadline)
      await withRunAbort(sleep(waitMs.lookForDocument));
  }

  return {
    isPending,
    isIncomplete,
    /** Whether the page has sent for another document since the last action, be it at the same address. */
    hasLeft: (page: WebContents) => pages.get(page)?.log.lastAction.limitMs === 0, // a new document forgets the action
    /** How long ago the page has loaded, or shown what came of the last action. */
    quietMs(page: WebContents): number {
      const { log } = pages.get(page) ?? {};
      return Date.now() - Math.max(0, ...(log ? [log.load, log.afterwards].map(({ activeAt }) => activeAt) : []));
    },
    /** Whether a site still has to answer what was submitted to it. */
    isSubmitting: () => [...pages.values()].some(({ log }) => [...log.open.values()].some(({ sent }) => isSending(sent))),
    /** Whether data that the last action has requested didn't come. */
    hasFailed: (page: WebContents) => (pages.get(page)?.log.lastAction.refused.size ?? 0) > 0,
    /** Call before a page loads a document, or as soon as a new page is known. */
    async followLoad(page: WebContents): Promise<void> {
      await withRunAbort(withTimeout(follow(page), waitMs.question).catch(() => {})); // the page has gone, or shows a dialog
    },
    /** Runs what may submit something, in the page or a frame, and tells what it has sent. What the page then requests is awaited for `limitMs`. */
    async submitting<Result>(
      submit: () => Promise<Result>,
      { limitMs = waitMs.target, frameUrl, isAnswer }: { limitMs?: number; frameUrl?: string } & Pick<Submission, 'isAnswer'> = {},
    ): Promise<{ result: Result; submission: Submission }> {
      const own: Submission = { sent: [], hasRequested: false, limitMs, frames: frameUrl ? [frameUrl] : [], isAnswer };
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
      const { log, events } = (await withTimeout(follow(page), waitMs.question).catch(() => undefined)) ?? {};
      const action = { ...beginning(limitMs), activeAt: Number.POSITIVE_INFINITY, submission, place: log?.place() };
      if (log) beginAction(log, action);
      try {
        return await act();
      } finally {
        const begun = events ? events.report() : callInFrame<void>(page, effectsBegun);
        await withRunAbort(withTimeout<unknown>(begun, waitMs.question)).catch(() => {}); // the page has gone, or shows a dialog
        if (log) await documentRequested(page, () => log.lastAction !== action).catch(() => {}); // the run is stopped
        action.activeAt = Date.now();
        if (log) log.afterwards = beginning(waitMs.target);
      }
    },
    /** Tells what the page and these frames submit from now on, until the next call. */
    watchSubmission(page: WebContents, frames: string[], isAnswer: Submission['isAnswer']): Submission {
      const own: Submission = { sent: [], hasRequested: false, limitMs: Number.POSITIVE_INFINITY, frames, isAnswer };
      const log = pages.get(page)?.log;
      if (log) beginAction(log, { ...beginning(own.limitMs), activeAt: own.limitMs, submission: own });
      return own;
    },
    /** Leaves out what other frames have sent than the one in which something was done. */
    narrowSubmission(page: WebContents, submission: Submission, frameUrl?: string) {
      submission.frames = frameUrl ? [frameUrl] : [];
      const log = pages.get(page)?.log;
      if (log) submission.sent = submission.sent.filter(({ address }) => isToOwnSite(log, submission, address.split(' ')[1]));
    },
    /** Counts all that the page requests during a wait as the last action's own: it may still be about to send something. */
    async goOnActing<Result>(page: WebContents, wait: () => Promise<Result>): Promise<Result> {
      const { log, events } = pages.get(page) ?? {};
      const action = log?.lastAction;
      if (action) action.activeAt = Number.POSITIVE_INFINITY; // a busy page may not answer a look in time
      const begunAt = Date.now();
      try {
        return await wait();
      } finally {
        // The end of the action itself has just seen to what was requested at once.
        const isLater = Date.now() - begunAt > waitMs.lookForDocument;
        if (events && isLater) await withRunAbort(withTimeout(events.report(), waitMs.question)).catch(() => {}); // the page has gone, or shows a dialog
        if (action) action.activeAt = Date.now();
      }
    },
    /** Call when pages have stood still for this time, because the user was asked something. */
    addTime(ms: number) {
      for (const {
        log: { lastAction, load, afterwards, open },
      } of pages.values()) {
        for (const cause of [lastAction, load, afterwards]) cause.begunAt += ms;
        for (const { sent } of open.values()) if (sent) sent.begunAt += ms;
      }
    },
    /** Waits until the page shows the data that the last action has requested, but not for what never comes. */
    settled: (page: WebContents) => shown(page, isPending),
    /** Waits also for the data that belongs to the page from the start. */
    complete: (page: WebContents) => shown(page, isIncomplete),
    dispose() {
      for (const { events } of [...pages.values()]) events.end();
    },
  };
}
export type RunRequests = ReturnType<typeof createPageRequests>;

const letPageShowAnswer = (page: WebContents) =>
  withTimeout(callInFrame(page, `new Promise(done => setTimeout(done, ${waitMs.afterAnswer}))`), waitMs.question).catch(() => {}); // the page has gone, or shows a dialog
