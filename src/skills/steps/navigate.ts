import { withTimeout } from '../../withTimeout';
import { addressBeforeAction } from '../lastAction';
import { waitForArrival } from '../ready';
import { limitOf } from '../settle';
import { takeQuestions, waitForNavigationEffect } from '../siteAnswer';
import { waitMs } from '../waitTimes';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

/** Opens an address, or waits for the navigation caused by the previous step. */
export const navigate: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  if (step.navigationEffect === true) {
    const navigationObserved = await waitForNavigationEffect(run, page, step, addressBeforeAction(run));
    return entry({ path: 'effect', ok: true, navigationObserved, fixedUrlSkipped: true });
  }
  const url = String(step.url);
  // What the page of the last row asks so late is no question of this one.
  const isOfLastRow = addressBeforeAction(run) === '';
  const arrived = isOfLastRow ? await run.withRunAbort(run.dialogs.leave(page)) : undefined;
  const { error: unanswered } = isOfLastRow ? takeQuestions(run) : {};
  if (unanswered) run.remarks.add(unanswered);
  const deadline = Date.now() + limitOf(step.navigationTimeoutMs, waitMs.document);
  await run.requests.followLoad(page);
  // The page itself tells below whether it has loaded.
  const loaded = run.browser.navigateActiveOrNew(url, false).catch(() => undefined);
  await run.withRunAbort(withTimeout(loaded, deadline - Date.now()).catch(() => undefined));
  const error = await waitForArrival(run, deadline - Date.now()).finally(arrived);
  return entry(error ? { ok: false, reason: 'no-page', url, error } : { ok: true, url });
};
