import { progressIntent } from '../progress';
import { addressOf } from '../transport';
import { noteExpectedTexts, waitForNavigationEffect, waitForTarget } from '../waits';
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
  if (locator && !(await waitForTarget(run, page, step, locator))) {
    return entry({ ok: false, reason: 'miss', error: `未找到要按键的输入框「${progressIntent(step)}」` });
  }
  const chooses = name === 'ArrowDown' || name === 'ArrowUp' || (name === 'Enter' && locator?.role === 'combobox');
  const leftMs = run.lastTypedAt + waitMs.suggestions - Date.now();
  if (chooses && leftMs > 0) await run.waitDuration(leftMs);
  const lostText = await keepTypedFields(run, page);
  if (lostText) return entry({ ok: false, reason: 'input-overwritten', error: lostText });
  await noteExpectedTexts(run, page);
  const answer = await run.operate(page, { kind: 'key', key: name, code, metaKey, ctrlKey, altKey, shiftKey, locator });
  run.lastInteractionUrl = before;
  const navigation = step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, before) } : {};
  return entry({ ...outcomeOf(answer, '按键没有生效'), ...navigation });
};
