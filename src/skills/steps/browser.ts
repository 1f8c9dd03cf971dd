/*
 * Reloads the page or moves through its history, then waits for the document to arrive. The
 * command and the history are checked before anything starts, so a refusal leaves the page as it
 * was. `navigationAfter` must finish before `waitForArrival`, which could otherwise find the old
 * document still in place.
 */
import type { WebContents } from 'electron';
import { waitForArrival } from '../ready';
import type { SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

/** Reloads the page or moves through its history. */
export const browser: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  const command = String(step.command || 'refresh');
  const history = page.navigationHistory;
  const commands: Record<string, { canDo: boolean; act(): void; refusal: string } | undefined> = {
    refresh: { canDo: true, act: () => page.reload(), refusal: '' },
    back: { canDo: history.canGoBack(), act: () => history.goBack(), refusal: '当前标签页没有可后退的历史记录' },
    forward: { canDo: history.canGoForward(), act: () => history.goForward(), refusal: '当前标签页没有可前进的历史记录' },
  };
  // Own keys only, so that a command such as `constructor` isn't found on the prototype.
  const known = Object.hasOwn(commands, command) ? commands[command] : undefined;
  if (!known) return entry({ ok: false, error: `不支持的浏览器命令：${command}` });
  if (!known.canDo) return entry({ ok: false, error: known.refusal });
  await navigationAfter(run, page, known.act);
  const error = await waitForArrival(run, waitMs.document);
  return entry(error ? { ok: false, reason: 'no-page', error } : { ok: true, command });
};

/** Starts a navigation, and waits until it has begun. */
async function navigationAfter(run: SkillRun, page: WebContents, start: () => void) {
  let begin = () => {};
  const began = new Promise<void>(done => {
    begin = done;
  });
  // Listening starts before `start()`, so that an event raised during the call isn't missed.
  page.once('did-start-navigation', begin);
  start();
  // If no navigation begins, the wait ends after `waitMs.question`; the listener is removed in
  // either case.
  await run.withRunAbort(Promise.race([began, run.waitDuration(waitMs.question)])).finally(() => page.off('did-start-navigation', begin));
}
