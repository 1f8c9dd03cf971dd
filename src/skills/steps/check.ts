import { waitForTarget } from '../waits';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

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
  const after = await read();
  const checked = after.status === 'ok' ? after.checked : undefined;
  const ok = clicked.status === 'ok' && checked === wantChecked;
  return entry({ ok, checked, error: ok ? '' : '未能把勾选状态设置为目标值' });
};
