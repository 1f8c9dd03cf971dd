/*
 * Checks whether the page, a variable or a downloaded file shows what a step expects, and asks
 * again until it does or the time is up. The step's `assertion` picks a function from a table,
 * which returns a finding. Its `matched` stays undefined when the page gave no answer, so that a
 * negated check can tell absence from silence. The last finding and the severity then decide
 * whether the step fails, asks for confirmation or goes on with a warning.
 */
import { existsSync } from 'node:fs';
import type { WebContents } from 'electron';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { progressIntent } from '../progress';
import { askUntil, limitOf } from '../settle';
import { forgetExpectedTexts, hasAppeared, isOldText } from '../site/expectedTexts';
import type { SkillRun } from '../skillRun';
import { addressOf } from '../transport';
import { hiddenValue } from '../variables';
import { waitMs } from '../waitTimes';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

interface Finding {
  /** Undefined while the page doesn't respond. */
  matched?: boolean;
  /**
   * Shown to the user; the first item also goes into the progress message.
   */
  evidence: string[];
  finalUrl?: string;
  finalTitle?: string;
  /** The expected text was on the page before the last action, so it doesn't show what the action has done. */
  isOld?: boolean;
}
type Assertion = (step: BrowserSkillStep, run: SkillRun, page: WebContents) => Promise<Finding>;

const text: Assertion = async (step, run, page) => {
  const answer = await run.operate(page, { kind: 'verifyOutcome', expectText: String(step.expectText ?? '') });
  if (answer.status !== 'ok') return { evidence: [] };
  const found = { evidence: answer.notices.slice(0, 3), finalUrl: answer.url, finalTitle: answer.title };
  // A message can be gone again: it has come, as expected, but the page doesn't hold it.
  if (step.assertion !== 'textNotContains' && hasAppeared(run, String(step.expectText ?? ''), answer)) return { ...found, matched: true };
  // Only a match in the page itself can be old. It counts as not matched, so polling goes on in
  // case the text turns up in a new way.
  const isOld = answer.where === 'page' && isOldText(run, String(step.expectText ?? ''), answer);
  return isOld ? { ...found, matched: false, isOld } : { ...found, matched: answer.matched };
};
const element: Assertion = async (step, run, page) => {
  const answer = await run.operate(page, { kind: 'exists', locator: step.locator });
  // Leaves `matched` undefined: without an answer from the page, neither existence nor absence is
  // proven.
  if (answer.status !== 'ok') return { evidence: [answer.status === 'no-page' ? answer.error : '匹配元素 0 个'] };
  return { matched: answer.count > 0, evidence: [`匹配元素 ${answer.count} 个`] };
};
/**
 * Turns a check round, but only where it gave a definite no. A count of 0 gives `matched: false`
 * and so passes; a page that doesn't answer gives undefined and doesn't pass.
 */
const not =
  (assertion: Assertion): Assertion =>
  async (...given) => {
    // `isOld` is taken out of the finding, because `verify` would otherwise ask for confirmation
    // whatever severity the step has.
    const { isOld, ...finding } = await assertion(...given);
    // The text that was there before is still there.
    return { ...finding, matched: finding.matched === false && !isOld };
  };

const assertions: Record<string, Assertion> = {
  textContains: text,
  textNotContains: not(text),
  elementExists: element,
  elementNotExists: not(element),
  async urlContains({ expectUrl }, _run, page) {
    const url = addressOf(page);
    return { matched: url.includes(String(expectUrl ?? '')), evidence: [url] };
  },
  async variableEquals({ variable, expectedValue }, { vars, secretNames }) {
    // Values are compared as text, so the number 20 equals "20", and a missing value equals an
    // empty one.
    const asText = (value: unknown) => String(value ?? '');
    const value = vars[variable];
    // The comparison uses the real value, but the evidence ends up in progress and trace, so a
    // secret is replaced there. `JSON.stringify` returns undefined for a variable that isn't set,
    // hence the fallback.
    const shown = secretNames.has(variable) ? hiddenValue : (JSON.stringify(value) ?? '（无值）');
    return { matched: asText(value) === asText(expectedValue), evidence: [`${variable}=${shown}`] };
  },
  async downloadExists({ variable }, { vars }) {
    const path = String(vars[variable || 'downloadedFilePath'] ?? '');
    return { matched: path !== '' && existsSync(path), evidence: path ? [path] : [] };
  },
};

const notes: Record<string, string> = { confirm: '验证未通过，需要人工确认', warning: '验证未通过，已按提醒继续' };

/** Checks for the skill's expected outcome. It often appears late, so a single early check isn't enough. */
export const verify: PageStepHandler = async (step, run, page) => {
  run.progress({ stage: 'verify', stepId: step.id, intent: progressIntent(step) });
  const name = String(step.assertion || 'textContains');
  // `hasOwn` keeps a name such as "toString" from finding an inherited function. An unknown
  // assertion never matches, so it fails once the time is up.
  const assertion = Object.hasOwn(assertions, name) ? assertions[name] : async () => ({ evidence: [] });
  const finding = await askUntil<Finding>(run, {
    limitMs: Math.min(60_000, limitOf(step.timeoutMs ?? step.waitForMs, waitMs.outcome, 500)),
    everyMs: waitMs.lookAtDialog,
    ask: () => assertion(step, run, page),
    isGood: ({ matched }) => matched === true,
  });
  // Must come after the polling, since the text check consults these texts on every look.
  forgetExpectedTexts(run);
  const { matched = false, evidence, finalUrl, finalTitle = '', isOld = false } = finding;
  // Old text overrides the step's own severity: even with "error" the step passes as `ok`, but
  // with `needsConfirmation` set.
  const severity = isOld ? 'confirm' : String(step.severity || 'error');
  const note = matched ? '' : (notes[severity] ?? '成果验证未通过');
  run.progress({ stage: 'verify-done', stepId: step.id, matched, evidence: evidence[0] ?? '', severity, note });
  const ok = matched || severity !== 'error';
  return entryOf(step)({
    ok,
    outcomeReached: matched,
    matchedExpect: matched,
    needsConfirmation: !matched && severity === 'confirm',
    severity,
    evidence: isOld ? [...evidence, `操作之前页面上就有“${step.expectText}”`] : evidence,
    finalUrl: finalUrl || addressOf(page),
    finalTitle,
    error: ok ? '' : '成果验证未通过',
  });
};
