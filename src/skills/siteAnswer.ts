import type { WebContents } from 'electron';
import { closesDialog, maySubmit, runsOtherSteps } from '../../common/skill/actions';
import type { PageAnswer, SiteMessage } from '../../common/skill/pageOperations';
import { isBlockingFailure, type TraceEntry } from '../../common/skill/run';
import { complains, judgeAnswer, praises, type SiteVerdict, savesForm } from '../../common/skill/siteVerdict';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { noteExpectedTexts } from './expectedTexts';
import { addressBeforeAction } from './lastAction';
import { perRun } from './perRun';
import { progressIntent } from './progress';
import { askDialog } from './ready';
import type { Submission } from './requestLog';
import { limitOf, settle } from './settle';
import type { SkillRun } from './skillRun';
import { addressOf, awaitDocument, awaitPage, withoutQuery } from './transport';
import { waitMs } from './waitTimes';
import { whyNoData } from './whyNoData';

// What a site answers to an action: whether it was done can only be told from there. The first part belongs to each step, the second to the end
// of a run, of a row or of a list item.

const dialogStillOpen = '点击后弹窗在等待时间内没有关闭，无法确认操作已经提交；已停止，避免继续误操作';

/** The page before an action, against which the answer is told. */
interface PageBefore {
  address: string;
  /** What the dialog says that the action should close. */
  dialog?: string;
  shown?: Shown;
}
type Shown = Extract<PageAnswer<'siteMessages'>, { status: 'ok' }>;

async function lookAtMessages(run: SkillRun, page: WebContents): Promise<Shown | undefined> {
  const answer = await run.operate(page, { kind: 'siteMessages' });
  return answer.status === 'ok' ? answer : undefined;
}

export async function lookBefore(step: BrowserSkillStep, run: SkillRun, page: WebContents): Promise<PageBefore> {
  const submitsDialog = closesDialog(step.action) && step.locator?.scope === 'dialog' && !run.nextLocator;
  const [dialog, shown] = await Promise.all([
    submitsDialog ? askDialog(run, page, step) : undefined,
    maySubmit(step.action) ? lookAtMessages(run, page) : undefined,
    maySubmit(step.action) && noteExpectedTexts(run, page),
  ]);
  return { ...(dialog?.status === 'ok' && dialog.present && { dialog: dialog.text }), address: addressOf(page), shown };
}

/** Call when something else is done to the page: what it says from then on may be about that. */
export function forgetLastAnswer(run: SkillRun) {
  lastAsked(run).asked = undefined;
}

/** A refusal of the previous action that the page has shown only after that step had ended: forms check their fields in the background. */
export function lateRefusal(run: SkillRun, page: WebContents, { shown }: PageBefore): Partial<TraceEntry> | undefined {
  const { asked } = lastAsked(run);
  const isSameDocument = shown !== undefined && shown.document === asked?.before.shown?.document;
  const verdict = asked?.page === page && isSameDocument ? judgeBy(asked, run, shown) : undefined;
  run.dialogs.take('notices'); // those of earlier steps
  return verdict?.is === 'refused' ? refusal({ ...verdict, text: `${asked?.name}：${verdict.text}` }) : undefined;
}

/** An action that may have submitted something, whose answer can still come. */
interface Asked {
  stepId: string;
  name: string;
  isInDialog: boolean;
  page: WebContents;
  before: PageBefore;
  submission: Submission;
}
const lastAsked = perRun(() => ({ asked: undefined as Asked | undefined, refusals: new Set<string>() }));

interface Judged {
  verdict?: SiteVerdict;
  /** What the page shows by then. */
  now?: Shown;
}

/** Whether the site has accepted an action, as far as it has answered by now. */
async function judge(asked: Asked, run: SkillRun): Promise<Judged> {
  const { page, submission } = asked;
  await run.requests.answered(page, submission);
  const isLeaving = !page.isDestroyed() && page.isWaitingForResponse();
  if (submission.sent.length === 0 && isLeaving) return {};
  if (submission.sent.some(({ isDocument }) => isDocument)) await awaitPage(page, run);
  const now = await lookAtMessages(run, page);
  return { verdict: judgeBy(asked, run, now), now };
}

