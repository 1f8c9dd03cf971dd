/*
 * Scrolls to an element, the top, the bottom or a vertical position, in each case as one page
 * operation run by `act`.
 */
import { act } from '../act';
import type { PageStepHandler } from './handler';

const lowest = 2_147_483_647;

export const scroll: PageStepHandler = async (step, run, page) => {
  if (step.scrollMode === 'element') {
    const perform = () => run.operate(page, { kind: 'prepareTarget', locator: step.locator });
    return act(step, run, page, { perform, failure: '未找到要滚动到的元素' });
  }
  // A missing or non-numeric `to.y` becomes 0, while 7 stays 7.
  const y = step.scrollMode === 'top' ? 0 : step.scrollMode === 'bottom' ? lowest : Number(step.to?.y) || 0;
  return act(step, run, page, { locator: null, perform: () => run.operate(page, { kind: 'scroll', x: 0, y }), failure: '网页没有滚动' });
};
