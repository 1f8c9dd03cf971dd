import { setTimeout as sleep } from 'node:timers/promises';
import type { WebContents, WebFrameMain } from 'electron';
import type { ElementLocator } from '../../../common/locator';
import type { RecordedStep } from '../../../common/recording';
import { type Acceptance, addressFamily, codesOf, haveSameCodes, type PageEffect } from '../../../common/skill/acceptance';
import type { SiteMessage, StepLocator } from '../../../common/skill/pageOperations';
import { hasFailed, readAnswer } from '../../../common/skill/siteVerdict';
import { complains, submits, tellsDone } from '../../../common/skill/siteWords';
import { hearDialogs, isPress } from '../../browser';
import { addressOf, runOp } from '../transport';
import { waitMs } from '../waitTimes';
import { createPageRequests } from './pageRequests';
import { isSending, onlyReads, type Submission } from './requestLog';
import { changesSince, digestFor, lookAtPage, messagesIn, type Said, type Shown } from './shownAnswer';

const maxFrames = 8;
/** Two reports within this time are about the same press. */
const samePressMs = 200;

/** What has come of one press of the mouse, until the next one. */
interface Press extends Said {
  page: WebContents;
  begunAt: number;
  /** The page and its frames before they got the click, by the frame's address. */
  frames: Map<string, Promise<Shown | undefined>>;
  element?: ElementLocator | null;
  submission: Submission;
  digest?(text: string): string;
  effects: PageEffect[];
  /** What else has come up beside the form. */
  texts: Set<string>;
  /** When the site had answered, and how long after that the page was done with the form. */
  answeredAt: number;
  afterMs?: number;
  /** How many questions it has asked, and whether the last one only after the answer. */
  questions: number;
  asksLate?: boolean;
  /** The dialogs that are open before and afterwards. */
  dialogBefore?: string;
  dialog?: string;
  isOver?: boolean;
}

