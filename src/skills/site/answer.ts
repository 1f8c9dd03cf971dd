import type { WebContents } from 'electron';
import { acceptanceOf } from '../../../common/skill/acceptance';
import { closesDialog, maySubmit, runsOtherSteps } from '../../../common/skill/actions';
import { isBlockingFailure, type TraceEntry } from '../../../common/skill/run';
import { decisive, praises, type SiteVerdict } from '../../../common/skill/siteVerdict';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { perRun } from '../perRun';
import { progressIntent } from '../progress';
import { askDialog } from '../ready';
import { limitOf, settle } from '../settle';
import type { SkillRun } from '../skillRun';
import { addressOf, awaitDocument, awaitPage, withoutQuery } from '../transport';
import { waitMs } from '../waitTimes';
import { noteExpectedTexts } from './expectedTexts';
import { noteExpiredSignIn } from './expiredSignIn';
import { type Asked, awaitLateQuestion, firstVerdict, isFormThere, type Judged, judge, judgeBy, look, type PageBefore } from './judgement';
import { addressBeforeAction } from './lastAction';
import type { Submission } from './requestLog';
import { newMessagesOf } from './shownAnswer';
import { type NoData, problemOf, whyNoData } from './whyNoData';

// What a site answers to an action: whether it was done can only be told from there. The first part belongs to each step, the second to the end
// of a run, of a row or of a list item.

const dialogStillOpen = '点击后弹窗在等待时间内没有关闭，无法确认操作已经提交；已停止，避免继续误操作';

export async function lookBefore(step: BrowserSkillStep, run: SkillRun, page: WebContents): Promise<PageBefore> {
  const submitsDialog = closesDialog(step.action) && step.locator?.scope === 'dialog' && !run.nextLocator;
  const [dialog, shown, problem] = await Promise.all([
    submitsDialog ? askDialog(run, page, step) : undefined,
    maySubmit(step.action) ? look(run, { page, locator: step.locator, taught: acceptanceOf(step.ui) }) : undefined,
    maySubmit(step.action) ? problemOf(page, step.locator, null).catch(() => null) : null, // the page has gone, or shows a dialog
    maySubmit(step.action) && noteExpectedTexts(run, page),
  ]);
  return {
    ...(dialog?.status === 'ok' && dialog.present && { dialog: dialog.text }),
    ...{ address: addressOf(page), shown, signIn: problem?.signIn },
  };
}

const lastAsked = perRun(() => ({ asked: undefined as Asked | undefined, previous: undefined as Asked | undefined }));

/** Call when something else is done to the page: what it says from then on may be about that. */
export function forgetLastAnswer(run: SkillRun) {
  const state = lastAsked(run);
  state.previous = state.asked;
  state.asked = undefined;
}

/** What the page has told since the action before this one, if that has left it where it was: the reason why this one finds nothing. */
export async function toldByLastPage(run: SkillRun): Promise<string> {
  const { previous } = lastAsked(run);
  if (!previous || previous.page.isDestroyed()) return '';
  const { shown } = previous.before;
  const now = await look(run, previous);
  return (now && now.document === shown?.document && decisive(newMessagesOf(shown, now))?.text) || '';
}

/** A refusal of the previous action that the page has shown only after that step had ended: forms check their fields in the background. */
export function lateRefusal(run: SkillRun, page: WebContents, { shown }: PageBefore): Partial<TraceEntry> | undefined {
  const { asked } = lastAsked(run);
  const isSameDocument = shown !== undefined && shown.document === asked?.before.shown?.document;
  const verdict = asked?.page === page && isSameDocument && !asked.isCompared ? judgeBy(asked, run, shown) : undefined;
  run.dialogs.take('notices'); // those of earlier steps
  return verdict?.is === 'refused' ? refusal({ ...verdict, text: `${asked?.name}：${verdict.text}` }) : undefined;
}

const refusal = ({ text }: SiteVerdict) => ({ ok: false, reason: 'refused', error: `网站没有接受：${text}` });

/** Why the page has disabled a step's target: forms do so as long as they don't accept what a field holds. */
export async function refusalByField(
  step: BrowserSkillStep,
  run: SkillRun,
  page: WebContents,
): Promise<ReturnType<typeof refusal> | undefined> {
  const shown = await look(run, { page, locator: step.locator });
  const wrong = decisive(shown?.messages.filter(({ kind, isOfRecord }) => kind === 'field' && !isOfRecord) ?? []);
  return wrong && refusal({ is: 'refused', text: wrong.text });
}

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
  const asked: Asked | undefined = submission && {
    ...{ stepId: step.id, name: progressIntent(step), locator: step.locator, page, before, submission },
    taught: acceptanceOf(step.ui),
    seen: { effects: new Set(), messages: new Map(), texts: new Map(), alerts: [] },
  };
  const verdict = asked && (await firstVerdict(asked, run));
  lastAsked(run).asked = verdict?.is === 'refused' ? undefined : asked;
  if (asked && verdict?.is === 'refused') {
    // The page to which it has led may tell why: the sign-in may have expired.
    const reason = verdict.isUnexplained ? await judgeLastPage(run, { action: step.action, intent: asked.name }, asked) : undefined;
    return refusal(reason ?? verdict);
  }
  if (asked) await awaitLateQuestion(asked, run);
  const doubt = verdict && { doubt: verdict.text };
  const navigation =
    step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, before.address) } : {};
  const awaitsClosing = before.dialog !== undefined && !(asked?.isCompared && (verdict || !asked.taught?.effects.includes('closed')));
  const closing = awaitsClosing ? await waitForDialogClosed(run, page, step, asked) : undefined;
  return { ...doubt, ...navigation, ...closing };
}