/** A hint such as 有 3 张发票已过期 counts on with each submission. */
const uncounted = (text: string) => text.replace(/\d+/g, '0');

function judgeBy({ name, isInDialog, before, submission }: Asked, run: SkillRun, now: Shown | undefined): SiteVerdict | undefined {
  const { sent, hasRequested } = submission;
  const isSameDocument = now?.document === before.shown?.document;
  const earlier = before.shown?.messages ?? [];
  const known = new Set(isSameDocument ? earlier.map(({ id, text }) => `${id} ${text}`) : []);
  const hasEffect = hasRequested || !isSameDocument || now?.dialog !== before.shown?.dialog;
  const alerts = run.dialogs
    .take('notices')
    .map(({ text }): SiteMessage => ({ id: '', kind: 'notice', text, tone: complains(text) ? 'error' : '' }));
  // A field that was wrong before keeps its message when the page refuses the form. Other buttons, such as a calendar's, don't concern it.
  const concernsForm = !hasEffect && (isInDialog || savesForm(name));
  const isNew = ({ id, kind, text }: SiteMessage) => !known.has(`${id} ${text}`) || (kind === 'field' && concernsForm);
  // A form that comes back as a new document still has its hints. What has refused it before is none.
  const { refusals } = lastAsked(run);
  const isHint = ({ kind, text }: SiteMessage) =>
    kind !== 'notice' && !isSameDocument && !refusals.has(uncounted(text)) && earlier.some(one => uncounted(one.text) === uncounted(text));
  const filled = before.shown?.filled ?? [];
  const isFormAgain = filled.length > 0 && filled.every(name => now?.fields.includes(name));
  const messages = [...alerts, ...(now?.messages ?? []).filter(one => isNew(one) && !isHint(one))];
  const verdict = judgeAnswer({
    ...{ name, sent, hasEffect, messages },
    ...(!isSameDocument && { headline: now?.headline ?? '', isFormAgain }),
  });
  if (verdict?.is === 'refused' && !isSameDocument) for (const { text } of messages) refusals.add(uncounted(text));
  return verdict;
}

const refusal = ({ text }: SiteVerdict) => ({ ok: false, reason: 'refused', error: `网站没有接受：${text}` });

/** Whether a step, or one inside it, has failed because its site has refused a submission: it is of no use to do it again. */
export const isRefused = ({ reason, children = [] }: TraceEntry): boolean =>
  reason === 'refused' || children.some(child => isBlockingFailure(child) && isRefused(child));

/** Waits for the site's answer to an action, and for the navigation or the closing of the dialog that it should cause. */
export async function awaitAnswer(
  step: BrowserSkillStep,
  run: SkillRun,
  page: WebContents,
  { before, submission }: { before: PageBefore; submission?: Submission },
): Promise<Partial<TraceEntry>> {
  const isInDialog = step.locator?.scope === 'dialog';
  const asked = submission && { stepId: step.id, name: progressIntent(step), isInDialog, page, before, submission };
  const { verdict } = asked ? await judge(asked, run) : {};
  lastAsked(run).asked = verdict?.is === 'refused' ? undefined : asked;
  if (verdict?.is === 'refused') return refusal(verdict);
  const doubt = verdict && { doubt: verdict.text };
  const navigation =
    step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, before.address) } : {};
  const closing = before.dialog !== undefined ? await waitForDialogClosed(run, page, step, asked) : undefined;
  return { ...doubt, ...navigation, ...closing };
}

/**
 * A dialog's final button is done only when the dialog has closed or, once the site has accepted what was sent, shows something else or the page
 * says that it is done: until then its request may still be running. Returns the fields of a failure otherwise, with what the dialog says.
 */
