import type { WebContents } from 'electron';
import { type Acceptance, compareDigests, type PageEffect, uncounted } from '../../../common/skill/acceptance';
import type { SiteMessage, StepLocator } from '../../../common/skill/pageOperations';
import { isUnsent, judgeAnswer, judgeAsTaught, type SiteVerdict } from '../../../common/skill/siteVerdict';
import { complains, savesForm, submits, tellsDone } from '../../../common/skill/siteWords';
import { callInFrame } from '../../callInPage';
import { perRun } from '../perRun';
import { askUntil, settle } from '../settle';
import type { SkillRun } from '../skillRun';
import { addressOf, awaitPage } from '../transport';
import { waitMs } from '../waitTimes';
import type { Submission } from './requestLog';
import {
  changesSince,
  digestFor,
  effectsOf,
  isFormKept,
  isNextRecord,
  lookAtPage,
  messagesIn,
  newMessagesOf,
  type Said,
  type Shown,
  toMessage,
} from './shownAnswer';
import type { SignInSigns } from './whyNoData';

// What has come of an action that may have submitted something: told by its demonstration or, without one, by the data and the words of the page.

/** The page before an action, against which the answer is told. */
export interface PageBefore {
  address: string;
  /** What the dialog says that the action should close. */
  dialog?: string;
  shown?: Shown;
  signIn?: SignInSigns;
}

/** An action that may have submitted something, whose answer can still come. */
export interface Asked {
  stepId: string;
  name: string;
  locator?: StepLocator;
  page: WebContents;
  before: PageBefore;
  submission: Submission;
  /** How the site has accepted it in the demonstration. */
  taught?: Acceptance;
  /** What has come of it so far. */
  seen: Said & { effects: Set<PageEffect>; texts: Map<string, string> };
  /** Whether the comparison with the demonstration has ended. */
  isCompared?: boolean;
}

/** What earlier actions of a run have shown, digits aside. */
const shownEarlier = perRun(() => ({
  refusals: new Set<string>(),
  /** All that has come up beside a form after an action. */
  beside: new Set<string>(),
}));

export const look = (run: SkillRun, { page, locator, taught }: Pick<Asked, 'page' | 'locator' | 'taught'>) =>
  lookAtPage(operation => run.operate(page, operation), addressOf(page), { locator, withTexts: taught !== undefined });

