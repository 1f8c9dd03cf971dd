import { waitForTarget } from '../waits';
import { entryOf, outcomeOf } from './entry';
import type { PageStepHandler } from './handler';

const unset = '未能把勾选状态设置为目标值';

/** Ticks a box or clears it. */
export const check: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  const wantChecked = step.checked !== false;
  const locator = { ...step.locator, toggle: true, wantChecked };
  const read = () => run.operate(page, { kind: 'checkState', locator });

  const before = await read();
  if (before.status === 'ok' && before.consistent && before.checked === wantChecked) {
    return entry({ ok: true, skipped: true, reason: 'already-in-target-state' });
  }
  await waitForTarget(run, page, step, locator);
  const clicked = await run.fastStep(page, { kind: 'act', action: 'click', locator });
  if (clicked.status === 'timeout') return entry(outcomeOf(clicked, unset));
  const after = await read();
  const checked = after.status === 'ok' ? after.checked : undefined;
  const ok = clicked.status === 'ok' && checked === wantChecked;
  return entry({ ok, checked, error: ok ? '' : unset });
};