/** Whether a step's dialog has closed although one is open: that lay behind it, as a chat box does, and isn't the one that has the step's target. */
async function hasUncoveredAnother({ page, locator, before: { shown }, taught }: Asked, run: SkillRun): Promise<boolean> {
  const now = await look(run, { page, locator, taught });
  if (!now || !shown?.behind.includes(now.dialog)) return false;
  const target = await run.operate(page, { kind: 'probe', locator });
  return target.status === 'ok' && target.count === 0 && !target.isDisabled;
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
      const isReady = answer.status === 'ok' && !answer.busy;
      if (isReady && (!answer.present || (asked && (await hasUncoveredAnother(asked, run))))) return { found: {} };
      const { verdict, now }: Judged = asked && !asked.isCompared ? await judge(asked, run) : {};
      if (verdict?.is === 'refused') return { found: { verdict } };
      isPraised ||= now?.messages.some(message => praises(message) && !earlier.has(message.id)) ?? false;
      const isAnswered = isReady && (isPraised || answer.text !== asked?.before.dialog);
      // Forms may ask the site about a field before they send anything.
      const isWrong = now?.messages.some(({ kind }) => kind === 'field');
      if (!asked?.submission.sent.length || !isAnswered || isWrong) return undefined;
      return { found: { verdict }, stableMs: waitMs.answeredDialog, sign: answer.text };
    },
    onWait: isFirst =>
      isFirst && run.progress({ stage: 'waiting-for-dialog-result', stepId: step.id, intent: step.intent ?? '', timeoutMs: limitMs }),
  });
  if (ended?.verdict?.is === 'refused') return refusal(ended.verdict);
  if (ended || asked?.isCompared) return ended?.verdict && { doubt: ended.verdict.text };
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
  const { verdict }: Judged = isLast && !asked.isCompared ? await judge(asked, run) : {};
  if (verdict?.is === 'refused') return refusal(verdict);
  const ofPage = await judgeLastPage(run, last, asked);
  if (ofPage?.is === 'refused')
    return { ok: false, reason: 'result-lost', error: `最后一步之后${ofPage.text}，内容可能没有保存，请核对后再决定是否重试` };
  const doubt = verdict ?? ofPage;
  return doubt && !last.doubt ? { ok: true, doubt: doubt.text } : undefined;
}

/**
 * What the page tells to which a submission has led. Sites show a sign-in page when the sign-in has expired: the clicks have worked, but nothing was
 * saved. After an error page, or none at all, something may have been saved, so the user has to look before it is submitted again.
 */
async function judgeLastPage(run: SkillRun, last: Pick<TraceEntry, 'action' | 'intent'>, asked?: Asked): Promise<SiteVerdict | undefined> {
  const page = run.browser.getActiveWebContents();
  const before = addressBeforeAction(run);
  if (!page || !before || !maySubmit(last.action)) return undefined;
  if (concernsAccounts.test(String(last.intent ?? ''))) return undefined;
  await run.requests.settled(page); // the page may leave only when it has its answer
  await awaitPage(page, run);
  const address = addressOf(page);
  const isSameDocument = withoutQuery(address) === withoutQuery(before) && !run.requests.hasLeft(page);
  if (!address) return undefined;
  const problem = isSameDocument ? await problemInFrame(run, asked) : await whyNoData(run);
  if (!problem || problem.status === 404) return undefined; // a record that has just been deleted is no longer found
  if (problem.status !== undefined) return { is: 'doubtful', text: problem.sentence };
  if (isNoSignIn(problem, asked?.before)) return undefined;
  noteExpiredSignIn(run);
  return { is: 'refused', text: problem.sentence };
}

/** Why the frame in which something was submitted holds no data now, if it shows another document. */
async function problemInFrame(run: SkillRun, asked?: Asked): Promise<NoData | null> {
  if (!asked?.locator?.inFrame || asked.page.isDestroyed()) return null;
  const now = await look(run, asked);
  if (!now || now.document === asked.before.shown?.document) return null;
  return problemOf(asked.page, asked.locator).catch(() => null); // the page has gone, or shows a dialog
}

/** Whether a form with a password has come back, which only looks like a sign-in page, or a new password needs a new sign-in. */
function isNoSignIn({ signIn }: NoData, { signIn: known, shown }: Partial<PageBefore> = {}): boolean {
  if (!signIn || !known) return false;
  const { filled = [], entered = {} } = shown ?? {};
  const changesPassword = known.forms.length > 0 && filled.length > 0 && filled.every(name => !entered[name]);
  const isKnownForm = (form: string) => isFormThere(known, new Set(form.split(' ')));
  return changesPassword || (signIn.forms.every(isKnownForm) && signIn.words.every(word => known.words.includes(word)));
}
