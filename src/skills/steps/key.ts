import type { StepLocator } from '../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { progressIntent } from '../progress';
import type { SkillRun } from '../skillRun';
import { addressOf } from '../transport';
import { awaitTypedSearch, noteExpectedTexts, waitForNavigationEffect, waitForTarget } from '../waits';
import { waitMs } from '../waitTimes';
import { entryOf, outcomeOf } from './entry';
import type { PageStepHandler } from './handler';
import { keepTypedFields } from './typedFields';

/** Presses a key, on the located element or, without a locator, where the focus is. */
export const key: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  const before = addressOf(page);
  const { key: name, code, metaKey, ctrlKey, altKey, shiftKey } = step;
  const locator = step.locator && Object.keys(step.locator).length > 0 ? step.locator : null;
  const find = (limits: Partial<BrowserSkillStep> = {}) => waitForTarget(run, page, { ...step, ...limits }, locator ?? undefined);
  const confirmsTyping = name === 'Enter' && locator !== null && isLastTyped(locator, run);
  const isFound = confirmsTyping && (await find({ waitForMs: waitMs.closingField }));
  if (confirmsTyping && !isFound) {
    // A cell of an editable table takes the typed value and removes its field, so nothing is left to confirm.
    const state = await run.operate(page, { kind: 'targetState', locator });
    const isClosed = state.status === 'ok' && state.count === 0 && !state.busy && state.readyState === 'complete';
    if (isClosed) return entry({ ok: true, skipped: true, reason: 'field-closed' });
  }
  if (!isFound && !(await find())) {
    return entry({ ok: false, reason: 'miss', error: `未找到要按键的输入框「${progressIntent(step)}」` });
  }
  const chooses = name === 'ArrowDown' || name === 'ArrowUp' || (name === 'Enter' && locator?.role === 'combobox');
  if (chooses) await awaitTypedSearch(run, page);
  const lostText = await keepTypedFields(run, page);
  if (lostText) return entry({ ok: false, reason: 'input-overwritten', error: lostText });
  await noteExpectedTexts(run, page);
  const answer = await run.operate(page, { kind: 'key', key: name, code, metaKey, ctrlKey, altKey, shiftKey, locator });
  run.lastInteractionUrl = before;
  const navigation = step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, before) } : {};
  return entry({ ...outcomeOf(answer, '按键没有生效'), ...navigation });
};

/** Whether the run's last step has typed into this field. */
function isLastTyped({ css, frameUrl }: StepLocator, { typedFields }: SkillRun): boolean {
  const typed = typedFields.at(-1)?.locator;
  return !!css && typed?.css === css && typed.frameUrl === frameUrl;
}
