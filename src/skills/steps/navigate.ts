import { progressIntent } from '../progress';
import { waitForNavigationEffect } from '../waits';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

/** Opens an address, or waits for the navigation caused by the previous step. */
export const navigate: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  if (step.navigationEffect === true) {
    const navigationObserved = await waitForNavigationEffect(run, page, step, run.lastInteractionUrl);
    return entry({ path: 'effect', ok: true, navigationObserved, fixedUrlSkipped: true });
  }
  const url = String(step.url);
  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent: progressIntent(step), url });
  // A page that doesn't load is noticed by the next step, which waits for its target.
  await run.withRunAbort(run.browser.navigateActiveOrNew(url, false).catch(() => undefined));
  return entry({ ok: true, url });
};
