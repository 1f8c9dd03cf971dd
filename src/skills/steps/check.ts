/*
 * Brings a checkbox to the wanted state through `act`. The state is read first and a box that
 * already has it is skipped; otherwise the box is clicked and read again, and the second reading
 * decides the result.
 */
import { act } from '../act';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

const unset = '未能把勾选状态设置为目标值';

/** Ticks a box or clears it. */
export const check: PageStepHandler = async (step, run, page) => {
  // Only an explicit false clears the box; a step without `checked` ticks it.
  const wantChecked = step.checked !== false;
  const locator = { ...step.locator, toggle: true, wantChecked };
  const read = () => run.operate(page, { kind: 'checkState', locator });
  return act(step, run, page, {
    locator,
    async isNeedless() {
      const before = await read();
      const isSet = before.status === 'ok' && before.consistent && before.checked === wantChecked;
      return isSet ? entryOf(step)({ ok: true, skipped: true, reason: 'already-in-target-state' }) : undefined;
    },
    perform: () => run.fastStep(page, { kind: 'act', action: 'click', locator }),
    failure: unset,
    async conclude() {
      const after = await read();
      // The page may have taken the box away, with the form that it has submitted.
      const isGone = after.status === 'unknown' && after.count === 0;
      const checked = after.status === 'ok' ? after.checked : undefined;
      // After a failed reading `checked` is undefined and equals neither target, so only a box
      // that is gone still passes.
      const ok = isGone || checked === wantChecked;
      return { ok, checked, error: ok ? '' : unset };
    },
  });
};
