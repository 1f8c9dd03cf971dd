import type { WebContents } from 'electron';
import { type Acceptance, acceptanceOf, type PageEffect, uncounted } from '../../common/skill/acceptance';
import { closesDialog, maySubmit, runsOtherSteps } from '../../common/skill/actions';
import type { SiteMessage, StepLocator } from '../../common/skill/pageOperations';
import { isBlockingFailure, type TraceEntry } from '../../common/skill/run';
import {
  complains,
  decisive,
  judgeAnswer,
  judgeAsTaught,
  praises,
  type SiteVerdict,
  savesForm,
  submits,
  tellsDone,
} from '../../common/skill/siteVerdict';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { callInFrame } from '../callInPage';
import { noteExpectedTexts } from './expectedTexts';
import { addressBeforeAction } from './lastAction';
import { perRun } from './perRun';
import { progressIntent } from './progress';
import { askDialog } from './ready';
import type { Submission } from './requestLog';
import { askUntil, limitOf, settle } from './settle';
import { digestFor, effectsOf, isFormKept, lookAtPage, newTextsOf, pageMessageOf, type Shown, toMessage } from './shownAnswer';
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

const look = (run: SkillRun, { page, locator, taught }: Pick<Asked, 'page' | 'locator' | 'taught'>) =>
  lookAtPage(operation => run.operate(page, operation), addressOf(page), { locator, withTexts: taught !== undefined });

export async function lookBefore(step: BrowserSkillStep, run: SkillRun, page: WebContents): Promise<PageBefore> {
  const submitsDialog = closesDialog(step.action) && step.locator?.scope === 'dialog' && !run.nextLocator;
  const [dialog, shown] = await Promise.all([
    submitsDialog ? askDialog(run, page, step) : undefined,
    maySubmit(step.action) ? look(run, { page, locator: step.locator, taught: acceptanceOf(step.ui) }) : undefined,
    maySubmit(step.action) && noteExpectedTexts(run, page),
  ]);
  return { ...(dialog?.status === 'ok' && dialog.present && { dialog: dialog.text }), address: addressOf(page), shown };
}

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
  const now = await look(run, previous);
  const isSameDocument = now !== undefined && now.document === previous.before.shown?.document;
  return (isSameDocument && decisive(newMessages(previous, run, now))?.text) || '';
}

/** A refusal of the previous action that the page has shown only after that step had ended: forms check their fields in the background. */
export function lateRefusal(run: SkillRun, page: WebContents, { shown }: PageBefore): Partial<TraceEntry> | undefined {
  const { asked } = lastAsked(run);
  const isSameDocument = shown !== undefined && shown.document === asked?.before.shown?.document;
  const verdict = asked?.page === page && isSameDocument && !asked.isCompared ? judgeBy(asked, run, shown) : undefined;
  run.dialogs.take('notices'); // those of earlier steps
  return verdict?.is === 'refused' ? refusal({ ...verdict, text: `${asked?.name}：${verdict.text}` }) : undefined;
}

/** An action that may have submitted something, whose answer can still come. */
interface Asked {
  stepId: string;
  name: string;
  locator?: StepLocator;
  page: WebContents;
  before: PageBefore;
  submission: Submission;
  /** How the site has accepted it in the demonstration. */
  taught?: Acceptance;
  /** What has come of it so far. A message counts although it has vanished. */
  seen: { effects: Set<PageEffect>; messages: Map<string, SiteMessage>; texts: Map<string, string>; alerts: string[] };
  /** Whether the comparison with the demonstration has ended. */
  isCompared?: boolean;
}
const lastAsked = perRun(() => ({
  asked: undefined as Asked | undefined,
  previous: undefined as Asked | undefined,
  refusals: new Set<string>(),
  /** All that has come up beside a form after an action. */
  beside: new Set<string>(),
}));

interface Judged {
  verdict?: SiteVerdict;
  /** What the page shows by then. */
  now?: Shown;
}

/** Waits for the site's answer. Returns what the page then shows; null if it is still leaving. */
async function lookAtAnswer(asked: Asked, run: SkillRun): Promise<Shown | undefined | null> {
  const { page, submission } = asked;
  await run.requests.answered(page, submission);
  const isLeaving = !page.isDestroyed() && page.isWaitingForResponse();
  if (submission.sent.length === 0 && isLeaving) return null;
  if (submission.sent.some(({ isDocument }) => isDocument)) await awaitPage(page, run);
  return look(run, asked);
}

/** Whether the site has accepted an action, as far as it has answered by now. */
async function judge(asked: Asked, run: SkillRun): Promise<Judged> {
  const now = await lookAtAnswer(asked, run);
  return now === null ? {} : { verdict: judgeBy(asked, run, now), now };
}

const alertsOf = (run: SkillRun) => run.dialogs.take('notices').map(({ text }) => text);

