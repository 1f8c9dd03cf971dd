import type { WebContents } from 'electron';
import type { ListSelector, LoadingState, PreparedTarget, ProbeMatch, StepLocator } from '../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { openMenuOf } from './nativePointer';
import type { PageState, SkillRun } from './skillRun';
import { addressOf, awaitDocument } from './transport';
import { subst } from './variables';
import { waitMs } from './waitTimes';

// A replayed step acts when the page is ready and is done when the page has reacted. Waits always check something visible on the page,
// because many sites never stop making network requests.

export const limitOf = (ms: unknown, fallback = waitMs.target, min = 1000) => Math.max(min, Number(ms) || fallback);

interface Wait<Found> {
  limitMs: number;
  everyMs: number;
  /** How long `sign` must stay the same. */
  stableMs?: number;
  /** Checks the current state; returns undefined while the page isn't ready. */
  look(): Promise<{ found: Found; sign?: string } | undefined>;
  onWait?(isFirst: boolean): unknown;
}

/** Polls until the page is ready and stable; returns undefined on timeout. */
async function settle<Found>(run: SkillRun, { limitMs, everyMs, stableMs = 0, look, onWait }: Wait<Found>): Promise<Found | undefined> {
  const deadline = Date.now() + limitMs;
  let sign: string | undefined;
  let since: number | undefined;
  for (let isFirst = true; ; isFirst = false) {
    await run.gate();
    const now = Date.now();
    const seen = await look();
    if (!seen) since = undefined;
    else {
      if (since === undefined || seen.sign !== sign) since = now;
      sign = seen.sign;
      if (now - since >= stableMs) return seen.found;
    }
    if (now >= deadline) return undefined;
    await onWait?.(isFirst);
    // Looks begin at even intervals, and the last one as soon as the state can be stable. The extra millisecond compensates for timers that
    // fire early.
    const next = Math.min(now + everyMs, since === undefined ? Infinity : since + stableMs);
    await run.waitDuration(Math.max(20, next - Date.now()) + 1);
  }
}

const loadingBaseline = (run: SkillRun, step: BrowserSkillStep) => run.pendingLoadingBaseline ?? step.loadingBaseline;

function hasUsableLocator(locator?: StepLocator | null): boolean {
  if (!locator || typeof locator !== 'object') return false;
  const { css, text, textStable, xpath, placeholder, ariaLabel, labelText } = locator;
  return [css, text, textStable, xpath, placeholder, ariaLabel, labelText].some(Boolean);
}

/** Waits until an element matches the locator and stops moving. */
export async function waitForTarget(
  run: SkillRun,
  page: WebContents,
  step: BrowserSkillStep,
  locator: StepLocator | undefined,
): Promise<boolean> {
  if (!hasUsableLocator(locator)) return true;
  const limitMs = limitOf(step.waitForMs);
  const operation = { locator, loadingBaseline: loadingBaseline(run, step) };
  const startedAt = Date.now();
  let isHidden = false;
  const isThere = await settle(run, {
    limitMs,
    everyMs: waitMs.look,
    stableMs: waitMs.stableTarget,
    async look() {
      if (run.requests.isPending(page)) return undefined;
      const answer = await run.operate(page, { kind: 'targetState', ...operation });
      isHidden = answer.status === 'ok' && answer.count === 0;
      if (answer.status !== 'ok' || answer.count === 0 || answer.busy || answer.readyState === 'loading') return undefined;
      return { found: true, sign: `${addressOf(page)}|${answer.targetSignature}` };
    },
    async onWait(isFirst) {
      if (isFirst) run.progress({ stage: 'waiting-for-page', stepId: step.id, intent: step.intent ?? '', timeoutMs: limitMs });
      if (isHidden && Date.now() - startedAt >= waitMs.beforeOpeningMenu) await openMenuOf(run, page, locator!);
    },
  });
  return isThere ?? false;
}

/** Queries the topmost dialog, in the frame that contains the step's target. */
export const askDialog = (run: SkillRun, page: WebContents, { locator }: BrowserSkillStep, baseline?: PageState) =>
  run.operate(page, { kind: 'waitDialog', locator: locator?.scope === 'dialog' ? locator : null, loadingBaseline: baseline });

/** A dialog often appears shortly after the click that opens it; a step must not hit the page behind it. */
export async function waitForDialog(run: SkillRun, page: WebContents, step: BrowserSkillStep): Promise<boolean> {
  const baseline = loadingBaseline(run, step);
  const isOpen = await settle(run, {
    limitMs: waitMs.dialog,
    everyMs: waitMs.lookAtDialog,
    stableMs: waitMs.stableDialog,
    async look() {
      const answer = await askDialog(run, page, step, baseline);
      return answer.status === 'ok' && answer.present && !answer.busy ? { found: true, sign: answer.text } : undefined;
    },
  });
  return isOpen ?? false;
}

