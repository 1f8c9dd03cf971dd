import type { WebContents } from 'electron';
import { changesPage, describeAction } from '../../common/skill/actions';
import type { PreparedTarget, ProbeMatch, StepLocator } from '../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { openMenuOf } from './nativePointer';
import { createScrollSearch } from './scrollSearch';
import { limitOf, settle } from './settle';
import { loadingBaseline } from './site/lastAction';
import type { SkillRun } from './skillRun';
import { goToTaughtTab } from './tabs';
import { addressOf, awaitDocument, awaitPage, notArrived } from './transport';
import { awaitTypedSearch, forgetTypedFields } from './typedFields';
import { waitMs } from './waitTimes';

// All that is awaited before a step begins: its page, and for a step that acts also its target. The table of actions says what each needs.

/** Waits for the page that a step needs. Throws if there is none. */
export async function ready(step: BrowserSkillStep, run: SkillRun): Promise<{ page?: WebContents; error?: string }> {
  const { page: needed, does } = describeAction(step.action);
  if (needed === 'none') return {};
  const page = run.page();
  if (needed === 'open') {
    await run.requests.settled(page); // it may have yet to save what the last action started
    forgetTypedFields(run);
    return { page };
  }
  await run.requests.followLoad(page); // the last step may have opened it
  // The step must not work on the page that an earlier step is leaving.
  if (!(await awaitPage(page, run))) return { error: notArrived };
  await goToTaughtTab(run, step);
  if (run.page() !== page) return ready(step, run);
  if (needed === 'searched' && does === 'reads') await awaitTypedSearch(run, page);
  return { page };
}

interface Target {
  /** What the step acts on, if that has to be waited for. */
  locator?: StepLocator | null;
  /** Whether it may be found by a search for what was typed last. */
  isSearched: boolean;
}

/** Waits for what a step acts on, and for its dialog. Returns an error message if that doesn't open. */
export async function readyToAct(step: BrowserSkillStep, run: SkillRun, page: WebContents, target: Target): Promise<string> {
  const { locator, isSearched } = target;
  if (locator) await waitForTarget(run, page, step, locator);
  if (isSearched) await awaitTypedSearch(run, page);
  const isInDialog = step.locator?.scope === 'dialog' || Boolean(step.waitForDialog);
  return isInDialog && !(await waitForDialog(run, page, step)) ? '等不到弹窗出现（上一步可能没成功打开弹窗）' : '';
}

export function hasUsableLocator(locator?: StepLocator | null): boolean {
  if (!locator || typeof locator !== 'object') return false;
  const { css, text, textStable, domText, xpath, placeholder, ariaLabel, labelText } = locator;
  return [css, text, textStable, domText, xpath, placeholder, ariaLabel, labelText].some(Boolean);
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
  /** Since when the page has stood still without the target. */
  let missing: { since: number; at: string } | undefined;
  let isHidden = false;
  let isUncovered = false;
  /** Whether no form of the locator finds it. */
  let isNowhere = false;
  const scrolling = createScrollSearch(run, page, locator);
  const isThere = await settle(run, {
    limitMs,
    everyMs: waitMs.look,
    isUnderWay: scrolling.isUnderWay,
    async look() {
      const at = addressOf(page);
      if (missing?.at !== at) missing = undefined;
      if (run.requests.isPending(page)) return void (missing = undefined);
      const anyForm = missing !== undefined && Date.now() - missing.since >= waitMs.beforeOtherForms;
      const answer = await run.operate(page, { kind: 'targetState', ...operation, ...(anyForm && { anyForm }) });
      const isLoading = answer.status !== 'ok' || answer.busy || answer.readyState === 'loading';
      isHidden = answer.status === 'ok' && answer.count === 0;
      isNowhere = isHidden && (anyForm || scrolling.isUnderWay());
      missing = isHidden && !isLoading ? (missing ?? { since: Date.now(), at }) : anyForm ? missing : undefined;
      if (isLoading || isHidden) return undefined;
      return { found: true, stableMs: waitMs.stableTarget, sign: `${at}|${answer.targetSignature}` };
    },
    async onWait(isFirst) {
      if (isFirst) run.progress({ stage: 'waiting-for-page', stepId: step.id, intent: step.intent ?? '', timeoutMs: limitMs });
      if (!isHidden || Date.now() - startedAt < waitMs.beforeOpeningMenu) return;
      if (missing && !isUncovered) isUncovered = (await run.operate(page, { kind: 'uncoverField', locator })).status === 'ok';
      if (!(await openMenuOf(run, page, locator!)) && isNowhere && !run.requests.isPending(page)) await scrolling.goOn();
    },
  });
  return isThere ?? false;
}