/** What a page has told since an action: an element or a text that wasn't there before, or in another document a text that the last one didn't have. */
function newMessages({ before }: Asked, run: SkillRun, now: Shown | undefined): SiteMessage[] {
  const earlier = before.shown?.messages ?? [];
  const isSameDocument = now?.document === before.shown?.document;
  const signOf = ({ id, text }: SiteMessage) => `${isSameDocument ? id : ''} ${uncounted(text)}`;
  const known = new Set(earlier.map(signOf));
  // A form that comes back still shows what has refused it before.
  const { refusals } = lastAsked(run);
  return (now?.messages ?? []).filter(one => !known.has(signOf(one)) || (!isSameDocument && refusals.has(uncounted(one.text))));
}

/** What the site has said since an action, but for texts that are `expected` beside its form. */
function saidSince({ seen }: Asked, pageMessage: string | undefined, expected: (text: string) => boolean): SiteMessage[] {
  const marked = [...[...seen.alerts, ...(pageMessage ? [pageMessage] : [])].map(toMessage), ...seen.messages.values()];
  const texts = [...seen.texts.values()].filter(text => !expected(text) && !marked.some(one => one.text.includes(text)));
  const reason = texts.filter(text => !tellsDone(text)).join(' ');
  const toText = (kind: 'done' | 'text') => (text: string) => ({ id: '', kind, text, tone: '' }) as const;
  return [...marked, ...texts.filter(tellsDone).map(toText('done')), ...(reason ? [toText('text')(reason)] : [])];
}

/** Compares what has come of an action so far with its demonstration. */
async function compare(asked: Asked, run: SkillRun, taught: Acceptance, before: Shown, isOver: boolean) {
  const shown = (await lookAtAnswer(asked, run)) ?? undefined;
  const now = shown?.isLoading && !isOver ? undefined : shown;
  const { submission, seen } = asked;
  const { refusals, beside } = lastAsked(run);
  seen.alerts.push(...alertsOf(run));
  for (const one of newMessages(asked, run, now)) seen.messages.set(one.id + one.text, one);
  const effects = now ? effectsOf(before, now, submission) : [];
  for (const effect of effects) seen.effects.add(effect);
  for (const text of now ? newTextsOf(before, now, effects, refusals) : []) seen.texts.set(uncounted(text), text);
  const pageMessage = now && pageMessageOf(before, now);
  const digest = digestFor(before);
  const wasShown = (text: string) => taught.beside?.includes(digest(text)) ?? false;
  const messages = saidSince(asked, pageMessage, wasShown);
  const isFormAgain = now !== undefined && now.document !== before.document && !effects.includes('left');
  const isOther = messages.some(({ kind, text, isOfRecord }) => kind !== 'done' && !isOfRecord && !wasShown(text));
  const said = [...messages.map(({ text }) => text), ...seen.texts.values()];
  const same = said.find(text => digest(text) === taught.message);
  const isSame = same !== undefined && (taught.effects.length > 0 || tellsDone(same) || !isOther);
  // A form that is loaded again is empty whatever the site has answered.
  const isSilent = !pageMessage && seen.alerts.length === 0 && !(isFormAgain && isOther);
  const verdict = judgeAsTaught({
    taught,
    sent: submission.sent,
    effects: [...seen.effects],
    messages,
    saysTaught: taught.message === undefined ? isSilent : isSame,
    isFormAgain,
    isFormKept: now !== undefined && isFormKept(before, now, taught, beside) && !said.some(wasShown),
    isOver,
  });
  for (const text of verdict ? seen.texts.keys() : []) {
    beside.add(text);
    if (verdict !== 'done' && verdict?.is === 'refused') refusals.add(text);
  }
  return verdict;
}

function judgeBy(asked: Asked, run: SkillRun, now: Shown | undefined): SiteVerdict | undefined {
  const { name, locator, before, submission } = asked;
  const { sent, hasRequested } = submission;
  const isSameDocument = now?.document === before.shown?.document;
  const hasEffect = hasRequested || !isSameDocument || now?.dialog !== before.shown?.dialog;
  const alerts = alertsOf(run).map(toMessage);
  // A field that was wrong before keeps its message when the page refuses the form. Other buttons, such as a calendar's, don't concern it.
  const concernsForm = !hasEffect && (locator?.scope === 'dialog' || savesForm(name));
  const added = new Set(newMessages(asked, run, now));
  const isNew = (one: SiteMessage) => added.has(one) || (one.kind === 'field' && concernsForm);
  const filled = before.shown?.filled ?? [];
  const isFormAgain = filled.length > 0 && filled.every(name => now?.fields.includes(name));
  const messages = [...alerts, ...(now?.messages ?? []).filter(one => one.kind !== 'text' && isNew(one))];
  const verdict = judgeAnswer({
    ...{ name, sent, hasEffect, messages },
    ...(!isSameDocument && { headline: now?.headline ?? '', isFormAgain }),
  });
  if (verdict?.is === 'refused' && !isSameDocument) for (const { text } of messages) lastAsked(run).refusals.add(uncounted(text));
  return verdict;
}

