import type { WebContents } from 'electron';
import type { StepLocator } from '../../../common/skill/pageOperations';
import { callInFrame } from '../../callInPage';
import { pageCall } from '../../pageScript';
import { TimeoutError, withTimeout } from '../../withTimeout';
import { waitForArrival } from '../ready';
import { settle } from '../settle';
import type { SkillRun } from '../skillRun';
import { frameFor } from '../transport';
import { waitMs } from '../waitTimes';

/** Characters on a sign-in page, at most. */
const maxSignInLength = 800;

/** What a page has in common with sign-in pages: forms with a password, each told by its fields and its button, and words. */
export interface SignInSigns {
  forms: string[];
  words: string[];
}

export interface NoData {
  /** Why the page can't hold the wanted data, for the user. */
  sentence: string;
  /** The site's HTTP status, or 0 if the page didn't load; absent if the page asks for a sign-in. */
  status?: number;
  /** By what it does. */
  signIn?: SignInSigns;
}

/** Why a document that has arrived holds no data, or that in a step's frame; null for an ordinary one. */
export function problemOf(page: WebContents, locator?: StepLocator, maxLength: number | null = maxSignInLength) {
  const frame = frameFor(page, locator?.inFrame ? locator.frameUrl : undefined);
  return withTimeout(callInFrame<NoData | null>(page, pageCall('whyNothingIsFound', maxLength), { frame }), waitMs.dialog);
}

/** Whether a page can't hold the wanted data: it hasn't loaded, its site reports an error, or it asks for a sign-in. */
export async function whyNoData(run: SkillRun): Promise<NoData | undefined> {
  const missing = await waitForArrival(run, waitMs.document);
  if (missing) return { sentence: missing, status: 0 };
  const page = run.page();
  const told = await settle(run, {
    limitMs: waitMs.operation,
    everyMs: waitMs.lookForDocument,
    async look() {
      if (page.isDestroyed()) return { found: null };
      try {
        return { found: await problemOf(page) };
      } catch (error) {
        // A document that has just arrived may not be ready for questions; one that shows a dialog doesn't answer.
        return error instanceof TimeoutError ? { found: null } : undefined;
      }
    },
  });
  return told ?? undefined;
}
