import type { WebContents } from 'electron';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { perRun } from '../perRun';
import type { SkillRun } from '../skillRun';
import { subst } from '../variables';

interface Sightings {
  times: number;
  appeared: number;
  document: string;
}
/** How often the texts that later steps expect stood on the page before the last action. */
const textsBefore = perRun(() => new Map<string, Sightings>());

/** Whether a step expects a text on the page, which can prove that an action has succeeded. */
const expectsText = ({ action, assertion = 'textContains', expectText }: BrowserSkillStep) =>
  action === 'verify' && assertion === 'textContains' && Boolean(expectText);

/** Notes how often the texts that verifications expect stand on the page already: only a new one proves that an action has succeeded. */
export async function noteExpectedTexts(run: SkillRun, page: WebContents) {
  const verifications = run.flow.spec.steps.filter(step => step && step.enabled !== false && expectsText(step));
  if (verifications.length === 0) return;
  const texts = [...new Set(verifications.map(({ expectText }) => String(subst(expectText, run.vars) ?? '')))];
  const answer = await run.operate(page, { kind: 'countTexts', texts });
  if (answer.status !== 'ok') return;
  const { document } = answer;
  for (const [at, text] of texts.entries()) {
    const [times, appeared] = [answer.times[at], answer.appeared[at]];
    const noted = textsBefore(run).get(text);
    // An action after the decisive one must not make its message look old.
    const earliest = noted?.document === document ? Math.min(times, noted.times) : times;
    textsBefore(run).set(text, { times: earliest, appeared, document });
  }
}

/** Whether a text that stands on the page was there before the last action, so that it doesn't show what the action has done. */
export function isOldText(run: SkillRun, expectText: string, { times, document }: { times: number; document: string }): boolean {
  const before = textsBefore(run).get(expectText);
  return before?.document === document && before.times > 0 && times <= before.times;
}

/** Whether a notice with a text has come up since the last action; it may be gone already. */
export function hasAppeared(run: SkillRun, expectText: string, { appeared, document }: Sightings): boolean {
  const before = textsBefore(run).get(expectText);
  return before?.document === document && appeared > before.appeared;
}

/** Call after a verification: the next action is judged by what the page shows then. */
export const forgetExpectedTexts = (run: SkillRun) => textsBefore(run).clear();