/** Watches how sites accept what is sent while a task is taught. */
export function watchDemonstration() {
  const requests = createPageRequests({ withRunAbort: work => work });
  const pages = new Map<WebContents, { release(): void; press?: Press }>();
  const presses = new Map<RecordedStep, Press>();
  const looking = new Set<Promise<void>>();

  const look = (page: WebContents, locator?: StepLocator | null) =>
    lookAtPage(operation => runOp(page, operation), addressOf(page), { locator, withTexts: true }).catch(() => undefined);

  function track(work: Promise<void>) {
    looking.add(work);
    void work.finally(() => looking.delete(work));
  }

  /** Which frame is clicked is known only afterwards. */
  function lookAtFrames(page: WebContents): Press['frames'] {
    const frames = page.mainFrame.framesInSubtree.filter(({ parent, url }) => parent && /^https?:/.test(url)).slice(0, maxFrames);
    const ofFrame = ({ url }: WebFrameMain) => [url, look(page, { inFrame: true, frameUrl: url })] as const;
    return new Map([['', look(page)], ...frames.map(ofFrame)]);
  }

  async function learn(press: Press) {
    const { page, frames, element } = press;
    const [before, now] = await Promise.all([frames.get((element?.inFrame && element.frameUrl) || ''), look(page, element)]);
    if (!before || !now || now.isLoading) return;
    press.dialogBefore = before.dialog;
    const { effects, messages, texts, pageMessage, failures } = changesSince(before, now, press.submission);
    press.effects = effects;
    for (const one of messages) press.messages.set(one.id + one.text, one);
    for (const text of [...texts, ...failures]) press.texts.add(text);
    press.pageMessage = pageMessage ?? press.pageMessage;
    if (press.answeredAt && isFormDone(press)) press.afterMs ??= Date.now() - press.answeredAt;
    press.digest = digestFor(before);
    press.dialog = now.dialog;
  }

  /** Looks at the page for a while after each answer, since it may show the outcome only then. */
  async function watch(press: Press) {
    let answers = 0;
    while (!press.isOver && !press.page.isDestroyed()) {
      const { sent } = press.submission;
      const isAnswered = sent.length > 0 && !sent.some(isSending);
      if (isAnswered && sent.length !== answers) [press.answeredAt, answers] = [Date.now(), sent.length];
      const limitMs = isFormDone(press) ? waitMs.effects : waitMs.lateEffects;
      if (isAnswered && Date.now() - press.answeredAt < limitMs) await learn(press);
      await sleep(waitMs.look, undefined, { ref: false });
    }
  }

  function begin(page: WebContents, isMouse: boolean) {
    const known = pages.get(page);
    if (!known) return;
    const { press: last } = known;
    if (last) {
      last.isOver = true;
      if (isMouse) track(learn(last));
    }
    const frames: Press['frames'] = isMouse ? lookAtFrames(page) : new Map();
    const entered = new Set<string>();
    const noteFields = (shown: Shown | undefined) => {
      for (const [name, text] of Object.entries(shown?.entered ?? {})) if (text) entered.add(name);
    };
    for (const shown of frames.values()) void shown.then(noteFields);
    const isAnswer = (url: string) => [...new URL(url).searchParams.keys()].some(name => entered.has(name));
    const submission = requests.watchSubmission(page, [...frames.keys()], isAnswer);
    known.press = {
      page,
      begunAt: Date.now(),
      frames,
      submission,
      alerts: [],
      questions: 0,
      effects: [],
      messages: new Map(),
      texts: new Set(),
      answeredAt: 0,
    };
  }

  return {
    /** Call for each page on which the user may do something. */
    follow(page: WebContents) {
      if (pages.has(page) || page.isDestroyed()) return;
      const onInput = (_event: unknown, { type }: { type: string }) => isPress(type) && begin(page, type === 'mouseDown');
      const stopHearing = hearDialogs(page, ({ kind, text }) => {
        const press = pages.get(page)?.press;
        if (kind === 'alert') press?.alerts.push(text);
        else if (press) noteQuestion(press);
      });
      page.on('input-event', onInput);
      pages.set(page, {
        release() {
          stopHearing();
          page.off('input-event', onInput);
        },
      });
      void requests.followLoad(page);
    },
    /** Call when a frame has reported a press of the mouse. The runtime reports it too, unless the frame shows another site. */
    pressed(page: WebContents) {
      if (Date.now() - (pages.get(page)?.press?.begunAt ?? 0) > samePressMs) begin(page, true);
    },
    /** Call when the page has reported a click, which is the last press of the mouse or belongs to it. */
    clicked(page: WebContents, step: RecordedStep) {
      const press = pages.get(page)?.press;
      if (!press || [...presses.values()].includes(press)) return;
      press.element = step.element;
      requests.narrowSubmission(page, press.submission, step.element?.inFrame ? step.element.frameUrl : undefined);
      presses.set(step, press);
      track(watch(press));
    },
    /** Notes in the steps how they were accepted, and leaves out those that were refused and then done again. */
    async finish(steps: RecordedStep[]): Promise<RecordedStep[]> {
      const last = [...presses.values()].at(-1);
      const deadline = Date.now() + waitMs.effects;
      while (last && !last.page.isDestroyed() && last.submission.sent.some(isSending) && Date.now() < deadline) await sleep(waitMs.look);
      if (last && !last.page.isDestroyed()) await learn(last);
      for (const press of presses.values()) press.isOver = true;
      await Promise.all(looking);
      // Most forms that are sent with an address only look something up.
      for (const { element, submission } of presses.values())
        if (!submits(nameOf(element))) submission.sent = submission.sent.filter(({ address }) => !onlyReads(address));
      const once = withoutRefused(steps, presses);
      const pressed = once.filter(step => presses.has(step));
      for (const [at, step] of pressed.entries()) {
        const press = presses.get(step)!;
        const isRepeated = pressed.slice(at + 1).some(later => isSameElement(step, later));
        const around = [presses.get(pressed[at - 1]), presses.get(pressed[at + 1])];
        const accepted = acceptanceIn(press) ?? (isRepeated ? undefined : quietAcceptance(step, press, around));
        if (accepted && step.ui) step.ui.accepted = accepted;
      }
      return once;
    },
    end() {
      for (const { press, release } of pages.values()) {
        if (press) press.isOver = true;
        release();
      }
      pages.clear();
      presses.clear();
      requests.dispose();
    },
  };
}

const isWrong = ({ tone, text }: SiteMessage) => tone === 'error' || complains(text);
const isRefused = (request: Submission['sent'][number]) => {
  const told = readAnswer(request.body);
  return hasFailed(request) || (typeof told === 'object' && told.is === 'refused');
};
/** Only the page's own text names a button that is an input. */
const nameOf = (element: RecordedStep['element']) => element?.text || element?.domText || '';
function noteQuestion(press: Press) {
  const { submission, answeredAt } = press;
  press.questions++;
  press.asksLate = submission.sent.length > 0 && !submission.sent.some(isSending);
  if (press.asksLate && answeredAt) press.afterMs = Math.max(press.afterMs ?? 0, Date.now() - answeredAt);
}
const isFormDone = ({ effects, pageMessage }: Press) =>
  effects.includes('emptied') || effects.includes('closed') || (effects.includes('left') && pageMessage === undefined);
const answersOf = ({ submission }: Press) =>
  Object.fromEntries(submission.sent.map(({ address, body }) => [addressFamily(address), codesOf(body)]));