async function waitForDialogClosed(
  run: SkillRun,
  page: WebContents,
  step: BrowserSkillStep,
  asked: Asked | undefined,
): Promise<Partial<TraceEntry> | undefined> {
  const limitMs = limitOf(step.waitForMs);
  const earlier = new Set(asked?.before.shown?.messages.map(({ id }) => id));
  let isPraised = false; // such messages soon go
  const ended = await settle<{ verdict?: SiteVerdict }>(run, {
    limitMs,
    everyMs: waitMs.look,
    async look() {
      if (page.isDestroyed()) return { found: {} }; // the dialog closed with its page
      const answer = await askDialog(run, page, step);
      if (answer.status === 'ok' && !answer.present && !answer.busy) return { found: {} };
      const { verdict, now }: Judged = asked ? await judge(asked, run) : {};
      if (verdict?.is === 'refused') return { found: { verdict } };
      isPraised ||= now?.messages.some(message => praises(message) && !earlier.has(message.id)) ?? false;
      const isAnswered = answer.status === 'ok' && !answer.busy && (isPraised || answer.text !== asked?.before.dialog);
      // Forms may ask the site about a field before they send anything.
      const isWrong = now?.messages.some(({ kind }) => kind === 'field');
      if (!asked?.submission.sent.length || !isAnswered || isWrong) return undefined;
      return { found: { verdict }, stableMs: waitMs.answeredDialog, sign: answer.text };
    },
    onWait: isFirst =>
      isFirst && run.progress({ stage: 'waiting-for-dialog-result', stepId: step.id, intent: step.intent ?? '', timeoutMs: limitMs }),
  });
  if (ended?.verdict?.is === 'refused') return refusal(ended.verdict);
  if (ended) return ended.verdict && { doubt: ended.verdict.text };
  return { ok: false, reason: 'dialog-result-timeout', error: dialogStillOpen };
}

/** Waits until the page has loaded another address, or its own anew: many forms are sent to the address that shows them. */
export async function waitForNavigationEffect(run: SkillRun, page: WebContents, step: BrowserSkillStep, before: string): Promise<boolean> {
  const limitMs = Math.min(30_000, limitOf(step.navigationTimeoutMs));
  let hasChanged = false;
  await settle(run, {
    limitMs,
    everyMs: waitMs.lookAtLoading,
    async look() {
      if (page.isDestroyed()) return undefined;
      hasChanged ||= before !== '' && (addressOf(page) !== before || run.requests.hasLeft(page));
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
  await awaitDocument(page, waitMs.transfer, run);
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
  return { ok: false, reason: 'refused', error };
}

/** Such clicks may well lead to a page with a field for a password. */
const concernsAccounts = /登录|登入|登出|退出|注销|账号|帐号|密码|用户|员工|成员|(log|sign) ?(in|on|out|off)/i;

/**
 * What shows only after the last step of a run, a row or a list item: a message that comes late, or a page that tells that nothing was saved.
 * Returns fields of a result; undefined if all is well.
 */
export async function finalAnswer(
  run: SkillRun,
  last: TraceEntry | undefined,
): Promise<(Pick<TraceEntry, 'ok'> & Partial<TraceEntry>) | undefined> {
  const { asked } = lastAsked(run);
  lastAsked(run).asked = undefined;
  const question = takeQuestions(run);
  if (question.error) return { ...question, ok: false };
  if (!last?.ok) return undefined;
  const isLast = asked?.stepId === last.stepId && !asked.page.isDestroyed(); // else the page may have become another one
  const { verdict }: Judged = isLast ? await judge(asked, run) : {};
  if (verdict?.is === 'refused') return refusal(verdict);
  const lost = await findLostResult(run, last);
  if (lost) return { ok: false, reason: 'result-lost', error: lost };
  return verdict && !last.doubt ? { ok: true, doubt: verdict.text } : undefined;
}

/**
 * Sites answer a submission with a sign-in page when the sign-in has expired, or with an error page: the clicks have worked, but nothing was
 * saved.
 */
async function findLostResult(run: SkillRun, last: TraceEntry): Promise<string> {
  const page = run.browser.getActiveWebContents();
  const before = addressBeforeAction(run);
  if (!page || !before || !maySubmit(last.action)) return '';
  if (concernsAccounts.test(String(last.intent ?? ''))) return '';
  await run.requests.settled(page); // the page may leave only when it has its answer
  await awaitPage(page, run);
  const address = addressOf(page);
  if (!address || withoutQuery(address) === withoutQuery(before)) return '';
  const problem = await whyNoData(run);
  // A record that has just been deleted is no longer found.
  return problem && problem.status !== 404 ? `最后一步之后${problem.sentence}，内容可能没有保存，请核对后再决定是否重试` : '';
}
