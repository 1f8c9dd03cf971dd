import { progressIntent } from '../progress';
import { noteExpectedTexts } from '../waits';
import { entryOf, outcomeOf } from './entry';
import type { PageStepHandler } from './handler';
import { keepTypedFields } from './typedFields';

export const drag: PageStepHandler = async (step, run, page) => {
  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent: progressIntent(step) });
  const [from, to] = [step.locator ?? step.from ?? {}, step.targetLocator ?? step.to ?? {}];
  const answer = await run.operate(page, { kind: 'drag', from, to });
  return entryOf(step)(outcomeOf(answer, '未找到要拖动的元素或要放下的位置'));
};

/** Clicks a point, given in window coordinates or as ratios of the located element. */
export const visualClick: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent: progressIntent(step) });
  const { x, y, xRatio, yRatio } = step.point ?? step.coordinates ?? {};
  const lostText = await keepTypedFields(run, page);
  if (lostText) return entry({ ok: false, reason: 'input-overwritten', error: lostText });
  await noteExpectedTexts(run, page);
  const answer = await run.operate(page, { kind: 'visualClick', x, y, xRatio, yRatio, locator: step.locator ?? null });
  return entry({ ...outcomeOf(answer, '要点击的位置上没有元素'), matchedText: answer.status === 'ok' ? answer.matchedText : undefined });
};
