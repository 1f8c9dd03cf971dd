import type { WebContents } from 'electron';
import { maySubmit, runsOtherSteps } from '../../common/skill/actions';
import type { TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { noteExpectedTexts } from './expectedTexts';
import { addressBeforeAction } from './lastAction';
import { askDialog } from './ready';
import { limitOf, settle } from './settle';
import type { SkillRun } from './skillRun';
import { addressOf, awaitDocument, awaitPage } from './transport';
import { waitMs } from './waitTimes';
import { whyNoData } from './whyNoData';

// What a site answers to an action: whether it was done can only be told from there. The first part belongs to each step, the second to the end
// of a run, of a row or of a list item.

const dialogStillOpen = '点击后弹窗在等待时间内没有关闭，无法确认操作已经提交；已停止，避免继续误操作';

/** The page before an action, against which the answer is told. */
export interface PageBefore {
  address: string;
  /** Whether the action should close a dialog. */
  hasDialog: boolean;
}

export async function lookBefore(step: BrowserSkillStep, run: SkillRun, page: WebContents): Promise<PageBefore> {
  if (maySubmit(step.action)) await noteExpectedTexts(run, page);
  const submitsDialog = step.action === 'click' && step.locator?.scope === 'dialog' && !run.nextLocator;
  const dialog = submitsDialog ? await askDialog(run, page, step) : undefined;
  return { hasDialog: dialog?.status === 'ok' && dialog.present, address: addressOf(page) };
}

/** Waits for the navigation or the closing of the dialog that an action should cause. Returns fields of the step's result. */
export async function awaitAnswer(
  step: BrowserSkillStep,
  run: SkillRun,
  page: WebContents,
  before: PageBefore,
): Promise<Partial<TraceEntry>> {
  const navigation =
    step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, before.address) } : {};
  if (before.hasDialog && !(await waitForDialogClosed(run, page, step)))
    return { ...navigation, ok: false, reason: 'dialog-result-timeout', error: dialogStillOpen };
  return navigation;
}

/** A dialog's final button is done only when the dialog has closed: until then its request may still be running. */
async function waitForDialogClosed(run: SkillRun, page: WebContents, step: BrowserSkillStep): Promise<boolean> {
  const limitMs = limitOf(step.waitForMs);
  const isClosed = await settle(run, {
    limitMs,
    everyMs: waitMs.look,
    async look() {
      if (page.isDestroyed()) return { found: true }; // the dialog closed with its page
      const answer = await askDialog(run, page, step);
      return answer.status === 'ok' && !answer.present && !answer.busy ? { found: true } : undefined;
    },
    onWait: isFirst =>
      isFirst && run.progress({ stage: 'waiting-for-dialog-result', stepId: step.id, intent: step.intent ?? '', timeoutMs: limitMs }),
  });
  return isClosed ?? false;
}

/** Waits until the page shows another address and has loaded it. */
export async function waitForNavigationEffect(run: SkillRun, page: WebContents, step: BrowserSkillStep, before: string): Promise<boolean> {
  const limitMs = Math.min(30_000, limitOf(step.navigationTimeoutMs));
  let hasChanged = false;
  await settle(run, {
    limitMs,
    everyMs: waitMs.lookAtLoading,
    async look() {
      if (page.isDestroyed()) return undefined;
      hasChanged ||= before !== '' && addressOf(page) !== before;
      return hasChanged && !page.isLoading() ? { found: true, stableMs: waitMs.stableDocument } : undefined;
    },
    onWait: () => run.progress({ stage: 'waiting-for-navigation', stepId: step.id, timeoutMs: limitMs }),
  });
  return hasChanged;
}

/** Waits for a download that the last step may have started. Until the site answers, that looks like a navigation. */
export async function awaitStartedDownload(run: SkillRun, last: TraceEntry | undefined): Promise<void> {
  const page = run.browser.getActiveWebContents();
  if (!page || !last || !(maySubmit(last.action) || runsOtherSteps(last.action))) return;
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

/** What the site has asked since the last call. What nobody could answer fails the step, since the site took it for a refusal. */
export function takeQuestions(run: SkillRun): Partial<TraceEntry> {
  const questions = run.dialogs.take('questions');
  const refused = questions.find(({ answer }) => answer === 'refused');
  if (refused) run.remarks.add(`网站询问“${refused.text}”，已按你的选择回答“取消”`);
  const open = questions.find(({ answer }) => answer === 'unknown');
  if (!open) return {};
  const error =
    open.kind === 'prompt'
      ? `网站要求输入内容（${open.text}），任务无法填写，已取消`
      : `网站询问“${open.text}”，没有人回答，已取消。请手动执行一次并作出选择，以后会同样回答`;
  return { ok: false, reason: 'unanswered-question', isUnanswered: true, error };
}

/** Such clicks may well lead to a page with a field for a password. */
const concernsAccounts = /登录|登入|登出|退出|注销|账号|帐号|密码|用户|员工|成员|(log|sign) ?(in|on|out|off)/i;
const withoutQuery = (address: string) => address.split('?')[0];

/**
 * Sites answer a submission with a sign-in page when the sign-in has expired, or with an error page: the clicks have worked, but nothing was
 * saved. Call after the last step of a run, a row or a list item; returns an error message, or nothing if all is well.
 */
export async function findLostResult(run: SkillRun, last: TraceEntry | undefined): Promise<string> {
  const { error } = takeQuestions(run);
  if (error) return error;
  const page = run.browser.getActiveWebContents();
  const before = addressBeforeAction(run);
  if (!page || !before || !last?.ok || !maySubmit(last.action)) return '';
  if (concernsAccounts.test(String(last.intent ?? ''))) return '';
  await run.requests.settled(page); // the page may leave only when it has its answer
  await awaitPage(page, run);
  const address = addressOf(page);
  if (!address || withoutQuery(address) === withoutQuery(before)) return '';
  const problem = await whyNoData(run);
  // A record that has just been deleted is no longer found.
  return problem && problem.status !== 404 ? `最后一步之后${problem.sentence}，内容可能没有保存，请核对后再决定是否重试` : '';
}
