import { addressOf } from '../transport';
import { waitForNavigationEffect } from '../waits';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

/** Wait for suggestions as a user would: pages show them shortly after typing stops. */
const suggestionsMs = 800;

/** Presses a key, on the located element or where the focus is. */
export const key: PageStepHandler = async (step, run, page) => {
  const before = addressOf(page);
  const { key: name, code, metaKey, ctrlKey, altKey, shiftKey, locator = null } = step;
  const chooses = name === 'ArrowDown' || name === 'ArrowUp' || (name === 'Enter' && locator?.role === 'combobox');
  const leftMs = run.lastTypedAt + suggestionsMs - Date.now();
  if (chooses && leftMs > 0) await run.waitDuration(leftMs);
  const answer = await run.operate(page, { kind: 'key', key: name, code, metaKey, ctrlKey, altKey, shiftKey, locator });
  run.lastInteractionUrl = before;
  const navigation = step.waitForNavigation === true ? { navigationObserved: await waitForNavigationEffect(run, page, step, before) } : {};
  return entryOf(step)({ ok: answer.status === 'ok', reason: answer.status, ...navigation });
};