/**
 * Waits for a page that sends only after a while, where something should be sent and nothing has come of the action yet. Returns what the page then
 * shows if it has done something else.
 */
async function awaitSending(asked: Asked, run: SkillRun): Promise<Shown | undefined> {
  const { page, submission, before, taught, name } = asked;
  const { shown } = before;
  const isUnderWay = () =>
    submission.sent.length > 0 || page.isDestroyed() || page.isWaitingForResponse() || (!taught && submission.hasRequested);
  if (!shown || !(taught || submits(name)) || isUnderWay()) return undefined;
  // The page's own clock counts: where the page or the computer is busy, it also sends later.
  let isOver = false;
  const timer = callInFrame(page, `new Promise(done => setTimeout(done, ${waitMs.lateSending}))`);
  timer.then(
    () => {
      isOver = true;
    },
    () => {}, // the page shows another document, which the next look finds
  );
  const wait = () =>
    settle<Shown | undefined>(run, {
      limitMs: waitMs.target,
      everyMs: waitMs.lookAtLoading,
      async look() {
        if (isOver || isUnderWay()) return { found: undefined };
        const now = await look(run, asked);
        if (!now) return undefined;
        const isChanged = now.document !== shown.document || now.dialog !== shown.dialog || now.title !== shown.title;
        const known = new Set(shown.messages.map(({ id, text }) => id + text));
        const isRefused = now.messages.some(({ id, kind, text }) => (kind === 'field' || complains(text)) && !known.has(id + text));
        return isChanged || isRefused || effectsOf(shown, now, submission).length > 0 ? { found: now } : undefined;
      },
    });
  const ended = await run.requests.goOnActing(page, wait);
  return ended && submission.sent.length === 0 && !page.isWaitingForResponse() ? ended : undefined;
}

/** Waits until a document that answers a form is complete: what is wrong may stand at its end, after a slow script. */
async function awaitWholeAnswer(asked: Asked, run: SkillRun) {
  const { page, submission } = asked;
  if (!submission.sent.some(({ isDocument }) => isDocument)) return;
  await run.requests.answered(page, submission);
  await awaitPage(page, run);
  await askUntil(run, {
    limitMs: waitMs.document,
    everyMs: waitMs.lookAtLoading,
    ask: () => look(run, asked),
    isGood: now => !now?.isLoading,
  });
}

/** What the site says to an action, as soon as that is certain. */
async function firstVerdict(asked: Asked, run: SkillRun): Promise<SiteVerdict | undefined> {
  const {
    taught,
    page,
    before: { shown },
  } = asked;
  const already = await awaitSending(asked, run);
  await awaitWholeAnswer(asked, run);
  if (!taught || !shown) return already ? judgeBy(asked, run, already) : (await judge(asked, run)).verdict;
  asked.isCompared = true;
  const soon = await settle(run, {
    limitMs: waitMs.effects + Math.min(2 * (taught.afterMs ?? 0), waitMs.lateEffects),
    everyMs: waitMs.lookAtLoading,
    async look() {
      const verdict = await compare(asked, run, taught, shown, false);
      return verdict && { found: verdict };
    },
  });
  if (!soon) {
    // Some pages load their records, or the next page, before they close a form.
    await run.requests.settled(page);
    await awaitPage(page, run);
  }
  const verdict = soon ?? (await compare(asked, run, taught, shown, true));
  return verdict === 'done' ? undefined : verdict;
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
  const asked: Asked | undefined = submission && {
    ...{ stepId: step.id, name: progressIntent(step), locator: step.locator, page, before, submission },
    taught: acceptanceOf(step.ui),
    seen: { effects: new Set(), messages: new Map(), texts: new Map(), alerts: [] },
  };
  const verdict = asked && (await firstVerdict(asked, run));
  lastAsked(run).asked = verdict?.is === 'refused' ? undefined : asked;
  if (verdict?.is === 'refused') return refusal(verdict);
  const doubt = verdict && { doubt: verdict.text };
  const navigation =
    step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, before.address) } : {};
  const awaitsClosing = before.dialog !== undefined && !(asked?.isCompared && (verdict || !asked.taught?.effects.includes('closed')));
  const closing = awaitsClosing ? await waitForDialogClosed(run, page, step, asked) : undefined;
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
      const { verdict, now }: Judged = asked && !asked.isCompared ? await judge(asked, run) : {};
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
  if (!problem || problem.status === 404) return ''; // a record that has just been deleted is no longer found
  const { sentence, status = 0 } = problem;
  const reason = status >= 500 && last.doubt && last.doubt !== sentence ? `（${last.doubt}）` : '';
  return `最后一步之后${sentence}${reason}，内容可能没有保存，请核对后再决定是否重试`;
}
