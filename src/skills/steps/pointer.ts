import { progressIntent } from '../progress';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

export const drag: PageStepHandler = async (step, run, page) => {
  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent: progressIntent(step) });
  const answer = await run.operate(page, {
    kind: 'drag',
    from: step.locator ?? step.from ?? {},
    to: step.targetLocator ?? step.to ?? {},
  });
  return entryOf(step)({
    ok: answer.status === 'ok',
    reason: answer.status,
    error: answer.status === 'error' || answer.status === 'timeout' ? answer.error : '',
  });
};

/** Clicks a point, given in window coordinates or as ratios of the located element. */
export const visualClick: PageStepHandler = async (step, run, page) => {
  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent: progressIntent(step) });
  const { x, y, xRatio, yRatio } = step.point ?? step.coordinates ?? {};
  const answer = await run.operate(page, { kind: 'visualClick', x, y, xRatio, yRatio, locator: step.locator ?? null });
  return entryOf(step)({
    ok: answer.status === 'ok',
    reason: answer.status,
    matchedText: answer.status === 'ok' ? answer.matchedText : undefined,
  });
};
