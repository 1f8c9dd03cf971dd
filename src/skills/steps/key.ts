/*
 * Presses a key by handing `act` the page operation as a callback. Enter on the field that was
 * typed into last gets a check first, because such a field may vanish once it has taken its value.
 * `findTypedField` then decides the path: a closed field ends the step as a skipped success, a
 * present one is passed on as already found, and an unknown state takes the ordinary route.
 */
import type { WebContents } from 'electron';
import type { StepLocator } from '../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { act } from '../act';
import { progressIntent } from '../progress';
import { waitForTarget } from '../ready';
import type { SkillRun } from '../skillRun';
import { isLastTyped } from '../typedFields';
import { waitMs } from '../waitTimes';
import { entryOf, replyResult } from './entry';
import type { PageStepHandler } from './handler';

/** Presses a key, on the located element or, without a locator, where the focus is. */
export const key: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  const { key: name, code, metaKey, ctrlKey, altKey, shiftKey } = step;
  // An empty locator object counts as none, which also rules out the check for a typed field.
  const locator = step.locator && Object.keys(step.locator).length > 0 ? step.locator : null;
  const confirmsTyping = name === 'Enter' && locator !== null && isLastTyped(locator, run);
  const field = confirmsTyping ? await findTypedField(step, run, page, locator) : 'unknown';
  // Nothing is left to confirm.
  if (field === 'closed') return entry({ ok: true, skipped: true, reason: 'field-closed' });
  return act(step, run, page, {
    locator: field === 'there' ? null : locator,
    isSearched: name === 'ArrowDown' || name === 'ArrowUp' || (name === 'Enter' && locator?.role === 'combobox'),
    // The page gets the locator even when `act` above was given null.
    perform: () => run.operate(page, { kind: 'key', key: name, code, metaKey, ctrlKey, altKey, shiftKey, locator }),
    failure: '按键没有生效',
    recover: async answer =>
      entry(replyResult(answer, answer.status === 'miss' ? `未找到要按键的输入框「${progressIntent(step)}」` : '按键没有生效')),
  });
};

/** A cell of an editable table takes the typed value and removes its field. */
async function findTypedField(
  step: BrowserSkillStep,
  run: SkillRun,
  page: WebContents,
  locator: StepLocator,
): Promise<'there' | 'closed' | 'unknown'> {
  if (await waitForTarget(run, page, { ...step, waitForMs: waitMs.closingField }, locator)) return 'there';
  const state = await run.operate(page, { kind: 'targetState', locator });
  // A missing element counts as closed only on a fully loaded page that isn't busy. Otherwise it
  // may still appear, so the key is tried.
  return state.status === 'ok' && state.count === 0 && !state.busy && state.readyState === 'complete' ? 'closed' : 'unknown';
}
