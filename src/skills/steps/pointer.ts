/*
 * Passes a drag, or a click at a point, to the page as one operation run by `act`.
 */
import { act } from '../act';
import type { PageStepHandler } from './handler';

export const drag: PageStepHandler = async (step, run, page) => {
  // `locator` and `targetLocator` win over `from` and `to`. An end that is given in neither way
  // becomes an empty locator.
  const [from, to] = [step.locator ?? step.from ?? {}, step.targetLocator ?? step.to ?? {}];
  return act(step, run, page, {
    locator: from,
    perform: () => run.operate(page, { kind: 'drag', from, to }),
    failure: '未找到要拖动的元素或要放下的位置',
  });
};

/** Clicks a point, given in window coordinates or as ratios of the located element. */
export const visualClick: PageStepHandler = async (step, run, page) => {
  const { x, y, xRatio, yRatio } = step.point ?? step.coordinates ?? {};
  return act(step, run, page, {
    perform: () =>
      run.operate(page, {
        ...{ kind: 'visualClick', x, y, xRatio, yRatio },
        locator: step.locator ?? null,
        isDoubleClick: step.ui?.doubleClick,
      }),
    failure: '要点击的位置上没有元素',
  });
};