/** A dialog's final button is done only when the dialog has closed: until then its request may still be running. */
export async function waitForDialogClosed(run: SkillRun, page: WebContents, step: BrowserSkillStep): Promise<boolean> {
  const limitMs = limitOf(step.waitForMs);
  const isClosed = await settle(run, {
    limitMs,
    everyMs: waitMs.look,
    async look() {
      if (page.isDestroyed()) return { found: true }; // the dialog closed with its page
      const answer = await askDialog(run, page, step, run.pendingLoadingBaseline);
      return answer.status === 'ok' && !answer.present && !answer.busy ? { found: true } : undefined;
    },
    onWait: isFirst =>
      isFirst && run.progress({ stage: 'waiting-for-dialog-result', stepId: step.id, intent: step.intent ?? '', timeoutMs: limitMs }),
  });
  return isClosed ?? false;
}

/** A list, and the frame that shows it. */
export interface ShownList {
  over: ListSelector;
  locator?: StepLocator;
}

/** The number of items once a list is stable; undefined on timeout. */
export function waitForList(run: SkillRun, page: WebContents, step: BrowserSkillStep, list: ShownList): Promise<number | undefined> {
  const limitMs = limitOf(step.waitForMs);
  return settle(run, {
    limitMs,
    everyMs: waitMs.look,
    stableMs: waitMs.stableTarget,
    async look() {
      if (run.requests.isPending(page)) return undefined;
      const answer = await run.operate(page, { kind: 'listState', ...list, loadingBaseline: loadingBaseline(run, step) });
      if (answer.status !== 'ok' || answer.busy || !(answer.count > 0 || answer.explicitEmpty)) return undefined;
      if (answer.count === 0 && run.requests.isIncomplete(page)) return undefined;
      return { found: answer.count };
    },
    onWait: isFirst => isFirst && run.progress({ stage: 'waiting-for-list', stepId: step.id, timeoutMs: limitMs }),
  });
}

interface ListBefore {
  sig: string;
  /** Whether the list shows other items, although its signature is the same. */
  isOther(): Promise<boolean>;
}

/** Waits until a list shows another page; false if it doesn't change. */
export async function waitForListChange(
  run: SkillRun,
  page: WebContents,
  step: BrowserSkillStep,
  list: ShownList,
  before: ListBefore,
): Promise<boolean> {
  const limitMs = limitOf(step.waitForMs);
  const hasChanged = await settle(run, {
    limitMs,
    everyMs: waitMs.look,
    async look() {
      const answer = await run.operate(page, { kind: 'listSig', ...list, loadingBaseline: loadingBaseline(run, step) });
      if (answer.status !== 'ok' || answer.busy || !answer.sig) return undefined;
      return answer.sig !== before.sig || (await before.isOther()) ? { found: true } : undefined;
    },
    onWait: () => run.progress({ stage: 'waiting-for-list-change', stepId: step.id, timeoutMs: limitMs }),
  });
  return hasChanged ?? false;
}

/** Waits for the document that the run's page has sent for. Returns an error message if none comes, or only the browser's error page. */
export async function waitForArrival(run: SkillRun, limitMs: number): Promise<string> {
  const page = run.page();
  if (!(await awaitDocument(page, limitMs, run))) return '网页没有打开，网站没有响应';
  const answer = await run.operate(page, { kind: 'pageText' });
  return answer.status === 'no-page' ? answer.error : '';
}

/** Starts a navigation, and waits until it has begun. */
export async function navigationAfter(run: SkillRun, page: WebContents, start: () => void) {
  let begin = () => {};
  const began = new Promise<void>(done => {
    begin = done;
  });
  page.once('did-start-navigation', begin);
  start();
  await run.withRunAbort(Promise.race([began, run.waitDuration(waitMs.question)])).finally(() => page.off('did-start-navigation', begin));
}

/** Waits until the page has searched for what was typed last, filtered its list or shown its suggestions, which begins when typing stops. */
export async function awaitTypedSearch(run: SkillRun, page: WebContents) {
  const leftMs = run.lastTypedAt + waitMs.suggestions - Date.now();
  if (leftMs <= 0) return;
  await run.waitDuration(leftMs);
  await run.requests.settled(page);
}

/** Waits for a download that the last click may have started. Until the site answers, that looks like a navigation. */
export async function awaitClickedDownload(run: SkillRun, page: WebContents): Promise<void> {
  const hasBegun = () => run.keptDownloads.hasBegun || page.isDestroyed();
  const shortly = (isThere: () => boolean) =>
    settle(run, {
      limitMs: waitMs.clickEffect,
      everyMs: waitMs.lookForDocument,
      look: async () => (isThere() ? { found: true } : undefined),
    });
  await shortly(() => hasBegun() || page.isWaitingForResponse());
  if (hasBegun() || !page.isWaitingForResponse()) return;
  const before = addressOf(page);
  await awaitDocument(page, waitMs.target, run);
  if (addressOf(page) === before) await shortly(hasBegun);
}

