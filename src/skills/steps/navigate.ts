import type { WebContents } from 'electron';
import { withTimeout } from '../../withTimeout';
import { waitForArrival } from '../ready';
import { limitOf } from '../settle';
import { takeQuestions, waitForNavigationEffect } from '../site/answer';
import { addressBeforeAction } from '../site/lastAction';
import type { SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

/** Opens an address. `isReplaced`: the page has gone elsewhere by itself at the same time, as many do some seconds after saving. */
async function openAddress(run: SkillRun, page: WebContents, url: string, deadline: number) {
  const started: string[] = [];
  const onStart = ({ url, isMainFrame, isSameDocument }: Electron.Event<Electron.WebContentsDidStartNavigationEventParams>) => {
    if (isMainFrame && !isSameDocument) started.push(url);
  };
  const end = () => void page.off('did-start-navigation', onStart);
  page.on('did-start-navigation', onStart);
  page.once('did-navigate', end);
  // The page itself tells below whether it has loaded.
  const loaded = run.browser.navigateActiveOrNew(url, false).catch(() => undefined);
  await run.withRunAbort(withTimeout(loaded, deadline - Date.now()).catch(() => undefined)).finally(end);
  const error = await waitForArrival(run, deadline - Date.now());
  return { error, isReplaced: started.length > 1 && started.at(-1) !== URL.parse(url)?.href };
}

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
  const endLeaving = isOfLastRow ? await run.withRunAbort(run.dialogs.leave(page)) : undefined;
  const { error: unanswered } = isOfLastRow ? takeQuestions(run) : {};
  if (unanswered) run.remarks.add(unanswered);
  const deadline = Date.now() + limitOf(step.navigationTimeoutMs, waitMs.document);
  await run.requests.followLoad(page);
  const first = await openAddress(run, page, url, deadline);
  const { error } = first.isReplaced ? await openAddress(run, page, url, deadline) : first;
  endLeaving?.();
  return entry(error ? { ok: false, reason: 'no-page', url, error } : { ok: true, url });
};
