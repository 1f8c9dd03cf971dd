import type { TraceEntry } from '../../common/skill/run';
import type { SkillRun } from './skillRun';
import { whyNoData } from './steps/extract';
import { addressOf, awaitPage } from './transport';

/** Actions that may submit something or start a download. */
export const clicking = new Set(['click', 'key', 'visualClick']);
/** Such clicks may well lead to a page with a field for a password. */
const concernsAccounts = /登录|登入|登出|退出|注销|账号|帐号|密码|用户|员工|成员|(log|sign) ?(in|on|out|off)/i;
const withoutQuery = (address: string) => address.split('?')[0];

/**
 * Sites answer a submission with a sign-in page when the sign-in has expired, or with an error page: the clicks have worked, but nothing was
 * saved. Call after the last step of a run, a row or a list item; returns an error message, or nothing if all is well.
 */
export async function findLostResult(run: SkillRun, last: TraceEntry | undefined): Promise<string> {
  const page = run.browser.getActiveWebContents();
  if (!page || !run.lastInteractionUrl || !last?.ok || !clicking.has(last.action)) return '';
  if (concernsAccounts.test(String(last.intent ?? ''))) return '';
  await run.requests.settled(page); // the page may leave only when it has its answer
  await awaitPage(page, run);
  const address = addressOf(page);
  if (!address || withoutQuery(address) === withoutQuery(run.lastInteractionUrl)) return '';
  const reason = await whyNoData(run);
  // A record that has just been deleted is no longer found.
  return reason && !reason.endsWith('404') ? `最后一步之后${reason}，内容可能没有保存，请核对后再决定是否重试` : '';
}
