import { existsSync } from 'node:fs';
import type { WebContents } from 'electron';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { progressIntent } from '../progress';
import type { SkillRun } from '../skillRun';
import { addressOf } from '../transport';
import { hiddenValue, subst } from '../variables';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

interface Finding {
  /** Undefined while the page doesn't respond. */
  matched?: boolean;
  evidence: string[];
  finalUrl?: string;
  finalTitle?: string;
}
type Assertion = (step: BrowserSkillStep, run: SkillRun, page: WebContents) => Promise<Finding>;

const text: Assertion = async (step, run, page) => {
  const answer = await run.operate(page, { kind: 'verifyOutcome', expectText: String(step.expectText ?? '') });
  if (answer.status !== 'ok') return { evidence: [] };
  return { matched: answer.matched, evidence: answer.notices.slice(0, 3), finalUrl: answer.url, finalTitle: answer.title };
};
const element: Assertion = async (step, run, page) => {
  const answer = await run.operate(page, { kind: 'exists', locator: step.locator });
  if (answer.status !== 'ok') return { evidence: ['匹配元素 0 个'] };
  return { matched: answer.count > 0, evidence: [`匹配元素 ${answer.count} 个`] };
};
const not =
  (assertion: Assertion): Assertion =>
  async (...given) => {
    const finding = await assertion(...given);
    return { ...finding, matched: finding.matched === false };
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
    const asText = (value: unknown) => String(value ?? '');
    const value = vars[variable];
    const shown = secretNames.has(variable) ? hiddenValue : (JSON.stringify(value) ?? '（无值）');
    return { matched: asText(value) === asText(subst(expectedValue, vars)), evidence: [`${variable}=${shown}`] };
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
  const assertion = Object.hasOwn(assertions, name) ? assertions[name] : async () => ({ evidence: [] });
  const deadline = Date.now() + Math.min(60_000, Math.max(500, Number(step.timeoutMs ?? step.waitForMs) || 10_000));
  let finding: Finding;
  for (;;) {
    await run.gate();
    finding = await assertion(step, run, page);
    if (finding.matched || Date.now() >= deadline) break;
    await run.waitDuration(200);
  }

  const { matched = false, evidence, finalUrl, finalTitle = '' } = finding;
  const severity = String(step.severity || 'error');
  const note = matched ? '' : (notes[severity] ?? '成果验证未通过');
  run.progress({ stage: 'verify-done', stepId: step.id, matched, evidence: evidence[0] ?? '', severity, note });
  const ok = matched || severity !== 'error';
  return entryOf(step)({
    ok,
    outcomeReached: matched,
    matchedExpect: matched,
    needsConfirmation: !matched && severity === 'confirm',
    severity,
    evidence,
    finalUrl: finalUrl || addressOf(page),
    finalTitle,
    error: ok ? '' : '成果验证未通过',
  });
};