/** Waits until the page shows another address and has loaded it. */
export async function waitForNavigationEffect(run: SkillRun, page: WebContents, step: BrowserSkillStep, before: string): Promise<boolean> {
  const limitMs = Math.min(30_000, limitOf(step.navigationTimeoutMs));
  let hasChanged = false;
  await settle(run, {
    limitMs,
    everyMs: waitMs.lookAtLoading,
    stableMs: waitMs.stableDocument,
    async look() {
      if (page.isDestroyed()) return undefined;
      hasChanged ||= before !== '' && addressOf(page) !== before;
      return hasChanged && !page.isLoading() ? { found: true } : undefined;
    },
    onWait: () => run.progress({ stage: 'waiting-for-navigation', stepId: step.id, timeoutMs: limitMs }),
  });
  return hasChanged;
}

/** Retries a selection until its option exists: options that depend on another field are loaded from the server. */
export async function retryUntilOptionExists<Answer extends { status: string }>(
  run: SkillRun,
  deadline: number,
  choose: () => Promise<Answer>,
): Promise<Answer> {
  for (;;) {
    const answer = await choose();
    if (!('error' in answer) || answer.error !== 'option-not-found' || Date.now() >= deadline) return answer;
    await run.waitDuration(waitMs.look);
  }
}

type Prepared = PreparedTarget | { status: string; error?: string; count?: number; url?: string };

/** Scrolls a target into view, uncovered. Allows extra time for smooth scrolling. */
export async function prepareInteractiveTarget(run: SkillRun, page: WebContents, locator: StepLocator): Promise<Prepared> {
  const first = await run.operate(page, { kind: 'prepareTarget', locator });
  if (first.status === 'ok') return first;
  await run.waitDuration(waitMs.afterScrolling);
  const second = await run.operate(page, { kind: 'prepareTarget', locator });
  // Once in view, a covered element is no longer a candidate, so keep the first result, which reports it as covered.
  return first.status === 'occluded' && second.status === 'miss' ? first : second;
}

interface LocatorFailureEvidence {
  url: string;
  count: number;
  busy: boolean;
  matches: ProbeMatch[];
  /** Texts of elements that say more than the target's text. */
  similar: string[];
  readiness: Prepared | null;
}
/** What the page shows where a target was not found. */
export async function locatorFailureEvidence(
  run: SkillRun,
  page: WebContents,
  locator: StepLocator,
  readiness?: Prepared,
): Promise<LocatorFailureEvidence> {
  const answer = await run.operate(page, { kind: 'probe', locator });
  const probe = answer.status === 'ok' ? answer : undefined;
  return {
    url: probe?.url || readiness?.url || '',
    count: probe?.count ?? readiness?.count ?? 0,
    busy: probe?.busy ?? false,
    matches: probe?.matches ?? [],
    similar: probe?.similar ?? [],
    readiness: readiness ?? null,
  };
}

/**
 * The loading indicators just before an action. The recorded state adds those that were permanently visible during recording, so that a
 * slower request still counts as new.
 */
export function mergeLoadingBaselines(now: unknown, recorded: unknown): PageState {
  const [live, old] = [now, recorded].map(state => (state && typeof state === 'object' ? (state as Partial<LoadingState>) : {}));
  const loaders = new Map<string, LoadingState['loaders'][number]>();
  for (const loader of [live, old].flatMap(state => (Array.isArray(state.loaders) ? state.loaders : []))) {
    if (!loader || typeof loader !== 'object') continue;
    const { x, y, width, height } = loader.rect ?? {};
    const key = [loader.signature, ...[x, y, width, height].map(length => Math.round(Number(length) || 0))].join('|');
    if (!loaders.has(key)) loaders.set(key, loader);
  }
  return { ...old, ...live, loaders: [...loaders.values()].slice(0, 48) } as PageState;
}

/** Whether a step expects a text on the page, which can prove that an action has succeeded. */
const expectsText = ({ action, assertion = 'textContains', expectText }: BrowserSkillStep) =>
  action === 'verify' && assertion === 'textContains' && Boolean(expectText);

/** Notes how often the texts that verifications expect stand on the page already: only a new one proves that an action has succeeded. */
export async function noteExpectedTexts(run: SkillRun, page: WebContents) {
  for (const step of run.flow.spec.steps.filter(step => step && step.enabled !== false && expectsText(step))) {
    const expectText = String(subst(step.expectText, run.vars) ?? '');
    const answer = await run.operate(page, { kind: 'verifyOutcome', expectText });
    if (answer.status !== 'ok') continue;
    const { times, document } = answer;
    const noted = run.textsBefore.get(expectText);
    // An action after the decisive one must not make its message look old.
    if (noted?.document !== document || times < noted.times) run.textsBefore.set(expectText, { times, document });
  }
}