/** How the site has accepted what a press has sent; undefined if that isn't plain. */
function acceptanceIn(press: Press): Acceptance | undefined {
  const { submission, effects, alerts, pageMessage, digest } = press;
  const { sent } = submission;
  if (sent.length === 0 || sent.some(isRefused)) return undefined;
  const told = messagesIn(press);
  const praise = told.find(({ text }) => tellsDone(text))?.text;
  if (!isFormDone(press) && !praise && (effects.length === 0 || told.some(isWrong))) return undefined;
  const message = alerts.at(-1) ?? pageMessage ?? (effects.length === 0 ? praise : undefined);
  return { answers: answersOf(press), effects, ...(message !== undefined && digest && { message: digest(message) }), ...asideOf(press) };
}

const maxTexts = 5;

/** What else tells a run how the page has gone on, besides what it did with the form. */
function asideOf({ texts, digest, afterMs = 0, questions, asksLate }: Press): Pick<Acceptance, 'beside' | 'afterMs' | 'questions'> {
  const beside = digest ? [...new Set([...texts].map(digest))].slice(0, maxTexts) : [];
  return { ...(beside.length > 0 && { beside }), ...(afterMs > waitMs.effects / 2 && { afterMs }), ...(asksLate && { questions }) };
}

/** Whether a press has only closed the message that an earlier one has opened. */
const closesMessageOf = (press: Press, other: Press | undefined): other is Press =>
  other?.submission.sent.length === 0 && other.dialogBefore !== press.dialogBefore && other.dialogBefore === press.dialog;

/**
 * How the site has accepted a press that the user hasn't repeated, although the page did little: the last page of a form in steps has no fields, some
 * forms are emptied only when their message is closed, and some pages send by a socket.
 */
function quietAcceptance({ element }: RecordedStep, press: Press, [previous, next]: (Press | undefined)[]): Acceptance | undefined {
  const { alerts, digest, effects, submission, texts } = press;
  const { sent } = submission;
  const told = messagesIn(press);
  const isNamed = submits(nameOf(element)); // the flags of a query say what it has found
  if (sent.length === 0) {
    const endsForm = isNamed || (previous !== undefined && closesMessageOf(previous, press));
    if (!endsForm || told.some(isWrong) || !effects.includes('emptied')) return undefined;
    const [alert] = alerts.slice(-1);
    return { answers: {}, effects: ['emptied'], ...(alert && digest && { message: digest(alert) }), ...asideOf(press) };
  }
  const answers = answersOf(press);
  const hasCodes = Object.values(answers).some(codes => Object.keys(codes ?? {}).length > 0);
  const isClosed = closesMessageOf(press, next) && isFormDone(next);
  if (!isNamed || sent.some(one => isRefused(one) || onlyReads(one.address))) return undefined;
  if (hasCodes && (isClosed || told.length === 0)) return { answers, effects: [] };
  const [text = ''] = [...told.map(({ text }) => text), ...texts];
  if (complains(text) || told.some(isWrong)) return undefined;
  // A window that closes with its form can't be looked at any more.
  if (!digest) return hasCodes ? { answers, effects: [] } : undefined;
  return { answers, effects: [], message: text && digest(text), ...asideOf(press) };
}

const isSameElement = ({ element: one }: RecordedStep, { element: other }: RecordedStep) =>
  one?.cssSelector !== undefined && one.cssSelector === other?.cssSelector && one.frameUrl === other.frameUrl;

/** Whether a press has failed, seen from a later one that was accepted. */
function wasRefused(press: Press, { answers }: Acceptance): boolean {
  const { submission, effects } = press;
  if (submission.sent.length === 0) return effects.length === 0 && messagesIn(press).some(({ text }) => complains(text));
  return !submission.sent.some(({ address, body }) => haveSameCodes(answers[addressFamily(address)], codesOf(body)));
}

/** Leaves out what the site has refused and the user has then done again, with the closing of the message about it: a run would save twice. */
function withoutRefused(steps: RecordedStep[], presses: Map<RecordedStep, Press>): RecordedStep[] {
  const left = new Set<RecordedStep>();
  for (const [at, step] of steps.entries()) {
    const press = presses.get(step);
    if (!press || acceptanceIn(press)) continue;
    const again = steps.findIndex((other, place) => place > at && isSameElement(step, other) && acceptanceIn(presses.get(other) ?? press));
    const accepted = again > 0 && acceptanceIn(presses.get(steps[again])!);
    if (!accepted || !wasRefused(press, accepted)) continue;
    left.add(step);
    for (const between of steps.slice(at + 1, again)) {
      if (between.navigationEffect || closesMessageOf(press, presses.get(between))) left.add(between);
    }
  }
  return steps.filter(step => !left.has(step));
}
