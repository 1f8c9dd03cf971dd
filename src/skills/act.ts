import type { WebContents } from 'electron';
import { acceptanceOf, addressFamily } from '../../common/skill/acceptance';
import { describeAction, endsForm, maySubmit } from '../../common/skill/actions';
import type { LoadingState, StepLocator } from '../../common/skill/pageOperations';
import type { TraceEntry } from '../../common/skill/run';
import { makesFile } from '../../common/skill/siteWords';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { progressIntent } from './progress';
import { readyToAct } from './ready';
import { awaitAnswer, forgetLastAnswer, lateRefusal, lookBefore } from './site/answer';
import { noteAction } from './site/lastAction';
import type { SkillRun } from './skillRun';
import { entryOf, replyResult } from './steps/entry';
import { withoutQuery } from './transport';
import { forgetTypedFields, keepTypedFields } from './typedFields';
import { waitMs } from './waitTimes';

/** What a page answers to an action. */
interface Reply {
  status: string;
  error?: string;
  matchedText?: string;
  loadingState?: LoadingState;
}

interface Deed<Answer extends Reply> {
  /** What has to be there first; by default the step's own locator. Null if there is nothing to wait for. */
  locator?: StepLocator | null;
  /** Whether the target may be found by a search for what was typed last; by default as the table of actions says. */
  isSearched?: boolean;
  /** Asked once the target is there; a result ends the step without acting. */
  isNeedless?(): Promise<TraceEntry | undefined>;
  perform(): Promise<Answer>;
  /** How long the data that the page requests because of it is awaited; by default as its name suggests. */
  answerMs?: number;
  /** The message for an action that the page hasn't carried out. */
  failure: string;
  /** The result of an action that the page hasn't carried out, if there is more to say or to try. */
  recover?(answer: Answer): Promise<TraceEntry>;
  /** More fields of the result, once the site has answered. */
  conclude?(answer: Answer): Promise<Partial<TraceEntry>> | Partial<TraceEntry>;
}

/**
 * The one way of every step that does something to a page. Which parts a kind of step needs is said by the table of actions: its target is awaited,
 * what was typed is compared once more, the page is remembered as it is, and after the action the site's answer is awaited.
 */
export async function act<Answer extends Reply>(
  step: BrowserSkillStep,
  run: SkillRun,
  page: WebContents,
  deed: Deed<Answer>,
): Promise<TraceEntry> {
  const entry = entryOf(step);
  const submits = maySubmit(step.action);
  const { page: needed } = describeAction(step.action);
  const { locator = step.locator, isSearched = needed === 'searched' } = deed;
  const missing = await readyToAct(step, run, page, { locator, isSearched });
  if (missing) {
    run.progress({ stage: 'step-failed', stepId: step.id, intent: step.intent ?? '', reason: missing });
    return entry({ ok: false, reason: 'miss', notFound: missing });
  }
  const needless = await deed.isNeedless?.();
  if (needless) return needless;
  const next = (step.action === 'click' || step.action === 'check') && locator ? { locator, item: run.listItem } : undefined;
  const [lostText, before] = await Promise.all([submits ? keepTypedFields(run, page, next) : '', lookBefore(step, run, page)]);
  if (lostText) return entry({ ok: false, reason: 'input-overwritten', error: lostText });
  const refused = submits && lateRefusal(run, page, before);
  if (refused) return entry({ ok: false, ...refused });
  forgetLastAnswer(run);

  const limitMs = deed.answerMs ?? (makesFile(progressIntent(step)) ? waitMs.transfer : waitMs.target);
  const { answers = {} } = acceptanceOf(step.ui) ?? {};
  const isAnswer = (url: string) => addressFamily(`GET ${withoutQuery(url)}`) in answers;
  const { result: answer, submission } = await (submits
    ? run.requests.submitting(deed.perform, { limitMs, frameUrl: locator?.inFrame ? locator.frameUrl : undefined, isAnswer })
    : { result: await deed.perform() });
  noteAction(run, step, { address: before.address, loading: answer.loadingState });
  if (answer.status !== 'ok') return deed.recover ? deed.recover(answer) : entry(replyResult(answer, deed.failure));
  if (endsForm(step.action)) forgetTypedFields(run, step.key === 'Tab');

  const { matchedText } = answer;
  const result = { ...replyResult(answer, deed.failure), ...(matchedText !== undefined && { matchedText }) };
  const effects = await awaitAnswer(step, run, page, { before, submission });
  return entry({ ...result, ...effects, ...(effects.ok !== false && (await deed.conclude?.(answer))) });
}
