import type { WebContents } from 'electron';
import type { TraceEntry } from '../../common/skill/run';
import { callInFrame } from '../callInPage';
import { pageCall } from '../pageScript';
import { TimeoutError, withTimeout } from '../withTimeout';
import type { SkillRun } from './skillRun';
import { maxSignInLength } from './steps/extract';
import { addressOf, awaitPage } from './transport';
import { waitMs } from './waitTimes';

const submitting = new Set(['click', 'key', 'visualClick']);
/** Such clicks may well lead to a page with a field for a password. */
const concernsAccounts = /登录|登入|登出|退出|注销|账号|帐号|密码|用户|员工|成员|(log|sign) ?(in|on|out|off)/i;
const withoutQuery = (address: string) => address.split('?')[0];

/**
 * Sites answer a submission with a sign-in page when the sign-in has expired, or with an error page: the clicks have worked, but nothing was
 * saved. Call after the last step of a run, a row or a list item; returns an error message, or nothing if all is well.
 */
export async function findLostResult(run: SkillRun, last: TraceEntry | undefined): Promise<string> {
  const page = run.browser.getActiveWebContents();
  if (!page || !run.lastInteractionUrl || !last?.ok || !submitting.has(last.action)) return '';
  if (concernsAccounts.test(String(last.intent ?? ''))) return '';
  await run.requests.settled(page); // the page may leave only when it has its answer
  await awaitPage(page, run);
  const address = addressOf(page);
  if (!address || withoutQuery(address) === withoutQuery(run.lastInteractionUrl)) return '';
  const reason = await whyNothingIsThere(page, run);
  // A record that has just been deleted is no longer found.
  return reason && !reason.endsWith('404') ? `最后一步之后${reason}，内容可能没有保存，请核对后再决定是否重试` : '';
}

/** A document that has just arrived may not be ready for questions. */
async function whyNothingIsThere(page: WebContents, run: SkillRun): Promise<string> {
  const deadline = Date.now() + waitMs.operation;
  while (!page.isDestroyed() && Date.now() < deadline) {
    try {
      return await withTimeout(callInFrame<string>(page, pageCall('whyNothingIsFound', maxSignInLength)), waitMs.dialog);
    } catch (error) {
      if (error instanceof TimeoutError) break; // the page shows a dialog
      await run.waitDuration(waitMs.lookForDocument);
    }
  }
  return '';
}