/** Whether the run's list item lacks what a step acts on. Records that are done already have no button for it, and headers never have. */
export async function isMissingInItem(step: BrowserSkillStep, run: SkillRun): Promise<boolean> {
  const { locator, action, enabled } = step;
  if (locator?.scope !== 'loopItem' || !changesPage(action) || enabled === false || !hasUsableLocator(locator)) return false;
  const page = run.page();
  const isMissing = await settle(run, {
    limitMs: limitOf(step.waitForMs) + waitMs.missingInItem,
    everyMs: waitMs.look,
    async look() {
      if (run.requests.isPending(page)) return undefined;
      const answer = await run.operate(page, { kind: 'targetState', locator, loadingBaseline: loadingBaseline(run, step), anyForm: true });
      if (answer.status !== 'ok' || answer.count > 0) return { found: false }; // the step itself reports a problem
      // While the list loads, its buttons are covered.
      const isComing = answer.busy || answer.covered || answer.readyState === 'loading';
      return isComing ? undefined : { found: true, stableMs: waitMs.missingInItem };
    },
  });
  return isMissing ?? false;
}

/** Queries the topmost dialog, in the frame that contains the step's target. */
export const askDialog = (run: SkillRun, page: WebContents, { locator }: BrowserSkillStep, baseline = loadingBaseline(run)) =>
  run.operate(page, { kind: 'waitDialog', locator: locator?.scope === 'dialog' ? locator : null, loadingBaseline: baseline });

/** A dialog often appears shortly after the click that opens it; a step must not hit the page behind it. */
async function waitForDialog(run: SkillRun, page: WebContents, step: BrowserSkillStep): Promise<boolean> {
  const baseline = loadingBaseline(run, step);
  const isOpen = await settle(run, {
    limitMs: waitMs.dialog,
    everyMs: waitMs.lookAtDialog,
    async look() {
      const answer = await askDialog(run, page, step, baseline);
      const isThere = answer.status === 'ok' && answer.present && !answer.busy;
      return isThere ? { found: true, stableMs: waitMs.stableDialog, sign: answer.text } : undefined;
    },
  });
  return isOpen ?? false;
}

/** Waits for the document that the run's page has sent for. Returns an error message if none comes, or only the browser's error page. */
export async function waitForArrival(run: SkillRun, limitMs: number): Promise<string> {
  const page = run.page();
  if (!(await awaitDocument(page, limitMs, run))) return notArrived;
  const answer = await run.operate(page, { kind: 'pageText' });
  return answer.status === 'no-page' ? answer.error : '';
}

export type Prepared = PreparedTarget | { status: string; error?: string; count?: number; url?: string };

/** Scrolls a target into view, uncovered. Allows extra time for smooth scrolling after the first attempt, which may have been made already. */
export async function prepareInteractiveTarget(
  run: SkillRun,
  page: WebContents,
  locator: StepLocator,
  attempted?: Prepared,
): Promise<Prepared> {
  const prepare = () => run.operate(page, { kind: 'prepareTarget', locator });
  const first = attempted ?? (await prepare());
  if (first.status === 'ok') return first;
  await run.waitDuration(waitMs.afterScrolling);
  const second = await prepare();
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
  /** Whether the target is there, but the page lets nobody use it. */
  isDisabled: boolean;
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
    isDisabled: probe?.isDisabled ?? false,
    readiness: readiness ?? null,
  };
}