export interface Judged {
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
export async function judge(asked: Asked, run: SkillRun): Promise<Judged> {
  const now = await lookAtAnswer(asked, run);
  return now === null ? {} : { verdict: judgeBy(asked, run, now), now };
}

/** Some pages tell the reason of a refusal only a while after the site's answer. */
const judgeWithReason = (asked: Asked, run: SkillRun) =>
  askUntil(run, {
    limitMs: waitMs.effects,
    everyMs: waitMs.lookAtLoading,
    ask: () => judge(asked, run),
    isGood: ({ verdict }) => !verdict?.isUnexplained,
  });

/** Whether a form with a password stands there again, by all that is named there. Records that it lists may have been added. */
export const isFormThere = ({ forms }: SignInSigns, named: Set<string>) =>
  forms.some(form => form.split(' ').every(name => named.has(name)));

/** What an action has sent. An answer that holds its form again says nothing: that may have a field for a password, as sign-in pages do. */
function answersTo({ before, submission }: Asked) {
  const { signIn } = before;
  const isFormAgain = ({ body = '' }) =>
    signIn !== undefined && /^\s*</.test(body) && isFormThere(signIn, new Set(body.split(/[\s"'<>=]+/)));
  return submission.sent.map(one => (isFormAgain(one) ? { ...one, body: undefined } : one));
}

const alertsOf = (run: SkillRun) => run.dialogs.take('notices').map(({ text }) => text);

/** What the site has said since an action, but for texts that are `expected` beside its form. */
function saidSince({ seen }: Asked, expected: (text: string) => boolean): SiteMessage[] {
  const marked = messagesIn(seen);
  const texts = [...seen.texts.values()].filter(text => !expected(text) && !marked.some(one => one.text.includes(text)));
  const reason = texts.filter(text => !tellsDone(text)).join(' ');
  const toText = (kind: 'done' | 'text') => (text: string) => ({ id: '', kind, text, tone: '' }) as const;
  return [...marked, ...texts.filter(tellsDone).map(toText('done')), ...(reason ? [toText('text')(reason)] : [])];
}

const noteMessages = ({ seen }: Asked, messages: SiteMessage[]) => {
  for (const one of messages) seen.messages.set(one.kind + one.id + one.text, one);
};

/** Adds what the page shows now to what has come of an action. Returns what the page has done since. */
function noteChanges(asked: Asked, run: SkillRun, before: Shown, now: Shown, expected: (text: string) => boolean): PageEffect[] {
  const { submission, seen } = asked;
  const { refusals, beside } = shownEarlier(run);
  const { effects, messages, texts, pageMessage, failures } = changesSince(before, now, submission, refusals);
  noteMessages(asked, messages);
  for (const effect of effects) seen.effects.add(effect);
  const isNext = isNextRecord(before, now, submission, beside);
  for (const text of texts) if (!isNext || complains(text)) seen.texts.set(uncounted(text), text);
  // A page that is nothing but a message may go on by itself after some seconds. Error pages are often longer.
  seen.pageMessage = pageMessage ?? failures.find(text => !expected(text)) ?? seen.pageMessage;
  return effects;
}

/** Compares what has come of an action so far with its demonstration. */
async function compare(asked: Asked, run: SkillRun, taught: Acceptance, before: Shown, isOver: boolean) {
  const shown = (await lookAtAnswer(asked, run)) ?? undefined;
  const now = shown?.isLoading && !isOver ? undefined : shown;
  const sent = answersTo(asked);
  const { seen } = asked;
  const { refusals, beside } = shownEarlier(run);
  const digest = digestFor(before);
  const { beside: shownBeside = [] } = taught;
  const wasShown = (text: string) => shownBeside.some(one => compareDigests(one, digest(text)) === 'same');
  seen.alerts.push(...alertsOf(run));
  const effects = now ? noteChanges(asked, run, before, now, wasShown) : [];
  const isHeldBack = isOver && isUnsent({ taught, sent });
  // Many forms check a field while it is filled in. What they hold back then has its reason on the page before it is submitted.
  if (isHeldBack && effects.length === 0)
    noteMessages(asked, now?.messages.filter(({ kind, isOfRecord }) => kind === 'field' && !isOfRecord) ?? []);
  // A site may add a hint to what it says of a success.
  const beginsAsShown = (text: string) =>
    [...text.matchAll(/(?=[，。！；,;!])|(?<=[，。！；,;!])|$/g)].some(end => wasShown(text.slice(0, end.index)));
  // Many pages have one red line for all that they say.
  const messages = saidSince(asked, wasShown).map(one => (wasShown(one.text) ? { ...one, tone: '' as const } : one));
  const isFormAgain = now !== undefined && now.document !== before.document && !effects.includes('left');
  const isOther = messages.some(({ kind, text, isOfRecord }) => kind !== 'done' && !isOfRecord && !wasShown(text));
  const said = [...messages.map(({ text }) => text), ...seen.texts.values()];
  const same = said.find(text => compareDigests(taught.message, digest(text)) === 'same');
  const isSame = same !== undefined && (taught.effects.length > 0 || tellsDone(same) || !isOther);
  // A form that is loaded again is empty whatever the site has answered.
  const isSilent = !seen.pageMessage && seen.alerts.length === 0 && !(isFormAgain && isOther);
  const verdict = judgeAsTaught({
    taught,
    sent,
    effects: [...seen.effects],
    messages,
    saysTaught: taught.message === undefined ? isSilent : taught.message === '' ? isOver && !isOther && !isHeldBack : isSame,
    countsFailure: said.find(text => [taught.message, ...shownBeside].some(one => compareDigests(one, digest(text)) === 'worse')),
    isFormAgain,
    isFormKept: now !== undefined && isFormKept(before, now, beside) && !said.some(beginsAsShown),
    isOver,
  });
  for (const text of verdict ? seen.texts.keys() : []) {
    beside.add(text);
    if (verdict !== 'done' && verdict?.is === 'refused') refusals.add(text);
  }
  return verdict;
}

export function judgeBy(asked: Asked, run: SkillRun, now: Shown | undefined): SiteVerdict | undefined {
  const { name, locator, before, submission } = asked;
  const { hasRequested } = submission;
  const sent = answersTo(asked);
  const { refusals } = shownEarlier(run);
  const isSameDocument = now?.document === before.shown?.document;
  const hasEffect = hasRequested || !isSameDocument || now?.dialog !== before.shown?.dialog;
  const alerts = alertsOf(run).map(toMessage);
  // A field that was wrong before keeps its message when the page refuses the form. Other buttons, such as a calendar's, don't concern it.
  const concernsForm = !hasEffect && (locator?.scope === 'dialog' || savesForm(name));
  const added = new Set(now && newMessagesOf(before.shown, now, refusals));
  const isNew = (one: SiteMessage) => added.has(one) || (one.kind === 'field' && concernsForm);
  const filled = before.shown?.filled ?? [];
  const isFormAgain = filled.length > 0 && filled.every(name => now?.fields.includes(name));
  const messages = [...alerts, ...(now?.messages ?? []).filter(one => one.kind !== 'text' && isNew(one))];
  const verdict = judgeAnswer({
    ...{ name, sent, hasEffect, messages },
    ...(!isSameDocument && { headline: now?.headline ?? '', isFormAgain }),
  });
  if (verdict?.is === 'refused' && !isSameDocument) for (const { text } of messages) refusals.add(uncounted(text));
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
        const isRefused = newMessagesOf(shown, now).some(({ kind, text }) => kind === 'field' || complains(text));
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

/** How long after the site's answer its page may need for what follows. */
const limitFor = ({ afterMs = 0 }: Acceptance) => waitMs.effects + Math.min(2 * afterMs, waitMs.lateEffects);

/** Some pages ask something only a while after the site's answer, such as whether to print. */
export async function awaitLateQuestion({ taught }: Asked, run: SkillRun): Promise<void> {
  const { questions = 0 } = taught ?? {};
  if (!taught || questions === 0) return;
  const look = async () => (run.dialogs.questions() >= questions ? { found: true } : undefined);
  await settle(run, { limitMs: limitFor(taught), everyMs: waitMs.lookAtLoading, look });
}

/** What the site says to an action, as soon as that is certain. */
export async function firstVerdict(asked: Asked, run: SkillRun): Promise<SiteVerdict | undefined> {
  const {
    taught,
    page,
    before: { shown },
  } = asked;
  const already = await awaitSending(asked, run);
  await awaitWholeAnswer(asked, run);
  if (!taught || !shown) return already ? judgeBy(asked, run, already) : (await judgeWithReason(asked, run)).verdict;
  asked.isCompared = true;
  const { submission } = asked;
  let soon: SiteVerdict | 'done' | undefined;
  let answered: number;
  do {
    // The page has its time from the answer on, also from that to a request which follows the first.
    await run.requests.answered(page, submission);
    answered = submission.sent.length;
    soon = await settle(run, {
      limitMs: limitFor(taught),
      everyMs: waitMs.lookAtLoading,
      async look() {
        const verdict = await compare(asked, run, taught, shown, false);
        return verdict && { found: verdict };
      },
    });
  } while (!soon && submission.sent.length > answered);
  if (!soon) {
    // Some pages load their records, or the next page, before they close a form.
    await run.requests.settled(page);
    await awaitPage(page, run);
  }
  const verdict = soon ?? (await compare(asked, run, taught, shown, true));
  return verdict === 'done' ? undefined : verdict;
}
