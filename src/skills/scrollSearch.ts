import type { WebContents } from 'electron';
import type { StepLocator } from '../../common/skill/pageOperations';
import type { SkillRun } from './skillRun';
import { waitMs } from './waitTimes';

/** A page that loads more and more has no end. */
const maxViews = 200;

/** Looks for a target that its page draws, loads or enables only once the user scrolls to it. */
export function createScrollSearch(run: SkillRun, page: WebContents, locator?: StepLocator | null) {
  const begunAt = Date.now();
  let views = 0;
  let hasMoved = false;
  return {
    /** Call while the page stands still without the target. */
    async goOn() {
      hasMoved = false;
      if (locator?.scope === 'loopItem' || Date.now() - begunAt < waitMs.beforeScrolling || views === maxViews) return;
      const answer = await run.operate(page, { kind: 'scrollOn', locator, begins: views === 0 });
      hasMoved = answer.status === 'ok' && answer.moved;
      views = hasMoved ? views + 1 : maxViews;
    },
    /** Whether there may be more to see. */
    isUnderWay: () => hasMoved,
  };
}
