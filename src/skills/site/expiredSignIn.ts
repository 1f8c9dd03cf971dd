import { describeAction, isStepAction } from '../../../common/skill/actions';
import type { StepLocator } from '../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { perRun } from '../perRun';
import { hasUsableLocator } from '../ready';
import { settle } from '../settle';
import type { SkillRun } from '../skillRun';
import { placeOf } from '../tabs';
import { awaitPage } from '../transport';
import { resolveStepInputs } from '../variables';
import { waitMs } from '../waitTimes';
import { type NoData, problemOf } from './whyNoData';

const signIn = perRun(() => ({ isExpired: false }));

/** Call when a site has shown its sign-in page in place of another one. */
export function noteExpiredSignIn(run: SkillRun) {
  signIn(run).isExpired = true;
}

const targetOf = ({ locator, over }: BrowserSkillStep): StepLocator | undefined => locator ?? over;
/** The page, and the frame in it, on which a step was taught. */
const taughtAt = (step: BrowserSkillStep) => {
  const { inFrame, frameUrl } = targetOf(step) ?? {};
  return `${placeOf(step.ui?.url)} ${inFrame ? placeOf(frameUrl) : ''}`;
};

/**
 * Why a page lacks what a step works on, if that is plain. A form of the task's own may have a field for a password, as sign-in pages do: there, other
 * steps that were taught on the same page find what they work on.
 */
export async function whyMissing(step: BrowserSkillStep, run: SkillRun): Promise<NoData | undefined> {
  const page = run.browser.getActiveWebContents();
  const problem = page && (await problemOf(page, targetOf(step), null).catch(() => null)); // the page has gone, or doesn't respond
  if (!page || !problem?.signIn) return problem ?? undefined;
  const asksInWords = problem.signIn.words.length > 0;
  const together = asksInWords ? [] : run.flow.spec.steps.filter(one => one && taughtAt(one) === taughtAt(step));
  for (const locator of [step, ...together].map(targetOf).filter(hasUsableLocator)) {
    const answer = await run.operate(page, { kind: 'exists', locator: resolveStepInputs(locator, run.vars) });
    if (answer.status === 'ok' && answer.count > 0) return undefined;
  }
  return problem;
}

/** Whether a step can't be done because the site still shows the sign-in page that the run has met before. */
export async function isSignInExpired(step: BrowserSkillStep, run: SkillRun): Promise<boolean> {
  const needsTarget = isStepAction(step.action) && ['element', 'list'].includes(describeAction(step.action).target);
  if (!signIn(run).isExpired || !needsTarget || step.optional || step.enabled === false) return false;
  const isExpired = await settle(run, {
    limitMs: waitMs.target,
    everyMs: waitMs.look,
    async look() {
      const page = run.page();
      await awaitPage(page, run);
      await run.requests.complete(page);
      const found = (await whyMissing(step, run))?.signIn !== undefined;
      return { found, ...(found && { stableMs: waitMs.lateData }) };
    },
  });
  return isExpired ?? false;
}
